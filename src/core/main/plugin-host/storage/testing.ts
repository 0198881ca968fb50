/*
 * Sets up a plugin's storage over a profile folder, with real settings and secrets stores but a
 * test vault and clock. startStorage builds the transactions first, the effects on top of them and
 * the secrets on top of those, all with the same manifest and folder. A second call with the same
 * `userDataDir` behaves like a restart: what it finds of the first is what reached the disk.
 */
import path from 'node:path';
import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import type { Vault } from '#contracts/shared/shell/index.ts';
import { createTestClock } from '#core/shared/lifecycle/testing.ts';
import { SecretsStore } from '../../settings/secrets/secrets-store.ts';
import { SettingsStore } from '../../settings/settings-store.ts';
import { stateKey } from '../../workspace/store/state-directory.ts';
import { dataDirectory } from '../manager/data-locations.ts';
import type { PluginSecretActor } from '../secrets/contract.ts';
import { createPluginSecrets } from '../secrets/effects.ts';
import { createPluginStorageTransactions, pluginConfigIn } from './transactions/composition.ts';
import { createPluginStorageEffects } from './transactions/effects.ts';

/**
 * Resolved, so that it is absolute in the form of the platform the tests run on.
 */
export const PROJECT = path.resolve('/projects/tides');
export const ROOT: PluginRef = { handle: 'h'.repeat(43), revision: 'r'.repeat(43) };

/**
 * Shared defaults; the slots below override single fields, so "local" differs by its scope and
 * "hosts" by holding up to two records.
 */
const slot = { title: 'Slot', kind: 'utf8-text', scope: 'machine', cardinality: 'single', maxBytes: 32 };
const MANIFEST = {
  secretSlots: [
    { ...slot, id: 'token', importTextFormat: 'single-line-token' },
    { ...slot, id: 'local', scope: 'project' },
    { ...slot, id: 'key', kind: 'opaque-bytes' },
    { ...slot, id: 'hosts', cardinality: 'record', maxRecords: 2 },
  ],
};

/** Turns bits around, which is enough to see what was encrypted. */
const vault: Vault = {
  available: () => true,
  backend: () => 'test',
  // XOR with 0xff undoes itself: "A" is 0x41, is stored as 0xbe and comes back as 0x41.
  encrypt: (text) => Buffer.from(text).map((byte) => byte ^ 0xff),
  decrypt: (bytes) => Buffer.from(bytes.map((byte) => byte ^ 0xff)).toString('utf8'),
};

/**
 * `changes` is spread last and wins. The default signal never aborts, as its controller is not
 * kept; a test of abortion passes its own.
 */
export function actorOf(changes: Partial<PluginSecretActor> = {}): PluginSecretActor {
  const { signal } = new AbortController();
  return { pluginId: 'notes', senderId: 1, ownerId: 'window', signal, assertCurrent() {}, ...changes };
}

/** One start of a host on a profile, with the real stores, for a plugin "notes". */
export function startStorage(userDataDir: string, dataScope = 'project', folder = PROJECT) {
  // Takes the file name first and the project later, the form in which the stores want their
  // `projectFile` and `file`.
  const stateFile = (name: string) => (project: string | null) => path.join(userDataDir, stateKey(project), name);
  const [userFile, machineFile] = [path.join(userDataDir, 'settings.json'), path.join(userDataDir, 'secrets.json')];
  const settings = new SettingsStore({ userFile, projectFile: stateFile('settings.json'), initialFolder: folder });
  const store = new SecretsStore({ vault, machineFile, file: stateFile('secrets.json'), initialFolder: folder });
  const clock = createTestClock();
  const reports: string[] = [];
  // Read when an import happens, so a test can set `file` or `agrees` after the start.
  const person = { file: Buffer.alloc(0), asked: 0, agrees: () => Promise.resolve(true) };
  // Answers the same manifest for whatever plugin is asked about; `dataScope` alone varies between
  // starts.
  const manifestOf = () => ({ ...MANIFEST, dataScope });
  const transactions = createPluginStorageTransactions({
    userDataDir,
    settings,
    secrets: store,
    manifestOf,
    clock,
    activeWorkspace: () => folder,
    report: (text) => reports.push(text),
  });
  const effects = createPluginStorageEffects(transactions, manifestOf);
  const secrets = createPluginSecrets({
    store,
    clock,
    storage: effects,
    manifestFor: manifestOf,
    activeFolder: () => folder,
    // Compares the handle and not the revision, so a root with the handle of ROOT and another
    // revision is found too.
    rootFolder: (_owner, root) => (root.handle === ROOT.handle ? folder : null),
    onDispatchedEffect() {},
    isHostOwnedSecret: () => false,
    imports: {
      resourceBytes: () => Promise.resolve({ bytes: person.file, displayName: 'file' }),
      confirm() {
        // Counted before the answer, so a refused import counts as well.
        person.asked += 1;
        return person.agrees();
      },
    },
  });
  const actor = actorOf();
  return {
    transactions,
    effects,
    secrets,
    store,
    clock,
    reports,
    person,
    actor,
    machineFile,
    settingsFile: stateFile('settings.json')(folder),
    journals: path.join(userDataDir, 'plugin-storage-journal'),
    root: dataDirectory(userDataDir, 'notes', dataScope === 'machine' ? null : stateKey(folder)),
    config: () => pluginConfigIn(settings, 'notes', folder),
    // Takes the revision at the moment of the call. A test that needs an outdated one calls
    // `effects.begin` itself.
    begin: (who = actor) => effects.begin(who, effects.revision(who)),
  };
}

export type TestStorage = ReturnType<typeof startStorage>;
