/*
 * Binds the storage transactions to the settings, the secrets and the user data directory. One
 * call builds the ports object that the transactions work through, so they never see the stores
 * themselves. The two digests reduce a plugin's config and stored secrets to short texts that can
 * be compared later, and the scope policy, read from the manifest, decides which directory holds
 * the files.
 */
import path from 'node:path';
import { systemClock, type Clock } from '#core/shared/lifecycle/clock.ts';
import { pluginStateOf } from '#core/shared/settings/plugin-states.ts';
import type { SecretLocation, SecretsStore } from '../../../settings/secrets/secrets-store.ts';
import type { SettingsStore } from '../../../settings/settings-store.ts';
import { stateKey } from '../../../workspace/store/state-directory.ts';
import { dataDirectory } from '../../manager/data-locations.ts';
import { createPluginScopePolicy } from '../scope-policy.ts';
import { digestOf } from './namespace.ts';
import { PluginStorageTransactions } from './transactions.ts';

export interface PluginStorageSources {
  readonly userDataDir: string;
  readonly settings: SettingsStore;
  readonly secrets: SecretsStore;
  /** Null for a plugin that is not installed. */
  readonly manifestOf: (pluginId: string) => unknown;
  readonly activeWorkspace: () => string | null;
  readonly report: (text: string) => void;
  readonly clock?: Clock;
}

/**
 * A plugin without a state or a config in that folder's settings gets an empty object, so callers
 * can list its keys without a null check.
 */
export function pluginConfigIn(settings: SettingsStore, pluginId: string, folder: string | null) {
  return pluginStateOf(settings.getFor(folder).plugins, pluginId)?.config ?? {};
}

export function createPluginStorageTransactions(sources: PluginStorageSources): PluginStorageTransactions {
  const { userDataDir, settings, secrets, manifestOf, report, clock = systemClock } = sources;
  const policy = createPluginScopePolicy(manifestOf);
  return new PluginStorageTransactions({
    journalDir: path.join(userDataDir, 'plugin-storage-journal'),
    clock,
    report,
    activeFolder: sources.activeWorkspace,
    projectKey: stateKey,
    isInstalled: (pluginId) => manifestOf(pluginId) !== null,
    // For a plugin with machine scope the folder is dropped, so every project leads to the same
    // directory. The publisher compares these directories to find the journals owed to a
    // namespace.
    namespaceDir: (pluginId, folder) =>
      dataDirectory(userDataDir, pluginId, policy.dataScope(pluginId) === 'machine' ? null : stateKey(folder)),
    settingsDigest(pluginId, folder) {
      const config = pluginConfigIn(settings, pluginId, folder);
      // Sorting keeps the digest independent of insertion order: {b: 1, a: 2} and {a: 2, b: 1}
      // both become [["a",2],["b",1]]. Objects nested inside a value keep their own order.
      const keys = Object.keys(config).sort();
      return digestOf(JSON.stringify(keys.map((key) => [key, config[key]])));
    },
    secretsDigest(pluginId, folder) {
      const linesOf = (location: SecretLocation): string[] =>
        secrets.storedEntries(location, `${pluginId}:`).map(({ key, blob }) => `${location.scope}\t${key}\t${blob}`);
      const lines = [...linesOf({ scope: 'machine' }), ...linesOf({ scope: 'project', folder })];
      return digestOf(lines.sort().join('\n'));
    },
    settings: {
      assertWritable(pluginId, operations, folder) {
        // The store checks a set of values against one scope, hence one call for each scope. If a
        // key comes twice within a scope, the later value is the one checked.
        for (const [scope, rows] of Map.groupBy(operations, (operation) => operation.scope)) {
          const values = Object.fromEntries(rows.map(({ key, value }) => [key, value]));
          settings.assertPluginConfigWritable(folder, pluginId, values, scope);
        }
      },
      apply: (pluginId, key, value, scope, folder) =>
        settings.setPluginConfigKeyFor(folder, pluginId, key, value, scope),
    },
    secrets: { hold: (locations) => secrets.holdSync(locations) },
  });
}
