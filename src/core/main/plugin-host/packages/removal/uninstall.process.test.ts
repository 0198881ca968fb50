/*
 * Runs whole removals through a test host and checks what is left on disk, in the session and
 * among the exports. `start` sets up a plugin with something of each kind to lose, beside a
 * neighbour's data that must survive. The answers of the shell's dialogs stand for the person, so
 * they have to be set before the removal asks. Cases that need a change in the middle of a removal
 * hook into the quiesce notices through `duringDrain`.
 */
import { existsSync, readdirSync, readFileSync, statSync, symlinkSync } from 'node:fs';
import path from 'node:path';
import { expect, it, vi } from 'vitest';
import { pluginViewInstallationTag } from '#contracts/plugin-api/views/ids.ts';
import { SAMPLE_SLOT } from '#contracts/plugin-api/views/testing.ts';
import type { OwnedSessionLists } from '#contracts/shared/workspace/session.ts';
import { withCrossProcessFileLease } from '../../../filesystem/durable/file-lease.ts';
import { temporaryFolder } from '../../../filesystem/testing/temporary-folder.ts';
import { uninstallTombstoneDirectory } from '../../../workspace/store/uninstall-decisions.ts';
import { startPluginTestHost } from '../../manager/testing.ts';
import { filesOf } from '../installation/testing.ts';
import { jsonOf, put, recoveryRecord } from './testing.ts';

/** "notes" runs, and has a secret in two files, a data file and an unsaved text. Its neighbour has them too. */
async function start(packages: Record<string, object> = {}) {
  const started = await startPluginTestHost({ notes: {}, ...packages });
  const { api, host } = started;
  const { manager } = await started.pluginHost();
  await api.pluginsSetEnabled('notes', true);
  await api.pluginsRuntimeList();
  const at = (...names: string[]): string => path.join(host.userDataDirectory, ...names);
  const installationId = manager.consent.installationFor('notes');
  // The second record bears the tag of another installation, so a removal of "notes" has to leave
  // it in the session.
  const [text, foreign] = [recoveryRecord(installationId, 'select 1'), recoveryRecord('other', 'select 2')];
  const save = (lists: OwnedSessionLists) =>
    api.saveSession({ version: 1, savedAt: 1, folders: [], tabs: [], activeGroup: 0, ...lists });
  await save({ pluginDocuments: [text, foreign] });
  const secretFiles = [at('secrets.json'), at('workspaces', 'no-folder', 'secrets.json')];
  // "notes-two:token" begins with "notes" but not with "notes:", so a removal that compared too
  // loosely would take it along.
  for (const file of secretFiles) put(file, { 'notes:token': 'c2VhbGVk', 'notes-two:token': 'b3RoZXI=' });
  put(at('plugin-data', '@no-folder', 'notes', 'note.txt'), 'mine');
  put(at('workspaces', 'last.json.damaged'), '');
  const exports = temporaryFolder();
  // Accepts the offered name, so the exports show up under the names that the removal itself
  // proposes.
  started.shell.answers.saveDialog = ({ defaultName }) => path.join(exports, defaultName!);
  return {
    ...started,
    manager,
    at,
    text,
    foreign,
    save,
    exports,
    installationId,
    // Lists a key once for each file that holds it: one that is left in both files comes out
    // twice.
    secretKeys: () => secretFiles.flatMap((file) => Object.keys(jsonOf(file))),
    tombstone: () => filesOf(uninstallTombstoneDirectory(host.userDataDirectory, installationId)),
    isInstalled: () => existsSync(at('plugins', 'notes')),
  };
}

/**
 * Expected in the tombstone after each of the three choices, so it doesn't tell whether texts were
 * kept.
 */
const MARKER = '.buffer-recovery-finished.json';
const KEPT_NOTE = path.join('plugin-data', '@no-folder', 'notes', 'note.txt');

