/*
 * Answers the commands for references and for call and type hierarchies by asking the language
 * server, and passes the result to the References view. run first ties the request to a place in
 * the text that moves with edits, then #search or #prepare does the asking. Both leave a rerun
 * behind that uses the same origin, so a later refresh starts from where the name stands then. A
 * check for being current is made before anything is shown, so an answer that comes too late is
 * dropped.
 */
import { t } from '#contracts/shared/i18n/translation.ts';
import { admittedEntries, type LspPosition } from '#contracts/shared/lsp/protocol.ts';
import type { LspDocument, LspRequestParams } from '#contracts/shared/lsp/records.ts';
import { baseName } from '#core/shared/files/base-name.ts';
import { withSlashes } from '#core/shared/files/path-relation.ts';
import { mapWithConcurrency } from '#core/shared/lifecycle/map-with-concurrency.ts';
import { languageServerForPathCapability } from '#core/shared/lsp/capabilities.ts';
import {
  CSS_LANGUAGE_SERVER_ID,
  HTML_LANGUAGE_SERVER_ID,
  JSON_LANGUAGE_SERVER_ID,
  MARKDOWN_LANGUAGE_SERVER_ID,
  PYRIGHT_LANGUAGE_SERVER_ID,
  TYPESCRIPT_LANGUAGE_SERVER_ID,
  YAML_LANGUAGE_SERVER_ID,
} from '#core/shared/lsp/default-servers.ts';
import { relativeTo } from '../../../../ui/palette/paths.ts';
import { positionAtOffset } from '../../base/text/positions.ts';
import { markText } from '../../base/text/text-marks.ts';
import type { CodeContext } from '../../code/contract.ts';
import type { ReferenceEntry, ReferenceResult, ReferencesCommand, ReferencesPresenter } from '../contract.ts';
import { cancellation, NavigationRefusal } from '../failures.ts';
import { normalizeHighlights } from '../highlights.ts';
import { CONCURRENT_FILE_READS, MAX_HIERARCHY_ITEMS, MAX_REFERENCE_ENTRIES } from '../limits.ts';
import { groupLocations, locationsContainSource, normalizeLocations, symbolAt } from '../locations.ts';
import type { NavigationSource } from '../symbol-navigation.ts';
import { classifyReference, isTestFilePath } from './classification.ts';
import {
  createHierarchySession,
  hierarchyNode,
  type HierarchyKind,
  type HierarchySession,
} from './hierarchy-session.ts';

export interface ReferencesNavigationPorts {
  references(): ReferencesPresenter | null;
  capture(tabId: string): NavigationSource | null;
  /** Rejects for anything but a value. */
  request(params: LspRequestParams): Promise<unknown>;
  /** Of its tab, else of the disk. */
  documentText(filePath: string): Promise<string | null>;
}

/** Where the name that was asked about stands now. Throws once its editor is gone. */
type Origin = () => { readonly document: LspDocument; readonly position: LspPosition };

/** Of any other server it is not known before it is asked. */
const WITHOUT_TYPE_HIERARCHY: ReadonlySet<string> = new Set([
  TYPESCRIPT_LANGUAGE_SERVER_ID,
  JSON_LANGUAGE_SERVER_ID,
  CSS_LANGUAGE_SERVER_ID,
  HTML_LANGUAGE_SERVER_ID,
  MARKDOWN_LANGUAGE_SERVER_ID,
  YAML_LANGUAGE_SERVER_ID,
  PYRIGHT_LANGUAGE_SERVER_ID,
]);

/** Makes the searches and hierarchies that the References view shows. */
export class ReferencesNavigation {
  readonly #context: CodeContext;
  readonly #ports: ReferencesNavigationPorts;
  /**
   * Raised before use, so ids start at 1 and no two searches of this object share one.
   */
  #lastId = 0;

  constructor(context: CodeContext, ports: ReferencesNavigationPorts) {
    this.#context = context;
    this.#ports = ports;
  }

