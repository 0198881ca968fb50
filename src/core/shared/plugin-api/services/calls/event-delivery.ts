import { mintPluginRefHandle } from '#contracts/plugin-api/contracts/refs.ts';
import { pluginMainServiceRefused } from '#contracts/plugin-api/services/service-error.ts';
import { passes } from '#core/shared/lifecycle/passes.ts';
import type { PluginWireMessage } from '#core/shared/plugin-api/lanes/ports.ts';
import type { ChildSlots } from '#core/shared/plugin-api/services/holdings/child-ledger.ts';
import { ServiceRefChildSet, type ServiceRefChildPort } from '#core/shared/plugin-api/services/holdings/children.ts';
import { PLUGIN_SERVICE_EVENT_LIMITS as LIMITS } from './limits.ts';

/** An event's way to one consumer. */
export interface ServiceEventRoute {
  readonly binding: { readonly id: string };
  /** Throws once the consumer has another provider, or none. */
  assertCurrent(): void;
}

export interface ServiceEventDraft {
  readonly plan: ServiceEventRoute;
  /** What it lends once it is delivered stays as long as this route, where that is longer than `plan`. */
  readonly lending?: ServiceEventRoute | undefined;
  /** Names what the event's longer-lived refs belong to. */
  readonly subscription: string;
  readonly bytes: number;
  readonly slots?: ChildSlots | undefined;
  /** Without it the message goes as it is; with it, when the consumer's own refs stand in it. */
  readonly prepare?: ((children: ServiceRefChildSet) => Promise<PluginWireMessage>) | undefined;
  readonly message: PluginWireMessage;
}

export interface ServiceEventDeliveryPorts {
  /** What the ids of its events begin with. */
  readonly idPrefix: string;
  post(message: PluginWireMessage): void;
  readonly refs: Pick<ServiceRefChildPort, 'closeChild'>;
  reportFailure(error: unknown): void;
}

interface Entry extends Omit<ServiceEventDraft, 'message' | 'prepare'> {
  readonly key: number;
  message: PluginWireMessage;
  readonly children: ServiceRefChildSet;
  ready: boolean;
  dropped: boolean;
}

interface Subscription {
  readonly plan: ServiceEventRoute;
  readonly children: ServiceRefChildSet;
}

/**
 * The events for one consumer, in order. It gets a few at a time, and more as it acknowledges them. One that never does
 * costs the host its own queue and no more, and delays nobody else.
 */
export class PluginMainServiceEventDelivery {
  readonly #ports: ServiceEventDeliveryPorts;
  readonly #queue = new Map<number, Entry>();
  readonly #inFlight = new Map<string, Entry>();
  readonly #subscriptions = new Map<string, Subscription>();
  readonly #cleanup = new Set<Promise<void>>();
  #bytes = 0;
  #sequence = 0;
  #disposal: Promise<void> | undefined;

  constructor(ports: ServiceEventDeliveryPorts) {
    this.#ports = ports;
  }

  get active(): number {
    return this.#queue.size + this.#inFlight.size + this.#subscriptions.size;
  }

  get bytes(): number {
    return this.#bytes;
  }

