/*
 * Tracks the calls that the host makes to its worker, from waiting to be sent until they are
 * answered or given up. A call still in one of the two lists shared with the sender can be taken
 * out without the worker hearing of it. Once posted, it lives in a map by request id until its
 * reply, or a cancel acknowledged as 'cancelled', settles it. Settling also releases the room held
 * for the reply.
 */
import { latestPluginDeadline } from '#contracts/plugin-api/workers/lanes/call-flights.ts';
import { PLUGIN_LANE_CALLS, pluginLaneCancelKey } from '#contracts/plugin-api/workers/lanes/calls.ts';
import { PLUGIN_WORKER_PROTOCOL_VERSION as protocol } from '#contracts/plugin-api/workers/limits.ts';
import { stampPluginLaneEnvelope } from '../envelope.ts';
import type { PluginWireMessage } from '../ports.ts';
import type { PluginLaneWindow } from '../window.ts';
import type { PluginHostLaneEnds } from './contract.ts';
import { discardItem, type PluginSendItem } from './send-queue.ts';

/**
 * Turns the call table round, so that a cancel message leads back to the type of call it ends.
 * Call types that have no cancel are left out.
 */
const CANCELLED_TYPES: ReadonlyMap<unknown, string> = new Map(
  Object.entries(PLUGIN_LANE_CALLS).flatMap(([type, { cancel }]) => (cancel ? [[cancel, type] as const] : [])),
);

/** The type of call that a type of message cancels. */
export function pluginLaneCancelledType(cancelType: unknown): string | undefined {
  return CANCELLED_TYPES.get(cancelType);
}

interface SentCall {
  readonly type: string;
  readonly deadlineAt: number | null;
  /**
   * Set when the consumer stops waiting. The entry stays because the slot is still taken, but its
   * deadline no longer counts for liveness.
   */
  retired: boolean;
}

/** The host's own calls to the worker, from the queue to their reply or cancel. */
export class PluginHostInvocationLane {
  readonly #queue: PluginSendItem[];
  readonly #awaiting: PluginSendItem[];
  readonly #window: PluginLaneWindow;
  readonly #ends: PluginHostLaneEnds;
  readonly #resume: () => void;
  readonly #sent = new Map<string, SentCall>();
  readonly #cancels = new Set<string>();

  constructor(
    queue: PluginSendItem[],
    awaiting: PluginSendItem[],
    window: PluginLaneWindow,
    ends: PluginHostLaneEnds,
    resume: () => void,
  ) {
    this.#queue = queue;
    this.#awaiting = awaiting;
    this.#window = window;
    this.#ends = ends;
    this.#resume = resume;
  }

  get livenessDeadlineAt(): number | null {
    return latestPluginDeadline(...Array.from(this.#sent.values(), (call) => !call.retired && call.deadlineAt));
  }

  markSent(requestId: string, type: string, deadlineAt: number | null): void {
    this.#sent.set(requestId, { type, deadlineAt, retired: false });
  }

  settle(requestId: string): boolean {
    // An unknown id, such as that of a second reply, stops here, so a slot is not released twice.
    if (!this.#sent.delete(requestId)) return false;
    this.#cancels.delete(requestId);
    this.#window.release(requestId);
    return true;
  }

  cancelAck(requestId: string, outcome: unknown): boolean {
    // The order of the operands matters: the pending cancel is forgotten whatever the outcome, but
    // the call is settled only for 'cancelled'. With another outcome it stays in the map and still
    // awaits its reply.
    return this.#cancels.delete(requestId) && outcome === 'cancelled' && this.settle(requestId);
  }

  cancel(message: PluginWireMessage, transferred?: () => void): void {
    const requestId = pluginLaneCancelKey(message);
    const type = pluginLaneCancelledType(message.type);
    if (requestId === null || type === undefined) return;
    // A call that was never posted is acknowledged here in the worker's place, and `transferred`
    // doesn't run because no cancel was sent.
    if (this.#withdraw(requestId, type)) {
      return this.#ends.controlMessage?.({ protocol, type: 'cancel-ack', requestId, outcome: 'cancelled' });
    }
    // A cancel goes out only for a posted call of the matching type, and not again while an
    // earlier one awaits its ack.
    if (this.#sent.get(requestId)?.type !== type || this.#cancels.has(requestId)) return;
    this.#cancels.add(requestId);
    this.#ends.control.postMessage({ frame: 'wire', message: stampPluginLaneEnvelope(message, this.#ends) });
    transferred?.();
  }

  /** The consumer waits for the call no longer. One in flight keeps its slot until the worker answers. */
  retire(type: string, requestId: string): void {
    if (this.#withdraw(requestId, type)) return;
    const call = this.#sent.get(requestId);
    if (call?.type !== type) return;
    call.retired = true;
    if (type === 'invoke-callback') this.cancel({ protocol, type: 'cancel-callback', requestId });
  }

  clear(): void {
    this.#sent.clear();
    this.#cancels.clear();
  }

  #withdraw(requestId: string, type: string): boolean {
    for (const list of [this.#queue, this.#awaiting]) {
      const item = list.find(({ request, message }) => request === requestId && message?.type === type);
      if (!item) continue;
      // Removed before its callbacks run, since those may change the list.
      list.splice(list.indexOf(item), 1);
      // A queued call already holds room for its reply, while one in the awaiting list has none to
      // give back.
      if (list === this.#queue) this.#window.drop(requestId);
      discardItem(item);
      this.#resume();
      return true;
    }
    return false;
  }
}