  /**
   * Throws a NavigationRefusal when there is no view to show the result in, before any request is
   * sent.
   */
  async run(
    tabId: string,
    command: ReferencesCommand,
    { view }: NavigationSource,
    offset: number,
    current: () => boolean,
    takesFocus: () => boolean,
  ): Promise<void> {
    const presenter = this.#ports.references();
    if (!presenter) throw new NavigationRefusal(t('navigation.notAvailable'));
    // Taken before the first await, so that edits made during the requests can be followed.
    const mark = markText(view);
    // Evaluated anew at each call. If 10 characters were inserted above an offset of 40, the
    // position is worked out for 50. The same tab with a different view counts as closed.
    const origin: Origin = () => {
      const now = this.#ports.capture(tabId);
      if (now?.view !== view) throw new NavigationRefusal(t('referencesView.sourceClosed'));
      return {
        document: now.document,
        position: positionAtOffset(
          view.state.doc,
          Math.min(mark.changesSince().mapPos(offset, 1), view.state.doc.length),
        ),
      };
    };
    if (command === 'references') {
      const result = await this.#search(origin, current);
      if (!current()) return;
      // Only a place without a name and without results gets a mere notice. A name that has no
      // references is still shown, as an empty search in the history.
      if (!result.symbol && result.entries.length === 0) this.#context.notify(t('referencesView.emptyDetail'));
      else presenter.showReferences({ ...result, id: ++this.#lastId }, takesFocus);
      return;
    }
    const session = await this.#prepare(tabId, origin, command === 'type-hierarchy' ? 'type' : 'call');
    // Set before the session is presented, so that the view starts with the outgoing calls.
    if (command === 'outgoing-calls') session.direction = 'outgoing';
    if (current()) presenter.showHierarchy(session, takesFocus);
  }

  typeHierarchyAvailable(tabId: string): boolean {
    const filePath = this.#context.resolve(tabId)?.filePath ?? '';
    const server = languageServerForPathCapability(this.#context.languageServers(), filePath, 'hierarchy');
    // Without a server for the path the answer is no. A server outside the set counts as
    // available, although it may still refuse when asked.
    return server !== null && !WITHOUT_TYPE_HIERARCHY.has(server.id);
  }

  reset(): void {
    this.#ports.references()?.reset();
  }

  /**
   * Finds the references, then reads each file once to get the text of its lines and to tell the
   * kinds apart. Used for the first search and for each rerun.
   */
  async #search(origin: Origin, isCurrent: () => boolean): Promise<ReferenceResult> {
    const { host, paths, workspaceFolders } = this.#context;
    // Read once, so that all three requests speak of the same text and position.
    const place = origin();
    // A failed references request fails the search. For the other two a rejected request becomes
    // an empty list, which leaves the classification with less to go by but keeps the entries.
    const [found, definitions, highlights] = await Promise.all([
      this.#ports.request({ ...place, method: 'textDocument/references' }).then(normalizeLocations),
      // These two only tell the kinds apart.
      this.#ports.request({ ...place, method: 'textDocument/definition' }).then(normalizeLocations, () => []),
      this.#ports.request({ ...place, method: 'textDocument/documentHighlight' }).then(normalizeHighlights, () => []),
    ]);
    const keyOf = ({ line, character }: LspPosition): string => `${line}:${character}`;
    // Keyed by the start alone, which is also how the references are matched below.
    const highlightKinds = new Map(highlights.map(({ range, kind }) => [keyOf(range.start), kind]));
    // Cut before grouping, so no file is read for locations beyond the limit.
    const groups = groupLocations(found.slice(0, MAX_REFERENCE_ENTRIES), host.platform);
    const entries = await mapWithConcurrency(groups, CONCURRENT_FILE_READS, async ({ filePath, locations }) => {
      // Asked before each file, so a search that was replaced stops reading instead of going
      // through the rest.
      if (!isCurrent()) throw cancellation('Search replaced');
      const lines = (await this.#ports.documentText(filePath))?.split('\n');
      // When this is the whole path again, only the base name is tested; a folder called test far
      // above would otherwise mark every file in it.
      const relative = relativeTo(filePath, workspaceFolders());
      // The folders above a project say nothing about its files.
      const inTestFile = isTestFilePath(relative === withSlashes(filePath) ? baseName(filePath) : relative);
      // The highlights were asked for one document only, so their positions mean nothing in other
      // files.
      const isSource = paths.isSame(filePath, place.document.filePath);
      return locations.map(({ range }): ReferenceEntry => {
        const isDeclaration = locationsContainSource(definitions, filePath, range.start, host.platform);
        const highlightKind = isSource ? highlightKinds.get(keyOf(range.start)) : undefined;
        const kind = classifyReference({ inTestFile, isDeclaration, range, lines, highlightKind });
        // The text is empty when the file could not be read or has fewer lines than the range
        // says. The entry is kept all the same.
        return { filePath, range, lineText: lines?.[range.start.line] ?? '', kind };
      });
    });
    // The entries keep the order of the file groups. truncated compares the number before the cut,
    // so exactly MAX_REFERENCE_ENTRIES locations do not count as cut short.
    return {
      symbol: symbolAt(place.document.text, place.position),
      entries: entries.flat(),
      truncated: found.length > MAX_REFERENCE_ENTRIES,
      // The first argument is unused because the result is returned whole at the end. A rerun
      // rejects if the editor is gone, since origin then throws.
      rerun: (_publish, isWanted) => this.#search(origin, isWanted),
    };
  }

  /**
   * Asks for the items at the place and makes a session of them, which sends its later requests
   * through the same ports.
   */
  async #prepare(tabId: string, origin: Origin, kind: HierarchyKind): Promise<HierarchySession> {
    const { platform } = this.#context.host;
    const method = kind === 'call' ? 'textDocument/prepareCallHierarchy' : 'textDocument/prepareTypeHierarchy';
    const place = origin();
    const answer = await this.#ports.request({ ...place, method });
    const unavailable = (): Error => new NavigationRefusal(t('hierarchy.stale'));
    // The answer's positions belong to the text that was sent. If that was edited meanwhile they
    // may point elsewhere, so the command is refused; if the editor was closed, origin itself
    // throws.
    if (origin().document.text !== place.document.text) throw unavailable();
    const session = createHierarchySession(
      {
        platform,
        // Looked up at each call, so the session gets the document as it is then, or null when the
        // tab can't be captured.
        document: () => this.#ports.capture(tabId)?.document ?? null,
        unavailable,
        request: (params) => this.#ports.request(params),
      },
      kind,
      admittedEntries(answer, MAX_HIERARCHY_ITEMS, (value) => hierarchyNode(value, platform)),
    );
    // Makes a whole new session from the present place of the name instead of changing this one.
    session.rerun = () => this.#prepare(tabId, origin, kind);
    return session;
  }
}
