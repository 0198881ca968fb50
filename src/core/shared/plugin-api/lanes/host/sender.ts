/*
 * Takes the host's messages for a worker and posts them when the lane has room. A message is
 * stamped and measured, then queued; a call first waits in a second list until room for its reply
 * is reserved. The pump flushes credit and control messages, then posts from the queue as far as
 * the window to the worker allows. The broker and invocation lanes work on the same arrays, so
 * these are changed in place and not replaced. Whatever can't go is handed back through its
 * callbacks, turned into a failure or refused with an error.
 */
import { isWholeNumber } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import {
  pluginLaneRequestBytes,
  pluginLaneRequestFailure,
  pluginLaneRequestKey,
  pluginLaneTerminalFallback,
  pluginLaneTerminalKey,
} from '#contracts/plugin-api/workers/lanes/calls.ts';
import { measurePluginContainerWire } from '#contracts/plugin-api/workers/lanes/measure.ts';
import { systemClock, type Clock } from '../../../lifecycle/clock.ts';
import { stampPluginLaneEnvelope } from '../envelope.ts';
import type { PluginComputeFrame } from '../frames.ts';
import { PLUGIN_LANE_RESERVE_WAIT_MS } from '../limits.ts';
import type { PluginWireMessage } from '../ports.ts';
import { PluginLaneWindow, pluginLaneWindowLimits } from '../window.ts';
import { PluginHostBrokerLane } from './broker-lane.ts';
import { PluginLaneExhaustedError, type PluginHostLaneEnds, type PluginSendCallbacks } from './contract.ts';
import { PluginHostInvocationLane } from './invocation-lane.ts';
import { PluginHostViewReceipts } from './receipts.ts';
import { discardItem, pumpPluginHostData, type PluginSendItem, type PluginSendProgress } from './send-queue.ts';

/**
 * Messages of these types get a `response` key, which allows answers to different broker calls to
 * take turns in the queue. Others get null and keep their place.
 */
const BROKER_ANSWERS: ReadonlySet<string> = new Set(['broker-result', 'broker-result-chunk', 'broker-result-complete']);

/** The half of a host's lane end that sends data: what waits, for credit or for a slot, and what is under way. */
export class PluginHostSender {
  /**
   * Charged with the bytes of each message posted to the worker.
   */
  readonly toWorker: PluginLaneWindow;
  /**
   * Holds the room reserved for the replies to the host's own calls, taken before a call is
   * queued.
   */
  readonly toHost: PluginLaneWindow;
  readonly brokerLane: PluginHostBrokerLane;
  readonly invocations: PluginHostInvocationLane;
  readonly viewReceipts = new PluginHostViewReceipts();
  readonly #ends: PluginHostLaneEnds;
  readonly #clock: Clock;
  readonly #flush: () => void;
  readonly #queue: PluginSendItem[] = [];
  /**
   * Calls that have no reserved room yet. They stay out of the queue, where they would block the
   * data behind them.
   */
  readonly #awaitingReserve: PluginSendItem[] = [];
  #pumping = false;
  #closed = false;

