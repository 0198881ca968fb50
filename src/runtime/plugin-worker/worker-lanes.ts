import { BROKER_CALL_CODES } from '#contracts/plugin-api/workers/broker-results.ts';
import {
  LOADER_ONLY,
  pluginLaneCancelKey,
  pluginLaneOf,
  pluginLaneRequestBytes,
  pluginLaneRequestKey,
  pluginLaneTerminalKey,
} from '#contracts/plugin-api/workers/lanes/calls.ts';
import { PLUGIN_LANE_CODES, PLUGIN_LANE_LIMITS } from '#contracts/plugin-api/workers/lanes/limits.ts';
import { BrokerResultAssembly } from '#contracts/plugin-api/workers/lanes/result-assembly.ts';
import { isPluginRuntimeBudgetMessage } from '#contracts/plugin-api/workers/runtime-profiles.ts';
import { stampPluginLaneEnvelope, unwrapPluginLaneEnvelope } from '#core/shared/plugin-api/lanes/envelope.ts';
import type { PluginLanePorts, PluginWireMessage } from '#core/shared/plugin-api/lanes/ports.ts';
import { remember } from '#core/shared/plugin-api/lanes/recent.ts';
import type { PluginWorkerStart } from './contract.ts';
import { WorkerOutbox } from './outbox.ts';

type Deliver = (message: PluginWireMessage, ports: readonly MessagePort[]) => void;
type Unversioned = { readonly type: string } & Readonly<Record<string, unknown>>;

const protocol = 3;
const BROKER_ANSWERS: ReadonlySet<string> = new Set(['broker-result', 'broker-result-chunk', 'broker-result-complete']);

/**
 * The worker's end of its two lanes: credit, slots, heartbeats, cancels and result chunks. What is left is delivered:
 * the host's data with every broker result whole, the cancels of calls that still run, and the two lifecycle stages.
 */
export class PluginWorkerLanes {
  readonly #start: PluginWorkerStart;
  readonly #ports: PluginLanePorts;
  readonly #deliver: Deliver;
  readonly #outbox: WorkerOutbox;
  readonly #results = new BrokerResultAssembly();
  /** Of the worker's own calls, those whose cancel has left and is not acknowledged. */
  readonly #cancelling = new Set<string>();
  /** The host's recent calls, to tell a cancel that comes too late from one that has overtaken its call. */
  readonly #arrived = new Set<string>();
  readonly #cancelledEarly = new Set<string>();

  constructor(start: PluginWorkerStart, ports: PluginLanePorts, deliver: Deliver) {
    this.#start = start;
    this.#ports = ports;
    this.#deliver = deliver;
    this.#outbox = new WorkerOutbox(start, ports.data);
  }

