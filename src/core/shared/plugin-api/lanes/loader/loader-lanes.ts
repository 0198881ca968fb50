/*
 * Relays messages between a host and a worker over a data lane and a control lane, and ends the
 * session at the first breach by either side. The host must bind each lane before using it, and
 * its init on the data lane starts the worker. Data messages are charged to a window, and credit
 * coming back from the receiver frees it again; control messages are metered or matched to
 * something awaited. The ledger and the ended flag are shared by both directions. Envelopes are
 * opened for checking, but it is the envelope itself that is forwarded.
 */
import { PLUGIN_CONTAINER_CODES } from '#contracts/plugin-api/workers/container.ts';
import {
  pluginLaneOf,
  pluginLaneTerminalKey,
  type PluginLaneMessage,
} from '#contracts/plugin-api/workers/lanes/calls.ts';
import { PluginControlMeter } from '#contracts/plugin-api/workers/lanes/control-meter.ts';
import { measurePluginContainerWire } from '#contracts/plugin-api/workers/lanes/measure.ts';
import { isWorkerControl, pluginWorkerLaneWire } from '#contracts/plugin-api/workers/lanes/wire.ts';
import {
  PLUGIN_WORKER_LIMITS,
  PLUGIN_WORKER_PROTOCOL_VERSION as protocol,
} from '#contracts/plugin-api/workers/limits.ts';
import type { PluginLane } from '#contracts/plugin-api/workers/messages/row.ts';
import { isPluginWorkerBrokerMethod } from '#contracts/plugin-api/workers/methods/table.ts';
import { PluginLaneControlBatches } from '../control-batches.ts';
import { stampPluginLaneEnvelope, unwrapPluginLaneBatch, unwrapPluginLaneEnvelope } from '../envelope.ts';
import {
  isPluginContainerHostFrame,
  plainWireBytes,
  type PluginContainerLoaderFrame,
  type PluginLaneControlBatch,
} from '../frames.ts';
import {
  closeLanePort,
  listenOnLanePort,
  type PluginLanePortEvent,
  type PluginLanePorts,
  type PluginWireMessage,
} from '../ports.ts';
import type { PluginLoaderLaneEnds } from './contract.ts';
import { PluginLoaderLedger } from './ledger.ts';

/**
 * The far end of a session's lanes. It stands between the host's end and the worker, holds both to the protocol, and
 * forwards their messages as they came. It runs in a container's page, and in the host toward a window.
 */
export class PluginContainerLoaderLanes {
  readonly #ends: PluginLoaderLaneEnds;
  /**
   * Each lane is bound by its own first frame, so one can be open while the other still waits.
   */
  readonly #bound = { data: false, control: false };
  readonly #ledger: PluginLoaderLedger;
  readonly #hostMeter: PluginControlMeter;
  readonly #workerMeter: PluginControlMeter;
  readonly #batches: PluginLaneControlBatches;
  /**
   * Stays null until the host's init has started a worker; until then other host messages for the
   * worker are refused.
   */
  #worker: PluginLanePorts | null = null;
  #ended = false;

  constructor(ends: PluginLoaderLaneEnds) {
    this.#ends = ends;
    this.#ledger = new PluginLoaderLedger(ends.grants);
    this.#hostMeter = new PluginControlMeter(() => ends.now());
    this.#workerMeter = new PluginControlMeter(() => ends.now());
    this.#batches = new PluginLaneControlBatches(ends.hostData, ends.hostControl);
  }

  get initialized(): boolean {
    return this.#worker !== null;
  }

  /** The terminal slots held in both directions: none at rest. */
  get reservedSlots(): number {
    return this.#ledger.toHost.reserved + this.#ledger.toWorker.reserved;
  }

  start(): void {
    const { hostData, hostControl, sessionId } = this.#ends;
    const lanes = [
      ['data', hostData],
      ['control', hostControl],
    ] as const;
    // Handlers are set before the ports start, so no early message is missed. An unreadable
    // message is handed on as null and goes through the same frame check as any other.
    for (const [lane, port] of lanes) {
      listenOnLanePort(
        port,
        ({ data }) => this.fromHost(lane, data),
        () => this.fromHost(lane, null),
      );
      port.start?.();
    }
    for (const [lane, port] of lanes) port.postMessage({ frame: 'lane-bind', lane, sessionId });
  }

