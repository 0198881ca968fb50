/*
 * Takes questions about the name at an offset from keys, menu and links, sends them to the
 * language server and shows the answer. Each question runs through `SymbolNavigation`, which hands
 * it the captured editor and document, a check whether it is still current and one whether it may
 * take the keyboard. The currency check has to follow each wait, before anything is shown.
 * `#askAt` and `#request` turn an offset into a request and a failed answer into a thrown error,
 * and `#showLocationResult` chooses between jump and list. Call and type hierarchies and the
 * References view are left to `ReferencesNavigation`.
 */
import './navigation.css';
import type { Extension } from '@codemirror/state';
import { EditorView, keymap } from '@codemirror/view';
import { t } from '#contracts/shared/i18n/translation.ts';
import { normalizeSelectionRanges } from '#contracts/shared/lsp/items.ts';
import { MAX_SELECTION_POSITIONS } from '#contracts/shared/lsp/limits.ts';
import type { LspRange } from '#contracts/shared/lsp/protocol.ts';
import { isLspCancellation, LSP_METHOD_NOT_FOUND, type LspRequestParams } from '#contracts/shared/lsp/records.ts';
import { pathOfFileUri } from '#core/shared/files/file-uri.ts';
import type { MenuEntry } from '../../../ui/menus/context-menu.ts';
import { relativeTo } from '../../../ui/palette/paths.ts';
import { offsetOf, positionAtOffset } from '../base/text/positions.ts';
import type { CodeContext, CodeNavigation, PeekOptions } from '../code/contract.ts';
import { selectionRangeProvider, type NavigationMethod, type SelectionChains } from '../contract.ts';
import type { LanguageDocumentSync } from '../language-services/document-sync.ts';
import { errorFromFailure, serverReason } from '../language-services/synced-documents.ts';
import type { ReferencesCommand, ReferencesPresenter, SymbolMethod } from './contract.ts';
import { cancellation, reportNavigationFailure } from './failures.ts';
import { applyHighlights, AutomaticHighlights } from './highlights.ts';
import { MAX_LISTED_LOCATIONS } from './limits.ts';
import { locationsContainSource, normalizeLocations, type LspLocation } from './locations.ts';
import { METHOD_LABEL, navigationMenuItems, peekKeymap } from './navigation-menu.ts';
import { PeekController } from './peek/peek-controller.ts';
import { peekDocumentPorts } from './peek/peek-documents.ts';
import { ReferencesNavigation } from './references/references-navigation.ts';
import { anchorFor, NavigationResultPanel, type PanelAnchor } from './result-panel.ts';
import { SymbolNavigation, type NavigationSource } from './symbol-navigation.ts';

export interface NavigationOwners {
  /**
   * Null while there is no view to show references in.
   */
  references(): ReferencesPresenter | null;
  /** Renaming, fixing and formatting, for the editor's menu. */
  editingMenuItems(tabId: string, offset: number): readonly MenuEntry[];
}

/** Answers what a person asks about the name at a place: by a jump, a list, a peek or in the References view. */
export class CodeNavigationController implements CodeNavigation {
  readonly peekView: PeekController;
  readonly #context: CodeContext;
  readonly #sync: LanguageDocumentSync;
  readonly #owners: NavigationOwners;
  readonly #symbols: SymbolNavigation;
  readonly #referencesView: ReferencesNavigation;
  readonly #highlights: AutomaticHighlights;
  readonly #panel = new NavigationResultPanel();

