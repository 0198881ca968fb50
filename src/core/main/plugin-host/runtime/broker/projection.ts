/*
 * Carries one session's traffic between the host and its window, acting as the loader that the
 * window's lanes expect. Worker data enters through `deliver`, is stamped, weighed and queued, and
 * leaves over an in-process port to `#peer`, which holds the window's ports. What the window sends
 * arrives in `#fromWindow` and is either answered on the spot or passed to the host. Each hop has
 * its own credit: a receipt that `deliver` has kept goes back through `consumed` once the window
 * has credited the message or the message was withdrawn. Books of open, cancelled and completed
 * calls let cancels, calls and replies cross.
 */
import { ownRow } from '#contracts/plugin-api/contracts/own.ts';
import { PLUGIN_CONTAINER_CODES, type PluginContainerCode } from '#contracts/plugin-api/workers/container.ts';
import {
  LOGICAL,
  PLUGIN_LANE_CALLS,
  pluginLaneCancelKey,
  pluginLaneOf,
  pluginLaneRequestBytes,
  pluginLaneRequestKey,
  pluginLaneTerminalFallback,
  pluginLaneTerminalKey,
} from '#contracts/plugin-api/workers/lanes/calls.ts';
import type { PluginLaneGrants } from '#contracts/plugin-api/workers/lanes/grants.ts';
import { PLUGIN_LANE_CODES, PLUGIN_LANE_LIMITS } from '#contracts/plugin-api/workers/lanes/limits.ts';
import type { PluginLaneIdentity } from '#contracts/plugin-api/workers/lanes/result-job.ts';
import { PLUGIN_WORKER_PROTOCOL_VERSION as protocol } from '#contracts/plugin-api/workers/limits.ts';
import { isPluginWorkerHostMessage } from '#contracts/plugin-api/workers/messages/table.ts';
import { stampPluginLaneEnvelope, unwrapPluginLaneEnvelope } from '#core/shared/plugin-api/lanes/envelope.ts';
import {
  plainWireBytes,
  type PluginComputeFrame,
  type PluginLoaderOwnFrame,
} from '#core/shared/plugin-api/lanes/frames.ts';
import type { PluginDataReceipt, PluginWireFacts } from '#core/shared/plugin-api/lanes/host/contract.ts';
import { PluginContainerLoaderLanes } from '#core/shared/plugin-api/lanes/loader/loader-lanes.ts';
import type { PluginLanePorts, PluginWireMessage } from '#core/shared/plugin-api/lanes/ports.ts';
import { keepNewest, remember } from '#core/shared/plugin-api/lanes/recent.ts';
import {
  createViewReceiptWindow,
  PluginLaneWindow,
  pluginLaneWindowLimits,
} from '#core/shared/plugin-api/lanes/window.ts';
import { PluginProjectionDataQueue, ProjectionWorkerPort, type PluginProjectionEntry } from './projection-queue.ts';

const { tombstones } = PLUGIN_LANE_LIMITS;

/** `data` and `control` lead to the window. */
export interface PluginProjectionEnds extends PluginLaneIdentity, PluginLanePorts {
  readonly grants: PluginLaneGrants;
  /**
   * Limits the waiting entries that have a receipt. With 100 here, a waiting entry of 60 bytes and
   * a new one of 50 make 110 and end the session; without a receipt the second counts as 0 and is
   * queued.
   */
  readonly upstreamGrantBytes: number;
  now(): number;
  fail(code: PluginContainerCode, reason: string): void;
  /** The window is done with these messages of the worker, or will never get them. */
  consumed(receipts: readonly PluginDataReceipt[], answered: readonly string[]): void;
  /** Sends a valid message on to the worker. */
  host(message: PluginWireMessage, dispatched?: () => void): void;
  hostFrame(frame: PluginComputeFrame): void;
  terminate(): void;
}

