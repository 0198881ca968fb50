/** A host that changes plain files: an operation's value is added as a line, or taken out of them. */
import { existsSync } from 'node:fs';
import path from 'node:path';
import type { PluginConfigTargetRequest } from '#contracts/plugin-api/configuration/apply-many.ts';
import type { Vault } from '#contracts/shared/shell/index.ts';
import { transactMachineSecrets } from '../../../settings/secrets/secrets-file.ts';
import type { ConfigOperationPlans, ConfigParser, ConfigTargetLocation } from '../catalog/contract.ts';
import { PluginConfigRecoveryComposition } from '../recovery/recovery-composition.ts';
import { PluginConfigRecovery } from '../recovery/recovery-service.ts';
import { RECOVERY_STORE_DIRECTORY } from '../recovery/recovery-store.ts';
import { PluginConfigApplyManyCoordinator } from './apply-many-coordinator.ts';
import type { ConfigApplyManyPorts } from './contract.ts';
import { PluginConfigMutationJournal } from './journal/mutation-journal.ts';
import { createPluginConfigMutationJournalStore } from './journal/store.ts';
import { digestOfText } from './journal/testing.ts';
import { createNativePluginConfigApplyManyPorts } from './native/apply-many-ports.ts';
import type { PluginConfigFilePublisher } from './native/publisher.ts';
import type { OwnedDirectories } from './staging/owned-directories.ts';
import { createPluginConfigApplyManyPreparationPorts } from './staging/preparation.ts';

export const CONFIG_CONTEXT = {
  pluginId: 'tool',
  installationId: 'installation',
  packageDigest: digestOfText('package'),
  catalogueDigest: digestOfText('catalogue'),
};

/**
 * XOR with a fixed byte undoes itself, so both directions use the same step: 0x41 becomes 0x1b,
 * and 0x1b becomes 0x41 again.
 */
export const testVault: Vault = {
  available: () => true,
  backend: () => 'file',
  encrypt: (text) => Buffer.from(text).map((byte) => byte ^ 0x5a),
  decrypt: (bytes) =>
    Buffer.from(bytes)
      .map((byte) => byte ^ 0x5a)
      .toString(),
};

/**
 * The catalogue name and the digest derive from the id alone, so two manifests made from the same
 * ids agree.
 */
export const manifestOf = (...ids: readonly string[]) => ({
  dependencies: {
    configTargets: ids.map((id) => ({
      id,
      catalog: `tool.${id}`,
      contractDigest: digestOfText(id),
      operations: ['replace-owned'],
      required: false,
    })),
  },
});

export const requestFor = (localId: string, text = 'new'): PluginConfigTargetRequest => ({
  localId,
  operationId: 'replace-owned',
  params: { text },
  bindings: {},
});

/**
 * Stands in for a real parser with plain lines. Adding `new` to `a\n` gives `a\nnew\n`; planning
 * the same value on that result finds the line and reports it unchanged, so applying a request
 * twice is harmless.
 */
const lineParser: ConfigParser = {
  // A test gets a malformed file by putting `{broken` into its text.
  inspect: async ({ text }) => (text.includes('{broken') ? 'malformed' : 'different'),
  async planCst({ text, value, secret = false }) {
    const next = text.includes(`${value}\n`) ? text : `${text}${value}\n`;
    return next === text
      ? { ok: true, outcome: 'unchanged', change: 'unchanged', text, secret }
      : { ok: true, outcome: 'edited', change: 'add', text: next, secret };
  },
  planProduct: async () => ({ ok: false, state: 'unavailable' }),
};

export interface ConfigTestHostOptions {
  readonly userData: string;
  /** Where the targets lie, each under its id. */
  readonly files: string;
  readonly publisher: PluginConfigFilePublisher;
  /** The processes that run; the first is this one. */
  readonly alive?: readonly string[];
  /**
   * Receives the native ports and returns those that a test wants to replace.
   */
  readonly changes?: (ports: ConfigApplyManyPorts) => Partial<ConfigApplyManyPorts>;
  readonly owned?: OwnedDirectories;
  /**
   * Laid over each resolved location, so a value given here holds for every target of the host.
   */
  readonly location?: Partial<ConfigTargetLocation>;
  readonly parser?: ConfigParser;
  /** What the product's codec costs at each preparation. */
  readonly materialize?: () => Promise<unknown>;
}

