/*
 * Drives a real `WorkspaceStore` on a temporary folder to pin down how plugins' unsaved texts
 * survive saves. Windows are plain strings, and a save reports a refusal of its plugin lists as a
 * value. The cases cover merging by revision, handing texts from ended windows to running ones,
 * refusals that leave the stored texts alone, uninstall markers, and the budgets for a project and
 * for the whole application.
 */
import { renameSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { PLUGIN_DOCUMENT_BUFFER_LIMITS as LIMITS } from '#contracts/plugin-api/views/documents/limits.ts';
import { pluginDocumentProjectSessionId } from '#contracts/plugin-api/views/ids.ts';
import { layoutEntry, SAMPLE_SLOT } from '#contracts/plugin-api/views/testing.ts';
import type { OwnedSessionLists } from '#contracts/shared/workspace/session.ts';
import { useFileLeaseDirectory } from '../../filesystem/durable/lease-file.ts';
import { temporaryFolder } from '../../filesystem/testing/temporary-folder.ts';
import { put, recoveryRecord } from '../../plugin-host/packages/removal/testing.ts';
import { uninstallMarkerPath } from './uninstall-decisions.ts';
import { WorkspaceStore } from './workspace-store.ts';

/**
 * The store asks `alive` anew on each call, so a test that changes its array in place makes
 * windows start or end.
 */
function profile({ alive = [] as string[] } = {}) {
  const userData = temporaryFolder();
  useFileLeaseDirectory(path.join(userData, 'leases'));
  const store = new WorkspaceStore(userData, {
    rights: () => ({ mayOpenFolder: () => true, allowFolder() {}, isPicked: () => false, pick() {} }),
    isOwnerAlive: (owner) => alive.includes(owner),
    repositoryOf: async () => null,
    confirmAdoption: async () => false,
  });
  const tabs = [{ kind: 'untitled', title: 'mine', group: 0, active: true }] as const;
  // Resolves to the refusal of the plugin lists, or undefined when they were accepted. Without
  // folders, it saves the session that belongs to no project.
  const save = async (lists: OwnedSessionLists, window = 'first', ...folders: string[]) =>
    (await store.saveSession({ version: 1, savedAt: 1, folders, tabs, activeGroup: 0, ...lists }, window))
      .pluginRefusal;
  const texts = async () =>
    (await store.readSession(null, 'reader'))?.pluginDocuments?.map((each) => Reflect.get(each as object, 'text'));
  return { userData, store, save, texts };
}

/** A tab of a plugin with an unsaved text. */
function tabWith(text: string, revision = 2) {
  // The text names its view by `viewRecordId`, so a reader can be checked for getting the tab and
  // its text together.
  const view = layoutEntry();
  const { recordId: viewRecordId } = view.record;
  return { pluginViews: [view], pluginDocuments: [recoveryRecord('sample', text, { viewRecordId, revision })] };
}

/** So many records of the largest size. */
function large(count: number, installation: string, folder: string | null = null) {
  // Room is counted by `maxBytes` and not by the text, so empty texts are enough to fill a budget.
  const changes = { maxBytes: LIMITS.maxSlotBytes, projectSessionId: pluginDocumentProjectSessionId(folder) };
  return Array.from({ length: count }, () => recoveryRecord(installation, '', changes));
}
const requestsFor = (records: ReturnType<typeof large>) =>
  records.map((address) => ({ address, slot: { ...SAMPLE_SLOT, maxBytes: address.maxBytes } }));
/**
 * So many slots of the largest size fill one project's share.
 */
const PER_PROJECT = LIMITS.recoveryBytesPerSession / LIMITS.maxSlotBytes;

it('merges the texts of two windows by revision, and removes only what is named', async () => {
  const { save, texts } = profile();
  const [one, other] = [recoveryRecord('a', 'four', { revision: 4 }), recoveryRecord('a', 'other')];
  await save({ pluginDocuments: [{ ...one, revision: 5, text: 'five' }, other] });
  // Revision 4 is older than the stored 5: it is passed over without a refusal, and 'five' stays.
  expect(await save({ pluginDocuments: [one] }, 'second')).toBeUndefined();
  // The same revision 5, but with the text 'four' against the stored 'five': neither can be called
  // newer.
  expect(await save({ pluginDocuments: [{ ...one, revision: 5 }] }, 'second')).toContain('document_revision_conflict');
  await save({}, 'without plugins');
  expect(await texts()).toEqual(['five', 'other']);
  // Removals are applied before the sent records. So 'five' goes first, and the older 'four' can
  // take its place; 'other' is removed and not sent again.
  await save({ pluginDocuments: [one], pluginDocumentRemoved: [one, other] }, 'second');
  expect(await texts()).toEqual(['four']);
});

it('gives each text to one of the windows that still run, and keeps the tabs of all', async () => {
  const alive = ['first', 'second'];
  const { store, save } = profile({ alive });
  const read = async (window: string, folder: string | null = null) => {
    const { pluginDocuments = [], pluginViews = [] } = (await store.readSession(folder, window)) ?? {};
    expect(pluginViews).toHaveLength(pluginDocuments.length);
    return pluginDocuments.map((each) => Reflect.get(each as object, 'text') as string);
  };
  // Each call makes a tab with its own view, so the two texts can be told apart by their windows.
  const [one, two] = [tabWith('one', 9), tabWith('two')];
  await save(one, 'first');
  expect(await read('second')).toEqual([]);
  await save(two, 'second');
  await save(one, 'first');
  // Empty lists name no removal, so this save takes nothing from the other two.
  await save({ pluginViews: [], pluginDocuments: [] }, 'third');
  // Killed, and started twice at once.
  alive.splice(0, 2, 'fourth', 'fifth');
  // The reads run one after the other: the first takes over both texts, and nothing is left for
  // the second.
  expect([await read('fourth'), await read('fifth')]).toEqual([['one', 'two'], []]);
  // The window goes to another project, where a save may still be under way.
  await read('fourth', '/else');
  // By opening `/else`, 'fourth' gave up its claim on the texts here, so 'fifth' gets them, and
  // 'fourth' finds none on its return.
  expect([await read('fifth'), await read('fourth')]).toEqual([['one', 'two'], []]);
  // Only the second text is named as removed; the first is sent again with its tab.
  const closed = { pluginDocumentRemoved: two.pluginDocuments };
  await save({ ...one, ...closed }, 'fifth');
  alive.length = 0;
  expect(await read('sixth')).toEqual(['one']);
});

// The last case would fit on its own: it fills the project's share, and the one stored record
// makes it too much.
it.each<[string, OwnedSessionLists, string]>([
  ['a damaged record', { pluginDocuments: ['text'] }, 'a recovery record is an object'],
  ['a record of another project', { pluginDocuments: large(1, 'a', '/else') }, 'another project'],
  ['a removal of another project', { pluginDocumentRemoved: large(1, 'a', '/else') }, 'document_slot_malformed'],
  ['too much together with the stored', { pluginDocuments: large(PER_PROJECT, 'b') }, 'quota exceeded'],
])('refuses %s, and keeps the stored texts', async (_case, lists, refusal) => {
  const { save, texts } = profile();
  await save({ pluginDocuments: [recoveryRecord('a', 'kept')] });
  expect(await save(lists)).toContain(refusal);
  expect(await texts()).toEqual(['kept']);
});

it('keeps the tabs of a removed installation from windows, and trusts no marker that is off', async () => {
  const { userData, store, save } = profile();
  const view = layoutEntry();
  await save({ pluginViews: [view] });
  const mark = (imageDigest: string) =>
    put(uninstallMarkerPath(userData, view.installation), { installationId: view.installation, imageDigest });
  // A well-formed marker hides the plugin's tab from readers and refuses it in saves, while the
  // person's own tab stays.
  mark('a'.repeat(64));
  expect(await store.readSession(null, 'next')).toMatchObject({ pluginViews: [], tabs: [{ title: 'mine' }] });
  expect(await save({ pluginViews: [view] })).toBe('document_recovery_foreign_installation');
  // Capital letters make the digest invalid. The save is then refused with another error, instead
  // of passing as if there were no marker.
  mark('A'.repeat(64));
  expect(await save({ pluginViews: [view] })).toBe('document_recovery_fence_invalid');
});

it('holds all projects to one budget, and takes the texts along with a moved one', async () => {
  const { store, save } = profile();
  for (const folder of ['/a', '/b', '/c', '/d']) {
    // Four full projects leave no room for even one more of the largest slots, whether it is saved
    // or reserved.
    expect(await save({ pluginDocuments: large(PER_PROJECT, 'a', folder) }, 'first', folder)).toBeUndefined();
  }
  expect(await save({ pluginDocuments: large(1, 'a') })).toContain('application recovery reservation');
  await expect(store.reservePluginDocuments('first', requestsFor(large(1, 'a')))).rejects.toThrow(
    'application recovery',
  );

  // Renaming the state directory stands for a project that has moved: its session is now found
  // under `/moved`.
  renameSync(store.directoryFor('/d'), store.directoryFor('/moved'));
  const { pluginDocuments = [] } = (await store.readSession('/moved', 'first'))!;
  expect(pluginDocuments).toHaveLength(PER_PROJECT);
  // The budget is still full, but a session is measured in place of its own stored one, so saving
  // it again passes.
  expect(await save({ pluginDocuments }, 'first', '/moved')).toBeUndefined();
});

it('reserves for all installations of a project together, and a buffer for one window', async () => {
  const { store, save } = profile();
  // Together one slot more than a project may hold: PER_PROJECT - 1 + 2.
  const [first, second] = [large(PER_PROJECT - 1, 'a'), large(2, 'b')];
  const reserveSecond = () => store.reservePluginDocuments('second', requestsFor(second));
  await store.reservePluginDocuments('first', requestsFor(first));
  await expect(reserveSecond()).rejects.toThrow('project recovery reservation');
  const kept = first.slice(0, 1);
  await store.releasePluginDocuments('first', kept, 'keep-in-session');
  // A buffer released with 'keep-in-session' still holds its room, so the sum hasn't changed.
  await expect(reserveSecond()).rejects.toThrow('project recovery reservation');
  await expect(store.reservePluginDocuments('second', requestsFor(kept))).rejects.toThrow('another window');

  // Once the session has stored the record as retained, another window may reserve its buffer.
  await save({ pluginDocumentRetained: kept });
  await store.reservePluginDocuments('second', requestsFor(kept));
  // Frees what 'first' still held, so that the two slots of `second` now fit beside the kept one.
  store.releasePluginDocumentWindow('first');
  await reserveSecond();
});
