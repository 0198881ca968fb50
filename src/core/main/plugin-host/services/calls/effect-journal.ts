import { freezeTree } from '#contracts/plugin-api/contracts/freeze-tree.ts';
import { isPluginRefHandle } from '#contracts/plugin-api/contracts/refs.ts';
import { membersOf } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import type { ApplicationInstances } from '../../../workspace/instances.ts';
import { HOST_SERVICE_EFFECT_LIMITS, type HostServiceEffectLimits } from '../limits.ts';
import {
  HOST_SERVICE_EFFECTS_VERSION,
  isSameEffect,
  pluginHostServiceRequestDigest,
  type HostServiceEffectRecord,
  type HostServiceEffectSubject,
} from './effect-record.ts';
import {
  createEffectMemory,
  storedEffectBytes,
  type HostServiceEffects,
  type HostServiceEffectStore,
} from './effect-store.ts';

/**
 * "started": make the effect. "pending": it is on its way, maybe from another process. "replay": it is over, and the
 * record has its result or says that nobody knows. "conflict": the key stands for another request.
 */
export type HostServiceEffectStart =
  | { readonly outcome: 'started' | 'pending' | 'replay'; readonly record: HostServiceEffectRecord }
  | { readonly outcome: 'conflict' | 'capacity' };

export interface HostServiceEffectJournalOptions {
  /** Without one the journal lives in memory. */
  readonly store?: HostServiceEffectStore | undefined;
  readonly limits?: HostServiceEffectLimits | undefined;
  readonly now?: (() => number) | undefined;
  /** Tells which unfinished effects a dead process left. */
  readonly instances: Pick<ApplicationInstances, 'claim' | 'abandoned'>;
  /** The journal can't be read or written. What is known still answers, and new effects are refused. */
  readonly onFailure?: ((error: unknown) => void) | undefined;
}

const NOT_WRITABLE = 'host-service effect journal is not writable';

function isFinal({ state }: HostServiceEffectRecord): boolean {
  return state === 'settled' || state === 'outcome-unknown';
}

function without({ instance: _instance, ...record }: HostServiceEffectRecord): HostServiceEffectRecord {
  return record;
}

/** Forgets the oldest results until the candidate fits among the counted records. Null when what is left has no end. */
function forgetOldest(
  records: HostServiceEffects,
  candidate: HostServiceEffectRecord,
  isCounted: (record: HostServiceEffectRecord) => boolean,
  maxRecords: number,
  maxBytes: number,
): HostServiceEffects | null {
  const counted = records.filter(isCounted);
  let bytes = storedEffectBytes([...counted, candidate]);
  const results = counted.filter(({ state }) => state === 'settled').toSorted((a, b) => a.updatedAt - b.updatedAt);
  const forgotten = new Set<HostServiceEffectRecord>();
  while (counted.length + 1 - forgotten.size > maxRecords || bytes > maxBytes) {
    const oldest = results[forgotten.size];
    if (!oldest) return null;
    forgotten.add(oldest);
    bytes -= storedEffectBytes([oldest]);
  }
  return records.filter((record) => !forgotten.has(record));
}

/**
 * What host services have changed outside the application, so that a retry with the same key never changes it twice.
 * A dispatcher begins an effect, marks it dispatched before its first possible write, and settles it with the answer.
 * An effect whose end nobody knows waits for the person. All processes of a profile share the file.
 *
 * The host's one journal is also the owner of the flights of host-service calls.
 */
export class PluginHostServiceEffectJournal {
  readonly #store: HostServiceEffectStore;
  readonly #limits: HostServiceEffectLimits;
  readonly #now: () => number;
  readonly #options: HostServiceEffectJournalOptions;
  #last: HostServiceEffects = [];
  #isReported = false;

  constructor(options: HostServiceEffectJournalOptions) {
    const { store = createEffectMemory(), limits = HOST_SERVICE_EFFECT_LIMITS, now = Date.now } = options;
    this.#options = options;
    this.#store = store;
    this.#limits = limits;
    this.#now = now;
    this.#recover();
  }

