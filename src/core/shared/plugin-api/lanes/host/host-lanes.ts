/*
 * Connects the workbench to a plugin's worker over a data lane and a control lane. Outgoing
 * messages go to the sender, the control batches or the deactivation helper, depending on their
 * type. Incoming frames are checked for form, then for the lane's bind, then for their session,
 * before they reach the consumer. Data is charged to a window, and the credit goes back once the
 * consumer is done with it. A breach is reported through `fail`, and the owner is expected to call
 * `close`.
 */
import { PLUGIN_CONTAINER_CODES } from '#contracts/plugin-api/workers/container.ts';
import {
  pluginLaneCancelKey,
  pluginLaneOf,
  pluginLaneRequestBytes,
  pluginLaneRequestKey,
  pluginLaneTerminalKey,
} from '#contracts/plugin-api/workers/lanes/calls.ts';
import { measurePluginContainerWire } from '#contracts/plugin-api/workers/lanes/measure.ts';
import { isWorkerControl } from '#contracts/plugin-api/workers/lanes/wire.ts';
import { PLUGIN_WORKER_PROTOCOL_VERSION as protocol } from '#contracts/plugin-api/workers/limits.ts';
import type { PluginLane } from '#contracts/plugin-api/workers/messages/row.ts';
import { PluginLaneControlBatches } from '../control-batches.ts';
import { stampPluginLaneEnvelope, unwrapPluginLaneBatch, unwrapPluginLaneEnvelope } from '../envelope.ts';
import { isPluginContainerLoaderFrame, type PluginComputeFrame, type PluginLaneControlBatch } from '../frames.ts';
import { closeLanePort, listenOnLanePort, type PluginWireMessage } from '../ports.ts';
import type { PluginDataReceipt, PluginHostLaneEnds, PluginSendCallbacks } from './contract.ts';
import {
  createPluginHostLaneMaintenance,
  sendPluginHostDeactivation,
  type PluginHostLaneMaintenance,
} from './maintenance.ts';
import { PluginHostDataReceipts } from './receipts.ts';
import { PluginHostSender } from './sender.ts';

/**
 * The end of a session's two lanes that speaks for the workbench: in the host toward a container, and in a window
 * toward the host. It fails the session at the first breach of the protocol.
 */
export class PluginHostLanes {
  readonly #ends: PluginHostLaneEnds;
  /**
   * Each lane binds by itself, since two ports give no order between them.
   */
  readonly #bound = { data: false, control: false };
  readonly #batches: PluginLaneControlBatches;
  readonly #sender: PluginHostSender;
  readonly #receipts: PluginHostDataReceipts;
  readonly #maintenance: PluginHostLaneMaintenance;
  #closed = false;