  /** Keeps its place in the queue while its refs are made. */
  add({ message, prepare, ...draft }: ServiceEventDraft): void {
    const { bytes, slots } = draft;
    const held = this.#queue.size + this.#inFlight.size;
    if (this.#disposal || held >= LIMITS.queued || this.#bytes + bytes > LIMITS.bytes) {
      slots?.release();
      if (!this.#disposal) {
        this.#report(pluginMainServiceRefused('service_event_backpressure', 'The consumer has not read its events'));
      }
      return;
    }
    const key = ++this.#sequence;
    const entry: Entry = { ...draft, key, message, children: this.#newSet(), ready: !prepare, dropped: false };
    this.#queue.set(key, entry);
    this.#bytes += bytes;
    if (prepare) void this.#prepare(entry, prepare);
    this.pump();
  }

  pump(): void {
    while (!this.#disposal && this.#inFlight.size < LIMITS.inFlight) {
      const [entry] = this.#queue.values();
      if (!entry) return;
      try {
        entry.plan.assertCurrent();
      } catch (error) {
        this.#drop(entry);
        this.#report(error);
        continue;
      }
      if (!entry.ready) return;
      this.#queue.delete(entry.key);
      const eventId = `${this.#ports.idPrefix}${mintPluginRefHandle()}`;
      this.#inFlight.set(eventId, entry);
      try {
        this.#ports.post({ ...entry.message, eventId });
      } catch (error) {
        this.#inFlight.delete(eventId);
        this.#drop(entry);
        this.#report(error);
      }
    }
  }

  ack(eventId: string): void {
    const entry = this.#inFlight.get(eventId);
    if (!entry) return;
    this.#inFlight.delete(eventId);
    try {
      lendingOf(entry).assertCurrent();
      this.#keepChildren(entry);
    } catch (error) {
      this.#report(error);
    }
    this.#drop(entry);
    this.pump();
  }

  /** Drops what belongs to a provider that has ended, and to routes that have moved. */
  reconcile(retiredBinding?: string): void {
    const isCurrent = (plan: ServiceEventRoute): boolean =>
      plan.binding.id !== retiredBinding && passes(() => plan.assertCurrent());
    for (const entry of this.#queue.values()) if (!isCurrent(entry.plan)) this.#drop(entry);
    for (const [eventId, entry] of this.#inFlight) {
      if (isCurrent(lendingOf(entry))) continue;
      this.#inFlight.delete(eventId);
      this.#drop(entry);
    }
    for (const [key, subscription] of this.#subscriptions) {
      if (isCurrent(subscription.plan)) continue;
      this.#subscriptions.delete(key);
      this.#close(subscription.children);
    }
    this.pump();
  }

  dispose(): Promise<void> {
    if (!this.#disposal) {
      const { promise, resolve } = Promise.withResolvers<void>();
      this.#disposal = promise;
      for (const entry of [...this.#queue.values(), ...this.#inFlight.values()]) this.#drop(entry);
      this.#inFlight.clear();
      for (const { children } of this.#subscriptions.values()) this.#close(children);
      this.#subscriptions.clear();
      void this.#cleaned().then(resolve);
    }
    return this.#disposal;
  }

  async #prepare(entry: Entry, prepare: NonNullable<ServiceEventDraft['prepare']>): Promise<void> {
    try {
      entry.message = await prepare(entry.children);
      entry.ready = true;
    } catch (error) {
      if (!entry.dropped) this.#report(error);
      this.#drop(entry);
    }
    this.pump();
  }

  #keepChildren(entry: Entry): void {
    const { subscription: key, children } = entry;
    const record = this.#subscriptions.get(key) ?? { plan: lendingOf(entry), children: this.#newSet() };
    children.adoptWhere((lifetime) => lifetime === 'subscription', record.children);
    if (record.children.size > 0) this.#subscriptions.set(key, record);
    else this.#subscriptions.delete(key);
  }

  #drop(entry: Entry): void {
    if (entry.dropped) return;
    entry.dropped = true;
    this.#queue.delete(entry.key);
    this.#bytes -= entry.bytes;
    entry.slots?.release();
    this.#close(entry.children);
  }

  #newSet(): ServiceRefChildSet {
    return new ServiceRefChildSet(this.#ports.refs, (error) => this.#report(error));
  }

  #close(children: ServiceRefChildSet): void {
    const closing = children.close().finally(() => this.#cleanup.delete(closing));
    this.#cleanup.add(closing);
  }

  async #cleaned(): Promise<void> {
    while (this.#cleanup.size > 0) await Promise.all(this.#cleanup);
  }

  #report(error: unknown): void {
    try {
      this.#ports.reportFailure(error);
    } catch {
      // Nobody is left to tell.
    }
  }
}

function lendingOf({ plan, lending = plan }: Pick<ServiceEventDraft, 'plan' | 'lending'>): ServiceEventRoute {
  return lending;
}
