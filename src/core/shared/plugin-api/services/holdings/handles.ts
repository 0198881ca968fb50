import { PLUGIN_REF_POLICY } from '#contracts/plugin-api/contracts/ref-policy.ts';
import { isPluginServiceHandleRef, mintPluginRefHandle, type PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import { PLUGIN_SERVICE_DELEGATION_REFUSALS as REFUSALS } from '#contracts/plugin-api/services/delegation.ts';
import { PLUGIN_SERVICE_HANDLE_CAPS as CAPS } from '#contracts/plugin-api/services/reservation.ts';
import { pluginMainServiceRefused } from '#contracts/plugin-api/services/service-error.ts';
import { isRecord } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import { type Clock, systemClock } from '../../../lifecycle/clock.ts';
import {
  type AdoptionOrigin,
  copyOfRef,
  type HandleCloser,
  type HandleEndpoint,
  type HandleOrigin,
  type HandleRecord,
  type HandleReservation,
  isSameRef,
  refuseServiceHandle,
} from './handle-records.ts';
import {
  areDistinctTexts,
  BUILTIN_SERVICE_API,
  type BuiltinServiceApi,
  SERVICE_HANDLE_TOKEN,
} from './handle-values.ts';
import { Tally } from './tally.ts';

const { parent: REGISTRY_CAPACITY, application: PROCESS_CAPACITY } = PLUGIN_REF_POLICY.ServiceHandleRef.capacity;

// Of the whole process; the tallies are by the key of a provider's binding.
const handleRegistries = new Set<PluginServiceHandles>();
const adoptedLocalHandles = new Set<string>();
const providerCounts = new Tally();
const providerReservations = new Tally();

function exhausted(): Error {
  return pluginMainServiceRefused(REFUSALS.handleCapacity, 'Service handle capacity is exhausted');
}

function freshRef(): PluginRef {
  return Object.freeze({ handle: mintPluginRefHandle(), revision: mintPluginRefHandle() });
}

/**
 * What providers have opened for one consumer. A handle's life is the consumer's: whatever it still holds when it ends
 * is closed for it. A handle leaves the table before its provider hears of that, so none is closed twice.
 */
export class PluginServiceHandles {
  readonly pluginId: string;
  readonly #clock: Clock;
  readonly #records = new Map<string, HandleRecord>();
  readonly #reserved = new Tally();
  readonly #reservations = new Set<() => void>();
  #disposed = false;

  constructor(pluginId: string, clock: Clock = systemClock) {
    this.pluginId = pluginId;
    this.#clock = clock;
    handleRegistries.add(this);
  }

  static get applicationCount(): number {
    return providerCounts.total;
  }

  static get applicationReservations(): number {
    return providerReservations.total;
  }

  static providerCount(provider: string): number {
    return providerCounts.of(provider);
  }

  static reservedFor(provider: string): number {
    return providerReservations.of(provider);
  }

  static revokeProvider(provider: string): void {
    for (const registry of handleRegistries) registry.revokeBinding(provider);
  }

  get size(): number {
    return this.#records.size;
  }

  owns(value: unknown): boolean {
    return this.#find(value) !== undefined;
  }

  countFor(provider: string): number {
    return this.#of(provider).length;
  }

  reservedFor(provider: string): number {
    return this.#reserved.of(provider);
  }

  /** Keeps the function at `member` of an answer, and answers the record that travels in its place. */
  mint(answer: unknown, member: string, where: HandleOrigin, endpoint?: HandleEndpoint): Record<string, unknown> {
    const { [member]: closer, ...others } = isRecord(answer) ? answer : {};
    this.#assertRunning();
    if (typeof closer !== 'function') {
      throw new Error(
        `Service ${where.service}.${where.operation} declares a handle at ${member} and did not answer with one`,
      );
    }
    const ref = this.#open(where, { close: () => Reflect.apply(closer, answer, []), endpoint });
    return { ...others, [member]: { [SERVICE_HANDLE_TOKEN]: ref } };
  }

  /** For an object of a builtin provider, whose methods are then called through the handle. */
  mintApi(
    local: unknown,
    where: HandleOrigin & { readonly lookup?: string | undefined; readonly version: number },
    methods: readonly string[],
    close: HandleCloser,
    subscriptions: Readonly<Record<string, string>> = {},
  ): { readonly [BUILTIN_SERVICE_API]: BuiltinServiceApi } {
    if (!isPluginServiceHandleRef(local) || methods.length === 0 || !areDistinctTexts(methods)) refuseServiceHandle();
    this.#assertRunning();
    const ref = this.#open(where, { close, api: { local: copyOfRef(local), methods: new Set(methods) } });
    const { lookup, service, version } = where;
    return {
      [BUILTIN_SERVICE_API]: {
        ref,
        name: lookup ?? service,
        version,
        methods: [...methods],
        subscriptions: { ...subscriptions },
      },
    };
  }

  resolveApi(
    ref: unknown,
    service: string,
    provider: string | undefined,
    operation: string,
  ): { local: PluginRef; provider: string } {
    const record = this.#find(ref);
    const isMeant = record?.service === service && record.provider === (provider ?? record.provider);
    if (!isMeant || !record.api?.methods.has(operation)) refuseServiceHandle();
    return { local: record.api.local, provider: record.provider };
  }

  /** Gives the consumer a ref of its own for one that a provider's worker made. */
  adoptWire(
    local: unknown,
    where: AdoptionOrigin,
    close: HandleCloser,
    consume: () => void,
    endpoint?: HandleEndpoint,
  ): PluginRef {
    if (this.#disposed || !isPluginServiceHandleRef(local)) refuseServiceHandle();
    const { service, operation, provider, kind, idleMs } = where;
    const ofKind = (registry: PluginServiceHandles): number =>
      registry.#of(provider).filter(({ wire }) => wire?.kind === kind).length;
    const ofProvider = handleRegistries.values().reduce((sum, registry) => sum + ofKind(registry), 0);
    const isFull =
      ofKind(this) >= Math.min(where.maxPerConsumer, CAPS.perPair) ||
      ofProvider >= Math.min(where.maxPerProvider, CAPS.perProvider) ||
      this.size >= REGISTRY_CAPACITY ||
      providerCounts.total >= (PROCESS_CAPACITY ?? Infinity);
    if (isFull) throw exhausted();
    const key = [provider, local.handle, local.revision].join('\0');
    if (adoptedLocalHandles.has(key)) refuseServiceHandle();
    consume();
    const lastUsed = this.#clock.monotonic();
    const followups = new Set(where.followups);
    const wire = {
      kind,
      local: copyOfRef(local),
      followups,
      idleMs,
      absoluteAt: lastUsed + where.absoluteMs,
      key,
      lastUsed,
    };
    const record = { ref: freshRef(), service, operation, provider, close, endpoint, wire };
    this.#store(record);
    this.#touch(record);
    return record.ref;
  }

  /** Answers the provider's own ref, for a follow-up. It can only ever reach the binding that issued the handle. */
  resolveWire(ref: unknown, where: HandleOrigin & { readonly provider: string; readonly kind: string }): PluginRef {
    const record = this.#find(ref);
    const isMeant = record?.service === where.service && record.provider === where.provider && this.#isCurrent(record);
    if (!isMeant || record.wire?.kind !== where.kind || !record.wire.followups.has(where.operation))
      refuseServiceHandle();
    this.#touch(record);
    return record.wire.local;
  }

  /** An event can name only a handle that this binding has given to this consumer; it opens none. */
  consumerRefFor(local: unknown, { provider, kind }: { readonly provider: string; readonly kind: string }): PluginRef {
    if (!isPluginServiceHandleRef(local)) refuseServiceHandle();
    const record = this.#of(provider).find(({ wire }) => wire?.kind === kind && isSameRef(wire.local, local));
    return record?.ref ?? refuseServiceHandle();
  }

  /** A close that fails in the provider is a close all the same. */
  async close(ref: unknown): Promise<null> {
    await this.#end(this.#find(ref) ?? refuseServiceHandle());
    return null;
  }

  /** Asked anew each time: a tunnel that has stopped is refused, not dialled. */
  async endpointOf(ref: unknown): Promise<unknown> {
    const record = this.#find(ref);
    if (!record?.endpoint || !this.#isCurrent(record)) refuseServiceHandle();
    const endpoint = await record.endpoint();
    if (this.#find(ref) !== record || !this.#isCurrent(record)) refuseServiceHandle();
    this.#touch(record);
    return endpoint;
  }

  /** Holds slots for the handles that a call's answer may open. */
  reserveFactory(provider: string, slots: number, rows: readonly { readonly kind: string }[]): HandleReservation {
    if (this.#disposed) refuseServiceHandle();
    let left = 0;
    const hold = (count: number): void => {
      for (const tally of [this.#reserved, providerReservations]) tally.add(provider, count - left);
      left = count;
    };
    const release = (): void => {
      this.#reservations.delete(release);
      hold(0);
    };
    const consume = (kind: string): void => {
      if (left === 0 || !rows.some((row) => row.kind === kind)) throw exhausted();
      hold(left - 1);
    };
    hold(slots);
    this.#reservations.add(release);
    return Object.assign(release, { consume });
  }

  /** Waits for no provider. */
  revokeBinding(provider: string): void {
    void this.#endAll(this.#of(provider));
  }

  /** Never fails. A second call does not wait for the first. */
  async dispose(): Promise<void> {
    this.#disposed = true;
    handleRegistries.delete(this);
    for (const release of this.#reservations) release();
    await this.#endAll([...this.#records.values()]);
  }

  #assertRunning(): void {
    if (this.#disposed) throw new Error('The plugin is no longer running');
  }

  #of(provider: string): HandleRecord[] {
    return [...this.#records.values()].filter((record) => record.provider === provider);
  }

  #find(ref: unknown): HandleRecord | undefined {
    if (!isPluginServiceHandleRef(ref)) return undefined;
    const record = this.#records.get(ref.handle);
    return record && isSameRef(record.ref, ref) ? record : undefined;
  }

  #open(
    { service, operation, provider = service }: HandleOrigin,
    parts: Pick<HandleRecord, 'close' | 'endpoint' | 'api'>,
  ): PluginRef {
    if (this.size >= REGISTRY_CAPACITY || this.countFor(provider) >= CAPS.perPair) {
      throw new Error(`Plugin ${this.pluginId} holds too many open service handles (limit ${REGISTRY_CAPACITY})`);
    }
    if (providerCounts.of(provider) >= CAPS.perProvider)
      throw new Error('The service provider holds too many open handles');
    if (providerCounts.total >= (PROCESS_CAPACITY ?? Infinity)) {
      throw new Error(`Too many open service handles in this window (limit ${PROCESS_CAPACITY})`);
    }
    const ref = freshRef();
    this.#store({ ref, service, operation, provider, ...parts });
    return ref;
  }

  #store(record: HandleRecord): void {
    this.#records.set(record.ref.handle, record);
    providerCounts.add(record.provider, 1);
    if (record.wire) adoptedLocalHandles.add(record.wire.key);
  }

  #isCurrent({ wire }: HandleRecord): boolean {
    return !wire || this.#clock.monotonic() < Math.min(wire.absoluteAt, wire.lastUsed + wire.idleMs);
  }

  /** A use begins the idle time anew; the end of the whole life never moves. */
  #touch(record: HandleRecord): void {
    const { wire } = record;
    if (!wire) return;
    wire.lastUsed = this.#clock.monotonic();
    wire.timer?.();
    const leftMs = Math.min(wire.idleMs, wire.absoluteAt - wire.lastUsed);
    wire.timer = this.#clock.after(leftMs, () => void this.#endAll([record]), { background: true });
  }

  #remove({ ref, provider, wire }: HandleRecord): void {
    this.#records.delete(ref.handle);
    providerCounts.add(provider, -1);
    wire?.timer?.();
    if (wire) adoptedLocalHandles.delete(wire.key);
  }

  #end(record: HandleRecord): unknown {
    this.#remove(record);
    return record.close();
  }

  /** All leave the table first: one's closer may try to close another. Nobody is left to hear of a failure. */
  #endAll(records: readonly HandleRecord[]): Promise<unknown> {
    for (const record of records) this.#remove(record);
    return Promise.allSettled(records.map(({ close }) => Promise.try(close)));
  }
}