  begin(subject: HostServiceEffectSubject): HostServiceEffectStart {
    if (!isPluginRefHandle(subject.idempotencyKey)) throw new TypeError('host-service idempotency key is invalid');
    if (!isPluginRefHandle(subject.sourceRevision)) throw new TypeError('host-service source revision is invalid');
    const requestDigest = pluginHostServiceRequestDigest(subject);
    const earlier = (records: HostServiceEffects): HostServiceEffectStart | undefined => {
      const record = records.find((other) => isSameEffect(other, subject));
      if (!record) return undefined;
      if (record.requestDigest !== requestDigest) return { outcome: 'conflict' };
      return { outcome: isFinal(record) ? 'replay' : 'pending', record };
    };
    let start: HostServiceEffectStart | undefined;
    try {
      this.#change((records) => {
        start = earlier(records);
        if (start) return records;
        const record = this.#intent(subject, requestDigest);
        const kept = this.#withRoomFor(record, records);
        start = kept ? { outcome: 'started', record } : { outcome: 'capacity' };
        return kept ? [...kept, record] : records;
      });
    } catch (error) {
      // What has ended is still answered when nothing can be written.
      start = earlier(this.#read());
      if (!start) throw error;
    }
    return Object.freeze(start!);
  }

  /** Must return before the first write that could reach the outside. */
  markDispatched(record: HostServiceEffectRecord): HostServiceEffectRecord {
    return this.#move(record, (current) =>
      current.state === 'intent' ? { ...current, state: 'dispatched' } : current,
    );
  }

  settle(record: HostServiceEffectRecord, result: unknown): HostServiceEffectRecord {
    // As it will be read back.
    const stored = JSON.parse(JSON.stringify(result) ?? 'null') as unknown;
    return this.#move(record, (current) => {
      const settled = { ...without(current), state: 'settled', result: stored } as const;
      if (storedEffectBytes([settled]) <= this.#limits.bytesPerRecord) return settled;
      const { ok, status } = membersOf(stored);
      const short = { ok: ok !== false, status: typeof status === 'number' ? status : 0, data: null, isCut: true };
      return { ...settled, result: short };
    });
  }

  markOutcomeUnknown(record: HostServiceEffectRecord): HostServiceEffectRecord {
    return this.#move(record, (current) => ({ ...without(current), state: 'outcome-unknown' }));
  }

  /** Frees the key of an effect that was refused before its first possible write. */
  abandon(record: HostServiceEffectRecord): void {
    let isAbandoned = false;
    this.#change((records) => {
      const current = this.#current(records, record);
      isAbandoned = current?.state === 'intent';
      return isAbandoned ? records.filter((other) => other !== current) : records;
    });
    if (!isAbandoned) throw new Error('only a current undispatched host-service intent can be abandoned');
  }

  get(
    installationId: string,
    localId: string,
    idempotencyKey: unknown,
  ): { readonly found: false } | { readonly found: true; readonly record: HostServiceEffectRecord } {
    if (!isPluginRefHandle(idempotencyKey)) return { found: false };
    const record = this.#read().find((other) => isSameEffect(other, { installationId, localId, idempotencyKey }));
    return record ? { found: true, record } : { found: false };
  }

  all(): HostServiceEffects {
    return Object.freeze([...this.#read()]);
  }

  /** The effects of which only the person can say whether they happened. */
  unresolved(): HostServiceEffects {
    return Object.freeze(this.#recover().filter(({ state }) => state === 'outcome-unknown'));
  }

  /** The person's word. "applied" answers every retry with an acknowledgement; "discard" lets the next one try again. */
  resolveUnknown(record: HostServiceEffectRecord, decision: 'applied' | 'discard'): boolean {
    let isResolved = false;
    this.#change((records) => {
      const current = this.#current(records, record);
      isResolved = current?.state === 'outcome-unknown';
      if (!current || !isResolved) return records;
      if (decision === 'discard') return records.filter((other) => other !== current);
      const result = { ok: true, status: 0, data: null, outcome: 'outcome-unknown' };
      const settled = this.#stamped(current, { ...current, state: 'settled', result });
      return records.map((other) => (other === current ? settled : other));
    });
    return isResolved;
  }

  #intent(subject: HostServiceEffectSubject, requestDigest: string): HostServiceEffectRecord {
    const { input: _input, ...stored } = subject;
    const now = this.#now();
    const record: HostServiceEffectRecord = {
      schemaVersion: HOST_SERVICE_EFFECTS_VERSION,
      ...stored,
      requestDigest,
      state: 'intent',
      createdAt: now,
      updatedAt: now,
    };
    return Object.freeze(this.#options.instances.claim(record));
  }

  /** The records beside which the new one fits, its own installation's old results given up first. */
  #withRoomFor(candidate: HostServiceEffectRecord, records: HostServiceEffects): HostServiceEffects | null {
    const { recordsPerApplication, bytesPerApplication, recordsPerInstallation, bytesPerInstallation } = this.#limits;
    const { installationId } = candidate;
    const isOwn = (record: HostServiceEffectRecord): boolean => record.installationId === installationId;
    const kept = forgetOldest(records, candidate, isOwn, recordsPerInstallation, bytesPerInstallation);
    return kept && forgetOldest(kept, candidate, () => true, recordsPerApplication, bytesPerApplication);
  }

  #current(records: HostServiceEffects, record: HostServiceEffectRecord): HostServiceEffectRecord | undefined {
    return records.find((other) => isSameEffect(other, record) && other.requestDigest === record.requestDigest);
  }

  /** A finished effect stays as it is. */
  #move(
    record: HostServiceEffectRecord,
    next: (current: HostServiceEffectRecord) => HostServiceEffectRecord,
  ): HostServiceEffectRecord {
    let moved: HostServiceEffectRecord | undefined;
    this.#change((records) => {
      const current = this.#current(records, record);
      moved = current;
      if (!current || isFinal(current)) return records;
      const after = next(current);
      if (after === current) return records;
      moved = this.#stamped(current, after);
      return records.map((other) => (other === current ? moved! : other));
    });
    if (!moved) throw new Error('host-service effect intent is no longer current');
    return moved;
  }

  /** A clock that was set back must not make a record that the next start drops. */
  #stamped(current: HostServiceEffectRecord, next: HostServiceEffectRecord): HostServiceEffectRecord {
    return freezeTree({ ...next, updatedAt: Math.max(current.createdAt, this.#now()) });
  }

  /** Forgets old results, and takes over what dead processes left: nobody knows how a dispatched effect ended. */
  #tidied(records: HostServiceEffects): HostServiceEffects {
    const unfinished = records.filter((record) => !isFinal(record));
    const left = new Set(this.#options.instances.abandoned(unfinished));
    const oldest = this.#now() - this.#limits.retentionMs;
    const kept = records.flatMap((record) => {
      if (record.state === 'settled') return record.updatedAt < oldest ? [] : [record];
      if (!left.has(record)) return [record];
      return record.state === 'intent' ? [] : [this.#stamped(record, { ...without(record), state: 'outcome-unknown' })];
    });
    return kept.length === records.length && kept.every((record, index) => record === records[index]) ? records : kept;
  }

  /** As the next write would leave them. */
  #read(): HostServiceEffects {
    return this.#reporting(() => (this.#last = this.#tidied(this.#store.read())));
  }

  /** Also writes down what dead processes left, so that it stays the same from one look to the next. */
  #recover(): HostServiceEffects {
    return this.#reporting(() => {
      const stored = this.#store.read();
      this.#last = this.#tidied(stored);
      if (this.#last !== stored) this.#change((records) => records);
    });
  }

  #reporting(look: () => unknown): HostServiceEffects {
    try {
      look();
      this.#isReported = false;
    } catch (error) {
      if (!this.#isReported) this.#options.onFailure?.(error);
      this.#isReported = true;
    }
    return this.#last;
  }

  #change(decide: (records: HostServiceEffects) => HostServiceEffects): void {
    let next: HostServiceEffects = this.#last;
    try {
      this.#store.change((records) => (next = decide(this.#tidied(records))));
    } catch (error) {
      throw new Error(NOT_WRITABLE, { cause: error });
    }
    this.#last = next;
  }
}
