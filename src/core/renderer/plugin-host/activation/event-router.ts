/*
 * Numbers events for one consumer and holds them in bounded queues until they are drained.
 * Publishing checks an event against the policy of its kind, finds or creates its partition, and
 * queues it under an epoch and a sequence number; draining takes from the partitions in rotation
 * and works out from those numbers what was lost. Epochs come from one counter shared by the whole
 * router, so a partition that was forgotten and created again never repeats an old one.
 */
import {
  PLUGIN_EVENT_LIMITS,
  PLUGIN_EVENT_POLICY,
  type PluginEventKind,
} from '#contracts/plugin-api/workers/events.ts';

export interface PluginEventRouterOptions {
  readonly direction?: string;
  readonly now?: () => number;
  readonly partitionsPerKind?: number;
  readonly partitionTtlMs?: number;
  readonly seqLimit?: number;
}

type Refusal = 'wrong-direction' | 'missing-partition' | 'overflow';

export type PluginEventPublication =
  | { readonly accepted: true; readonly partitionEpoch: number; readonly seq: number; readonly displaced: number }
  | { readonly accepted: false; readonly reason: Refusal };

export interface PluginEventEnvelope<Payload = unknown> {
  readonly kind: PluginEventKind;
  /**
   * Empty for a kind whose policy has no partition.
   */
  readonly partition: string;
  /** A new epoch tells the consumer to start afresh. */
  readonly partitionEpoch: number;
  readonly seq: number;
  readonly payload: Payload;
  /** Events of this partition since the one delivered before, which will never come. */
  readonly dropped: number;
}

interface Partition<Payload> {
  readonly kind: PluginEventKind;
  readonly key: string;
  epoch: number;
  /**
   * The last number given out in the current epoch, or 0 when there is none yet.
   */
  minted: number;
  /**
   * Begins at 0, which matches no epoch, since those count from 1.
   */
  deliveredEpoch: number;
  deliveredSeq: number;
  /**
   * Each event carries its own epoch, because a rollover can come while older events still wait.
   */
  readonly queue: { readonly epoch: number; readonly seq: number; readonly payload: Payload }[];
  touchedMs: number;
}

export function pluginEventPartitionId(kind: PluginEventKind, key: string): string {
  return `${kind}:${key}`;
}

/** Bounded, numbered queues between the workbench and one consumer. No busy document starves another. */
export class PluginEventRouter<Payload = unknown> {
  /**
   * "displaced" counts events pushed out by newer ones; "collected" counts partitions, not the
   * events that go with them.
   */
  readonly counters = { refused: 0, displaced: 0, collected: 0 };
  readonly #options: Required<PluginEventRouterOptions>;
  /** In the order of their creation. */
  readonly #partitions = new Map<string, Partition<Payload>>();
  #nextEpoch = 1;
  #rotation = 0;

  constructor(options: PluginEventRouterOptions = {}) {
    this.#options = { direction: 'host->plugin', now: Date.now, ...PLUGIN_EVENT_LIMITS, ...options };
  }

