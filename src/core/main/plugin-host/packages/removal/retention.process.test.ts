/*
 * Checks that a removal's planning and settling hold up on real files in temporary folders. One
 * helper builds a profile with secrets and unsaved texts, takes the snapshots and returns
 * functions that settle them. A replaced atomic write counts down a shared budget and throws at
 * zero, which imitates a process killed at that write. The other tests change data between
 * planning and settling, run the pure planner through a table of inputs, and replace PowerShell
 * with a shell script.
 */
import { chmodSync, linkSync, readdirSync } from 'node:fs';
import path from 'node:path';
import { beforeEach, expect, it, vi } from 'vitest';
import { useFileLeaseDirectory } from '../../../filesystem/durable/lease-file.ts';
import { temporaryFolder } from '../../../filesystem/testing/temporary-folder.ts';
import { filesOf } from '../installation/testing.ts';
import { finishPluginUninstallBuffers, settlePluginUninstallBuffers } from './buffer-retention.ts';
import { bufferImagePath, bufferRetentionRecord, inspectPluginUninstallBuffers } from './buffer-snapshot.ts';
import { settlePluginUninstallSecretEvidence } from './evidence.ts';
import { restrictPrivatePathAcl, verifyPrivatePathAcl } from './private-path-acl.ts';
import { planPluginUninstallRetention, type RetentionPlanInput } from './retention-plan.ts';
import { inspectPluginUninstallSecrets, secretImagePath, secretRetentionRecord } from './secret-retention.ts';
import { jsonOf, put, recoveryRecord } from './testing.ts';

/** The process ends before the write that finds this at 0. */
const life = vi.hoisted(() => ({ writesLeft: Infinity }));
// Vitest lifts this call above the imports, so the counter it uses has to come from `vi.hoisted`.
// Everything else in the module stays real.
vi.mock(import('../../../filesystem/durable/atomic-write.ts'), async (original) => {
  const real = await original();
  return {
    ...real,
    atomicWriteTextFileSync(...write: Parameters<typeof real.atomicWriteTextFileSync>) {
      // Compared before it is lowered: a budget of 2 lets two writes through and fails the third.
      // Later writes fail too, until a test resets the budget; Infinity never runs out.
      if (life.writesLeft-- <= 0) throw new Error('killed');
      real.atomicWriteTextFileSync(...write);
    },
  };
});
// Each simulated kill is caught and logged by `succeeds`, which would flood the test output.
beforeEach(() => void vi.spyOn(console, 'error').mockImplementation(() => {}));

/**
 * Makes `old:ssh:` keys count as secrets of `notes`, but in project files alone. The same key in
 * the machine file is not taken.
 */
const FOLDS = [{ removed: 'old', into: 'notes', secretScope: 'project', secretNamespaces: ['ssh'] }] as const;

/**
 * Every call builds a new profile, so no round sees what an earlier one left. Snapshots and
 * records are made here, before a test limits the writes or changes a file.
 */
function planned(choice: 'retain' | 'export' | 'discard') {
  useFileLeaseDirectory(temporaryFolder());
  const [userData, exports] = [temporaryFolder(), temporaryFolder()];
  const stored = { 'notes:a': '1', 'old:ssh:key': '2' };
  const machineFile = put(path.join(userData, 'secrets.json'), stored);
  const projectFile = put(path.join(userData, 'workspaces', 'a', 'secrets.json'), stored);
  const sessions = ['a', 'b'].map((name) => {
    // Two ways for a text to belong to the installation 'one': the first record is given the name
    // directly, the second carries it as `installationId`.
    const pluginDocuments = [recoveryRecord('one', 'tagged'), recoveryRecord('', 'by id', { installationId: 'one' })];
    return put(path.join(userData, 'workspaces', name, 'session.json'), { version: 1, tabs: [], pluginDocuments });
  });
  const exported = (name: string) => (choice === 'export' ? path.join(exports, name) : undefined);
  const texts = inspectPluginUninstallBuffers(userData, 'one');
  const buffers = bufferRetentionRecord(texts, bufferImagePath(userData, 'one'), choice, exported('texts.json'));
  const found = inspectPluginUninstallSecrets(userData, machineFile, 'notes', FOLDS);
  const secrets = secretRetentionRecord(
    found,
    'one',
    secretImagePath(userData, 'one', choice),
    choice,
    exported('secrets.json'),
  );
  const settleSecrets = () => settlePluginUninstallSecretEvidence(secrets, userData, buffers, FOLDS);
  // The order matters: secrets wait for the texts, and the finish waits for both. A false stops
  // the chain, and the next call starts again from the top.
  const settle = () =>
    settlePluginUninstallBuffers(buffers, userData) &&
    settleSecrets() &&
    finishPluginUninstallBuffers(buffers, userData);
  return { userData, exports, machineFile, projectFile, sessions, secrets, settle, settleSecrets };
}

