import {
  pluginLaneRequestBytes,
  pluginLaneRequestKey,
  pluginLaneTerminalFallback,
  pluginLaneTerminalKey,
} from '#contracts/plugin-api/workers/lanes/calls.ts';
import { PLUGIN_LANE_LIMITS } from '#contracts/plugin-api/workers/lanes/limits.ts';
import { measurePluginContainerWire } from '#contracts/plugin-api/workers/lanes/measure.ts';
import {
  pluginBrokerWorkload,
  PluginBrokerWorkloadBudget,
  type PluginBrokerWorkload,
  type PluginBrokerWorkloadSlots,
} from '#core/shared/plugin-api/lanes/broker-workloads.ts';
import { stampPluginLaneEnvelope } from '#core/shared/plugin-api/lanes/envelope.ts';
import { PluginLaneExhaustedError } from '#core/shared/plugin-api/lanes/host/contract.ts';
import type { PluginLanePort, PluginWireMessage } from '#core/shared/plugin-api/lanes/ports.ts';
import { PluginLaneWindow, pluginLaneWindowLimits } from '#core/shared/plugin-api/lanes/window.ts';
import type { PluginWorkerStart } from './contract.ts';

/** A plugin that sends faster than its host takes is told so, long before its container runs out of memory. */
const MAX_WAITING_BYTES = 2 * PLUGIN_LANE_LIMITS.dataBytes;

interface Outgoing {
  readonly envelope: object;
  readonly bytes: number;
  /** The host's call that it answers. */
  readonly terminal: string | null;
  /** The call that it starts, and the room that its answer needs. */
  readonly request: string | null;
  readonly replyBytes: number;
}