  constructor(context: CodeContext, sync: LanguageDocumentSync, owners: NavigationOwners) {
    const peekDocuments = peekDocumentPorts(context);
    this.#context = context;
    this.#sync = sync;
    this.#owners = owners;
    this.#highlights = new AutomaticHighlights(context, sync);
    this.peekView = new PeekController(context, peekDocuments);
    this.#symbols = new SymbolNavigation({
      paths: context.paths,
      capture: (tabId) => this.#capture(tabId),
      async ready({ filePath }) {
        // The server has to know the document before it is asked about it.
        await sync.whenOpen(filePath);
        // Any other failure is of a server that died, which the question brings back.
        const failure = sync.isAutomaticallyBlocked(filePath) && sync.unavailable(filePath);
        if (failure) throw errorFromFailure(failure);
      },
      report: (error) => reportNavigationFailure(context.notify, error),
    });
    this.#referencesView = new ReferencesNavigation(context, {
      references: () => owners.references(),
      capture: (tabId) => this.#capture(tabId),
      request: (params) => this.#request(params),
      documentText: async (filePath) =>
        peekDocuments.openEditor(filePath)?.getDoc() ?? peekDocuments.readFile(filePath),
    });
  }

  extensionsFor(tabId: string): Extension {
    // Both calls stand in an array so that both are made: with `||`, a cancelled question would
    // leave the peek open. The key counts as used if either had something to end.
    const cancel = (): boolean => [this.#symbols.cancel(), this.peekView.close()].includes(true);
    return [
      keymap.of(peekKeymap((method, offset) => void this.peek(tabId, method, offset), cancel)),
      selectionRangeProvider.of((offsets) => this.selectionRanges(tabId, offsets)),
      EditorView.updateListener.of(({ view, selectionSet, docChanged }) => {
        // A moved cursor always asks anew. A change of the text does so only in the editor with
        // the keyboard, so edits from elsewhere start no requests.
        if (selectionSet || (docChanged && view.hasFocus)) this.#highlights.schedule(tabId);
      }),
    ];
  }

  navigate(tabId: string, method: SymbolMethod, offset: number): Promise<void> {
    // These two need an item of the hierarchy first, so they don't go to the server with a bare
    // position.
    if (method === 'callHierarchy/incomingCalls') return this.runReferencesCommand(tabId, 'incoming-calls', offset);
    if (method === 'callHierarchy/outgoingCalls') return this.runReferencesCommand(tabId, 'outgoing-calls', offset);
    return this.#symbols.run(tabId, `navigate:${method}:${offset}`, async (source, current, takesFocus) => {
      // The automatic request would replace this one.
      if (method === 'textDocument/documentHighlight') this.#highlights.cancel();
      const answer = await this.#askAt(source, method, offset);
      // Preparing a call hierarchy yields nothing to show by itself, so its answer ends here.
      if (!current() || method === 'textDocument/prepareCallHierarchy') return;
      if (method === 'textDocument/documentHighlight') {
        // The server has just answered, so an earlier failure no longer keeps the automatic
        // highlights off for this file.
        this.#sync.disabledAutoHighlights.delete(this.#context.paths.comparable(source.document.filePath));
        const count = applyHighlights(this.#context.resolve(tabId)!.handle, answer);
        if (count === 0) this.#context.notify(t('navigation.noResults'));
      } else this.#showLocationResult(method, normalizeLocations(answer), anchorFor(source.view, offset), takesFocus);
    });
  }

  peek(
    tabId: string,
    method: NavigationMethod,
    offset: number,
    { includeDeclaration }: PeekOptions = {},
  ): Promise<void> {
    return this.#symbols.run(
      tabId,
      `peek:${method}:${offset}:${includeDeclaration}`,
      async (source, current, takesFocus) => {
        // Without a choice, `includeDeclaration` stays undefined and `#askAt` leaves it out of the
        // request.
        const locations = normalizeLocations(await this.#askAt(source, method, offset, includeDeclaration));
        if (!current()) return;
        if (locations.length === 0) this.#context.notify(t('navigation.noResults'));
        else {
          const { view, document } = source;
          const request = { source: view, sourcePath: document.filePath, offset, method, locations };
          // Whether the peek may have the keyboard is asked now, not at the start: the person may
          // have gone elsewhere during the wait.
          this.peekView.show({ ...request, takesFocus: takesFocus() });
        }
      },
    );
  }

  /** A use leads to its declaration, and a declaration to its uses. */
  followHyperlink(tabId: string, offset: number): Promise<void> {
    // Asks up to three questions in turn, each only while the link is still current. On a use, the
    // first answer lies elsewhere and is opened. On the declaration itself, the answer contains
    // the cursor, so the uses are asked for instead.
    return this.#symbols.run(tabId, `hyperlink:${offset}`, async (source, current, takesFocus) => {
      const { view, document } = source;
      const position = positionAtOffset(view.state.doc, offset);
      let method: NavigationMethod = 'textDocument/declaration';
      // A server that doesn't know this method counts as one without an answer, which leads on to
      // the definition.
      let locations = normalizeLocations(await this.#askAt(source, method, offset).catch(nothingIfUnsupported));
      if (current() && locations.length === 0) {
        method = 'textDocument/definition';
        locations = normalizeLocations(await this.#askAt(source, method, offset).catch(nothingIfUnsupported));
      }
      // Needs the final locations of the two steps above, since either method may lead back to the
      // cursor.
      if (current() && locationsContainSource(locations, document.filePath, position, this.#context.host.platform)) {
        method = 'textDocument/references';
        // The declaration is left out because the cursor is already there. A failure isn't caught
        // here: no further method is left to try.
        locations = normalizeLocations(await this.#askAt(source, method, offset, false));
      }
      if (current()) this.#showLocationResult(method, locations, anchorFor(view, offset), takesFocus);
    });
  }

  runReferencesCommand(tabId: string, command: ReferencesCommand, offset: number): Promise<void> {
    return this.#symbols.run(tabId, `${command}:${offset}`, (source, current, takesFocus) =>
      this.#referencesView.run(tabId, command, source, offset, current, takesFocus),
    );
  }

  typeHierarchyAvailable(tabId: string): boolean {
    return this.#referencesView.typeHierarchyAvailable(tabId);
  }

  /** Null leaves the growing of a selection to the grammar. */
  async selectionRanges(tabId: string, offsets: readonly number[]): Promise<SelectionChains | null> {
    // Too many cursors are not sent at all.
    const source = offsets.length > MAX_SELECTION_POSITIONS ? null : this.#capture(tabId);
    if (!source || this.#sync.isAutomaticallyBlocked(source.document.filePath)) return null;
    // Kept across the wait, so that the answer's positions are turned into offsets of the text
    // they were asked about.
    const { doc } = source.view.state;
    const extra = { positions: offsets.map((offset) => positionAtOffset(doc, offset)) };
    // Sent directly rather than through `#request`, because a failure should not be reported here:
    // it gives null like a missing answer.
    const answer = await this.#sync.send({ method: 'textDocument/selectionRange', document: source.document, extra });
    const chains = answer.ok ? normalizeSelectionRanges(answer.value, offsets.length) : null;
    const spanOf = ({ start, end }: LspRange) => ({ from: offsetOf(doc, start), to: offsetOf(doc, end) });
    return chains?.map((chain) => chain.map(spanOf)) ?? null;
  }

  menuItems(tabId: string, offset: number): readonly MenuEntry[] {
    const target = this.#context.resolve(tabId);
    if (!target) return [];
    // `lineAt` counts from 1, the test items from 0.
    const ofLine = this.#context.testMenuItems(target.filePath, target.handle.view.state.doc.lineAt(offset).number - 1);
    // Without a language there is no server to ask, but the line may still have tests to offer.
    if (this.#sync.languageOf(tabId) === null) return ofLine;
    const rows = navigationMenuItems({
      platform: this.#context.host.platform,
      keybindings: this.#context.settings().keybindings,
      hasTypeHierarchy: this.typeHierarchyAvailable(tabId),
      editingMenuItems: this.#owners.editingMenuItems(tabId, offset),
      navigate: (method) => void this.navigate(tabId, method, offset),
      peek: (method) => void this.peek(tabId, method, offset),
      runReferencesCommand: (command) => void this.runReferencesCommand(tabId, command, offset),
    });
    // The separator appears just when rows follow it.
    return ofLine.length > 0 ? [...rows, 'sep', ...ofLine] : rows;
  }

  scheduleHighlights(tabId: string): void {
    // Tabs in the background are passed over, so they cost no requests.
    if (this.#context.activeTab()?.id === tabId) this.#highlights.schedule(tabId);
  }

  documentClosed(filePath: string): void {
    // Ends just the question about this file; without a path, as in `#end`, the call isn't tied to
    // one.
    this.#symbols.cancel(filePath);
    this.peekView.closeFor(filePath);
  }

  /**
   * Unlike `dispose`, this also empties the References view, since the controller goes on being
   * used.
   */
  reset(): void {
    this.#end();
    this.#referencesView.reset();
  }

  refreshLabels(): void {
    this.#panel.refreshLabels();
    this.peekView.refreshLabels();
  }

  async dispose(): Promise<void> {
    this.#end();
  }

  /**
   * Questions are cancelled before the panels close, so that a late answer doesn't open one again.
   */
  #end(): void {
    this.#symbols.cancel();
    this.#highlights.cancel();
    this.#panel.close();
    this.peekView.close();
  }

  /**
   * A tab without a synced document gives null. Otherwise the view and document are taken
   * together, so that position and file belong to one another.
   */
  #capture(tabId: string): NavigationSource | null {
    const document = this.#sync.documentContext(tabId);
    return document && { view: this.#context.resolve(tabId)!.handle.view, document };
  }

  #askAt(
    { view, document }: NavigationSource,
    method: SymbolMethod,
    offset: number,
    includeDeclaration?: boolean,
  ): Promise<unknown> {
    // Read from the view when the question is sent, so a second question in a row uses the text as
    // it is by then.
    const position = positionAtOffset(view.state.doc, offset);
    // False from the server's caller is a choice too, hence the comparison with undefined. For
    // other methods the option is dropped, and spreading `false` adds no property.
    const hasChoice = method === 'textDocument/references' && includeDeclaration !== undefined;
    return this.#request({ method, document, position, ...(hasChoice && { extra: { includeDeclaration } }) });
  }

  /** Rejects for anything but a value. */
  async #request(params: LspRequestParams): Promise<unknown> {
    // Other files' places are told in the texts that the servers hold.
    this.#sync.flushPendingChanges();
    // `send` doesn't throw for a refused request but answers with `ok` false, which the lines
    // below turn into errors.
    const answer = await this.#sync.send(params);
    if (answer.ok) return answer.value;
    // Becomes an AbortError, which `reportNavigationFailure` passes over in silence.
    if (isLspCancellation(answer)) throw cancellation(answer.error);
    // Just the text is replaced by one that names the reason for this method; the failure's other
    // fields go along.
    throw errorFromFailure({ ...answer, error: serverReason(params.method, answer.error) });
  }

  #showLocationResult(
    method: NavigationMethod,
    locations: readonly LspLocation[],
    anchor: PanelAnchor,
    takesFocus: () => boolean,
  ): void {
    const { host, notify, openLocation, workspaceFolders } = this.#context;
    if (locations.length === 0) return notify(t('navigation.noResults'));
    // The list is cut before places outside files are dropped, so it can end up shorter than the
    // limit.
    const entries = locations.slice(0, MAX_LISTED_LOCATIONS).flatMap(({ uri, range }) => {
      const filePath = pathOfFileUri(uri, host.platform);
      if (filePath === null) return [];
      const text = `${relativeTo(filePath, workspaceFolders())}:${range.start.line + 1}:${range.start.character + 1}`;
      const open = (activate?: boolean): void =>
        this.#context.runBackground('open location', () => openLocation(filePath, range, activate));
      return [{ text, tooltip: filePath, open }];
    });
    // There were answers, but none of them lies in a file that can be opened, which is told apart
    // from no result.
    if (entries.length === 0) return notify(t('navigation.nonFileLocation'), true);
    // A single place is opened at once. A single reference still gets the list, because a person
    // who asks for uses wants to see how many there are.
    if (locations.length === 1 && method !== 'textDocument/references') return entries[0]!.open(takesFocus());
    // It closes when it loses the keyboard.
    if (!takesFocus()) return;
    // A function, so that `refreshLabels` can have the title in a new language. It counts all
    // places, also those beyond the limit.
    const title = (): string => `${t(METHOD_LABEL[method])} · ${locations.length}`;
    // The last argument is how many places were cut: 2500 locations give 500, and 100 give a
    // negative number, which means none.
    this.#panel.show(anchor, title, entries, locations.length - MAX_LISTED_LOCATIONS);
  }
}

/**
 * Serves the steps of `followHyperlink` that have another method to fall back on. Cancellations
 * and all other errors are thrown on, so they still end the question.
 */
function nothingIfUnsupported(error: unknown): null {
  if ((error as { code?: unknown }).code === LSP_METHOD_NOT_FOUND) return null;
  throw error;
}
