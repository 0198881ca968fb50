/*
 * Hands items for a worker to `dispatch` in the order they came, while `live()` holds. `enqueue`
 * starts the drain itself, but items taken before the queue is live wait until someone calls
 * `drain`. With a gate set, a command or view event at the head waits for the gate and holds back
 * all that is behind it. A gate that rejects or times out ends the drain and reaches `fail`.
 */
import { type PluginLaneMessage, pluginLaneRequestKey } from '#contracts/plugin-api/workers/lanes/calls.ts';
import { type Clock, systemClock } from '#core/shared/lifecycle/clock.ts';
import { settleWithin } from '../secret-drafts/host-ingress.ts';

/** Above the limit of one draft's send, whose failure says more. */
export const CONTAINER_GATE_TIMEOUT_MS = 15_000;
export const GATE_TIMEOUT_CODE = 'plugin_container_gate_timeout';

export interface PluginContainerItem {
  readonly message: PluginLaneMessage;
  readonly transfer?: readonly Transferable[] | undefined;
}

export interface PluginDispatchQueuePorts {
  readonly limit: number;
  dispatch(item: PluginContainerItem): void;
  fail(error: unknown): void;
  /** Whether items may leave now. */
  live(): boolean;
  readonly gateTimeoutMs?: number;
  readonly clock?: Clock | undefined;
}

/** Holds what is meant for a worker until its session is open, and commands and view events until a gate answers. */
export class PluginContainerDispatchQueue {
  readonly #ports: PluginDispatchQueuePorts;
  #pending: PluginContainerItem[] = [];
  #gate: (() => Promise<unknown>) | null = null;
  #draining = false;
  #closed = false;

  constructor(ports: PluginDispatchQueuePorts) {
    this.#ports = ports;
  }

  /**
   * Draining counts too: a cancel can empty the list while the gate of the cancelled item is still
   * awaited.
   */
  get blocked(): boolean {
    return this.#draining || this.#pending.length > 0;
  }

  beforeDispatch(gate: () => Promise<unknown>): void {
    if (!this.#closed) this.#gate = gate;
  }

  gated({ message: { type } }: PluginContainerItem): boolean {
    return this.#gate !== null && (type === 'invoke-command' || type === 'view-event');
  }

  /**
   * False means refused: the queue is closed, or `limit` items wait already. With a limit of 2, a
   * third waiting item is refused.
   */
  enqueue(item: PluginContainerItem): boolean {
    if (this.#closed || this.#pending.length >= this.#ports.limit) return false;
    this.#pending.push(item);
    this.drain();
    return true;
  }

  /** Answers whether the request was still here. */
  cancel(requestId: string): boolean {
    const { length } = this.#pending;
    this.#pending = this.#pending.filter(({ message }) => pluginLaneRequestKey('host', message) !== requestId);
    return this.#pending.length < length;
  }

  drain(): void {
    // A second loop would break the order. What is enqueued during a drain is picked up by the
    // loop that runs.
    if (!this.#draining && this.#next()) this.#run().catch((error: unknown) => this.#ports.fail(error));
  }

  close(): void {
    this.#closed = true;
    this.#pending = [];
    this.#gate = null;
  }

  #next(): PluginContainerItem | undefined {
    return this.#ports.live() ? this.#pending[0] : undefined;
  }

  async #run(): Promise<void> {
    const { clock = systemClock, gateTimeoutMs = CONTAINER_GATE_TIMEOUT_MS } = this.#ports;
    this.#draining = true;
    try {
      for (let item = this.#next(); item; item = this.#next()) {
        if (this.#gate && this.gated(item)) await settleWithin(clock, gateTimeoutMs, GATE_TIMEOUT_CODE, this.#gate());
        // During the wait the item may have been cancelled, or the queue closed or no longer live.
        // The head is then looked up again, and nothing stale is sent.
        if (this.#next() !== item) continue;
        this.#pending.shift();
        this.#ports.dispatch(item);
      }
    } finally {
      this.#draining = false;
    }
  }
}
