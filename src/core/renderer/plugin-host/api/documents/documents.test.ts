/*
 * Checks how plugins reach documents, tabs and files of the host through refs, and what is cleaned
 * up when something changes halfway. The tests run real registries against small fakes that record
 * calls or keep a list of tabs. Several fakes change the world from inside a call, by disposing
 * the registry, raising a revision or opening a tab, because the code under test must notice what
 * happened while it was waiting.
 */
import { createHash } from 'node:crypto';
import { expect, test } from 'vitest';
import { createPluginRefApplicationBudget } from '../ref-budget.ts';
import { PluginRefRegistry } from '../ref-registry.ts';
import * as documents from './document-refs.ts';
import { CHUNK_BYTES, publishEditorSnapshot, type GeneratedResourceApi } from './generated-resources.ts';
import { listTabDocuments, reconcileSpec, reconcileTabDocuments } from './tab-documents.ts';
import { boundedTitle, closeTabRef, listTabRefs, type TabFact } from './tab-refs.ts';
import { pickBoundTransferSource } from './transfer-sources.ts';

/**
 * A fresh budget per registry, so no test runs into the capacity used by another. What closers
 * throw is ignored here.
 */
const registryOf = (id = 'a') => new PluginRefRegistry(id, createPluginRefApplicationBudget(), () => undefined);
/**
 * Plays the root of the tab listings as well as the file or resource that the fake host answers
 * with.
 */
const HOST_REF = { handle: 'h'.repeat(43), revision: 'r'.repeat(43) };

test.each([
  ['read', 'read', true],
  ['read', 'write', false],
  ['write', 'read', true],
  ['write', 'write', true],
  ['identity-only', 'read', false],
] as const)('a "%s" child of a document used to %s: %s; it ends with its source', (mode, use, isServed) => {
  const [source, receiver] = [registryOf(), registryOf('b')];
  const parent = documents.mintDocumentRef(source, '/p/a', 3).dto;
  const child = documents.deriveDocumentRefChild(source, parent, receiver, mode).dto;
  // `revision` is what the receiver's editor reports now; the child was taken at 3.
  const resolve = (revision: number) => () => documents.resolveDocumentRef(receiver, child, () => revision, use);
  if (isServed) expect(resolve(3)()).toBe('/p/a');
  // At revision 4 a child without authority still hears about the missing authority, as that is
  // checked before staleness.
  expect(resolve(4)).toThrow(isServed ? 'document_revision_stale' : 'service_ref_write_not_permitted');
  expect(() => documents.deriveDocumentRefChild(receiver, child, source, mode)).toThrow('service_ref_redelegation');
  // Releasing the parent closes the child in the other registry, so even the matching revision no
  // longer helps.
  source.release('DocumentRef', parent);
  expect(resolve(3)).toThrow('invalid_document_ref');
});

// The range is sealed at time 0, so the third column is its age. In the second row both counts
// have moved, and the document is the one reported.
test.each([
  [1, 1, documents.PLUGIN_SELECTION_REF_TTL_MS + 1, 'selection_expired'],
  [2, 2, 0, 'document_revision_stale'],
  [1, 2, 0, 'selection_moved'],
])('a selection at revision %i, caret %i, after %i ms: %s', (revision, selectionRevision, now, code) => {
  const registry = registryOf();
  const { dto } = documents.mintSelectionRef(
    registry,
    { path: '/a', from: 1, to: 2, revision: 1, selectionRevision: 1 },
    0,
  );
  expect(() => documents.resolveSelectionRef(registry, dto, () => ({ revision, selectionRevision }), now)).toThrow(
    code,
  );
});

test('a Markdown rule reads only inside one range that it matched', () => {
  const registry = registryOf();
  const payload = {
    text: 'abcdefgh',
    ranges: [
      { from: 0, to: 3 },
      { from: 5, to: 8 },
    ],
  };
  const { dto } = registry.mint('ResourceRef', (handle, revision) => ({ dto: { handle, revision }, payload }));
  expect(documents.readMarkdownSourceRange(registry, dto, 5, 8)).toBe('fgh');
  // Both 2 and 6 fall in a matched range, but not in the same one, so the gap between them stays
  // unread.
  expect(() => documents.readMarkdownSourceRange(registry, dto, 2, 6)).toThrow('resource_range_not_granted');
});

