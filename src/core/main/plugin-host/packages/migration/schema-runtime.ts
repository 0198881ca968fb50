import { randomUUID } from 'node:crypto';
import { existsSync, readdirSync } from 'node:fs';
import { setTimeout as delay } from 'node:timers/promises';
import { isDeepStrictEqual } from 'node:util';
import { pluginSchemaMigrations, targetFrom } from '#contracts/plugin-api/packages/data-schema.ts';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import { pluginMigrationCall } from '#contracts/plugin-api/updates/migration-protocol.ts';
import {
  planPluginSchemaMigration,
  PLUGIN_SCHEMA_ABSENT as ABSENT,
  type PluginMigrationPlan,
  type PluginMigrationRefusal,
  type PluginStoredSchemas,
} from '#contracts/plugin-api/updates/migrations.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type {
  PendingMigration,
  PluginSchemaHold,
  PluginSchemaPorts,
  PluginSchemaStateStore,
  SchemaSubject,
} from './contract.ts';
import { relinkSchemaCredentialPaths } from './credential-relink.ts';
import { MIGRATION_TURN_RETRY_MS } from './limits.ts';
import { MigrationPublisher } from './publication.ts';
import { runPluginMigration } from './run.ts';
import { entryOf, pluginOfSubjectKey } from './state-store.ts';

type Manifest = Pick<PluginManifest, 'dataSchema'>;
/** Yields the package's code. */
type Source = () => string | Promise<string>;

const HOST_FAILED = 'migration_host_failed';
const MIGRATING: PluginSchemaHold = Object.freeze({ kind: 'migrating' });

export function pluginSchemaHoldMessage(hold: PluginSchemaHold): string {
  if (hold.kind === 'migrating') return t('pluginErrors.migrationRunning');
  const isNewer = hold.kind === 'refused' && hold.code.endsWith('_schema_newer');
  return t(isNewer ? 'pluginErrors.schemaNewer' : 'pluginErrors.migrationRefused', { code: hold.code });
}

/**
 * Knows which versions a plugin's data is in, and holds the plugin until they are its package's. `prepare`, `commit`,
 * `discard`, `recover` and `forget` belong into the installer's turn; `admit` takes its own.
 */
export class PluginSchemaRuntime {
  readonly #store: PluginSchemaStateStore;
  readonly #ports: PluginSchemaPorts;
  readonly #publisher: MigrationPublisher;
  /** All by subject key. */
  readonly #holds = new Map<string, PluginSchemaHold>();
  readonly #runs = new Map<string, Promise<void>>();
  readonly #failures = new Map<string, { readonly target: string; readonly code: string }>();
  readonly #relinkSettled = new Map<string, string>();
  #isDisposed = false;

  constructor(store: PluginSchemaStateStore, ports: PluginSchemaPorts) {
    this.#store = store;
    this.#ports = ports;
    this.#publisher = new MigrationPublisher(store, ports);
  }

