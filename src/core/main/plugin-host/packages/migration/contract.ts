/**
 * A plugin's data moves to the schema of its package in two steps. A run of its `migrate` works on a copy and changes
 * nothing; a publication, which a crash can't cut short for good, puts the result in place and keeps the old for a time.
 */
import type {
  PluginMigrationHostMessage,
  PluginMigrationSettings,
} from '#contracts/plugin-api/updates/migration-protocol.ts';
import type { PluginSchemaTarget, PluginStoredSchemas } from '#contracts/plugin-api/updates/migrations.ts';
import type { LegacyCredentialPathRow } from '#core/shared/plugin-api/native/legacy-credential-paths.ts';
import type { SecretMigrationPort } from '../../../settings/secrets/secret-migration.ts';

export interface PluginMigrationChannel {
  /** Dropped after the exit. */
  post(message: PluginMigrationHostMessage): void;
  onMessage(listener: (message: unknown) => void): void;
  /** Once; at once when the container has exited already. */
  onExit(listener: () => void): void;
  close(): void;
}

/** The keys are the plugin's own. */
export type SecretOperation =
  | { readonly op: 'rebind'; readonly from: string; readonly to: string }
  | { readonly op: 'delete'; readonly key: string };

/** One data namespace of a plugin: its own for the whole machine, or the one of a project. */
export interface SchemaSubject {
  readonly pluginId: string;
  /** "id", or "id@projectKey". */
  readonly key: string;
  /** Only of a project's; null for the windows without one. */
  readonly folder?: string | null | undefined;
}

export interface SchemaRow {
  readonly installationId: string;
  readonly versions: PluginStoredSchemas;
  readonly updatedAt: number;
}

export interface PendingMigration {
  readonly opId: string;
  readonly installationId: string;
  readonly stage: string;
  readonly backup: string;
  readonly target: PluginSchemaTarget;
  /** Null leaves them as they are. */
  readonly settings: PluginMigrationSettings | null;
  readonly secretOps: readonly SecretOperation[];
  /** There from the first step of its publication on, after which it can only be finished. */
  readonly appliedSecretOps?: number;
  readonly createdAt: number;
  readonly folder?: string | null | undefined;
}

/** Old data, or a deleted secret, that is kept for the rollback window. */
export interface RetainedItem {
  readonly pluginId: string;
  readonly kind: 'directory' | 'secret';
  /** A path, or a stored secret key. */
  readonly ref: string;
  readonly until: number;
  readonly subjectKey?: string;
  readonly folder?: string | null | undefined;
}

/** `rows` and `pending` are by subject key. */
export interface PluginSchemaState {
  readonly rows: Readonly<Record<string, SchemaRow>>;
  readonly pending: Readonly<Record<string, PendingMigration>>;
  readonly retained: readonly RetainedItem[];
}

export interface PluginSchemaStateStore {
  /** False while the file is damaged or newer. */
  readonly writable: boolean;
  /** Whether an entry that the file names lies in the file's own profile. */
  owns(entry: string): boolean;
  /** What the file holds now; nothing, when it can't be read. */
  read(): PluginSchemaState;
  /** Changes what the file holds under its lease. Throws "plugin_schema_state_unreadable". */
  update(mutate: (state: PluginSchemaState) => PluginSchemaState): PluginSchemaState;
}

/** Why a plugin may not run now. */
export type PluginSchemaHold =
  | { readonly kind: 'migrating' }
  | { readonly kind: 'refused' | 'failed'; readonly code: string };

/** Where a subject's data lies. */
export interface SubjectDataPorts {
  dataDirectory(subject: SchemaSubject): string;
  settings(subject: SchemaSubject): PluginMigrationSettings;
  writeSettings(subject: SchemaSubject, settings: PluginMigrationSettings): void;
  secrets(subject: SchemaSubject): SecretMigrationPort | null;
  /** The stored key. Throws for one that the plugin may not have. */
  secretKey(pluginId: string, key: string): string;
  now(): number;
}

export interface PluginSchemaPorts extends SubjectDataPorts {
  installationId(pluginId: string): string;
  /** Of the package that is installed now; null when there is none. */
  installedTarget(pluginId: string): PluginSchemaTarget | null;
  open(): Promise<PluginMigrationChannel>;
  readonly legacyCredentialPaths: readonly LegacyCredentialPathRow[];
  /** Runs work while no instance changes a package, and answers whether it got that turn. */
  inTurn(work: () => Promise<void>): Promise<boolean>;
  report(pluginId: string, code: string, error?: unknown): void;
  /** A hold has ended in the background: the next listing answers something else. */
  released(): void;
}
