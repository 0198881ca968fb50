import { randomUUID } from 'node:crypto';
import type {
  PluginInstallDisk,
  PluginInstallRecord,
  PluginInstallTombstone,
  PluginJournalInput,
  PluginSetMember,
} from '../contract.ts';
import { PLUGIN_INSTALL_SCHEMA_VERSION } from '../limits.ts';
import { admitPluginInstallJournal, isSetOperation, type PluginInstallJournalStore } from './document.ts';

/**
 * The write-ahead record of changes to the installed set. It reads its store once and rewrites it whole, so make it
 * anew each time the journal's lease is taken, and change it only under that lease.
 */
export class PluginInstallJournal {
  readonly #store: PluginInstallJournalStore | null;
  readonly #open: Map<string, PluginInstallRecord>;
  readonly #tombstones: Map<string, PluginInstallTombstone>;
  #epoch: number;

  /** Without a store it lives in memory alone. */
  constructor(store: PluginInstallJournalStore | null = null) {
    const stored = store?.read();
    const document = stored ? admitPluginInstallJournal(stored) : null;
    this.#store = store;
    this.#epoch = document?.epoch ?? 0;
    this.#open = new Map(document?.open.map((record) => [record.opId, record]));
    this.#tombstones = new Map(Object.entries(document?.tombstones ?? {}));
  }

  get generation(): number {
    return this.#epoch;
  }

  tombstoneFor(pluginId: string): PluginInstallTombstone | null {
    return this.#tombstones.get(pluginId) ?? null;
  }

  /** Oldest first. */
  pending(): PluginInstallRecord[] {
    return [...this.#open.values()].toSorted(
      (one, other) => one.startedAt - other.startedAt || one.opId.localeCompare(other.opId),
    );
  }

  find(opId: string): PluginInstallRecord | undefined {
    return this.#open.get(opId);
  }

  /** The record is durable when this answers its id. */
  begin(input: PluginJournalInput): string {
    const { kind, pluginId, target, staging = null, retired = null, owned = [], kept = [], members } = input;
    const { secretRetention, bufferRetention, now = Date.now() } = input;
    const record: PluginInstallRecord = {
      opId: randomUUID(),
      kind,
      pluginId,
      target,
      staging,
      retired,
      owned,
      ...(kept.length > 0 && { kept }),
      ...(secretRetention && { secretRetention }),
      ...(bufferRetention && { bufferRetention }),
      ...(members && { members }),
      startedAt: now,
    };
    this.#open.set(record.opId, structuredClone(record));
    this.#write();
    return record.opId;
  }

  /** Answers the epoch. */
  commit(opId: string, now = Date.now()): number {
    const record = this.#open.get(opId);
    if (!record) return this.#epoch;
    this.#open.delete(opId);
    this.#epoch += 1;
    if (record.kind === 'uninstall') this.#tombstones.set(record.pluginId, { removedAt: now, epoch: this.#epoch });
    else for (const { pluginId } of record.members ?? [record]) this.#tombstones.delete(pluginId);
    this.#write();
    return this.#epoch;
  }

  /** A record whose old package did not come back stays open: closed, it would leave that package to the sweep. */
  abort(opId: string, disk?: PluginInstallDisk): void {
    const record = this.#open.get(opId);
    if (!record) return;
    if (isSetOperation(record)) {
      if (!disk || !this.restoreSet(record, disk)) return;
    } else if (disk) {
      const { staging, retired, target } = record;
      if (staging !== null) disk.remove(staging);
      if (retired !== null && disk.exists(retired) && !disk.exists(target) && !disk.restore(retired, target)) return;
    }
    this.#open.delete(opId);
    this.#write();
  }

  /** Tries every member, and answers whether all of them are whole again. */
  restoreSet({ members = [] }: PluginInstallRecord, disk: PluginInstallDisk): boolean {
    if (members.length === 0 || disk.validRollbackSet?.(members) === false) return false;
    return members.map((member) => restoreMember(member, disk)).every(Boolean);
  }

  #write(): void {
    this.#store?.write({
      schemaVersion: PLUGIN_INSTALL_SCHEMA_VERSION,
      epoch: this.#epoch,
      open: this.pending(),
      tombstones: Object.fromEntries([...this.#tombstones].toSorted(([one], [other]) => one.localeCompare(other))),
    });
  }
}

function restoreMember({ target, staging, retired }: PluginSetMember, disk: PluginInstallDisk): boolean {
  const clear = (path: string): boolean => {
    if (disk.exists(path)) disk.remove(path);
    return !disk.exists(path);
  };
  const isBack = disk.exists(retired) ? clear(target) && disk.restore(retired, target) : disk.exists(target);
  return clear(staging) && isBack;
}
