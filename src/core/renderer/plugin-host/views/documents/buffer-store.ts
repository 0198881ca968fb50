/*
 * Holds document texts in three tables: live buffers, recovery records of closed tabs, and
 * retained records. Opening moves a text into the live table, an edit replaces its buffer there
 * and tells the listeners, and closing or quarantining moves it out again or drops it. Two more
 * tables collect the addresses that a saved session should forget, so a text that comes back must
 * also leave them. Stored texts have to be hydrated before a tab attaches, or the tab opens
 * without them. A quarantine under an operation's id stays reversible until `finishReplacement` is
 * called with that id.
 */
import {
  pluginDocumentAddressOf,
  pluginDocumentBufferKey as keyOf,
  type PluginDocumentAddress,
} from '#contracts/plugin-api/views/documents/address.ts';
import {
  createPluginDocumentBuffer,
  initializePluginDocumentBuffer,
  type PluginDocumentBuffer,
  type PluginDocumentUsage,
} from '#contracts/plugin-api/views/documents/buffer.ts';
import { applyPluginDocumentEdits } from '#contracts/plugin-api/views/documents/edits.ts';
import { restorePluginDocumentBuffer } from '#contracts/plugin-api/views/documents/outcomes.ts';
import {
  pluginDocumentRecoveryRecord,
  pluginDocumentRecoveryRecordIssue,
  type PluginDocumentRecoveryRecord as RecoveryRecord,
} from '#contracts/plugin-api/views/documents/recovery.ts';
import type { PluginDocumentReservation } from '#contracts/shared/channels/plugins/plugins.ts';
import { accepted } from '../refusals.ts';

type BufferListener = (buffer: PluginDocumentBuffer) => void;

/** All that the store had of a key before a replacement touched it. */
interface Prior {
  /**
   * In all four fields undefined means that the table had no entry, and a rollback then deletes
   * whatever stands there.
   */
  readonly live: PluginDocumentBuffer | undefined;
  readonly recovery: RecoveryRecord | undefined;
  readonly retained: RecoveryRecord | undefined;
  /**
   * The set itself and not a copy, so a subscription disposed during the operation is also gone
   * from what is put back.
   */
  readonly listeners: Set<BufferListener> | undefined;
}

/** The one owner of the texts of a window's plugin tabs, open or not. Every table is keyed by the buffer's key. */
export class PluginDocumentBufferStore {
  /**
   * A key is in this table or in the recovery table, not in both, so `persistable` gives no text
   * twice. A retained copy may stand beside either.
   */
  readonly #live = new Map<string, PluginDocumentBuffer>();
  /** Texts whose tabs are not open now. */
  readonly #recovery = new Map<string, RecoveryRecord>();
  /** Texts that are kept for the person, and never handed to a package again. */
  readonly #retained = new Map<string, RecoveryRecord>();
  /** What every snapshot of the session asks the host to forget. */
  readonly #removedActive = new Map<string, PluginDocumentAddress>();
  readonly #removedRetained = new Map<string, PluginDocumentAddress>();
  readonly #listeners = new Map<string, Set<BufferListener>>();
  /**
   * Operation id, then buffer key, then the state before that operation first touched the key.
   */
  readonly #replacementStages = new Map<string, Map<string, Prior>>();

  /** All or none. A stored text that its slot can't open refuses them all. */
  attach(requests: readonly PluginDocumentReservation[]): PluginDocumentBuffer[] {
    // Everything that can refuse happens while this map fills. The tables change afterwards, so a
    // throw leaves them as they were.
    const staged = new Map<string, PluginDocumentBuffer>();
    for (const { address, slot } of requests) {
      const key = keyOf(address);
      if (staged.has(key)) throw new Error('document_slot_malformed: a slot was declared twice');
      // Passing `key` leaves out the room that this buffer already holds, and passing `staged`
      // counts the earlier requests of the same call. This runs even when a stored text exists, so
      // the quota is checked for restored tabs too.
      const created = accepted(createPluginDocumentBuffer({ address, slot, usage: this.usage(address, key, staged) }));
      const live = this.#live.get(key);
      const source = live ? pluginDocumentRecoveryRecord(live) : this.#recoverable(key);
      // A live buffer that is attached again goes through the same restore as a stored one, but
      // not as a text from before a restart.
      const restored = source && accepted(restorePluginDocumentBuffer(source, slot, address, { acrossRestart: !live }));
      staged.set(key, (restored ?? created).buffer);
    }
    for (const [key, buffer] of staged) {
      this.#live.set(key, buffer);
      this.#recovery.delete(key);
      // The text is in use again, so the session must stop asking for its removal.
      this.#removedActive.delete(key);
    }
    return [...staged.values()];
  }