  /** `flush` sends returned credit and control messages, which must be ahead of new data. */
  constructor(ends: PluginHostLaneEnds, flush: () => void) {
    this.#ends = ends;
    this.#clock = ends.clock ?? systemClock;
    this.#flush = flush;
    this.toWorker = new PluginLaneWindow(pluginLaneWindowLimits(ends.grants.toWorker));
    this.toHost = new PluginLaneWindow(pluginLaneWindowLimits(ends.grants.toHost));
    this.brokerLane = new PluginHostBrokerLane(this.#queue, this.toWorker, ends);
    this.invocations = new PluginHostInvocationLane(this.#queue, this.#awaitingReserve, this.toHost, ends, () =>
      this.resume(),
    );
  }

  send(message: PluginWireMessage, callbacks: PluginSendCallbacks): void {
    const response = BROKER_ANSWERS.has(message.type) ? String(message.requestId) : null;
    // The answer crossed its cancel: its slot is gone at every end.
    if (response !== null && this.brokerLane.isCancelled(response)) return discardItem(callbacks);
    // A successful result is left to the broker lane, which can cut it into parts, so it skips the
    // size check below. A failed one takes the ordinary path.
    if (response !== null && message.type === 'broker-result' && message['ok'] === true) {
      this.brokerLane.enqueue(response, message['value'], callbacks);
      return this.pump();
    }
    const stamped = stampPluginLaneEnvelope(message, this.#ends);
    const { reason, bytes, transfer } = measurePluginContainerWire(stamped);
    // Being too large is dealt with further down. Other reasons, and messages with buffers to
    // transfer, throw here before anything is queued, and no callback runs.
    if ((reason && reason !== 'size') || transfer.length > 0) {
      throw new TypeError(`A "${message.type}" message can't be sent to a plugin (${reason ?? 'buffer'})`);
    }
    const terminal = pluginLaneTerminalKey('host', message);
    if (reason || !this.toWorker.carries(bytes, terminal)) return this.#refuseOversized(message, callbacks);
    const item = { ...callbacks, message: stamped, bytes, terminal, response };
    const request = pluginLaneRequestKey('host', message);
    if (request === null) this.#queue.push(item);
    else this.#startCall({ ...item, request, responseBytes: pluginLaneRequestBytes('host', message) }, message);
    this.pump();
  }

  sendFrame(frame: PluginComputeFrame): void {
    this.#queue.push({ frame });
    this.pump();
  }

  /** A slot may have come free. */
  resume(): void {
    this.#admitWaiting();
    this.pump();
  }

  pump(): void {
    // Callbacks may send again while the pump runs. The nested call returns at once, and the outer
    // loop makes another pass after progress, so the new item still gets its turn.
    if (this.#closed || this.#pumping) return;
    this.#pumping = true;
    try {
      this.#flush();
      pumpPluginHostData(this.#queue, (item) => this.#post(item));
    } finally {
      this.#pumping = false;
    }
  }

  close(): void {
    this.#closed = true;
    for (const part of [this.brokerLane, this.toWorker, this.toHost, this.invocations, this.viewReceipts]) part.clear();
    // Both lists are emptied and all timers stopped before the first `discarded` runs.
    // `dispatched` is not called for these items.
    const unsent = [...this.#queue.splice(0), ...this.#awaitingReserve.splice(0)];
    for (const item of unsent) item.timer?.();
    for (const item of unsent) item.discarded?.();
  }

  #startCall(call: PluginSendItem, { deadlineAt, deadlineMs }: PluginWireMessage): void {
    const now = this.#clock.now();
    // An absolute deadline wins over a relative one. With now at 1000 and deadlineMs 500 the
    // deadline is 1500, but a deadlineAt of 4000 would be used instead. With neither it is null.
    const relative = isWholeNumber(deadlineMs, 1) ? now + deadlineMs : null;
    const item: PluginSendItem = { ...call, deadlineAt: isWholeNumber(deadlineAt, 1) ? deadlineAt : relative };
    this.#awaitingReserve.push(item);
    this.#admitWaiting();
    // The item was pushed last, so if it is no longer last it has been admitted and needs no
    // timer.
    if (this.#awaitingReserve.at(-1) !== item) return;
    // Waits no longer than the call's own deadline, or the fixed limit if the call has none. A
    // deadline already past gives a wait of 0, not a negative one.
    const waitMs = Math.min(PLUGIN_LANE_RESERVE_WAIT_MS, (item.deadlineAt ?? Infinity) - now);
    item.timer = this.#clock.after(Math.max(0, waitMs), () => this.#expireReserve(item), { background: true });
  }

  #admitWaiting(): void {
    const waiting = this.#awaitingReserve;
    for (let index = 0; index < waiting.length && this.toHost.fitsReserve(0); index += 1) {
      const item = waiting[index];
      // A call whose reply doesn't fit is skipped, not waited for, so a later one with a smaller
      // reply may go first.
      if (!item?.request || !this.toHost.reserve(item.request, item.responseBytes ?? 0)) continue;
      item.timer?.();
      this.#queue.push(...waiting.splice(index, 1));
      // Makes up for the removed item. When index 1 of three is admitted, the third moves to 1,
      // and the loop must look there next.
      index -= 1;
    }
  }

  #expireReserve(item: PluginSendItem): void {
    const index = this.#awaitingReserve.indexOf(item);
    // Already admitted or withdrawn, so there is nothing left to fail.
    if (index < 0 || !item.message) return;
    this.#awaitingReserve.splice(index, 1);
    discardItem(item);
    this.#failCall(item.message);
    this.resume();
  }

  /** It would wait for ever, and all else behind it. A call fails, and a reply becomes a failure. */
  #refuseOversized(message: PluginWireMessage, callbacks: PluginSendCallbacks): void {
    const fallback = pluginLaneTerminalKey('host', message) === null ? null : pluginLaneTerminalFallback(message);
    if (fallback) {
      // The failure that replaces the reply takes over `dispatched` alone. The original value
      // never leaves, so it is handed back through `discarded`.
      this.send(fallback, { dispatched: callbacks.dispatched });
      return callbacks.discarded?.();
    }
    if (pluginLaneRequestKey('host', message) === null) {
      throw new PluginLaneExhaustedError('the message is larger than its lane');
    }
    discardItem(callbacks);
    // No reply comes while its caller is still sending.
    queueMicrotask(() => this.#failCall(message));
  }

  #failCall(message: PluginWireMessage): void {
    const failure = pluginLaneRequestFailure(message);
    // After the close nobody is told, which also covers a failure still queued as a microtask.
    if (failure && !this.#closed) this.#ends.deliver(failure);
  }

  #post({ result, frame, message, bytes = 0, terminal, request, deadlineAt }: PluginSendItem): PluginSendProgress {
    if (result) return this.brokerLane.deliver(result);
    if (message) {
      // The view check comes first, so that an event that can't go yet is not charged. A 'waiting'
      // item has changed no records and can still be withdrawn.
      if (!this.viewReceipts.admits(message) || !this.toWorker.charge(bytes, terminal)) return 'waiting';
      if (request) {
        // Its slot may have come free within this pump, and the loader must hear of that first.
        this.#flush();
        // Recorded before the post, so the call is known by the time a reply can come.
        this.invocations.markSent(request, message.type, deadlineAt ?? null);
      }
      this.viewReceipts.markSent(message);
    }
    this.#ends.data.postMessage(frame ?? { frame: 'wire', message });
    return 'complete';
  }
}