it.each(['retain', 'export', 'discard'] as const)(
  'reaches one end of "%s", wherever it was killed',
  (choice) => {
    // Allows 0 writes, then 1, then 2, until a settlement completes within its budget. That places
    // a kill before each write in turn without the test knowing how many there are.
    for (let writes = 0, hasEnded = false; !hasEnded; writes++) {
      const { settle, userData, exports, machineFile, projectFile, sessions, secrets } = planned(choice);
      life.writesLeft = writes;
      hasEnded = settle();
      life.writesLeft = Infinity;
      // The first call has to recover from the kill; the second shows that settling what is
      // already settled changes nothing and still succeeds.
      expect([settle(), settle()]).toEqual([true, true]);
      expect([jsonOf(machineFile), jsonOf(projectFile)]).toEqual([{ 'old:ssh:key': '2' }, {}]);
      for (const { pluginDocuments, pluginDocumentRetained = [] } of sessions.map(jsonOf)) {
        expect(pluginDocuments).toEqual([]);
        expect(pluginDocumentRetained).toHaveLength(choice === 'retain' ? 2 : 0);
      }
      // The secret image makes the difference: it stays for "retain" and is deleted at the end of
      // the other two.
      expect(Object.keys(filesOf(path.join(userData, 'plugin-tombstones')))).toHaveLength(choice === 'retain' ? 3 : 2);
      expect(readdirSync(exports)).toEqual(choice === 'export' ? ['secrets.json', 'texts.json'] : []);
      // Three secrets were taken: `notes:a` from both files and `old:ssh:key` from the project
      // file.
      if (choice !== 'discard') expect(jsonOf(secrets.exportPath ?? secrets.imagePath)).toHaveLength(3);
    }
  },
  60_000,
);

it.each<[string, (profile: ReturnType<typeof planned>) => unknown]>([
  ['a changed text', ({ sessions: [file] }) => put(file!, JSON.stringify(jsonOf(file!)).replace('tagged', 'Tagged'))],
  ['a changed secret', ({ machineFile }) => put(machineFile, { 'notes:a': 'new' })],
  ['another file at the export’s place', ({ secrets }) => put(secrets.exportPath!, 'mine')],
])('takes no secret away after %s', (_case, change) => {
  const profile = planned('export');
  // The texts have not been settled yet, so the secrets must not go, although nothing has changed
  // so far.
  expect(profile.settleSecrets()).toBe(false);
  change(profile);
  expect(profile.settle()).toBe(false);
  // Even when the change is in the machine file, the project's secret stays: all entries are
  // compared with the plan before the first file is rewritten.
  expect(jsonOf(profile.projectFile)).toHaveProperty('notes:a');
});

const DATA = { 'private-data': { bytes: 10 } };
/**
 * Exactly as much room as `DATA` needs, so the table covers both the exact fit and one byte more.
 */
const UNATTENDED = { policy: 'full-retain', quota: { availableBytes: 10 } };
it.each<[RetentionPlanInput, object]>([
  [
    { attended: true, persisted: { secrets: { count: 0 } } },
    { ok: true, retain: [], retainedBytes: 0 },
  ],
  [{}, { code: 'uninstall_unattended_retention_required', classes: [] }],
  [{ ...UNATTENDED, choice: {} }, { code: 'uninstall_unattended_choice_forbidden' }],
  [{ ...UNATTENDED, persisted: { 'buffer-recovery': { dirtyLive: 1 } } }, { code: 'uninstall_dirty_buffer' }],
  [
    { ...UNATTENDED, persisted: { ...DATA, secrets: {} } },
    { retain: ['private-data', 'secrets'], retainedBytes: 10 },
  ],
  [{ ...UNATTENDED, persisted: { 'private-data': { bytes: 11 } } }, { code: 'uninstall_retention_quota_exceeded' }],
  [{ ...UNATTENDED, persisted: { 'private-data': { bytes: null } } }, { code: 'uninstall_retention_quota_unknown' }],
  [{ attended: true, persisted: DATA, choice: { 'private-data': 'keep' } }, { missing: 'private-data' }],
  [{ attended: true, persisted: DATA, choice: { 'private-data': 'export' } }, { code: 'uninstall_export_unavailable' }],
])('plans %j', (input, plan) => expect(planPluginUninstallRetention(input)).toMatchObject(plan));

it('takes only a clean "OK" for a private path on Windows', () => {
  const root = temporaryFolder();
  const answering = (script: string) => {
    chmodSync(put(path.join(root, 'System32/WindowsPowerShell/v1.0/powershell.exe'), `#!/bin/sh\n${script}`), 0o700);
    return { platform: 'win32', env: { SystemRoot: root } } as const;
  };
  const file = put(path.join(root, 'image.json'), '');
  // Prints OK just when asked to repair this very file, so the same script must satisfy the repair
  // and fail the plain check. This also proves that the path arrives through the environment.
  const repairs = answering(`[ "$VORN_PRIVATE_PATH_REPAIR $VORN_PRIVATE_PATH_TARGET" = "1 ${file}" ] && printf OK`);
  expect([restrictPrivatePathAcl(file, repairs), verifyPrivatePathAcl(file, repairs)]).toEqual([true, false]);
  // The first adds a newline to the right word; the second prints it exactly but exits with 1.
  expect(['echo OK', 'printf OK; exit 1'].map((script) => verifyPrivatePathAcl(file, answering(script)))).toEqual([
    false,
    false,
  ]);
  // A second hard link raises the link count to 2, so the file is refused before the script, which
  // would say OK, is run.
  linkSync(file, path.join(root, 'second'));
  expect(verifyPrivatePathAcl(file, answering('printf OK'))).toBe(false);
});