/** The sending half of a worker's data lane. It keeps the same books as the loader, so that it never oversteps. */
export class WorkerOutbox {
  /** Toward the host, with a slot for each call of the host's that is open. */
  readonly window: PluginLaneWindow;
  /** Only its slots are used: one for each call of the worker's that is open. */
  readonly #replies: PluginLaneWindow;
  readonly #start: PluginWorkerStart;
  readonly #port: PluginLanePort;
  readonly #queue: (Outgoing | (() => void))[] = [];
  /**
   * All else passes these: the answers that free a slot may depend on it. What a person waits for leaves first, and
   * the rest as its workload has room: the host refuses what is above it.
   */
  readonly #awaitingSlot: Readonly<Record<PluginBrokerWorkload, Outgoing[]>> = {
    interactive: [],
    background: [],
    observer: [],
  };
  readonly #workloads = new PluginBrokerWorkloadBudget();
  #slots: PluginBrokerWorkloadSlots | null = null;
  #waitingBytes = 0;
  #onConsumed: (() => void) | null = null;

  constructor(start: PluginWorkerStart, port: PluginLanePort) {
    this.#start = start;
    this.#port = port;
    this.window = new PluginLaneWindow(pluginLaneWindowLimits(start.lanes.grant));
    this.#replies = new PluginLaneWindow(pluginLaneWindowLimits(start.lanes.toWorkerGrant));
  }

  send(message: PluginWireMessage): void {
    const stamped = stampPluginLaneEnvelope(message, this.#start);
    const { reason, bytes } = measurePluginContainerWire(stamped);
    if (reason && reason !== 'size') throw new TypeError(`A "${message.type}" message is not plain data (${reason})`);
    const terminal = pluginLaneTerminalKey('worker', message);
    // Without its slot, which a cancel may take away while it waits.
    const isCarried = !reason && this.window.carries(bytes);
    if (!isCarried || this.#waitingBytes + bytes > MAX_WAITING_BYTES) {
      const fallback = terminal === null ? null : pluginLaneTerminalFallback(message);
      if (!fallback) throw new PluginLaneExhaustedError(isCarried ? 'too much waits' : 'the message is too large');
      const envelope = stampPluginLaneEnvelope(fallback, this.#start);
      return this.#add({ envelope, bytes: measurePluginContainerWire(envelope).bytes, terminal }, fallback);
    }
    this.#add({ envelope: structuredClone(stamped), bytes, terminal }, message);
  }

  /** Runs when all that is ready to leave now has been posted. */
  afterQueued(run: () => void): void {
    this.#queue.push(run);
    this.#pump();
  }

  /** Runs when the host has taken all that was ready to leave. For the worker's last word. */
  afterConsumed(run: () => void): void {
    this.afterQueued(() => {
      if (this.window.inFlight === 0) run();
      else this.#onConsumed = run;
    });
  }

  /** Whether this call of the worker's has left, or is about to, and has no answer yet. */
  isOpen(requestId: string): boolean {
    return this.#replies.hasReserve(requestId);
  }

  /** Takes back a call that has not left yet. */
  withdraw(requestId: string): boolean {
    for (const list of [...Object.values(this.#awaitingSlot), this.#queue]) {
      const index = list.findIndex((item) => typeof item === 'object' && item.request === requestId);
      if (index < 0) continue;
      this.#waitingBytes -= (list.splice(index, 1)[0] as Outgoing).bytes;
      this.endCall(requestId);
      return true;
    }
    return false;
  }

  /** Only after the loader has freed the call's slot, or has been sent the credit at which it will. */
  endCall(requestId: string): void {
    this.#replies.release(requestId);
    this.#workloads.release(requestId);
    this.#pump();
  }

  /** Calls that have left keep their slots, also above a smaller budget. */
  setBudget(budget: PluginBrokerWorkloadSlots & { readonly laneBytes?: number | undefined }): void {
    if (budget.laneBytes !== undefined) this.window.setTargetBytes(budget.laneBytes);
    this.#slots = budget;
    this.#pump();
  }

  credit(messages: unknown): void {
    this.window.settle(messages);
    if (this.window.inFlight === 0) {
      this.#onConsumed?.();
      this.#onConsumed = null;
    }
    this.#pump();
  }

  #add(item: Pick<Outgoing, 'envelope' | 'bytes' | 'terminal'>, message: PluginWireMessage): void {
    const request = pluginLaneRequestKey('worker', message);
    const outgoing = { ...item, request, replyBytes: pluginLaneRequestBytes('worker', message) };
    this.#waitingBytes += item.bytes;
    (request === null ? this.#queue : this.#awaitingSlot[workloadOf(message)]).push(outgoing);
    this.#pump();
  }

  #pump(): void {
    for (const [workload, calls] of Object.entries(this.#awaitingSlot)) {
      while (calls[0] && this.#takesSlot(calls[0], workload as PluginBrokerWorkload)) {
        this.#queue.push(...calls.splice(0, 1));
      }
    }
    for (let [item] = this.#queue; item; [item] = this.#queue) {
      if (typeof item === 'object' && !this.window.charge(item.bytes, item.terminal)) return;
      this.#queue.shift();
      if (typeof item === 'function') {
        item();
        continue;
      }
      this.#waitingBytes -= item.bytes;
      this.#port.postMessage(item.envelope);
    }
  }

  #takesSlot({ request, replyBytes }: Outgoing, workload: PluginBrokerWorkload): boolean {
    const id = request as string;
    // An id that is open already takes no second slot here. The loader ends a plugin that reuses one.
    if (this.#replies.hasReserve(id)) return true;
    const { reserveSlots } = this.#replies.limits;
    return (
      this.#replies.fitsReserve(replyBytes) &&
      this.#workloads.admit(id, workload, reserveSlots, 0, Infinity, this.#slots) &&
      this.#replies.reserve(id, replyBytes)
    );
  }
}

function workloadOf({ type, method, args, invocationId }: PluginWireMessage): PluginBrokerWorkload {
  // Whether the call is valid at all is for the host to say.
  if (type !== 'broker-call' || typeof method !== 'string' || !Array.isArray(args)) return 'interactive';
  return pluginBrokerWorkload(method, args, invocationId as string | undefined);
}