  publish(kind: PluginEventKind, payload: Payload, key = ''): PluginEventPublication {
    const policy = PLUGIN_EVENT_POLICY[kind];
    if (policy.direction !== this.#options.direction) return this.#refuse('wrong-direction');
    // Refused before a partition is reached, so a bad event neither creates one nor evicts
    // another.
    if (policy.partition && key === '') return this.#refuse('missing-partition');
    const partition = this.#reach(kind, policy.partition ? key : '');
    const { queue } = partition;
    // No number is used up here, so the consumer sees no gap. The partition still counts as
    // touched.
    if (policy.queue === 'fail' && queue.length >= policy.capacity) return this.#refuse('overflow');
    // The highest number is one below the limit: with a limit of 3, events 1 and 2 are followed by
    // event 1 of a new epoch.
    if (partition.minted + 1 >= this.#options.seqLimit) {
      partition.epoch = this.#nextEpoch++;
      partition.minted = 0;
    }
    const seq = ++partition.minted;
    const kept = policy.queue === 'coalesce' ? 0 : policy.capacity - 1;
    // Makes room for the new event. With a capacity of 8 and 8 waiting, 7 are kept and the oldest
    // goes; with 3 waiting the count is negative, and splice removes nothing.
    const displaced = queue.splice(0, queue.length - kept).length;
    queue.push({ epoch: partition.epoch, seq, payload });
    this.counters.displaced += displaced;
    return { accepted: true, partitionEpoch: partition.epoch, seq, displaced };
  }

  /** Round after round, one event of each partition. */
  drain(max = Infinity): PluginEventEnvelope<Payload>[] {
    const envelopes: PluginEventEnvelope<Payload>[] = [];
    const partitions = [...this.#partitions.values()];
    while (envelopes.length < max && partitions.some(({ queue }) => queue.length > 0)) {
      // Never reset between calls, so a caller that takes one event at a time still moves on to
      // the next partition.
      const first = this.#rotation++ % partitions.length;
      for (const partition of [...partitions.slice(first), ...partitions.slice(0, first)]) {
        // Once the maximum is reached nothing more is shifted, and the rest stays queued for the
        // next call.
        const envelope = envelopes.length < max && this.#take(partition);
        if (envelope) envelopes.push(envelope);
      }
    }
    return envelopes;
  }

  /** Forgets the partitions that nobody has touched for too long, whatever they hold. */
  sweep(now = this.#options.now()): void {
    for (const partition of this.#partitions.values()) {
      // A silence of exactly the limit is still allowed. A Map may lose entries while it is being
      // iterated.
      if (now - partition.touchedMs > this.#options.partitionTtlMs) this.#collect(partition);
    }
  }

  #refuse(reason: Refusal): PluginEventPublication {
    this.counters.refused++;
    return { accepted: false, reason };
  }

  #reach(kind: PluginEventKind, key: string): Partition<Payload> {
    const id = pluginEventPartitionId(kind, key);
    const touchedMs = this.#options.now();
    const known = this.#partitions.get(id);
    // Returns before the sweep, so a partition that is published to again survives even a long
    // silence.
    if (known) return Object.assign(known, { touchedMs });
    // Stale partitions go first, which may free a place and spare a live one from eviction below.
    this.sweep(touchedMs);
    const ofKind = [...this.#partitions.values()].filter((partition) => partition.kind === kind);
    if (ofKind.length >= this.#options.partitionsPerKind) {
      // On equal times the one created first goes. Its waiting events are lost with it.
      this.#collect(ofKind.reduce((oldest, other) => (other.touchedMs < oldest.touchedMs ? other : oldest)));
    }
    const epoch = this.#nextEpoch++;
    const partition = { kind, key, epoch, minted: 0, deliveredEpoch: 0, deliveredSeq: 0, queue: [], touchedMs };
    this.#partitions.set(id, partition);
    return partition;
  }

  #collect({ kind, key }: Partition<Payload>): void {
    this.#partitions.delete(pluginEventPartitionId(kind, key));
    this.counters.collected++;
  }

  #take(partition: Partition<Payload>): PluginEventEnvelope<Payload> | null {
    const event = partition.queue.shift();
    if (!event) return null;
    const { epoch, seq, payload } = event;
    // After event 2, event 5 of the same epoch gives 5 - 1 - 2 = 2 lost. In a new epoch the count
    // starts from 0, so losses at the end of the former one are not included.
    const dropped = seq - 1 - (epoch === partition.deliveredEpoch ? partition.deliveredSeq : 0);
    partition.deliveredEpoch = epoch;
    partition.deliveredSeq = seq;
    partition.touchedMs = this.#options.now();
    return { kind: partition.kind, partition: partition.key, partitionEpoch: epoch, seq, payload, dropped };
  }
}
