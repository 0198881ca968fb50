import type { PluginDataScope } from '#contracts/plugin-api/packages/manifest.ts';
import type { PluginSecretStaged } from '#contracts/plugin-api/secrets/changes.ts';
import type { Clock } from '#core/shared/lifecycle/clock.ts';
import type { SecretLocation, SecretsHold } from '../../../settings/secrets/secrets-store.ts';

export interface PluginStorageOwner {
  readonly pluginId: string;
  /** The id of the window's page. */
  readonly senderId: number;
}

export interface PluginStorageActor extends PluginStorageOwner {
  readonly signal: AbortSignal;
  assertCurrent(): void;
}

/** A null text removes the file. */
export interface FileOperation {
  readonly path: string;
  readonly text: string | null;
}

export interface SettingOperation {
  readonly key: string;
  readonly value: unknown;
  readonly scope: PluginDataScope;
}

/** The blob is sealed; null removes the key. */
export interface SecretOperation {
  readonly location: SecretLocation;
  readonly key: string;
  readonly blob: string | null;
}

export interface StagedSecretChange extends PluginSecretStaged, Omit<SecretOperation, 'blob'> {
  readonly identity: string;
  /** The digest of the blob that the change was planned against. */
  readonly expected: string | null;
  /** Absent when the value stays. */
  readonly blob?: string | null;
}

/** All that one commit publishes. */
export interface Publication {
  readonly pluginId: string;
  readonly folder: string | null;
  readonly ops: readonly FileOperation[];
  readonly settings: readonly SettingOperation[];
  readonly secrets: readonly SecretOperation[];
}

export interface PluginStorageSettingsPort {
  /** Throws unless all of them could be written now. */
  assertWritable(pluginId: string, operations: readonly SettingOperation[], folder: string | null): void;
  apply(pluginId: string, key: string, value: unknown, scope: PluginDataScope, folder: string | null): void;
}

export interface PluginStoragePorts {
  readonly journalDir: string;
  readonly clock: Clock;
  readonly namespaceDir: (pluginId: string, folder: string | null) => string;
  readonly activeFolder: () => string | null;
  readonly projectKey: (folder: string | null) => string;
  /** Without its manifest nobody knows where a plugin's data lies, so its journal waits. */
  readonly isInstalled: (pluginId: string) => boolean;
  readonly settingsDigest: (pluginId: string, folder: string | null) => string;
  readonly secretsDigest: (pluginId: string, folder: string | null) => string;
  readonly settings: PluginStorageSettingsPort;
  readonly secrets: { hold(locations: readonly SecretLocation[]): SecretsHold };
  readonly report: (text: string) => void;
}

/** A call that names what can't be a plugin's file, setting or secret. Its text holds no path. */
export class PluginStorageArgumentError extends TypeError {
  override readonly name = 'PluginStorageArgumentError';
  readonly code = 'storage_argument_invalid';
}
