import { existsSync, mkdirSync, readdirSync, renameSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import path from 'node:path';
import { fsyncDirectory } from '../admission/cache/storage/private-tree.ts';
import type {
  PendingMigration,
  PluginSchemaStateStore,
  RetainedItem,
  SchemaSubject,
  SubjectDataPorts,
} from './contract.ts';
import { PLUGIN_MIGRATION_ROLLBACK_WINDOW_MS } from './limits.ts';
import { entryOf, without } from './state-store.ts';

/** The only folders that a sweep removes, whatever the state file says. */
const RETAINED_DIRECTORY = /^\..+\.(?:pre|credential-relink)-[^/\\]+$/;

/** Puts the result of a run in place, or drops it, and removes what was kept of the old data when its time is over. */
export class MigrationPublisher {
  readonly #store: PluginSchemaStateStore;
  readonly #ports: SubjectDataPorts;

  constructor(store: PluginSchemaStateStore, ports: SubjectDataPorts) {
    this.#store = store;
    this.#ports = ports;
  }

  /** Both lie beside the data, so that a rename publishes. */
  placesOf(subject: SchemaSubject, opId: string): Pick<PendingMigration, 'stage' | 'backup'> {
    const parent = path.dirname(this.#ports.dataDirectory(subject));
    const beside = (kind: string): string => path.join(parent, path.basename(`.${subject.pluginId}.${kind}-${opId}`));
    return { stage: beside('migration'), backup: beside('pre') };
  }

  /** Also those of runs that a crash ended before they were recorded. Only within a turn. */
  async removeStages(subject: SchemaSubject): Promise<void> {
    const prefix = this.placesOf(subject, '').stage;
    const parent = path.dirname(prefix);
    const stages = (existsSync(parent) ? readdirSync(parent) : [])
      .map((name) => path.join(parent, name))
      .filter((entry) => entry.startsWith(prefix) && !entry.slice(prefix.length).includes('.'));
    for (const stage of stages) await rm(stage, { recursive: true, force: true });
  }

  /** Each step looks whether it is done already: after a crash it is repeated, and never applied twice. */
  async publish(subject: SchemaSubject, pending: PendingMigration): Promise<void> {
    const { pluginId, key, folder } = subject;
    const { opId, installationId, target: versions, settings, secretOps, appliedSecretOps = 0 } = pending;
    const ports = this.#ports;
    const noteApplied = (count: number): void =>
      void this.#store.update((state) => ({
        ...state,
        pending: { ...state.pending, [key]: { ...pending, appliedSecretOps: count } },
      }));
    const displaced = (name: string): string => `.migration:${pluginId}:${opId}:${name}`;

    noteApplied(appliedSecretOps);
    const backup = await this.#swapDirectories(subject, opId);
    if (settings !== null) ports.writeSettings(subject, settings);
    const secrets = ports.secrets(subject);
    for (const [index, operation] of secretOps.entries()) {
      if (!secrets || index < appliedSecretOps) continue;
      const stored = (name: string): string => ports.secretKey(pluginId, name);
      if (operation.op === 'rebind') await secrets.move(stored(operation.from), stored(operation.to));
      else await secrets.move(stored(operation.key), displaced(operation.key));
      // A repeat from the start would delete what a later operation has put under the same name.
      noteApplied(index + 1);
    }

    const until = ports.now() + PLUGIN_MIGRATION_ROLLBACK_WINDOW_MS;
    const kept = new Map<string, RetainedItem>();
    if (existsSync(backup)) kept.set(backup, { pluginId, kind: 'directory', ref: backup, until });
    for (const ref of secretOps.flatMap((each) => (secrets && each.op === 'delete' ? displaced(each.key) : []))) {
      kept.set(ref, { pluginId, kind: 'secret', ref, until, subjectKey: key, folder });
    }
    this.#store.update((state) => ({
      rows: { ...state.rows, [key]: { installationId, versions, updatedAt: ports.now() } },
      pending: without(state.pending, key),
      retained: [...state.retained.filter(({ ref }) => !kept.has(ref)), ...kept.values()],
    }));
  }

  /** The live data was never touched. One whose publication has begun stays, to be finished. */
  async discard(subject: SchemaSubject): Promise<void> {
    const pending = entryOf(this.#store.read().pending, subject.key);
    if (!pending || pending.appliedSecretOps !== undefined) return;
    // The entry first: one without its stage would pass for a publication that has got that far.
    this.#store.update((state) => ({ ...state, pending: without(state.pending, subject.key) }));
    await this.removeStages(subject);
  }

  /** What can't be removed stays listed for the next time. */
  async sweep(isDue = (item: RetainedItem) => item.until <= this.#ports.now()): Promise<void> {
    const done = new Set<string>();
    for (const item of this.#store.read().retained.filter(isDue)) {
      if (await this.#remove(item).catch(() => false)) done.add(item.ref);
    }
    if (done.size === 0) return;
    this.#store.update((state) => ({ ...state, retained: state.retained.filter(({ ref }) => !done.has(ref)) }));
  }

  async #remove({ kind, ref, pluginId, subjectKey, folder }: RetainedItem): Promise<boolean> {
    if (kind === 'directory') {
      const isOurs = RETAINED_DIRECTORY.test(path.basename(ref)) && this.#store.owns(ref);
      if (isOurs) await rm(ref, { recursive: true, force: true });
      return true;
    }
    const secrets = subjectKey === undefined ? null : this.#ports.secrets({ pluginId, key: subjectKey, folder });
    await secrets?.drop(ref);
    return secrets !== null;
  }

  async #swapDirectories(subject: SchemaSubject, opId: string): Promise<string> {
    const data = this.#ports.dataDirectory(subject);
    const { stage, backup } = this.placesOf(subject, opId);
    if (!existsSync(stage)) return backup;
    if (existsSync(data) && !existsSync(backup)) renameSync(data, backup);
    else await rm(data, { recursive: true, force: true });
    mkdirSync(path.dirname(data), { recursive: true, mode: 0o700 });
    renameSync(stage, data);
    fsyncDirectory(path.dirname(data));
    return backup;
  }
}
