/*
 * Runs the selection journal against real files in temporary folders, and once through a started
 * test host. The tests cover who wins when two writers meet, what becomes of a damaged or newer
 * file, how another store's commit is noticed, and that a window can commit, read and hear of a
 * change. Except for the last, each gets its store from journal, which also collects the keys that
 * the store announces.
 */
import { readdirSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { pluginSelectionKey } from '#contracts/plugin-api/services/selection-records.ts';
import { useFileLeaseDirectory } from '../../../filesystem/durable/lease-file.ts';
import { temporaryFolder } from '../../../filesystem/testing/temporary-folder.ts';
import { startPluginTestHost } from '../../manager/testing.ts';
import { put } from '../removal/testing.ts';
import { PluginSelectionJournalStore } from './selection-journal.ts';

const [KEY, OTHER] = [pluginSelectionKey('agent', 'notes', 'one'), pluginSelectionKey('agent', 'notes', 'two')];
/**
 * The revision is what commits are compared by; the provider only shows whose record was stored.
 */
const choice = (selectionRevision: number, provider = 'a') => ({
  kind: 'agent' as const,
  digest: 'd',
  mode: 'user' as const,
  providers: [provider],
  selectionRevision,
});

/**
 * Every call has its own folders for leases and for the journal, so tests don't meet in one file.
 * The fixed clock of 7 makes the name of a set-aside file predictable.
 */
function journal() {
  useFileLeaseDirectory(temporaryFolder());
  const file = path.join(temporaryFolder(), PluginSelectionJournalStore.FILENAME);
  const changed: string[] = [];
  return {
    file,
    changed,
    store: new PluginSelectionJournalStore({ file, changed: (key) => changed.push(key), now: () => 7 }),
  };
}

it('lets the first of two choices win, and drops only what is still at its revision', async () => {
  const { store, changed } = journal();
  // Both calls are made before the first turn starts, so they share one write. The second then
  // finds a stored record where it expected none, and is handed the winner's.
  expect(await Promise.all([store.commit(KEY, null, choice(0)), store.commit(KEY, null, choice(0, 'b'))])).toEqual([
    { ok: true, record: choice(0) },
    { ok: false, record: choice(0) },
  ]);
  // The base revision is right, but the new one must be higher than the stored 0; the next commit,
  // with 1, is.
  expect(await store.commit(KEY, 0, choice(0, 'b'))).toMatchObject({ ok: false });
  expect(await store.commit(KEY, 0, choice(1, 'b'))).toMatchObject({ ok: true });
  // The record says 'agent' under a key for 'service'. It is rejected before it joins a group.
  await expect(store.commit(pluginSelectionKey('service', 'notes', 'one'), null, choice(0))).rejects.toThrow(
    'record_invalid',
  );
  const drop = (revision: number) => store.transfer([{ key: KEY, revision }]);
  // The record is at revision 1 by now: 0 is stale, 1 removes it, and the second 1 finds nothing.
  expect([await drop(0), await drop(1), await drop(1)]).toEqual([0, 1, 0]);
  // One call for each commit that won. Neither refused commits nor the removal are announced.
  expect(changed).toEqual([KEY, KEY]);
});

it('sets a damaged journal aside, and leaves a newer one alone', async () => {
  const { store, file } = journal();
  put(file, '{');
  expect(await store.commit(KEY, null, choice(0))).toMatchObject({ ok: true });
  // The damaged file is renamed, not overwritten, so its content can still be looked at.
  expect(readdirSync(path.dirname(file))).toContain(`${path.basename(file)}.corrupt-7`);
  // The bytes are kept for the comparison at the end: a format from a later version must survive
  // both a read and a commit untouched.
  const newer = readFileSync(put(file, { format: 'plugin-selection-journal@2' }));
  expect(() => store.read()).toThrow('plugin_selection_journal_unreadable');
  await expect(store.commit(KEY, null, choice(0))).rejects.toThrow('plugin_selection_journal_unreadable');
  expect(readFileSync(file)).toEqual(newer);
});

it('announces what another instance commits, once', async () => {
  const { store, file, changed } = journal();
  onTestFinished(store.watchForeign().dispose);
  await store.commit(KEY, null, choice(0));
  // This store has no changed callback of its own, so OTHER can reach the list only through the
  // first store's watch on the file.
  await new PluginSelectionJournalStore({ file }).commit(OTHER, null, choice(0));
  // Polled, because the file watch reports in its own time. KEY appears once although the watch
  // may see that write too: the store already knows its own record.
  await expect.poll(() => changed, { timeout: 10_000 }).toEqual([KEY, OTHER]);
});

it('serves the windows', async () => {
  const { api } = await startPluginTestHost({ notes: {} });
  const heard: unknown[] = [];
  api.onPluginSelectionChanged((change) => heard.push(change));
  await api.pluginSelectionCommit(KEY, null, choice(0));
  // The listener gets the key together with the record, so a window needn't read the journal
  // again.
  expect(await api.pluginSelectionRead()).toEqual({ [KEY]: choice(0) });
  expect(heard).toEqual([{ key: KEY, record: choice(0) }]);
});