  /** The room that is reserved beside the key `exclude`. */
  usage(
    address: PluginDocumentAddress,
    exclude?: string,
    staged: ReadonlyMap<string, PluginDocumentBuffer> = new Map(),
  ): Required<PluginDocumentUsage> {
    // Staged entries come last and replace live ones of the same key. A live slot of 100 bytes
    // that is staged again with 200 counts as 200, not 300.
    const open = [...new Map([...this.#live, ...staged]).values()].filter(({ key }) => key !== exclude);
    // A recovery record whose key is open or staged is left out here, since the open buffer
    // already counts for it.
    const isWaiting = (key: string): boolean => key !== exclude && !this.#live.has(key) && !staged.has(key);
    // Retained records count even for the excluded key: a slot with a retained copy and an open
    // buffer stands for two stored texts.
    const recovering = [
      ...[...this.#recovery].flatMap(([key, record]) => (isWaiting(key) ? [record] : [])),
      ...this.#retained.values(),
      ...open.filter(({ recovery }) => recovery === 'host-session'),
    ];
    const own = open.filter(({ installationId }) => installationId === address.installationId);
    return {
      installationBuffers: own.length,
      installationBytes: roomOf(own),
      applicationBytes: roomOf(open),
      sessionRecoveryBytes: roomOf(ofProject(recovering, address.projectSessionId)),
      applicationRecoveryBytes: roomOf(recovering),
    };
  }

  get(key: string): PluginDocumentBuffer | undefined {
    return this.#live.get(key);
  }

  require(key: string): PluginDocumentBuffer {
    const buffer = this.#live.get(key);
    if (!buffer) throw new Error('invalid_document_ref: this buffer is no longer open');
    return buffer;
  }

  initialize(key: string, expectedRevision: number, input: unknown): number {
    // A refusal throws before `#changed` runs, so the live buffer and its listeners see nothing of
    // it. The same holds for `apply`.
    return this.#changed(accepted(initializePluginDocumentBuffer(this.require(key), expectedRevision, input)).buffer);
  }

  apply(key: string, expectedRevision: number, edits: unknown): number {
    return this.#changed(accepted(applyPluginDocumentEdits(this.require(key), expectedRevision, edits)).buffer);
  }

  subscribe(key: string, listener: BufferListener): { dispose(): void } {
    this.require(key);
    // A set holds a listener once. Subscribing the same function twice gives one call per change,
    // and the first dispose ends both.
    const listeners = this.#listeners.get(key) ?? new Set();
    this.#listeners.set(key, listeners.add(listener));
    return {
      dispose: () => {
        listeners.delete(listener);
        // After a close and a reopen the key can have a new set. The comparison keeps a late
        // dispose of an old subscription from removing it.
        if (listeners.size === 0 && this.#listeners.get(key) === listeners) this.#listeners.delete(key);
      },
    };
  }

  release(address: PluginDocumentAddress, keep: boolean): void {
    const key = keyOf(address);
    const buffer = this.#live.get(key);
    // Without this return, releasing a closed tab with `keep` false would delete the text that an
    // earlier close had kept.
    if (!buffer) return;
    this.#live.delete(key);
    this.#listeners.delete(key);
    // `keep` has an effect just for slots with host-session recovery. Other texts are dropped and
    // listed for removal.
    if (keep && buffer.recovery === 'host-session') this.#recovery.set(key, pluginDocumentRecoveryRecord(buffer));
    else this.#removeActive(address);
  }

  /** What a saved session holds of open and closed tabs. */
  persistable(projectSessionId?: string): RecoveryRecord[] {
    const live = [...this.#live.values()].filter(({ recovery }) => recovery === 'host-session');
    return ofProject([...this.#recovery.values(), ...live.map(pluginDocumentRecoveryRecord)], projectSessionId);
  }

  retained(projectSessionId?: string): RecoveryRecord[] {
    return ofProject([...this.#retained.values()], projectSessionId);
  }

  removedActive(projectSessionId?: string): PluginDocumentAddress[] {
    return ofProject([...this.#removedActive.values()], projectSessionId);
  }

  removedRetained(projectSessionId?: string): PluginDocumentAddress[] {
    return ofProject([...this.#removedRetained.values()], projectSessionId);
  }

  hydrate(records: readonly unknown[]): void {
    this.#recovery.clear();
    this.#removedActive.clear();
    for (const record of records.filter(isPersistable)) {
      // An open tab keeps its live buffer; a stored record beside it would break the rule that a
      // key is in one of the two tables.
      if (!this.#live.has(keyOf(record))) this.#recovery.set(keyOf(record), record);
    }
  }

  hydrateRetained(records: readonly unknown[]): void {
    this.#retained.clear();
    this.#removedRetained.clear();
    // There is no check for live buffers here, because a retained text may exist beside an open
    // one of the same key.
    for (const record of records.filter(isPersistable)) this.#retained.set(keyOf(record), record);
  }

  /** Adds stored texts that this window neither knows nor has given up. */
  adoptRetained(records: readonly unknown[]): void {
    for (const record of records.filter(isPersistable)) {
      const key = keyOf(record);
      if (!this.#retained.has(key) && !this.#removedRetained.has(key)) this.#retained.set(key, record);
    }
  }

  installations(): string[] {
    return [...new Set([...this.persistable(), ...this.retained()].map(({ installationId }) => installationId))];
  }

  retainedRecord(key: string): RecoveryRecord | undefined {
    return this.#retained.get(key);
  }

  /**
   * Answers whether there was such a text. An unknown key adds nothing to the removals.
   */
  forgetRetained(key: string): boolean {
    const record = this.#retained.get(key);
    if (record) this.#removedRetained.set(key, pluginDocumentAddressOf(record));
    return this.#retained.delete(key);
  }

  /** The stored texts of an installation that no view shows: a stopped plugin's buffers are among them. */
  pendingRecovery(installation: string): RecoveryRecord[] {
    // `has` is enough because an empty listener set does not stay in the table: the last dispose
    // deletes it, and a rollback does not put an empty one back.
    const isUnseen = (record: RecoveryRecord): boolean => !this.#listeners.has(keyOf(record));
    return this.persistable().filter((record) => record.installationId === installation && isUnseen(record));
  }

  /** Takes a text out of use. With an operation's id, `finishReplacement` can put it back. */
  quarantine(address: PluginDocumentAddress, retain: boolean, opId?: string): void {
    const key = keyOf(address);
    const [live, recovery] = [this.#live.get(key), this.#recovery.get(key)];
    if (opId !== undefined) {
      const stage = this.#replacementStages.get(opId) ?? new Map<string, Prior>();
      const prior = { live, recovery, retained: this.#retained.get(key), listeners: this.#listeners.get(key) };
      // The first state of a key wins. A second quarantine in the same operation would otherwise
      // record the already emptied tables, and a rollback would lose the text.
      this.#replacementStages.set(opId, stage.has(key) ? stage : stage.set(key, prior));
    }
    const record = live ? pluginDocumentRecoveryRecord(live) : recovery;
    // Asking to retain a key without a text lands in the other branch, which also drops an older
    // retained copy.
    if (retain && record) {
      this.#retained.set(key, record);
      this.#removedRetained.delete(key);
    } else {
      this.#retained.delete(key);
      this.#removedRetained.set(key, pluginDocumentAddressOf(address));
    }
    this.#live.delete(key);
    this.#listeners.delete(key);
    this.#removeActive(address);
  }

  finishReplacement(opId: string, committed: boolean): void {
    const stage = this.#replacementStages.get(opId);
    this.#replacementStages.delete(opId);
    // A commit needs no more than dropping the stage, since the quarantine has already changed the
    // tables. An unknown id falls through to an empty loop.
    if (committed) return;
    for (const [key, { live, recovery, retained, listeners }] of stage ?? []) {
      putBack(this.#live, key, live);
      putBack(this.#recovery, key, recovery);
      putBack(this.#retained, key, retained);
      putBack(this.#listeners, key, listeners?.size ? listeners : undefined);
      // The quarantine listed the address for removal; left there, the next save would ask the
      // host to forget a text that is in use again.
      this.#removedActive.delete(key);
      const text = live ?? recovery;
      // The drain's save has stored the text as retained, and only a removal takes it from there.
      if (retained) this.#removedRetained.delete(key);
      else if (text) this.#removedRetained.set(key, pluginDocumentAddressOf(text));
    }
  }

  /** The host has settled the texts of a removed installation, and refuses every save that names one. */
  forgetInstallation(installation: string): void {
    const tables = [this.#live, this.#recovery, this.#retained, this.#removedActive, this.#removedRetained];
    for (const table of tables) {
      // Deleting the entry just visited does not disturb the iteration of a Map.
      for (const [key, { installationId }] of table) if (installationId === installation) table.delete(key);
    }
  }

  #recoverable(key: string): RecoveryRecord | undefined {
    const [record, kept] = [this.#recovery.get(key), this.#retained.get(key)];
    const fields = ['revision', 'text', 'language', 'maxBytes'] as const;
    // A stored text that matches its retained copy in these four fields is not opened again. With
    // both at revision 3 and text `abc` the tab starts with a new buffer; with the record at
    // revision 4 the record is used.
    return record && kept && fields.every((field) => record[field] === kept[field]) ? undefined : record;
  }

  #removeActive(address: PluginDocumentAddress): void {
    this.#recovery.delete(keyOf(address));
    // Callers may pass a whole buffer as the address, so just the address part is stored.
    this.#removedActive.set(keyOf(address), pluginDocumentAddressOf(address));
  }

  #changed(buffer: PluginDocumentBuffer): number {
    // An edit that changes nothing can answer the same object. Then no listener runs.
    if (this.#live.get(buffer.key) === buffer) return buffer.revision;
    // Stored before the listeners run, so one that reads the store gets the new text.
    this.#live.set(buffer.key, buffer);
    for (const listener of this.#listeners.get(buffer.key) ?? []) {
      // A throwing listener must not keep the others from the change, nor make an accepted edit
      // look failed to its caller.
      try {
        listener(buffer);
      } catch (error) {
        console.error('[plugins] a listener of a document failed:', error);
      }
    }
    return buffer.revision;
  }
}

/**
 * Adds up the reserved sizes, not the lengths of the texts: two slots of 1000 and 500 bytes take
 * 1500 even while empty.
 */
function roomOf(holders: readonly { readonly maxBytes: number }[]): number {
  return holders.reduce((sum, { maxBytes }) => sum + maxBytes, 0);
}

function ofProject<Holder extends PluginDocumentAddress>(holders: Holder[], project: string | undefined): Holder[] {
  return project === undefined ? holders : holders.filter(({ projectSessionId }) => projectSessionId === project);
}

function isPersistable(record: unknown): record is RecoveryRecord {
  // The order matters: `persistable` is read once the record is known to be well formed.
  return pluginDocumentRecoveryRecordIssue(record) === null && (record as RecoveryRecord).persistable;
}

function putBack<Value>(table: Map<string, Value>, key: string, value: Value | undefined): void {
  if (value === undefined) table.delete(key);
  else table.set(key, value);
}