test('a pick for a plugin that stopped meanwhile leaves no file open in the host', async () => {
  const registry = registryOf();
  const closed: unknown[] = [];
  const api = {
    pickFileTarget: async () => HOST_REF,
    // The plugin stops between the pick and its description, when the host has already opened the
    // file. The pick must reject and also close that target.
    describePickedFile: async () => (registry.dispose(), {}),
    closeFileTarget: async (ref: unknown) => closed.push(ref),
  };
  const slot = { sidecarId: 's', operationId: 'o', slotId: 'f' };
  await expect(pickBoundTransferSource(api, registry, slot, 'call', 'p')).rejects.toThrow('closed');
  expect(closed).toEqual([HOST_REF]);
});

// What has to be undone depends on the moment: before sealing the ticket is aborted, after it the
// finished resource is closed. The empty moment matches no step, so the first row runs
// undisturbed.
test.each([
  ['nothing', '', 'begin append append seal'],
  ['a key', 'append', 'begin append append abort'],
  ['a key', 'seal', 'begin append append seal close'],
  ['the stop', 'seal', 'begin append append seal close'],
])('a snapshot that meets %s at "%s": %s', async (what, moment, steps) => {
  const registry = registryOf();
  // The Cyrillic letter takes two bytes in UTF-8, so the repeated part fills one chunk exactly and
  // the lone surrogate goes into a second: hence two appends. The surrogate also checks that the
  // digest treats malformed text as Node's encoder does, which writes a replacement character.
  const text = `${'я'.repeat(CHUNK_BYTES / 2)}\ud800`;
  const seen: string[] = [];
  let revision = 0;
  const step = async (name: string): Promise<void> => {
    seen.push(name);
    // The disturbance strikes during the step, before its promise resolves, so the publisher can
    // only see it by looking again afterwards.
    if (name === moment && what === 'a key') revision++;
    else if (name === moment) registry.dispose();
  };
  const api: GeneratedResourceApi = {
    beginEditorSnapshot: () => step('begin').then(() => 'ticket'),
    appendEditorSnapshot: () => step('append'),
    async sealEditorSnapshot(_ticket, digest) {
      expect(digest).toBe(`sha256:${createHash('sha256').update(text).digest('hex')}`);
      return step('seal').then(() => HOST_REF);
    },
    abortEditorSnapshot: () => step('abort'),
    closeResource: () => step('close'),
  };
  const editor = { revisionOf: () => revision, readAt: () => text };
  const outcome = await publishEditorSnapshot('/a', editor, { registry, api, principal: 'p' }).catch(() => null);
  expect([seen.join(' '), outcome]).toEqual([steps, moment ? null : HOST_REF]);
  // Only a successful snapshot keeps a live handle; a failed one must give its place back.
  expect(registry.hasLiveCapacityHandle).toBe(!moment);
});

/**
 * A small tab host. A name ending in "*" opens as a file with unsaved text, and `answer` is what
 * the person says to the confirm.
 */
function workbench(paths: readonly string[], answer: () => 'keep' | 'cancel' = () => 'keep') {
  const fileOf = (name: string): TabFact => {
    const filePath = name.replace('*', '');
    return { id: filePath, kind: 'file', title: '', filePath, dirty: name.endsWith('*'), active: false };
  };
  const tabs = {
    open: paths.map(fileOf),
    facts: () => tabs.open,
    rootLocation: async () => '/p',
    resolveIn: async (_root: unknown, path: string) => `/p/${path}`,
    documentRevision: () => 0,
    activateWorkbenchTab: () => true,
    confirmDirtyDocuments: async () => answer(),
    // A dirty tab stays in the list, as if the person had kept it.
    closeWorkbenchTab: async (id: string) => (tabs.open = tabs.open.filter((tab) => tab.id !== id || tab.dirty)),
    openWorkbenchFile: async (path: string) => tabs.open.some(({ id }) => id === path) || tabs.open.push(fileOf(path)),
  };
  return tabs;
}