// The second argument of `pluginsUninstall` decides on the secrets, the third on the unsaved
// texts. Private data isn't part of that choice: the plan first tries to keep it, which is why the
// note is in the tombstone even after "discard".
it.each(['retain', 'export', 'discard'] as const)('removes a plugin with "%s"', async (choice) => {
  const host = await start();
  const { api, text, foreign, exports } = host;
  // Drops the phases that the start has left, so the check below sees those of the removal alone.
  host.phases.length = 0;
  expect(await api.pluginsUninstall('notes', choice, choice)).toBe(true);

  expect(host.phases).toEqual(['presence notes', 'draining notes', 'released notes']);
  expect(await api.pluginsList()).toEqual([]);
  expect(host.secretKeys()).toEqual(['notes-two:token', 'notes-two:token']);
  expect(Object.keys(host.tombstone()).sort()).toEqual([
    MARKER,
    KEPT_NOTE,
    ...(choice === 'retain' ? ['secrets.json'] : []),
  ]);
  expect(filesOf(host.at('plugin-data'))).toEqual({});
  const session = await api.loadSession(null, null);
  expect(session?.pluginDocuments).toEqual([foreign]);
  expect(session?.pluginDocumentRetained ?? []).toEqual(choice === 'retain' ? [text] : []);
  expect(readdirSync(exports)).toEqual(choice === 'export' ? ['notes-recovery.json', 'notes-secrets.json'] : []);
  if (choice === 'export') {
    // `toMatchObject` compares the length of arrays too. Two entries therefore mean one for each
    // file that held the secret, and none for the neighbour's.
    expect(jsonOf(path.join(exports, 'notes-secrets.json'))).toMatchObject([
      { blob: 'c2VhbGVk' },
      { key: 'notes:token' },
    ]);
    expect(jsonOf(path.join(exports, 'notes-recovery.json'))).toMatchObject([{ record: text }]);
    // The mask cuts off the file type: a mode of 0o100600 becomes 0o600, which only the owner can
    // read and write.
    for (const name of readdirSync(exports)) expect(statSync(path.join(exports, name)).mode & 0o777).toBe(0o600);
  }

  // A later save can't bring the text back as an open document, nor as a retained one that
  // differs, here with revision 3 for 2. The unchanged record passes only where "retain" has kept
  // it.
  const foreignInstallation = { pluginRefusal: 'document_recovery_foreign_installation' };
  expect(await host.save({ pluginDocuments: [text] })).toMatchObject(foreignInstallation);
  expect(await host.save({ pluginDocumentRetained: [{ ...text, revision: 3 }] })).toMatchObject(foreignInstallation);
  const carried = await host.save({ pluginDocumentRetained: [text] });
  expect(carried.pluginRefusal === undefined).toBe(choice === 'retain');
});

type Host = Awaited<ReturnType<typeof start>>;
/**
 * Runs the change after the preflight has taken its evidence and before the barrier takes it
 * again, so the two differ. Nothing awaits what `change` returns.
 */
const duringDrain = (change: (host: Host) => unknown) => (host: Host) =>
  host.api.onPluginsQuiesce(({ phase }) => {
    if (phase === 'draining') change(host);
  });
/**
 * Gives the same path to each save dialog, so a removal with two exports is offered one file
 * twice.
 */
const exportTo = (file: (host: Host) => string) => (host: Host) => (host.shell.answers.saveDialog = () => file(host));

// Each row has a name, what to arrange before the removal, and a part of the expected message. The
// rows with `duringDrain` get through the preflight and fail at the barrier: 'mine' has 4 bytes
// and 'mine!' has 5, so the folder's measured size no longer matches the plan.
it.each<[string, (host: Host) => unknown, string]>([
  ['an export over a file', (host) => put(path.join(host.exports, 'notes-secrets.json'), 'old'), 'never replaces'],
  ['one file for both exports', exportTo((host) => path.join(host.exports, 'both.json')), 'never replaces'],
  ['an export into the profile', exportTo((host) => host.at('out.json')), 'Nothing can be exported'],
  ['a damaged secrets file', (host) => put(host.at('workspaces', 'x', 'secrets.json'), '{'), 'evidence_unknown'],
  [
    'a secret set meanwhile',
    duringDrain((host) => put(host.at('workspaces', 'x', 'secrets.json'), { 'notes:a': 'b' })),
    'evidence_changed',
  ],
  ['data written meanwhile', duringDrain((host) => put(host.at(KEPT_NOTE), 'mine!')), 'evidence_changed'],
  [
    'data in a folder made meanwhile',
    duringDrain((host) => put(host.at('plugin-data', 'notes', 'new.txt'), 'mine')),
    'evidence_changed',
  ],
  [
    'changes of an agent that were applied only half',
    ({ at, installationId }) =>
      put(at('agent-workspaces', 'leases', 'wl-1.json'), { owner: { installationId }, state: 'recovery-required' }),
    'agent_workspace_recovery_pending',
  ],
  [
    'an open tab with unsaved text',
    async ({ host, page, text, save }) => {
      // `start` saves the text without a tab, and such a text may go. Reserving its address for
      // the window makes it one that is being edited.
      await host.workspaces.reservePluginDocuments(host.windowOwnerId(page), [{ address: text, slot: SAMPLE_SLOT }]);
      await save({ pluginDocuments: [text] });
    },
    'close the tab, then try again. (plugin_uninstall_dirty_buffer)',
  ],
])('removes nothing for %s', async (_case, arrange, refusal) => {
  const host = await start();
  await arrange(host);
  await expect(host.api.pluginsUninstall('notes', 'export', 'export')).rejects.toThrow(refusal);
  expect(await host.api.pluginsList()).toMatchObject([{ id: 'notes', enabled: true }]);
  expect(host.secretKeys()).toContain('notes:token');
  // Two are expected even where the arranged save named just one of the records.
  expect((await host.api.loadSession(null, null))?.pluginDocuments).toHaveLength(2);
  expect(host.tombstone()).toEqual({});
  expect(host.isInstalled()).toBe(true);
});

