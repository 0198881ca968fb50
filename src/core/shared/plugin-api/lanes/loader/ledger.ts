/*
 * Keeps the accounts by which a loader decides whether a call may start and whether a worker's
 * acknowledgement was asked for. A call reserves its slot in the window of the direction its
 * answer will take, so there is room for the answer before the call is passed on. Control messages
 * of the host leave a key through expectAnswer, and admitAck later looks that key up, so
 * expectAnswer has to run before the message is posted.
 */
import {
  pluginLaneCancelKey,
  pluginLaneRequestBytes,
  pluginLaneRequestKey,
  type PluginLaneMessage,
} from '#contracts/plugin-api/workers/lanes/calls.ts';
import type { PluginLaneGrants } from '#contracts/plugin-api/workers/lanes/grants.ts';
import { PLUGIN_LANE_LIMITS } from '#contracts/plugin-api/workers/lanes/limits.ts';
import type { PluginWorkerControl } from '#contracts/plugin-api/workers/lanes/wire.ts';
import { BrokerCancelState } from '../broker-cancel-state.ts';
import type { PluginWireMessage } from '../ports.ts';
import { remember } from '../recent.ts';
import { createViewReceiptWindow, PluginLaneWindow, pluginLaneWindowLimits } from '../window.ts';

const { tombstones } = PLUGIN_LANE_LIMITS;

/** "answered" passes unmetered, "progress" metered; "dropped" is metered and goes no further. */
export type PluginAckClass = 'answered' | 'progress' | 'dropped' | 'too-many-cancels';

/** A loader's books: both windows, and what the worker still owes an answer for. */
export class PluginLoaderLedger {
  readonly toHost: PluginLaneWindow;
  readonly toWorker: PluginLaneWindow;
  readonly brokerCancellation: BrokerCancelState;
  readonly viewEvents = createViewReceiptWindow();
  readonly #cancels = new Set<string>();
  /**
   * Host calls whose cancellation was confirmed before the call itself came by, which is possible
   * because calls and cancels travel on separate lanes.
   */
  readonly #cancelledEarly = new Set<string>();
  readonly #lifecycle = new Set<string>();
  readonly #heartbeats = new Set<unknown>();

  constructor(grants: PluginLaneGrants) {
    this.toHost = new PluginLaneWindow(pluginLaneWindowLimits(grants.toHost));
    this.toWorker = new PluginLaneWindow(pluginLaneWindowLimits(grants.toWorker));
    this.brokerCancellation = new BrokerCancelState(this.toWorker);
  }

  /**
   * Messages that aren't calls have no key and pass. A call found in the early cancellations
   * passes without a slot, since no answer will free one, and the delete uses the mark up.
   */
  admitHostCall(message: PluginLaneMessage): boolean {
    const key = pluginLaneRequestKey('host', message);
    if (key === null || this.#cancelledEarly.delete(key)) return true;
    return this.toHost.reserve(key, pluginLaneRequestBytes('host', message));
  }

  /**
   * Only asks, and books nothing; admitWorkerCall does the booking with the same keys and byte
   * counts.
   */
  admitsWorkerCall(message: PluginLaneMessage): boolean {
    const key = pluginLaneRequestKey('worker', message);
    if (key === null) return true;
    const bytes = pluginLaneRequestBytes('worker', message);
    if (message.type === 'broker-call') return this.brokerCancellation.admits(key, bytes);
    return !this.toWorker.hasReserve(key) && this.toWorker.fitsReserve(bytes);
  }

  admitWorkerCall(message: PluginLaneMessage): boolean {
    const key = pluginLaneRequestKey('worker', message);
    if (key === null) return true;
    const bytes = pluginLaneRequestBytes('worker', message);
    if (message.type === 'broker-call') return this.brokerCancellation.admit(key, bytes);
    return this.toWorker.reserve(key, bytes);
  }

  /** A control message of the host is about to reach the worker. */
  expectAnswer(message: PluginWireMessage): void {
    const cancelled = pluginLaneCancelKey(message);
    if (cancelled !== null) remember(this.#cancels, cancelled, tombstones);
    else if (message.type === 'heartbeat') this.#heartbeats.add(message['seq']);
    else if (message.type === 'lifecycle-fence') this.#lifecycle.add(`fence:${String(message.requestId)}`);
    else if (message.type === 'lifecycle-deactivate') this.#lifecycle.add(`deactivate:${String(message.requestId)}`);
  }

  admitAck(message: PluginWorkerControl): PluginAckClass {
    switch (message.type) {
      case 'broker-cancel':
        try {
          // A cancel that track doesn't accept is dropped but still metered, so repeats use up the
          // worker's allowance.
          return this.brokerCancellation.track(message.requestId) ? 'progress' : 'dropped';
        } catch {
          return 'too-many-cancels';
        }
      case 'lane-fault':
        return 'progress';
      case 'cancel-ack':
        // Without a cancel on record the ack goes no further, so a worker can't free a slot by an
        // ack nobody asked for.
        if (!this.#cancels.delete(message.requestId)) return 'dropped';
        if (message.outcome === 'cancelled') this.#refundHostCall(message.requestId);
        return 'answered';
      case 'heartbeat-ack':
        return this.#heartbeats.delete(message.seq) ? 'answered' : 'dropped';
      case 'view-event-ack':
        if (!this.viewEvents.release(message.requestId)) return 'dropped';
        // No terminal comes that would free the call's slot.
        this.toHost.release(message.requestId);
        return 'answered';
      case 'lifecycle-ack':
        // For request 7, expectAnswer stored "fence:7"; an ack with stage "fence" removes it, and
        // a second one is dropped. Both sides must build the key alike.
        return this.#lifecycle.delete(`${message.stage}:${message.requestId}`) ? 'answered' : 'dropped';
      case 'deactivate-progress':
        // Looks without deleting, because progress may come repeatedly until the "deactivate" ack
        // takes the key away.
        return this.#lifecycle.has(`deactivate:${message.requestId}`) ? 'progress' : 'dropped';
    }
  }

  /**
   * Whether the answer to a call that the worker says it cancelled has passed here first. Its slot is then taken until
   * its credit, so the host must not be told that it is free.
   */
  isOvertakenByAnswer(message: PluginWorkerControl): boolean {
    return (
      message.type === 'cancel-ack' &&
      this.toHost.hasReserve(message.requestId) &&
      !this.toHost.holds(message.requestId)
    );
  }

  clear(): void {
    for (const books of [this.toHost, this.toWorker, this.brokerCancellation, this.viewEvents]) books.clear();
  }

  /**
   * If the call has already passed, its slot is released now. Otherwise the id is kept, so that
   * admitHostCall doesn't reserve a slot when the call arrives.
   */
  #refundHostCall(requestId: string): void {
    if (this.toHost.hasReserve(requestId)) this.toHost.release(requestId);
    else remember(this.#cancelledEarly, requestId, tombstones);
  }
}