  /** What the loader says for itself. It leaves behind all that was gathered before. */
  toHostFrame(frame: PluginContainerLoaderFrame, transfer: ArrayBuffer[] = []): void {
    if (this.#ended) return;
    // Credit is left to the batches, which may gather it; every other frame flushes them first, so
    // that it can't overtake what was gathered.
    if (frame.frame === 'credit') return this.#batches.credit(frame.messages);
    this.#batches.flush();
    const isControl = frame.frame === 'fault' || frame.frame === 'control-batch';
    (isControl ? this.#ends.hostControl : this.#ends.hostData).postMessage(frame, transfer);
  }

  /** A message that only a loader sends, outside the credit window. `transfer` may hold ports. */
  toWorkerData(message: object, transfer: readonly object[] = []): void {
    if (this.#ended) return;
    this.#worker?.data.postMessage(stampPluginLaneEnvelope(message, this.#ends), transfer as ArrayBuffer[]);
  }

  /** Whether the worker could start this call now. */
  admitsWorkerCall(message: PluginLaneMessage): boolean {
    return this.#ledger.admitsWorkerCall(message);
  }

  /** Sends nothing, and leaves the worker running. */
  close(): void {
    if (this.#ended) return;
    // Set before anything is torn down, so that a handler or sender still called from here on
    // returns at once.
    this.#ended = true;
    this.#ledger.clear();
    this.#batches.close();
    const ports = [this.#ends.hostData, this.#ends.hostControl, this.#worker?.data, this.#worker?.control];
    for (const port of ports) if (port) closeLanePort(port);
  }

  fromHost(lane: PluginLane, frame: unknown): void {
    if (this.#ended) return;
    if (!isPluginContainerHostFrame(lane, frame)) return this.#blameHost(`sent an invalid ${lane} lane frame`);
    // The first frame of a lane must be a bind that names this session. On the data lane it must
    // also repeat the grant toward the host, so that both ends count with the same window; the
    // control lane carries no such condition. The bind is used up here, which is why a later one
    // is a breach.
    if (!this.#bound[lane]) {
      const { sessionId, grants } = this.#ends;
      this.#bound[lane] =
        frame.frame === 'lane-bind' &&
        frame.sessionId === sessionId &&
        (lane === 'control' || frame.grant === grants.toHost);
      if (!this.#bound[lane]) this.#blameHost(`did not bind its ${lane} lane to this session first`);
      return;
    }
    switch (frame.frame) {
      case 'lane-bind':
        return this.#blameHost(`bound its ${lane} lane twice`);
      case 'wire': {
        const message = unwrapPluginLaneEnvelope(frame.message, this.#ends);
        if (!message) return this.#blameHost('sent a stale lane envelope');
        // Both the opened message and its envelope go along: the first is checked, the second is
        // measured and forwarded.
        return lane === 'data' ? this.#hostData(message, frame.message) : this.#hostControl(message, frame.message);
      }
      case 'credit':
        if (!this.#passCredit(frame.messages)) this.#blameHost('returned credit for messages it was never sent');
        return;
      case 'control-batch':
        return this.#hostBatch(frame);
      case 'compute-start':
        return this.#ends.computeStart(frame.name);
      case 'compute-stop':
        return this.#ends.computeStop(frame.name);
      case 'terminate':
        return this.#ends.terminate();
    }
  }

  /**
   * The host has taken this many messages off its window. The books are settled first, and only
   * credit that they accept is told to the worker. If 3 messages are settled, the worker gets one
   * lane-credit for 3.
   */
  #passCredit(messages: number): boolean {
    if (!this.#ledger.toHost.settle(messages)) return false;
    this.toWorkerData({ protocol, type: 'lane-credit', messages });
    return true;
  }

  #hostBatch({ messages: envelopes, credit }: PluginLaneControlBatch): void {
    // All envelopes are opened before any takes effect, so one stale envelope refuses the whole
    // batch, its credit included.
    const messages = unwrapPluginLaneBatch(envelopes, this.#ends);
    if (!messages) return this.#blameHost('sent a stale control batch');
    if (credit !== undefined && !this.#passCredit(credit)) return this.#blameHost('returned uncharged batch credit');
    // Handling one message can end the session, so the flag is asked again before each of the
    // rest.
    for (const [index, message] of messages.entries()) if (!this.#ended) this.#hostControl(message, envelopes[index]);
  }

  #hostData(message: PluginWireMessage, envelope: unknown): void {
    const bytes = plainWireBytes(envelope);
    if (bytes === null) return this.#blameHost('sent an invalid Worker message');
    // Reserves room for the answer in the window toward the host, while the charge below takes
    // room for the call itself in the window toward the worker. A failure between the two needs no
    // undoing, because it ends the session.
    if (!this.#ledger.admitHostCall(message)) return this.#blameHost('started a call without a free terminal slot');
    // A view event holds a receipt as well, until the worker's view-event-ack releases both the
    // receipt and the call's slot.
    if (message.type === 'view-event' && !this.#ledger.viewEvents.reserve(String(message.requestId), 0)) {
      return this.#blameHost('exceeded or duplicated the view receipt window');
    }
    if (!this.#ledger.toWorker.charge(bytes, pluginLaneTerminalKey('host', message))) {
      return this.#blameHost('sent a data message without credit');
    }
    if (message.type === 'init') this.#startWorker(message);
    else if (this.#worker) this.#worker.data.postMessage(envelope);
    else this.#refuse('the first Worker message must be its init');
  }

  #startWorker(init: PluginWireMessage): void {
    if (this.#worker) return this.#blameHost('sent an init this session refuses');
    const worker = this.#ends.startWorker(init, this.#ends.grants.toHost);
    // Nothing is reported here, since startWorker has already reported the fault when it answers
    // without ports.
    if (!worker) return;
    // The session may have ended while startWorker ran. At that time close didn't know these ports
    // yet, so they have to be closed here.
    if (this.#ended) return [worker.data, worker.control].forEach(closeLanePort);
    this.#worker = worker;
    const unreadable = (): void => this.#blameWorker('sent an unreadable message');
    listenOnLanePort(worker.data, (event) => this.#workerData(event), unreadable);
    listenOnLanePort(worker.control, (event) => this.#workerControl(event.data), unreadable);
    worker.data.start?.();
    worker.control.start?.();
  }

  #hostControl(message: PluginWireMessage, envelope: unknown): void {
    const bytes = plainWireBytes(envelope);
    if (bytes === null) return this.#blameHost('sent an invalid control frame');
    // Goes its own way, because an ack that answers a recorded cancel is not metered.
    if (message.type === 'broker-cancel-ack') return this.#brokerCancelAck(message, envelope, bytes);
    const verdict = this.#hostMeter.admit(bytes);
    if (verdict !== 'ok') return this.#blameHost(`flooded the control lane (${verdict})`);
    if (!this.#worker) return this.#blameHost('sent a control frame before the Worker started');
    // Must come before the post, or the worker's answer would find no record and be dropped.
    this.#ledger.expectAnswer(message);
    this.#worker.control.postMessage(envelope);
  }

  #brokerCancelAck({ requestId, outcome }: PluginWireMessage, envelope: unknown, bytes: number): void {
    if (!this.#hostMeter.fits(bytes)) return this.#blameHost('sent an oversized broker cancel ack');
    // Only an ack that the books were waiting for reaches the worker. Others are metered and then
    // discarded, so a stream of them ends in a flood fault.
    if (typeof requestId === 'string' && this.#ledger.brokerCancellation.acknowledge(requestId, outcome)) {
      return this.#worker?.control.postMessage(envelope);
    }
    const verdict = this.#hostMeter.admit(bytes);
    if (verdict !== 'ok') this.#blameHost(`flooded broker cancel acknowledgements (${verdict})`);
  }

  #workerData({ data: envelope, ports }: PluginLanePortEvent): void {
    if (this.#ended) return;
    const message = unwrapPluginLaneEnvelope(envelope, this.#ends);
    if (!message) return this.#blameWorker('sent a stale lane envelope');
    const { reason: fault, bytes, transfer } = measurePluginContainerWire(envelope);
    // A transferred port is refused whatever the measurement says, and is named as the reason
    // first.
    const reason = ports?.length ? 'port' : fault;
    if (reason) return this.#blameWorker(`sent a message the container refuses to forward (${reason})`);
    const { toHost, toWorker } = this.#ledger;
    if (message.type === 'lane-credit') {
      // The message's form is checked before settle reads its count. Accepted credit goes back to
      // the host through the batches, and the message itself isn't forwarded.
      const isCharged = pluginWorkerLaneWire.client(message) && toWorker.settle(message['messages']);
      if (isCharged) return this.#batches.credit(message['messages'] as number);
      return this.#blameWorker('returned credit it was never charged');
    }
    if (pluginLaneOf('worker', message.type) !== 'data')
      return this.#blameWorker(`sent ${message.type} on the data lane`);
    if (!this.#ledger.admitWorkerCall(message)) {
      const named = message.type === 'broker-call' ? message['method'] : null;
      // The method comes from the worker, so it is quoted in the error only if it is a known one.
      const method = isPluginWorkerBrokerMethod(named) ? named : 'unknown';
      const figures = `slots=${toWorker.reserved}; bytes=${toWorker.usedBytes}; grant=${toWorker.limits.bytes}`;
      return this.#blameWorker(`started a call without a free terminal slot (${method}; ${figures})`);
    }
    // Takes the terminal key along, so that an answer can be set against the slot its call
    // reserved earlier.
    if (!toHost.charge(bytes, pluginLaneTerminalKey('worker', message))) {
      return this.#blameWorker('sent a data message without credit');
    }
    this.toHostFrame({ frame: 'wire', message: envelope as PluginWireMessage }, [...transfer]);
  }

  #workerControl(envelope: unknown): void {
    if (this.#ended) return;
    const unwrapped = unwrapPluginLaneEnvelope(envelope, this.#ends);
    if (!unwrapped) return this.#blameWorker('sent a stale lane envelope');
    const bytes = plainWireBytes(envelope);
    if (bytes === null) return this.#blameWorker('sent an invalid control frame');
    // Size is checked for every frame, even for those that are later found to be awaited and so
    // skip the meter.
    if (!this.#workerMeter.fits(bytes)) return this.#blameWorker('flooded the control lane (frame-too-large)');
    const message: unknown = unwrapped;
    if (!isWorkerControl(message)) {
      // The type is free text from the worker, so it is cut to the id length before it enters the
      // error.
      return this.#blameWorker(`sent ${unwrapped.type.slice(0, PLUGIN_WORKER_LIMITS.idLength)} on the control lane`);
    }
    const sort = this.#ledger.admitAck(message);
    if (sort === 'too-many-cancels') return this.#refuse('the plugin exceeded bounded broker cancellation records');
    // An awaited answer is already limited by the host's own requests and costs nothing. Progress
    // and dropped messages are charged, and the drop comes after the charge so that useless
    // messages count too.
    const verdict = sort === 'answered' ? 'ok' : this.#workerMeter.admit(bytes);
    if (verdict !== 'ok') return this.#blameWorker(`flooded the control lane (${verdict})`);
    if (sort === 'dropped') return;
    // Asked after admitAck, which has by then released what it could. If the answer went by first,
    // an ack saying "cancelled" is sent on as "settled", in a copy that leaves the other fields
    // alone.
    const settled = this.#ledger.isOvertakenByAnswer(message) && { ...(envelope as object), outcome: 'settled' };
    this.#batches.control(
      settled || (envelope as object),
      message.type === 'broker-cancel' || message.type === 'lane-fault',
    );
  }

  #blameHost(breach: string): void {
    this.#refuse(`the workbench ${breach}`);
  }

  #blameWorker(breach: string): void {
    this.#refuse(`the plugin Worker ${breach}`);
  }

  /**
   * Every breach ends here with the same code. Once the session has ended nothing more is
   * reported.
   */
  #refuse(error: string): void {
    if (!this.#ended) this.#ends.fault(PLUGIN_CONTAINER_CODES.frameRefused, error);
  }
}