  start(): void {
    const listen = (receive: Deliver) => (event: MessageEvent) => {
      const message = unwrapPluginLaneEnvelope(event.data, this.#start);
      if (message) receive(message, event.ports ?? []);
    };
    this.#ports.data.onmessage = listen((message, ports) => this.#data(message, ports));
    this.#ports.control.onmessage = listen((message) => this.#control(message));
    // The init came beside the lanes, but was charged to them.
    this.#openHostCall({ protocol, type: 'init' });
    this.#credit();
  }

  send(message: PluginWireMessage): void {
    const requestId = String(message.requestId);
    if (message.type === 'broker-cancel') return this.#cancelOwnCall(requestId);
    if (message.type === 'view-event-ack') {
      const ack = structuredClone(message);
      // It takes the control lane, and should not get ahead of what the event's handler has sent.
      return this.#outbox.afterQueued(() => {
        this.#outbox.window.release(requestId);
        this.control(ack);
      });
    }
    if (message.type === 'lane-credit' || pluginLaneOf('worker', message.type) !== 'data') {
      throw new TypeError(`A plugin sends no "${message.type}" message`);
    }
    this.#outbox.send(message);
  }

  control(message: Unversioned): void {
    this.#ports.control.postMessage(stampPluginLaneEnvelope({ protocol, ...message }, this.#start));
  }

  afterConsumed(run: () => void): void {
    this.#outbox.afterConsumed(run);
  }

  #credit(): void {
    this.#ports.data.postMessage(stampPluginLaneEnvelope({ protocol, type: 'lane-credit', messages: 1 }, this.#start));
  }

  #data(message: PluginWireMessage, ports: readonly MessagePort[]): void {
    if (message.type === 'lane-credit') return this.#outbox.credit(message['messages']);
    if (!LOADER_ONLY.has(message.type)) this.#credit();
    if (BROKER_ANSWERS.has(message.type)) return this.#brokerAnswer(message);
    if (isPluginRuntimeBudgetMessage(message, PLUGIN_LANE_LIMITS.reserveSlots)) this.#outbox.setBudget(message);
    const answered = pluginLaneTerminalKey('host', message);
    if (answered !== null) this.#outbox.endCall(answered);
    if (this.#openHostCall(message)) this.#deliver(message, ports);
  }

  /** False for a call that was cancelled before it came. */
  #openHostCall(message: PluginWireMessage): boolean {
    const key = pluginLaneRequestKey('host', message);
    if (key === null) return true;
    if (this.#cancelledEarly.delete(key)) return false;
    remember(this.#arrived, key, PLUGIN_LANE_LIMITS.tombstones);
    this.#outbox.window.reserve(key, pluginLaneRequestBytes('host', message));
    return true;
  }

  #brokerAnswer(frame: PluginWireMessage): void {
    const requestId = String(frame.requestId);
    // Chunks of a cancelled call may follow the acknowledgement, which takes the other lane.
    if (!this.#outbox.isOpen(requestId)) return;
    const progress = this.#results.accept(frame);
    if (progress.status === 'refused')
      this.control({ type: 'lane-fault', code: PLUGIN_LANE_CODES.brokerResultRefused });
    if (progress.status !== 'result') return;
    this.#outbox.endCall(requestId);
    this.#deliver(progress.result, []);
  }

  #cancelOwnCall(requestId: string): void {
    if (this.#outbox.withdraw(requestId)) return queueMicrotask(() => this.#deliverCancelled(requestId));
    if (!this.#outbox.isOpen(requestId) || this.#cancelling.has(requestId)) return;
    // The loader keeps no more. A call whose cancel isn't sent ends with its answer.
    if (this.#cancelling.size >= PLUGIN_LANE_LIMITS.reserveSlots) return;
    this.#cancelling.add(requestId);
    this.control({ type: 'broker-cancel', requestId });
  }

  /** Every call gets one result, also one that the plugin has cancelled. */
  #deliverCancelled(requestId: string): void {
    const code = BROKER_CALL_CODES.cancelled;
    this.#deliver({ protocol, type: 'broker-result', requestId, ok: false, error: code, code }, []);
  }

  #control(message: PluginWireMessage): void {
    if (message.type === 'heartbeat') return this.control({ type: 'heartbeat-ack', seq: message['seq'] });
    const requestId = String(message.requestId);
    if (pluginLaneCancelKey(message) !== null) return this.#cancelHostCall(requestId, message);
    if (message.type !== 'broker-cancel-ack') return this.#deliver(message, []);
    this.#cancelling.delete(requestId);
    if (message['outcome'] !== 'cancelled' || !this.#outbox.isOpen(requestId)) return;
    this.#results.drop(requestId);
    this.#outbox.endCall(requestId);
    this.#deliverCancelled(requestId);
  }

  /** The plugin's answer still travels, on free credit: it shows the host that the plugin was only slow. */
  #cancelHostCall(requestId: string, cancel: PluginWireMessage): void {
    const wasRunning = this.#outbox.window.release(requestId);
    const isEarly = !wasRunning && !this.#arrived.has(requestId);
    if (isEarly) remember(this.#cancelledEarly, requestId, PLUGIN_LANE_LIMITS.tombstones);
    this.control({ type: 'cancel-ack', requestId, outcome: wasRunning || isEarly ? 'cancelled' : 'settled' });
    if (wasRunning) this.#deliver(cancel, []);
  }
}