/** The host plays the container's loader toward the window, which so sees one ordinary session. */
export class PluginMainWorkbenchProjection {
  readonly #ends: PluginProjectionEnds;
  readonly #sender: PluginLaneWindow;
  readonly #queue: PluginProjectionDataQueue;
  readonly #data = new ProjectionWorkerPort((envelope) => this.#fromWindow(envelope));
  readonly #control = new ProjectionWorkerPort((envelope) => this.#fromWindow(envelope));
  readonly #peer: PluginContainerLoaderLanes;
  readonly #viewReceipts = createViewReceiptWindow();
  /** The worker's broker calls that the window has to answer. */
  readonly #uiCalls = new Set<string>();
  /**
   * Ids that the worker has cancelled. `deliver` drops a call whose cancel has overtaken it.
   */
  readonly #cancelledUiCalls = new Set<string>();
  /** The window's open calls, with the type that cancels each. */
  readonly #requestCancels = new Map<string, string>();
  readonly #completedCancels = new Set<string>();
  /** The window's cancels that the worker has not acknowledged, by their type. One may be ahead of its call. */
  readonly #pendingCancels = new Map<string, string>();
  #closed = false;

  constructor(ends: PluginProjectionEnds) {
    const { sessionId, generation, grants, upstreamGrantBytes } = ends;
    this.#ends = ends;
    this.#sender = new PluginLaneWindow(pluginLaneWindowLimits(grants.toHost));
    this.#queue = new PluginProjectionDataQueue({
      sender: this.#sender,
      upstreamGrantBytes,
      // `#peer` is assigned after the queue, so this closure must not run before the constructor
      // has finished.
      admits: (envelope) => this.#peer.admitsWorkerCall(envelope),
      fail: (reason) => this.#refuse(reason),
      send: ({ envelope, terminal }) => {
        // Booked before the reply is emitted, so a cancel that crosses it is answered with
        // `settled` and doesn't reach the worker.
        if (terminal !== null) this.#rememberCompleted(terminal);
        this.#data.emit(envelope);
      },
    });
    this.#peer = new PluginContainerLoaderLanes({
      sessionId,
      generation,
      grants,
      hostData: ends.data,
      hostControl: ends.control,
      now: () => ends.now(),
      startWorker: (init) => {
        // No worker is made here: the init goes to the host like another window message. An
        // invalid one ends the session, yet the ports are still returned.
        if (this.#isValid(init)) this.#forwardHost(init);
        return { data: this.#data, control: this.#control };
      },
      computeStart: (name) => ends.hostFrame({ frame: 'compute-start', name }),
      computeStop: (name) => ends.hostFrame({ frame: 'compute-stop', name }),
      terminate: () => ends.terminate(),
      fault: (code, error) => ends.fail(code, error),
    });
  }

  get reservedSlots(): number {
    return this.#sender.reserved + this.#peer.reservedSlots;
  }

  start(): void {
    this.#peer.start();
  }

  setTargetBytes(bytes: number): void {
    this.#sender.setTargetBytes(bytes);
    this.#queue.resume();
  }

  /** True: the message is on its way to the window, and its receipt stays open until the window has credited it. */
  deliver(message: PluginWireMessage, receipt?: PluginDataReceipt, measured?: PluginWireFacts): boolean {
    const { type } = message;
    if (this.#closed) return false;
    // The event never reached the worker, so no acknowledgement of its own will free the window's slot.
    if (type === 'view-event-result') this.deliverControl({ ok: false, ...message, type: 'view-event-ack' });
    // The window's lanes make these again, from the control messages.
    if (LOGICAL.has(type) || type === 'deactivate-progress') return false;
    if (type === 'broker-call' && this.#cancelledUiCalls.has(String(message.requestId))) return false;
    const envelope = stampPluginLaneEnvelope(message, this.#ends);
    // A message measured with transfers weighs null. That, or a type that isn't for the worker's
    // data lane, ends the session, whereas an oversized message can fail alone.
    const bytes = projectionWeight(envelope, this.#ends, measured);
    if (bytes === null || pluginLaneOf('worker', type) !== 'data') {
      this.#refuse('workbench projection data window is exhausted');
      return false;
    }
    const terminal = pluginLaneTerminalKey('worker', message);
    if (!this.#sender.carries(bytes, terminal)) return this.#refuseOversized(message, receipt);
    // Booked before `enqueue`, which may emit at once. Without the id, `#concernsWindow` would
    // keep a later cancel from the window.
    if (type === 'broker-call') this.#uiCalls.add(String(message.requestId));
    return this.#queue.enqueue({ envelope, bytes, terminal, receipt });
  }

  deliverControl(message: PluginWireMessage): void {
    if (this.#closed || !this.#concernsWindow(message)) return;
    this.#emit(this.#control, message);
    this.#queue.resume();
  }

  loaderFrame(frame: PluginLoaderOwnFrame): void {
    this.#peer.toHostFrame(frame);
  }

  /**
   * `#closed` is set first, so that messages arriving during the cleanup are ignored. Entries
   * still queued are dropped without a call of `consumed`.
   */
  close(): void {
    this.#closed = true;
    const books = [this.#uiCalls, this.#cancelledUiCalls, this.#requestCancels, this.#completedCancels];
    for (const book of [...books, this.#pendingCancels, this.#sender, this.#viewReceipts]) book.clear();
    this.#queue.close();
    this.#peer.close();
  }

  /** The window's grant may be smaller than the container's. A reply becomes a failure, and a call fails. */
  #refuseOversized(message: PluginWireMessage, receipt?: PluginDataReceipt): boolean {
    // The failure that replaces a reply keeps the receipt but not the measured size, because it
    // has to be weighed anew.
    const fallback = pluginLaneTerminalKey('worker', message) === null ? null : pluginLaneTerminalFallback(message);
    if (fallback) return this.deliver(fallback, receipt);
    const type = ownRow(PLUGIN_LANE_CALLS, message.type)?.terminals[0];
    // For a worker's call, the first terminal type in its row shapes the failure, which goes
    // straight back to the worker. False tells the caller that the receipt isn't held here.
    const failure = pluginLaneTerminalFallback({ protocol, type, requestId: message.requestId });
    if (failure) this.#ends.host(failure);
    else this.#refuse(`${PLUGIN_LANE_CODES.queueExhausted}: the message is larger than the window's lane`);
    return false;
  }

  /** Keeps the books for a control message of the worker, and answers whether the window must hear it. */
  #concernsWindow({ type, outcome, ...message }: PluginWireMessage): boolean {
    const requestId = String(message.requestId);
    if (type === 'broker-cancel') {
      // Remembered even for an unknown id, because the cancel may come ahead of its call. A call
      // still queued is withdrawn and its receipt given back; one already sent needs the cancel
      // passed on.
      remember(this.#cancelledUiCalls, requestId, tombstones);
      if (!this.#uiCalls.delete(requestId)) return false;
      const unsent = this.#queue.cancelRequest(requestId);
      if (unsent) this.#consume(unsent);
      return !unsent;
    }
    if (type === 'view-event-ack') {
      // `deliver` makes an acknowledgement itself for `view-event-result`. A second one for the
      // same event finds no receipt and stops here.
      if (!this.#viewReceipts.release(requestId)) return false;
      this.#sender.release(requestId);
      return true;
    }
    if (type !== 'cancel-ack') return type === 'lifecycle-ack' || type === 'deactivate-progress';
    if (!this.#pendingCancels.delete(requestId)) return false;
    // After `cancelled` no reply will come to use the terminal slot, so it is released here and a
    // reply still queued is withdrawn. Any other outcome leaves the reply and its slot alone.
    if (outcome === 'cancelled') {
      this.#sender.release(requestId);
      this.#rememberCompleted(requestId);
      this.#consume(this.#queue.cancelTerminal(requestId));
    }
    return true;
  }

  #fromWindow(envelope: unknown): void {
    const message = unwrapPluginLaneEnvelope(envelope, this.#ends);
    if (!message || this.#closed) return;
    const { type, requestId, seq } = message;
    // Credit settles the oldest sent entries: `messages: 2` takes the first two out of the queue's
    // sent list, and `#consume` reports their receipts and terminals to the host.
    if (type === 'lane-credit') return this.#consume(this.#queue.settle(message['messages'] as number));
    if (!this.#isValid(message)) return;
    // The host's own lanes judge the worker; the window's heartbeat proves this hop.
    if (type === 'heartbeat') return this.#emit(this.#control, { protocol, type: 'heartbeat-ack', seq });
    // The worker has had its answer from the host. A slot of this hop may be free now.
    if (type === 'broker-cancel-ack') return this.#queue.resume();
    // The order behind the fence stands for both: the host's lanes send the pair again.
    if (type === 'lifecycle-fence') return;
    if (type === 'lifecycle-deactivate') return this.#ends.host({ protocol, type: 'deactivate', requestId });
    const cancelled = pluginLaneCancelKey(message);
    if (cancelled === null) this.#forwardHost(message);
    else this.#cancel(cancelled, type);
  }

  /**
   * Drops a repeat of a pending cancel and answers for a completed call at once. Any other cancel
   * is booked: it goes to the worker now if its call is open, and otherwise waits until
   * `#forwardHost` brings the call.
   */
  #cancel(requestId: string, type: string): void {
    if (this.#pendingCancels.has(requestId)) return;
    if (this.#completedCancels.has(requestId)) {
      return this.#emit(this.#control, { protocol, type: 'cancel-ack', requestId, outcome: 'settled' });
    }
    keepNewest(this.#pendingCancels.set(requestId, type), tombstones);
    if (this.#requestCancels.has(requestId)) this.#forwardCancel(requestId);
  }

  #forwardHost(message: PluginWireMessage): void {
    const key = pluginLaneRequestKey('host', message);
    if (key !== null) {
      // Room for the reply is set aside before the call goes on, so that other data can't take it.
      // Without room the session ends.
      if (!this.#sender.reserve(key, pluginLaneRequestBytes('host', message))) {
        return this.#refuse('workbench projection has no terminal reserve');
      }
      if (message.type === 'view-event' && !this.#viewReceipts.reserve(key, 0)) {
        return this.#refuse('workbench projection has no view receipt');
      }
      const cancel = ownRow(PLUGIN_LANE_CALLS, message.type)?.cancel;
      // An id may be used again. A stale entry would answer the new call's cancel with `settled`
      // while that call is still running.
      this.#completedCancels.delete(key);
      if (cancel) this.#requestCancels.set(key, cancel);
    }
    if (message.type === 'broker-result' || message.type === 'broker-result-complete') {
      this.#uiCalls.delete(String(message.requestId));
    }
    // The window gets its credit only when the host reports the message as dispatched, which ties
    // its pace to the worker's lane. The microtask lets the current synchronous work finish before
    // the peer is entered again.
    this.#ends.host(message, () => queueMicrotask(() => this.#returnCredit()));
    // A cancel that came first must follow its call, so it is sent only after the line above.
    if (key !== null && this.#pendingCancels.has(key)) this.#forwardCancel(key);
  }

  #forwardCancel(requestId: string): void {
    const type = this.#requestCancels.get(requestId);
    // The type must be the one in the call's row. A cancel of another type, or for a call whose
    // row names none, ends the session.
    if (type && type === this.#pendingCancels.get(requestId)) this.#ends.host({ protocol, type, requestId });
    else this.#refuse('workbench cancelled a different call type');
  }

  #returnCredit(): void {
    this.#emit(this.#data, { protocol, type: 'lane-credit', messages: 1 });
    this.#queue.resume();
  }

  #rememberCompleted(key: string): void {
    if (this.#requestCancels.delete(key)) remember(this.#completedCancels, key, tombstones);
  }

  #consume(entries: readonly PluginProjectionEntry[]): void {
    const receipts = entries.flatMap(({ receipt }) => receipt ?? []);
    const answered = entries.flatMap(({ terminal }) => terminal ?? []);
    // Entries without a receipt or terminal add nothing to the lists. The queue is resumed even
    // for no entries, since credit or a freed slot may let the next one go.
    if (entries.length > 0) this.#ends.consumed(receipts, answered);
    this.#queue.resume();
  }

  #emit(port: ProjectionWorkerPort, message: PluginWireMessage): void {
    port.emit(stampPluginLaneEnvelope(message, this.#ends));
  }

  #isValid(message: PluginWireMessage): boolean {
    const type = message.type.slice(0, 64);
    if (isPluginWorkerHostMessage(message)) return true;
    this.#refuse(`the workbench sent an invalid Worker message (${type})`);
    return false;
  }

  #refuse(reason: string): void {
    if (!this.#closed) this.#ends.fail(PLUGIN_CONTAINER_CODES.frameRefused, reason);
  }
}

/** Both hops stamp the same session, so what the container's lane was charged holds here too. */
function projectionWeight(envelope: object, identity: PluginLaneIdentity, measured?: PluginWireFacts): number | null {
  // The measured size is reused only if session and generation both match; otherwise the envelope
  // is measured here. A matching 300 bytes with 0 transfers weigh 300, with 1 transfer null.
  if (measured?.sessionId !== identity.sessionId || measured.generation !== identity.generation) {
    return plainWireBytes(envelope);
  }
  return measured.transfers === 0 ? measured.bytes : null;
}
