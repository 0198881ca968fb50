import { PLUGIN_REF_POLICY } from '#contracts/plugin-api/contracts/ref-policy.ts';
import {
  isNarrowerPluginRefRetention,
  isPluginRefHandle,
  mintPluginRefHandle,
  pluginRefRefusalCode,
  PluginRefRefusedError,
  type PluginRef,
  type PluginRefKind,
  type PluginRefRetention,
} from '#contracts/plugin-api/contracts/refs.ts';
import { isRecord } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import { isThenable } from '#core/shared/lifecycle/thenable.ts';
import type { PluginRefApplicationBudget } from './ref-budget.ts';

export const REF_CAPACITY_EXHAUSTED = 'ref_capacity_exhausted';

/** A plugin gets them anew with every answer of a tool, and can't close one: the oldest make room. */
const RENEWED: ReadonlySet<PluginRefKind> = new Set(['NativeEntityRef', 'SensitiveTextRef']);

type Closer = () => unknown;

export interface PluginRefRecord<Payload = unknown, Dto extends object = PluginRef> {
  readonly kind: PluginRefKind;
  readonly handle: string;
  readonly revision: string;
  /** What the plugin holds. */
  readonly dto: Readonly<Dto>;
  /** What stands behind it. The plugin never sees it. */
  readonly payload: Payload;
  /** The invocation id, view id or document path whose end closes it. */
  readonly scope?: unknown;
  readonly retention: PluginRefRetention;
}

export interface PluginRefSpec<Payload = unknown, Dto extends object = PluginRef> {
  readonly dto: Dto;
  readonly payload: Payload;
  readonly scope?: unknown;
  readonly retention?: PluginRefRetention | undefined;
  /** Runs once when the record leaves, unless by `release`. */
  readonly onClose?: Closer | undefined;
  /** Only for a kind whose handles are named by whoever makes the object. */
  readonly handle?: string;
  /** The host has minted a ref for the same object: it is recorded under that pair. */
  readonly adopted?: PluginRef;
}

export type PluginRefBuilder<Payload, Dto extends object> = (
  handle: string,
  revision: string,
  index: number,
) => PluginRefSpec<Payload, Dto>;

/** Capacity that is taken before outside work begins. */
export interface PluginRefReservation {
  /**
   * Stores a record for each unit, or for the first `count` of them; all or none. It refuses when the registry has
   * closed meanwhile: the caller then undoes its outside work.
   */
  publish<Payload, Dto extends object = PluginRef>(
    build: PluginRefBuilder<Payload, Dto>,
    count?: number,
  ): PluginRefRecord<Payload, Dto>[];
  /** Gives back what was not published. Always call it, in a `finally`. */
  cancel(): void;
}

type AnyRecord = PluginRefRecord<unknown, object>;

/**
 * The refs of one plugin generation, and the one place where a ref that comes back from a plugin is tested. Whatever
 * is wrong with one, the plugin gets the kind's one refusal.
 */
export class PluginRefRegistry {
  readonly ownerId: string;
  readonly budget: PluginRefApplicationBudget;
  readonly #onCloserError: (error: unknown) => void;
  readonly #records = new Map<string, AnyRecord>();
  readonly #closers = new Map<string, Closer>();
  readonly #dependents = new Map<string, Set<Closer>>();
  readonly #counts = new Map<PluginRefKind, number>();
  readonly #reserved = new Map<PluginRefKind, number>();
  #closed = false;

  constructor(ownerId: string, budget: PluginRefApplicationBudget, onCloserError: (error: unknown) => void) {
    this.ownerId = ownerId;
    this.budget = budget;
    this.#onCloserError = onCloserError;
  }

  get disposed(): boolean {
    return this.#closed;
  }

  /** By handle, oldest first. */
  get records(): ReadonlyMap<string, AnyRecord> {
    return this.#records;
  }