  /** Whether `recover` has anything to do. */
  get needsRecovery(): boolean {
    const { pending, retained } = this.#store.read();
    return Object.keys(pending).length > 0 || retained.some(({ until }) => until <= this.#ports.now());
  }

  /** As of the subject's last admission. It reads nothing. */
  hold(key: string): PluginSchemaHold | null {
    return this.#holds.get(key) ?? null;
  }

  /** Data that no row of this installation speaks for is from before any migration. */
  stored(subject: SchemaSubject): PluginStoredSchemas {
    const row = entryOf(this.#store.read().rows, subject.key);
    if (row && row.installationId === this.#ports.installationId(subject.pluginId)) return row.versions;
    const hasFiles = holdsEntry(this.#ports.dataDirectory(subject));
    const hasSettings = Object.keys(this.#ports.settings(subject)).length > 0;
    const first = (isThere: boolean) => (isThere ? 1 : ABSENT);
    return { storage: first(hasFiles), settings: first(hasSettings), secrets: first(hasFiles || hasSettings) };
  }

  plan(subject: SchemaSubject, manifest: Manifest): PluginMigrationPlan | PluginMigrationRefusal {
    const [target, declarations] = [targetFrom(manifest.dataSchema), pluginSchemaMigrations(manifest)];
    return planPluginSchemaMigration({ stored: this.stored(subject), target, declarations });
  }

  /** Null when there is nothing to run, or the result is pending; else why the package must not get this data. */
  async prepare(opId: string, subject: SchemaSubject, manifest: Manifest, source: Source): Promise<string | null> {
    const { pluginId, key, folder } = subject;
    const ports = this.#ports;
    const target = targetFrom(manifest.dataSchema);
    try {
      await this.#settle(key);
      const plan = this.plan(subject, manifest);
      if (!plan.ok) return plan.code;
      const call = pluginMigrationCall(plan, target);
      if (!call) return null;
      if (!this.#store.writable) throw new Error('plugin_schema_state_unreadable');
      this.#holds.set(key, MIGRATING);
      await this.#publisher.removeStages(subject);
      const places = this.#publisher.placesOf(subject, opId);
      const result = await runPluginMigration({
        pluginId,
        source: await source(),
        call,
        dataDir: ports.dataDirectory(subject),
        stageDir: places.stage,
        settings: ports.settings(subject),
        secretExists: (name) => ports.secrets(subject)?.exists(ports.secretKey(pluginId, name)) ?? false,
        open: () => ports.open(),
        legacyCredentialPaths: ports.legacyCredentialPaths,
      });
      if (!result.ok) return this.#failed(subject, result.code, result.cause);
      const { settings, secretOps } = result;
      const origin = { opId, installationId: ports.installationId(pluginId), createdAt: ports.now(), folder };
      const pending: PendingMigration = { ...origin, ...places, target, settings, secretOps };
      try {
        this.#store.update((state) => ({ ...state, pending: { ...state.pending, [key]: pending } }));
      } catch (error) {
        await this.#publisher.removeStages(subject);
        throw error;
      }
      return null;
    } catch (error) {
      return this.#failed(subject, HOST_FAILED, error);
    }
  }

  /** The package is in place. After a failure the entry stays, and the next admission finishes it. */
  async commit(subject: SchemaSubject, manifest: Manifest): Promise<void> {
    const pending = entryOf(this.#store.read().pending, subject.key);
    this.#failures.delete(subject.key);
    if (pending) await this.#publisher.publish(subject, pending);
    const plan = this.plan(subject, manifest);
    if (!plan.ok || plan.steps.length > 0) return;
    this.#recordRow(subject, manifest);
    this.#holds.delete(subject.key);
  }

  async discard(subject: SchemaSubject): Promise<void> {
    if (!entryOf(this.#store.read().pending, subject.key)) return;
    this.#holds.delete(subject.key);
    await this.#publisher.discard(subject);
  }

  /** Settles what an earlier run left pending, and removes what was kept for long enough. */
  async recover(): Promise<void> {
    for (const key of Object.keys(this.#store.read().pending)) {
      await this.#settle(key).catch((error: unknown) =>
        this.#ports.report(pluginOfSubjectKey(key), HOST_FAILED, error),
      );
    }
    await this.#publisher.sweep();
  }

  /** Null when the package may run now. Otherwise its migration may have been started in the background. */
  admit(subject: SchemaSubject, manifest: Manifest, source: Source): PluginSchemaHold | null {
    const hold = this.#holdOf(subject, manifest, source);
    if (hold) this.#holds.set(subject.key, hold);
    else this.#holds.delete(subject.key);
    return hold;
  }

  relinkCredentialPaths(subject: SchemaSubject): void {
    relinkSchemaCredentialPaths({
      pluginId: subject.pluginId,
      subjectKey: subject.key,
      dataDir: this.#ports.dataDirectory(subject),
      rows: this.#ports.legacyCredentialPaths,
      now: () => this.#ports.now(),
      store: this.#store,
      relinkSettled: this.#relinkSettled,
    });
  }

  /** The plugin is uninstalled: its old data and displaced secrets go with it, and nothing pending may bring any back. */
  async forget(pluginId: string): Promise<void> {
    const isOwn = (key: string): boolean => pluginOfSubjectKey(key) === pluginId;
    const others = <Entry>(entries: Readonly<Record<string, Entry>>) =>
      Object.fromEntries(Object.entries(entries).filter(([key]) => !isOwn(key)));
    for (const known of [this.#holds, this.#failures])
      for (const key of known.keys()) if (isOwn(key)) known.delete(key);
    const { rows, pending } = this.#store.read();
    if (Object.keys({ ...rows, ...pending }).some(isOwn)) {
      this.#store.update((state) => ({ ...state, rows: others(state.rows), pending: others(state.pending) }));
    }
    for (const key of Object.keys(pending).filter(isOwn)) await this.#publisher.removeStages({ pluginId, key });
    await this.#publisher.sweep((item) => item.pluginId === pluginId);
  }

  /** No run begins any more. */
  dispose(): void {
    this.#isDisposed = true;
  }

  #holdOf(subject: SchemaSubject, manifest: Manifest, source: Source): PluginSchemaHold | null {
    const { key } = subject;
    if (this.#runs.has(key)) return MIGRATING;
    if (!entryOf(this.#store.read().pending, key)) {
      const plan = this.plan(subject, manifest);
      if (!plan.ok) return { kind: 'refused', code: plan.code };
      if (plan.steps.length === 0) {
        this.relinkCredentialPaths(subject);
        this.#recordRow(subject, manifest);
        return null;
      }
    }
    const failure = this.#failures.get(key);
    if (failure?.target === JSON.stringify(targetFrom(manifest.dataSchema)))
      return { kind: 'failed', code: failure.code };
    this.#runs.set(key, this.#runInBackground(subject, manifest, source));
    return MIGRATING;
  }

  /** By the time of its turn another instance, or an update, may have done the work or replaced the package. */
  async #runInBackground(subject: SchemaSubject, manifest: Manifest, source: Source): Promise<void> {
    const { pluginId, key } = subject;
    const ports = this.#ports;
    const target = targetFrom(manifest.dataSchema);
    const remember = (code: string): void => void this.#failures.set(key, { target: JSON.stringify(target), code });
    const run = async (): Promise<void> => {
      try {
        const installed = this.#isDisposed ? null : ports.installedTarget(pluginId);
        if (!isDeepStrictEqual(installed, target)) return remember(HOST_FAILED);
        const code = await this.prepare(`startup-${randomUUID()}`, subject, manifest, source);
        if (code === null) await this.commit(subject, manifest);
        else remember(code);
      } catch (error) {
        remember(this.#failed(subject, HOST_FAILED, error));
      }
    };
    while (!(await ports.inTurn(run)) && !this.#isDisposed) await delay(MIGRATION_TURN_RETRY_MS, null, { ref: false });
    this.#runs.delete(key);
    // Until the next admission says otherwise, a plugin whose data is not ready stays held.
    if (!this.#isDisposed) ports.released();
  }

  /** Within a turn nobody is working on a pending entry: it is finished when its package has come, or else dropped. */
  async #settle(key: string): Promise<void> {
    const pending = entryOf(this.#store.read().pending, key);
    if (!pending) return;
    const subject = { pluginId: pluginOfSubjectKey(key), key, folder: pending.folder };
    const hasCome = isDeepStrictEqual(this.#ports.installedTarget(subject.pluginId), pending.target);
    if (hasCome || pending.appliedSecretOps !== undefined) await this.#publisher.publish(subject, pending);
    else await this.#publisher.discard(subject);
  }

  #recordRow({ pluginId, key }: SchemaSubject, manifest: Manifest): void {
    const [installationId, versions] = [this.#ports.installationId(pluginId), targetFrom(manifest.dataSchema)];
    const row = entryOf(this.#store.read().rows, key);
    if (row?.installationId === installationId && isDeepStrictEqual(row.versions, versions)) return;
    const next = { installationId, versions, updatedAt: this.#ports.now() };
    try {
      this.#store.update((state) => ({ ...state, rows: { ...state.rows, [key]: next } }));
    } catch {
      // The next admission tries again.
    }
  }

  #failed({ pluginId, key }: SchemaSubject, code: string, cause: unknown): string {
    // After an update's run the old package goes on with its data as it was.
    if (!this.#runs.has(key)) this.#holds.delete(key);
    this.#ports.report(pluginId, code, cause);
    return code;
  }
}

function holdsEntry(directory: string): boolean {
  try {
    return readdirSync(directory).length > 0;
  } catch {
    // What is there and can't be listed is not taken for nothing.
    return existsSync(directory);
  }
}