export function configTestHost(options: ConfigTestHostOptions) {
  const { userData, files, publisher, alive = ['this'], changes, owned, location, parser = lineParser } = options;
  // Shared by the journal and the recovery service, so a test can look in one place for errors
  // that were reported rather than thrown.
  const failures: unknown[] = [];
  const journal = new PluginConfigMutationJournal({
    store: createPluginConfigMutationJournalStore(userData),
    instances: {
      // New rows belong to the first name in `alive`. With `['this']`, a row claimed by `other`
      // counts as abandoned; with `['this', 'other']` it doesn't.
      claim: (row) => ({ ...row, instance: alive[0]! }),
      abandoned: (rows) => rows.filter(({ instance }) => !alive.includes(instance!)),
    },
    onFailure: (error) => failures.push(error),
  });
  const composition = new PluginConfigRecoveryComposition({
    userDataDirectory: () => userData,
    transact: transactMachineSecrets,
    vault: testVault,
  });
  // Turns a refused opening into a thrown error, so that `put` and `remove` below reject instead
  // of passing silently.
  const store = async () => {
    const opened = await composition.getStore();
    if (!opened.ok) throw new Error(opened.code);
    return opened.store;
  };
  const planner: ConfigOperationPlans = {
    async prepare(_installation, _plugin, _manifest, { operationId, params }) {
      // Runs before the request is built, on each preparation. Staging and revalidation both
      // prepare, so a delay or an error given here reaches both.
      await options.materialize?.();
      // The text `hidden` marks the request as secret, which gives tests a way to the secret path
      // without a further option. The adapter input is added for targets in an owned directory
      // alone.
      const request = {
        operation: operationId,
        value: String(params['text']),
        ...(params['text'] === 'hidden' ? { secret: true as const } : {}),
        ...(location?.ownedDirectory ? { adapterInput: 'generation' } : {}),
      };
      return { ok: true, request };
    },
    materializationFor: (request) => request,
  };
  // Each target is a file named by its id. The result is a new object at each call but equal in
  // value, which is what revalidation compares.
  const resolve = (_plugin: string, { id }: { readonly id: string }): ConfigTargetLocation => ({
    handle: path.join(files, id),
    format: 'json',
    path: ['entry'],
    maxCurrentBytes: 1024,
    maxStagedBytes: 2048,
    ...location,
  });
  // The undefined argument selects the default staged-file ports, so the tests write real files.
  const preparation = createPluginConfigApplyManyPreparationPorts(
    { resolve, resolveInspect: (plugin, target) => ({ ...resolve(plugin, target), label: `The ${target.id} file` }) },
    planner,
    parser,
    undefined,
    owned,
  );
  const native = createNativePluginConfigApplyManyPorts(preparation, publisher, () => {});
  // The replacements come last and win. They reach the coordinator; the recovery service below is
  // given the publisher directly and isn't affected by them.
  const ports = { ...native, ...changes?.(native) };
  // The store is opened at the first `put` or `remove`, not when the host is built. The
  // composition keeps its result, so the recovery service works with the same store.
  const recoveryStore: Pick<Awaited<ReturnType<typeof store>>, 'put' | 'remove'> = {
    put: async (record) => (await store()).put(record),
    remove: async (receipt) => (await store()).remove(receipt),
  };
  const coordinator = new PluginConfigApplyManyCoordinator(journal, recoveryStore, ports);
  const recovery = new PluginConfigRecovery({
    journal,
    getStore: () => composition.getStore(),
    // Looks for the directory on disk, so the question itself doesn't open or create a store.
    hasStore: () => existsSync(path.join(userData, RECOVERY_STORE_DIRECTORY)),
    publisher,
    isInstalled: () => true,
    onFailure: (error) => failures.push(error),
  });
  return { journal, coordinator, recovery, recoveryStore, ports, failures, parser };
}