  /** The plugin holds something that would be lost if its idle worker were released. */
  get hasLiveCapacityHandle(): boolean {
    return [...this.#counts, ...this.#reserved].some(([kind, count]) => count > 0 && kind !== 'ActionContext');
  }

  has(kind: PluginRefKind, handle: string): boolean {
    return this.#records.get(handle)?.kind === kind;
  }

  count(kind: PluginRefKind): number {
    return this.#counts.get(kind) ?? 0;
  }

  refuse(kind: PluginRefKind, sentence: string): never {
    throw new PluginRefRefusedError(kind, pluginRefRefusalCode(kind), sentence);
  }

  mint<Payload, Dto extends object = PluginRef>(
    kind: PluginRefKind,
    build: PluginRefBuilder<Payload, Dto>,
  ): PluginRefRecord<Payload, Dto> {
    const reservation = this.reserve(kind);
    try {
      return reservation.publish(build)[0] as PluginRefRecord<Payload, Dto>;
    } finally {
      reservation.cancel();
    }
  }

  /** Reserved units count against both ceilings like live refs. */
  reserve(kind: PluginRefKind, count = 1): PluginRefReservation {
    if (!Number.isSafeInteger(count) || count < 0) throw new TypeError(`not a count of refs: ${count}`);
    this.#assertOpen(kind);
    const { parent } = PLUGIN_REF_POLICY[kind].capacity;
    const take = (): boolean =>
      this.count(kind) + (this.#reserved.get(kind) ?? 0) + count <= parent && this.budget.take(kind, count);
    const isTaken = RENEWED.has(kind) && count <= parent ? this.closeOldestUntil(kind, take) : take();
    if (!isTaken) {
      throw new PluginRefRefusedError(kind, REF_CAPACITY_EXHAUSTED, `no room for another ${kind}`);
    }
    add(this.#reserved, kind, count);
    let left = count;
    return {
      publish: (build, wanted = left) => {
        this.#assertOpen(kind);
        if (wanted > left) throw new TypeError(`only ${left} of ${wanted} refs are reserved`);
        const records = this.#store(kind, wanted, build);
        left -= wanted;
        add(this.#reserved, kind, -wanted);
        return records;
      },
      cancel: () => {
        // Disposal has given back every reservation already.
        if (this.#closed) return;
        add(this.#reserved, kind, -left);
        this.budget.give(kind, left);
        left = 0;
      },
    };
  }

  handleOf(kind: PluginRefKind, ref: unknown, sentence?: string): string {
    const handle = presentedHandle(ref);
    if (handle === null) this.refuse(kind, sentence ?? `not a ${kind}`);
    if (PLUGIN_REF_POLICY[kind].handle === 'host-minted' && !isPluginRefHandle(handle)) {
      this.refuse(kind, sentence ?? `not a ${kind} handle`);
    }
    return handle;
  }

  /** The owner check. The type arguments are the caller's word for what it mints under this kind. */
  resolve<Payload = unknown, Dto extends object = PluginRef>(
    kind: PluginRefKind,
    ref: unknown,
    sentence?: string,
  ): PluginRefRecord<Payload, Dto> {
    this.#assertOpen(kind, sentence);
    const record = this.#live(kind, this.handleOf(kind, ref, sentence));
    if (!record) this.refuse(kind, sentence ?? `no live ${kind} behind this handle`);
    if (PLUGIN_REF_POLICY[kind].identity === 'exact-dto' && !equalsDto(ref, record.dto)) {
      this.refuse(kind, sentence ?? `this ${kind} does not match its record`);
    }
    return record as PluginRefRecord<Payload, Dto>;
  }

  /** Takes a record back without its closer, for a call that stops what is behind it. Never refuses. */
  release<Payload = unknown, Dto extends object = PluginRef>(
    kind: PluginRefKind,
    ref: unknown,
  ): PluginRefRecord<Payload, Dto> | null {
    const record = this.#live(kind, ref);
    if (!record) return null;
    this.#closers.delete(record.handle);
    this.#remove(record);
    return record as PluginRefRecord<Payload, Dto>;
  }

  close(kind: PluginRefKind, ref: unknown): void {
    const record = this.#live(kind, ref);
    if (record) this.#remove(record);
  }

  /** Answers whether `isEnough` came true. */
  closeOldestUntil(kind: PluginRefKind, isEnough: () => boolean): boolean {
    for (const record of this.#records.values()) {
      if (record.kind !== kind) continue;
      if (isEnough()) return true;
      this.#remove(record);
    }
    return isEnough();
  }

  /** False when the record has left: nothing may then be derived from it. */
  attachDependent(kind: PluginRefKind, handle: string, closer: Closer): boolean {
    if (!this.has(kind, handle)) return false;
    this.#dependents.set(handle, (this.#dependents.get(handle) ?? new Set<Closer>()).add(closer));
    return true;
  }

  detachDependent(handle: string, closer: Closer): void {
    this.#dependents.get(handle)?.delete(closer);
  }

  /** Ties a ref to another scope, of its own class or a shorter-lived one. */
  rescope(kind: PluginRefKind, handle: string, scope: unknown, retention?: PluginRefRetention): boolean {
    const record = this.#live(kind, handle);
    if (!record) return false;
    const next = retention ?? record.retention;
    if (!isNarrowerPluginRefRetention(next, record.retention)) {
      throw new TypeError(`a ${kind} cannot be held longer than its ${record.retention} class`);
    }
    this.#records.set(handle, Object.freeze({ ...record, scope, retention: next }));
    return true;
  }

  /** Lifts a ref that a call or a view holds to its kind's own class. False when it is there already. */
  retain(kind: PluginRefKind, ref: unknown): boolean {
    const { scope: _scope, ...record } = this.resolve(kind, ref);
    const { retention } = PLUGIN_REF_POLICY[kind];
    if (record.retention === retention) return false;
    if (retention === 'call' || record.retention === 'document') {
      throw new TypeError(`resource_not_retainable: a ${record.retention}-held ${kind} cannot be retained`);
    }
    this.#records.set(record.handle, Object.freeze({ ...record, retention }));
    return true;
  }

  /** A call, a view or a document has ended. Answers how many refs ended with it. */
  closeRetentionScope(retention: PluginRefRetention, scope: unknown): number {
    if (scope === undefined) return 0;
    const held = [...this.#records.values()].filter((it) => it.scope === scope && it.retention === retention);
    let closed = 0;
    for (const record of held) {
      // An earlier closer may have closed it.
      if (this.#records.get(record.handle) !== record) continue;
      this.#remove(record);
      closed += 1;
    }
    return closed;
  }

  dispose(): void {
    if (this.#closed) return;
    this.#closed = true;
    for (const [kind, count] of [...this.#counts, ...this.#reserved]) this.budget.give(kind, count);
    const closers = [...this.#closers.values(), ...[...this.#dependents.values()].flatMap((set) => [...set])];
    for (const table of [this.#records, this.#closers, this.#dependents, this.#counts, this.#reserved]) table.clear();
    for (const closer of closers) this.#run(closer);
  }

  #assertOpen(kind: PluginRefKind, sentence?: string): void {
    if (this.#closed) this.refuse(kind, sentence ?? `the ${this.ownerId} ref registry is closed`);
  }

  #live(kind: PluginRefKind, ref: unknown): AnyRecord | null {
    const record = this.#records.get(presentedHandle(ref) ?? '');
    return record?.kind === kind ? record : null;
  }

  #store<Payload, Dto extends object>(
    kind: PluginRefKind,
    count: number,
    build: PluginRefBuilder<Payload, Dto>,
  ): PluginRefRecord<Payload, Dto>[] {
    const policy = PLUGIN_REF_POLICY[kind];
    const taken = new Set<string>();
    const made = Array.from({ length: count }, (_, index) => {
      const fresh = { handle: mintPluginRefHandle(), revision: mintPluginRefHandle() };
      const spec = build(fresh.handle, fresh.revision, index);
      const named = policy.handle === 'named' ? spec.handle : undefined;
      const { handle, revision } = spec.adopted ?? { ...fresh, handle: named ?? fresh.handle };
      if (this.#records.has(handle) || taken.has(handle)) this.refuse(kind, `this ${kind} is held already`);
      taken.add(handle);
      const record: PluginRefRecord<Payload, Dto> = Object.freeze({
        kind,
        handle,
        revision,
        dto: Object.freeze(spec.dto),
        payload: spec.payload,
        retention: spec.retention ?? policy.retention,
        ...(spec.scope !== undefined && { scope: spec.scope }),
      });
      return { record, onClose: spec.onClose };
    });
    for (const { record, onClose } of made) {
      this.#records.set(record.handle, record);
      if (onClose) this.#closers.set(record.handle, onClose);
    }
    add(this.#counts, kind, count);
    return made.map(({ record }) => record);
  }

  #remove({ kind, handle }: AnyRecord): void {
    const closers = [this.#closers.get(handle), ...(this.#dependents.get(handle) ?? [])];
    for (const table of [this.#records, this.#closers, this.#dependents]) table.delete(handle);
    add(this.#counts, kind, -1);
    this.budget.give(kind, 1);
    for (const closer of closers) if (closer) this.#run(closer);
  }

  #run(closer: Closer): void {
    try {
      const result = closer();
      if (isThenable(result)) result.then(undefined, this.#onCloserError);
    } catch (error) {
      this.#onCloserError(error);
    }
  }
}

function add(counts: Map<PluginRefKind, number>, kind: PluginRefKind, count: number): void {
  counts.set(kind, (counts.get(kind) ?? 0) + count);
}

function presentedHandle(ref: unknown): string | null {
  const handle = isRecord(ref) ? ref['handle'] : ref;
  return typeof handle === 'string' && handle !== '' ? handle : null;
}

/** It descends only as far as the stored value does, whatever was presented. */
function equalsDto(presented: unknown, stored: unknown): boolean {
  if (typeof stored !== 'object' || stored === null) return presented === stored;
  if (!(Array.isArray(stored) ? Array.isArray(presented) : isRecord(presented))) return false;
  const members = presented as Record<string, unknown>;
  const expected = Object.entries(stored);
  return (
    Object.keys(members).length === expected.length &&
    expected.every(([key, value]) => Object.hasOwn(members, key) && equalsDto(members[key], value))
  );
}