it('asks before it discards data that cannot be kept', async () => {
  const host = await start();
  // The link turns the folder into data that can't be kept, so the removal has to ask before it
  // goes on.
  symlinkSync(host.exports, host.at('plugin-data', '@no-folder', 'notes', 'link'));
  const outside = put(path.join(host.exports, 'mine.txt'), 'not the plugin’s');
  // Button 1 steps back and button 0 goes on.
  host.shell.answers.messageBox = () => 1;
  expect(await host.api.pluginsUninstall('notes')).toBe(false);
  expect(host.isInstalled()).toBe(true);
  host.shell.answers.messageBox = () => 0;
  expect(await host.api.pluginsUninstall('notes')).toBe(true);
  // The path is given as an array because a string would be split at the dot of "note.txt".
  expect(host.tombstone()).not.toHaveProperty([KEPT_NOTE]);
  // The link goes with the folder, but what it points to stays.
  expect(existsSync(outside)).toBe(true);
});

it('asks before it removes a plugin whose tunnel was not seen closed', async () => {
  const { host, api, shell, isInstalled } = await start();
  host.plugins.markTunnelClosureUnknown('notes', 'open');
  shell.answers.messageBox = () => 1;
  expect([await api.pluginsUninstall('notes'), isInstalled()]).toEqual([false, true]);
  // Agrees to this one question and declines others, so a removal that succeeds must have asked
  // it.
  shell.answers.messageBox = ({ message }) => (message.includes('may still be running') ? 0 : 1);
  expect([await api.pluginsUninstall('notes'), isInstalled()]).toEqual([true, false]);
});

it('waits for a save that is under way, and exports into a linked folder', async () => {
  const host = await start();
  const link = path.join(temporaryFolder(), 'link');
  symlinkSync(host.exports, link);
  host.shell.answers.saveDialog = () => path.join(link, 'out.json');
  const slowSave = () => new Promise((resolve) => setTimeout(resolve, 300));
  // Holds the session file for 300 ms from the drain on. The barrier meets EBUSY and has to try
  // again until the lease is free.
  duringDrain(() => withCrossProcessFileLease(host.at('workspaces', 'no-folder', 'session.json'), slowSave))(host);
  expect(await host.api.pluginsUninstall('notes', 'export', 'discard')).toBe(true);
  expect(readdirSync(host.exports)).toEqual(['out.json']);
});

it('asks before it takes a service from another plugin', async () => {
  const host = await start({ clock: {} });
  const { manager } = host;
  // No installed package may declare services, so the manifests only say so here.
  vi.spyOn(manager, 'declarationManifest').mockImplementation((id) => {
    const service = { name: 'clock.time', version: 1, optional: true };
    return { ...manager.readManifest(id)!, services: { [id === 'clock' ? 'provides' : 'requires']: [service] } };
  });
  const asked: unknown[] = [];
  // `push` answers the new length, so the first question gets 2 - 1 = 1 and steps back, and the
  // second gets 2 - 2 = 0 and goes on.
  host.shell.answers.messageBox = ({ detail }) => 2 - asked.push(detail);
  expect([await host.api.pluginsUninstall('clock'), await host.api.pluginsUninstall('clock')]).toEqual([false, true]);
  expect(asked[0]).toContain('notes');
});

it('removes a package whose manifest is broken', async () => {
  const host = await start({ broken: { api: 'none' } });
  expect(await host.api.pluginsUninstall('broken')).toBe(true);
  // The package folder is gone by now, and a missing target answers false instead of throwing.
  expect(await host.api.pluginsUninstall('broken')).toBe(false);
  expect(await host.api.pluginsList()).toMatchObject([{ id: 'notes' }]);
});

it('leaves a removal that failed behind the barrier to the next recovery', async () => {
  const host = await start();
  // Fails only once, so whatever finishes the removal later meets the real method.
  vi.spyOn(host.host.settings, 'removePluginState').mockImplementationOnce(() => {
    throw new Error('disk full');
  });
  await expect(host.api.pluginsUninstall('notes', 'export', 'discard')).rejects.toThrow('disk full');
  // The journal outlives the failure, so it may hold neither the secret nor the text in the clear.
  expect(readFileSync(host.at('plugin-install-journal.json'), 'utf8')).not.toMatch(/c2VhbGVk|select 1/);
  expect(await host.api.pluginsList()).toEqual([]);
  expect(host.secretKeys()).not.toContain('notes:token');
  expect(readdirSync(host.exports)).toEqual(['notes-secrets.json']);
  expect(host.manager.knownInstallationIdentity('notes')).toBeNull();
  const left = (await host.api.loadSession(null, null))?.pluginDocuments;
  expect(left).not.toContainEqual(
    expect.objectContaining({ installationId: pluginViewInstallationTag(host.installationId) }),
  );
});