// The wanted set is "a" and "new" under /p. On "keep", "new" is opened and "b" closed, while "a"
// and the unsaved file make up the 2 kept; /other/x lies outside the root and is not counted. On
// "cancel" nothing moves and all three under the root are kept.
test.each([
  ['keep', { opened: 1, closed: 1, kept: 2, cancelled: false }, '/p/a /p/unsaved /other/x /p/new'],
  ['cancel', { opened: 0, closed: 0, kept: 3, cancelled: true }, '/p/a /p/b /p/unsaved /other/x'],
  ['open a file', null, '/p/a /p/b /p/unsaved /other/x /p/mine'],
])('a set of tabs is restored, and asked about unsaved text the person says "%s"', async (answer, result, left) => {
  const tabs = workbench(['/p/a', '/p/b', '/p/unsaved*', '/other/x'], () => {
    // The row without a result opens a file while the confirm is up. The layout is then no longer
    // the one that was agreed to, so nothing is opened or closed.
    if (!result) void tabs.openWorkbenchFile('/p/mine');
    return answer === 'cancel' ? 'cancel' : 'keep';
  });
  const { layoutRevision } = await listTabDocuments(registryOf(), tabs, HOST_REF);
  const spec = { openRelativePaths: ['./a', 'new'], activeRelativePath: 'a' };
  const outcome = reconcileTabDocuments(tabs, tabs, HOST_REF, layoutRevision, spec);
  if (result) expect(await outcome).toMatchObject(result);
  else await expect(outcome).rejects.toThrow('changed while the confirm was open');
  expect(tabs.open.map(({ id }) => id).join(' ')).toBe(left);
});

// "a" and "./a" name the same file, so they count as twice. Leaving the active path out is not the
// same as null, and it must be one of the listed paths.
test.each([
  [{ openRelativePaths: ['../a'], activeRelativePath: null }, 'inside the root'],
  [{ openRelativePaths: ['a', './a'], activeRelativePath: null }, 'twice'],
  [{ openRelativePaths: ['a'] }, 'or null'],
  [{ openRelativePaths: ['a'], activeRelativePath: 'b' }, 'one of the paths'],
])('the set %j is refused', (spec, sentence) => expect(() => reconcileSpec(spec)).toThrow(sentence));

test('documents come in pages, with the same refs each time, and a cursor serves only its plugin', async () => {
  // With 130 documents the first page holds 128 and the second the last two, after which there is
  // no cursor.
  const tabs = workbench(Array.from({ length: 130 }, (_, index) => `/p/${index}`));
  const registry = registryOf();
  const first = await listTabDocuments(registry, tabs, HOST_REF);
  const second = await listTabDocuments(registry, tabs, HOST_REF, first.next!);
  expect([second.items.map(({ path }) => path), second.next]).toEqual([['128', '129'], null]);
  // Listing again must give equal refs, not mint new ones.
  expect((await listTabDocuments(registry, tabs, HOST_REF)).items).toEqual(first.items);
  await expect(listTabDocuments(registryOf('b'), tabs, HOST_REF, first.next!)).rejects.toThrow('layout_revision_stale');
  // These tabs have no owning plugin, so a ref to such a document does not let the plugin close
  // its tab.
  await expect(closeTabRef(registry, tabs, first.items[0]!.ref)).rejects.toThrow('invalid_tab_ref');
});

test('a plugin closes its own views, unless the person keeps one', async () => {
  const tabs = workbench(['clean', 'kept*', 'foreign']);
  tabs.open = tabs.open.map((tab) => ({ ...tab, ownerPluginId: tab.id === 'foreign' ? 'b' : 'a' }));
  const registry = registryOf();
  const views = listTabRefs(registry, 'a', tabs.open);
  // Only the two views of "a" are listed. The dirty one stays open, which answers `false`, and its
  // ref is the one still counted below.
  expect(await Promise.all(views.map(({ ref }) => closeTabRef(registry, tabs, ref)))).toEqual([true, false]);
  expect(registry.count('TabRef')).toBe(1);
  // The emoji is two UTF-16 units, 255 in all. The cut drops the pair whole instead of leaving
  // half of it at 254.
  expect(boundedTitle(`${'a'.repeat(253)}😀`)).toHaveLength(253);
});
