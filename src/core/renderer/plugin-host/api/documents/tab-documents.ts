/** The files that are open inside one root: a plugin may list them, and have them be another set. Unsaved text stays. */
import { mintPluginRefHandle, type PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import { rootRelativeSegments } from '#contracts/plugin-api/services/root-relative.ts';
import { isRecord } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import { sha256Hex } from '#contracts/shared/json/sha256.ts';
import { utf8Length } from '#contracts/shared/json/utf8.ts';
import { REF_CAPACITY_EXHAUSTED, type PluginRefRegistry } from '../ref-registry.ts';
import { mintDocumentRefPage, type DocumentRefPayload, type DocumentRefRecord } from './document-refs.ts';
import {
  PLUGIN_TAB_REF_LIMITS,
  reserveTabRefs,
  sweepTabRefs,
  tabRefusal,
  type TabFact,
  type WorkbenchTabs,
} from './tab-refs.ts';

export const PLUGIN_TAB_DOCUMENT_LIMITS = Object.freeze({
  reconcilePaths: 256,
  reconcileBytes: 128 * 1024,
  pageItems: 128,
  cursors: 16,
  cursorTtlMs: 30_000,
});

/** The host checks that the root is the plugin's, and that a path stays inside it. */
export interface TabDocumentsHost {
  facts(): readonly TabFact[];
  rootLocation(root: PluginRef): Promise<string>;
  resolveIn(root: PluginRef, relativePath: string): Promise<string>;
  /** Undefined while the file's editor has not loaded. */
  documentRevision?(location: string): number | undefined;
}

export interface RootDocument {
  readonly tab: TabFact;
  readonly location: string;
  readonly path: string;
}

/**
 * The root itself joins to an empty text and so comes out as undefined, just like a path that
 * `rootRelativeSegments` does not accept.
 */
function relativePathOf(path: unknown): string | undefined {
  return rootRelativeSegments(path)?.join('/') || undefined;
}

/**
 * Gives the file tabs under the root in tab order, each by its path from the root with forward
 * slashes. `location` keeps the tab's own spelling, which is what `documentRevision` is later
 * asked with.
 */
export function documentsIn(facts: readonly TabFact[], rootLocation: string): RootDocument[] {
  const { coreDocuments } = PLUGIN_TAB_REF_LIMITS;
  // Ends in exactly one slash, so that the root `/work/app` does not take in `/work/app2/a.ts`.
  // `C:\work\` becomes `C:/work/`.
  const prefix = rootLocation.replaceAll('\\', '/').replace(/\/*$/, '/');
  const documents = new Map<string, RootDocument>();
  for (const tab of rootLocation === '' ? [] : facts) {
    const { kind, ownerPluginId, filePath: location } = tab;
    if (kind !== 'file' || ownerPluginId !== undefined || !location?.replaceAll('\\', '/').startsWith(prefix)) continue;
    const path = relativePathOf(location.replaceAll('\\', '/').slice(prefix.length));
    // When two tabs show one path, the first stands for it, and the second is neither listed nor
    // closed by a reconcile.
    if (path !== undefined && !documents.has(path)) documents.set(path, { tab, location, path });
  }
  // 512 documents pass and 513 are refused; the list is not cut, because a reconcile would then
  // compare against a part of the layout.
  if (documents.size > coreDocuments)
    throw tabRefusal(REF_CAPACITY_EXHAUSTED, `more than ${coreDocuments} documents are open in this root`);
  return [...documents.values()];
}

/**
 * Depends on the paths, their order and which tab is active. Opening, closing, moving or
 * activating a document therefore changes it, while a title or unsaved text does not.
 */
export function layoutRevisionOf(documents: readonly RootDocument[]): string {
  return sha256Hex(JSON.stringify(documents.map(({ path, tab }) => [path, tab.active])));
}

/**
 * `offset` is where the following page starts. The other members tie the cursor to one root, one
 * layout and a moment after which it is void.
 */
interface ListingCursor {
  readonly offset: number;
  readonly location: string;
  readonly layoutRevision: string;
  readonly expiresAt: number;
}

/**
 * Keyed weakly by registry, so that cursors are not shared between registries and go when theirs
 * does.
 */
const cursorTables = new WeakMap<PluginRefRegistry, Map<string, ListingCursor>>();

/**
 * Drops the expired cursors and then all but the newest 16, which works because a Map keeps the
 * order of insertion. The table is trimmed before the caller adds a cursor to it.
 */
function liveCursors(registry: PluginRefRegistry, now: number): Map<string, ListingCursor> {
  const live = [...(cursorTables.get(registry) ?? [])].filter(([, { expiresAt }]) => expiresAt > now);
  const table = new Map(live.slice(-PLUGIN_TAB_DOCUMENT_LIMITS.cursors));
  cursorTables.set(registry, table);
  return table;
}

/** One page. `next` leads to the following one, for as long as the root's documents stay as they are. */
export async function listTabDocuments(
  registry: PluginRefRegistry,
  host: TabDocumentsHost,
  root: PluginRef,
  cursor?: string,
) {
  const { pageItems, cursorTtlMs } = PLUGIN_TAB_DOCUMENT_LIMITS;
  const location = await host.rootLocation(root);
  const documents = documentsIn(host.facts(), location);
  const layoutRevision = layoutRevisionOf(documents);
  const cursors = liveCursors(registry, Date.now());
  // Without a cursor the place is built from the present layout, so it passes the check below. An
  // unknown or expired cursor gives undefined and is refused there as stale. A cursor is not used
  // up by reading: its page can be asked for again until it expires.
  const place = cursor === undefined ? { offset: 0, location, layoutRevision } : cursors.get(cursor);
  if (place?.location !== location || place.layoutRevision !== layoutRevision) {
    throw tabRefusal('layout_revision_stale', 'the documents of this root changed since that revision was read');
  }
  sweepTabRefs(registry, host.facts());
  // With 300 documents the pages start at 0, 128 and 256. On the third, `offset` is 384, which is
  // past the end, so `next` is null.
  const offset = place.offset + pageItems;
  const items = itemsOf(documents.slice(place.offset, offset), registry, host);
  const next = offset < documents.length ? mintPluginRefHandle() : null;
  if (next !== null) cursors.set(next, { offset, location, layoutRevision, expiresAt: Date.now() + cursorTtlMs });
  return { items, layoutRevision, next };
}

/**
 * The tab refs are reserved first and published only after the document refs have been made, so a
 * failure in between publishes no tab ref.
 */
function itemsOf(page: readonly RootDocument[], registry: PluginRefRegistry, host: TabDocumentsHost) {
  const reservation = reserveTabRefs(
    registry,
    page.map(({ tab }) => ({ tabId: tab.id, kind: 'document' })),
  );
  try {
    const documents = documentRefsOf(page, registry, host);
    const tabs = reservation.publish();
    return page.map(({ tab, location, path }) => {
      const document = documents.get(location);
      // Undefined for a file whose editor has not loaded; spreading it adds nothing, so the item
      // then lacks both members.
      const held = document && { document: document.dto, documentRevision: document.payload.revision };
      return { ref: tabs.get(tab.id)!.dto, path, active: tab.active, ...held };
    });
  } finally {
    reservation.cancel();
  }
}

/** A ref that still holds is answered again and a stale one is closed, so that listing often exhausts nothing. */
export function documentRefsOf(
  files: readonly { readonly location: string }[],
  registry: PluginRefRegistry,
  host: Pick<TabDocumentsHost, 'documentRevision'>,
): ReadonlyMap<string, DocumentRefRecord> {
  // Keyed by location, so a file given twice gets one ref.
  const revisions = new Map(files.map(({ location }) => [location, host.documentRevision?.(location)]));
  const held = new Map<string, DocumentRefRecord>();
  for (const record of registry.records.values()) {
    if (record.kind !== 'DocumentRef') continue;
    const { source, delegated, path, revision } = record.payload as DocumentRefPayload;
    // Leaves alone the refs of other sources, delegated ones, and those of files that this call
    // did not ask about.
    if (source !== 'core-file' || delegated || !revisions.has(path)) continue;
    // A ref at revision 4 is kept while the editor is at 4 and closed once it is at 5. It is also
    // closed when the editor reports no revision.
    if (revisions.get(path) === revision) held.set(path, record as DocumentRefRecord);
    else registry.close('DocumentRef', record.handle);
  }
  // What remains to be minted: files with a known revision and no ref that still holds.
  const fresh = [...revisions].flatMap(([path, revision]) =>
    revision === undefined || held.has(path) ? [] : { path, revision },
  );
  for (const record of mintDocumentRefPage(registry, fresh)) held.set(record.payload.path, record);
  return held;
}

/**
 * Checks the whole spec before a tab is touched. An empty list with a null active path is valid,
 * and asks for every document of the root to be closed.
 */
export function reconcileSpec(spec: unknown): { readonly paths: readonly string[]; readonly active: string | null } {
  const { reconcilePaths, reconcileBytes } = PLUGIN_TAB_DOCUMENT_LIMITS;
  const refuse = (sentence: string): never => {
    throw tabRefusal('tabs_reconcile_invalid', sentence);
  };
  const { openRelativePaths: given, activeRelativePath } = isRecord(spec)
    ? spec
    : refuse('the spec is { openRelativePaths, activeRelativePath }');
  const list: readonly unknown[] =
    Array.isArray(given) && given.length <= reconcilePaths ? given : refuse(`at most ${reconcilePaths} paths`);
  // Paths are put into one form first, so that the duplicate test and the search for the active
  // path compare like with like.
  const paths = list.map((path) => relativePathOf(path) ?? refuse('every path is a location inside the root'));
  if (new Set(paths).size < paths.length) refuse('a path appears twice');
  const active =
    activeRelativePath === null
      ? null
      : (relativePathOf(activeRelativePath) ?? refuse('the active path is a location inside the root or null'));
  if (active !== null && !paths.includes(active)) refuse('the active path is one of the paths');
  // Measures the normalised paths as JSON in UTF-8 bytes, not the object that the plugin passed
  // in.
  if (utf8Length(JSON.stringify([paths, active])) > reconcileBytes)
    refuse('the spec is larger than a reconcile carries');
  return { paths, active };
}

export async function reconcileTabDocuments(
  host: TabDocumentsHost,
  port: Pick<WorkbenchTabs, 'confirmDirtyDocuments' | 'closeWorkbenchTab' | 'openWorkbenchFile'>,
  root: PluginRef,
  expected: unknown,
  spec: unknown,
) {
  const { paths, active } = reconcileSpec(spec);
  const rootLocation = await host.rootLocation(root);
  // All paths are resolved before anything is asked or closed, so one refused path leaves the tabs
  // as they were. The map leads from relative path to location.
  const wanted = new Map(
    await Promise.all(paths.map(async (path) => [path, await host.resolveIn(root, path)] as const)),
  );
  // Reads the tabs anew at each call, because they may change during any of the awaits below.
  const read = (): RootDocument[] => documentsIn(host.facts(), rootLocation);
  const assertUnchanged = (since: string): void => {
    // `expected` comes unchecked; a value that is not the revision's exact text simply fails the
    // comparison.
    if (layoutRevisionOf(read()) !== expected)
      throw tabRefusal('layout_revision_stale', `the documents of this root changed ${since}`);
  };
  assertUnchanged('since that revision was read');
  const current = read();
  const unwanted = current.filter(({ path }) => !wanted.has(path));
  const dirtyCount = unwanted.filter(({ tab }) => tab.dirty).length;
  // The person is asked only when a document to be closed has unsaved text. Cancelling returns
  // before any tab has been opened or closed.
  if (dirtyCount > 0 && (await port.confirmDirtyDocuments(dirtyCount)) === 'cancel') {
    return { opened: 0, closed: 0, kept: current.length, cancelled: true, layoutRevision: layoutRevisionOf(read()) };
  }
  // The person may have opened, closed or switched tabs while being asked, and `unwanted` would
  // then be out of date.
  assertUnchanged('while the confirm was open');

  const factOf = (tabId: string): TabFact | undefined => host.facts().find(({ id }) => id === tabId);
  let closed = 0;
  for (const { tab } of unwanted) {
    // Looked up again right before each close, since earlier closes were awaited. A tab that has
    // gone or has unsaved text is passed over. With 5 open, 3 unwanted and 1 of those dirty, 2 are
    // closed and 3 kept.
    if (factOf(tab.id)?.dirty !== false) continue;
    await port.closeWorkbenchTab(tab.id);
    // A close may be declined, so it counts only once the tab is no longer among the facts.
    if (!factOf(tab.id)) closed++;
  }
  const missing = [...wanted].filter(([path]) => !current.some((document) => document.path === path));
  for (const [, location] of missing) await port.openWorkbenchFile(location);
  // Comes last, so that the other files are opened before it, and runs even if the file is open
  // already. The lookup cannot miss: `reconcileSpec` admits only an active path that is in the
  // list.
  if (active !== null) await port.openWorkbenchFile(wanted.get(active)!);
  return {
    opened: missing.length,
    closed,
    kept: current.length - closed,
    cancelled: false,
    layoutRevision: layoutRevisionOf(read()),
  };
}