  constructor(ends: PluginHostLaneEnds) {
    const flush = (): void => this.flushCredit();
    this.#ends = ends;
    this.#batches = new PluginLaneControlBatches(ends.data, ends.control);
    this.#sender = new PluginHostSender(ends, flush);
    this.#maintenance = createPluginHostLaneMaintenance(ends, this.#batches, flush, () => this.livenessDeadlineAt);
    this.#receipts = new PluginHostDataReceipts(
      (count) => {
        // The window is eased before the credit is queued, because queueing can flush at once and
        // the worker may then send more.
        this.#sender.toHost.settle(count);
        this.#batches.credit(count);
      },
      (message) => this.#refuse(message),
    );
  }

  /** The latest deadline of the calls in flight that are still waited for. */
  get livenessDeadlineAt(): number | null {
    return this.#sender.invocations.livenessDeadlineAt;
  }

  get unresponsive(): boolean {
    return this.#maintenance.unresponsive;
  }

  /** The terminal slots held in both directions: none at rest. */
  get reservedSlots(): number {
    return this.#sender.toHost.reserved + this.#sender.toWorker.reserved;
  }

  start(): void {
    const { data, control, sessionId, grants } = this.#ends;
    const unreadable = (): void => this.#refuse('the container sent an unreadable frame');
    // The listeners are in place before the ports start, so that frames already queued on a port
    // aren't lost.
    listenOnLanePort(data, (event) => this.fromLoader('data', event.data), unreadable);
    listenOnLanePort(control, (event) => this.fromLoader('control', event.data), unreadable);
    data.start?.();
    control.start?.();
    // Tells the worker how much data it may send this way before any credit returns. The control
    // lane has no such grant.
    data.postMessage({ frame: 'lane-bind', lane: 'data', sessionId, grant: grants.toHost });
    control.postMessage({ frame: 'lane-bind', lane: 'control', sessionId });
  }

  /**
   * Sends any message of the host's side, unstamped. A call that can't be sent gets its failure reply through
   * `deliver`. Throws `PluginLaneExhaustedError` for other data without room, and a `TypeError` for what can't travel:
   * among it, a list or record that the message holds twice.
   */
  send<Message extends { readonly type: string }>(given: Message, callbacks: PluginSendCallbacks = {}): void {
    // After closing, a message is discarded and not an error, so late senders needn't check first.
    if (this.#closed) return callbacks.discarded?.();
    const message = given as PluginWireMessage;
    const lane = pluginLaneOf('host', message.type);
    if (lane === 'data') this.#sender.send(message, callbacks);
    else if (pluginLaneCancelKey(message) !== null) this.#sender.invocations.cancel(message, callbacks.transferred);
    else if (lane === 'control') this.#batches.control(stampPluginLaneEnvelope(message, this.#ends));
    else if (message.type !== 'deactivate') throw new TypeError(`A host sends no "${message.type}" message`);
    else sendPluginHostDeactivation(this.#ends, this.#batches, String(message.requestId));
  }

  /** Starts or stops a compute worker, in order with the data. */
  sendFrame(frame: PluginComputeFrame): void {
    if (!this.#closed) this.#sender.sendFrame(frame);
  }

  /** The consumer waits for this call of its own no longer. */
  retire(type: string, requestId: string): void {
    this.#sender.invocations.retire(type, requestId);
  }

  /** Asks for one `reconcile` at the end of this turn. */
  changed(): void {
    this.#maintenance.changed();
  }

  /** Asks the loader to end the worker. */
  terminate(): void {
    // Posted directly and not batched, so it can arrive ahead of control messages gathered in the
    // same turn.
    if (!this.#closed) this.#ends.control.postMessage({ frame: 'terminate' });
  }

  /** The consumer is done with messages that it kept, which ended the host's calls named in `answered`. */
  consumeProjectedData(count: number, answered: readonly string[] = [], exact?: readonly PluginDataReceipt[]): void {
    // Credit first, then the ended calls, and `resume` last, so that sending starts again with
    // everything freed.
    this.#receipts.consumeProjected(count, exact);
    for (const key of answered) this.#sender.invocations.settle(key);
    this.#sender.resume();
  }

  flushCredit(): void {
    this.#batches.flush();
  }

  close(): void {
    // The flag is set before anything is torn down. A callback that runs during the teardown and
    // calls `send` or `close` then finds the lanes closed.
    if (this.#closed) return;
    this.#closed = true;
    // These stop before the ports close, so that no batch is posted to a closed port.
    for (const part of [this.#receipts, this.#maintenance, this.#batches]) part.close();
    closeLanePort(this.#ends.data);
    closeLanePort(this.#ends.control);
    this.#sender.close();
  }

  fromLoader(lane: PluginLane, frame: unknown): void {
    if (this.#closed) return;
    if (!isPluginContainerLoaderFrame(lane, frame)) {
      return this.#refuse(`the plugin container sent an invalid ${lane} lane frame`);
    }
    if (!this.#bound[lane]) {
      // The first valid frame must be the bind for this very session. Whatever else comes first
      // fails the session, and the frame isn't processed further.
      this.#bound[lane] = frame.frame === 'lane-bind' && frame.sessionId === this.#ends.sessionId;
      if (!this.#bound[lane]) this.#refuse(`the plugin container did not bind its ${lane} lane first`);
      return;
    }
    if (frame.frame === 'lane-bind') return this.#refuse(`the plugin container bound its ${lane} lane twice`);
    if (frame.frame === 'control-batch') return this.#controlBatch(frame);
    if (frame.frame === 'credit') {
      // New credit may let waiting messages go, hence the pump. A refusal by the window means more
      // came back than was charged, and the two ends no longer agree on the count.
      if (this.#sender.toWorker.settle(frame.messages)) return this.#sender.pump();
      return this.#refuse('the plugin container returned credit it was never charged');
    }
    // What remains is the loader speaking for itself. These frames carry no session envelope, so
    // they skip the unwrapping.
    if (frame.frame !== 'wire') return this.#ends.loaderFrame(frame);
    const message = unwrapPluginLaneEnvelope(frame.message, this.#ends);
    if (!message) this.#refuse('the plugin container sent a stale lane envelope');
    else if (lane === 'data') this.#dataMessage(message, frame.message);
    else this.#controlMessage(message);
  }

  #controlBatch({ messages: envelopes, credit }: PluginLaneControlBatch): void {
    // All envelopes are checked before the first message takes effect, so a batch with one stale
    // message changes nothing.
    const messages = unwrapPluginLaneBatch(envelopes, this.#ends);
    if (!messages) return this.#refuse('the plugin container sent a stale control batch');
    if (credit !== undefined) {
      if (this.#sender.toWorker.settle(credit)) this.#sender.pump();
      else return this.#refuse('the plugin container returned uncharged batch credit');
    }
    // Asked again for each message, because handling one may close the lanes, and the rest must
    // then be dropped.
    for (const message of messages) if (!this.#closed) this.#controlMessage(message);
  }

  #dataMessage(message: PluginWireMessage, envelope: unknown): void {
    if (message.type === 'activated') this.#maintenance.start();
    // The slot for the answer is reserved before the call is delivered. Otherwise the host could
    // accept a call whose result has no room to return.
    if (!this.#admitCall(message)) return this.#refuse('the plugin container admitted a call without a terminal slot');
    // Measures the envelope as it travelled, with its session fields, and not the smaller
    // unwrapped message.
    const { ok, bytes, transfer } = measurePluginContainerWire(envelope);
    const answered = pluginLaneTerminalKey('worker', message);
    if (!ok || !this.#sender.toHost.charge(bytes, answered)) {
      return this.#refuse('the plugin container sent uncredited physical data');
    }
    const { sessionId, generation } = this.#ends;
    const wire = { sessionId, generation, bytes, transfers: transfer.length };
    // Only an explicit `false` keeps the message. A consumer that returns nothing is taken to be
    // done with it.
    const consumed = this.#receipts.dispatch((receipt) => this.#ends.deliver(message, true, receipt, wire) === false);
    // The count is 0 because this message was not kept. What remains is to settle the call it
    // answered, if there is one, and to resume sending. A kept message gets this later, when the
    // consumer calls `consumeProjectedData` itself.
    if (consumed) this.consumeProjectedData(0, answered === null ? [] : [answered]);
  }

  #admitCall(message: PluginWireMessage): boolean {
    const key = pluginLaneRequestKey('worker', message);
    // No key means that the message is no call and needs no slot.
    if (key === null) return true;
    const bytes = pluginLaneRequestBytes('worker', message);
    const { brokerLane, toWorker } = this.#sender;
    // Broker calls take the longer way, as their cancel travels on the other lane and may have
    // arrived first.
    return message.type === 'broker-call' ? brokerLane.admit(key, bytes) : toWorker.reserve(key, bytes);
  }

  #controlMessage(received: PluginWireMessage): void {
    const message: unknown = received;
    if (!isWorkerControl(message)) return this.#refuse('the plugin container sent an invalid control lane frame');
    this.#ends.controlMessage?.(received);
    // The consumer's hook may have closed the lanes.
    if (this.#closed) return;
    const { brokerLane, invocations, viewReceipts } = this.#sender;
    switch (message.type) {
      case 'broker-cancel': {
        const { requestId } = message;
        const outcome = brokerLane.cancel(requestId);
        // The consumer hears only of cancels that took effect. The worker gets its acknowledgement
        // either way, so it learns whether a result still comes.
        if (outcome === 'cancelled') this.#ends.deliver(received);
        this.send({ protocol, type: 'broker-cancel-ack', requestId, outcome });
        return this.#sender.pump();
      }
      case 'lane-fault':
        return this.#refuse(message.code);
      case 'cancel-ack':
        if (invocations.cancelAck(message.requestId, message.outcome)) this.#sender.resume();
        return;
      case 'heartbeat-ack':
        return this.#maintenance.acknowledge(message.seq);
      case 'view-event-ack':
        // An acknowledgement that matches no open view event is ignored and doesn't fail the
        // session.
        if (!viewReceipts.ack(message.requestId)) return;
        invocations.settle(message.requestId);
        // The consumer sees an ordinary result in place of the acknowledgement. The call is
        // settled before that, so it is no longer open while the consumer handles it.
        this.#ends.deliver({ ...received, type: 'view-event-result' });
        return this.#sender.resume();
      case 'lifecycle-ack': {
        const { requestId, stage, code } = message;
        const outcome = code ? { type: 'deactivation-failed', error: code } : { type: 'deactivated' };
        // Other stages are passed over. A `code` makes this a failed deactivation, and no code a
        // successful one.
        if (stage === 'deactivate') this.#ends.deliver({ protocol, requestId, ...outcome });
        return;
      }
      case 'deactivate-progress':
        this.#ends.deliver(received);
    }
  }

  /**
   * Stays silent once closed, so frames that trail in after the end report nothing. It doesn't
   * close the lanes itself.
   */
  #refuse(message: string): void {
    if (!this.#closed) this.#ends.fail(PLUGIN_CONTAINER_CODES.frameRefused, message);
  }
}
