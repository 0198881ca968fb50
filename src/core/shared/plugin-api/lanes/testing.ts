/** Lanes whose frames arrive when a test says so, and the two parties that speak over them. */
import {
  pluginLaneCancelKey,
  pluginLaneRequestBytes,
  pluginLaneRequestKey,
  pluginLaneTerminalKey,
} from '#contracts/plugin-api/workers/lanes/calls.ts';
import type { PluginLaneGrants } from '#contracts/plugin-api/workers/lanes/grants.ts';
import { PLUGIN_LANE_LIMITS } from '#contracts/plugin-api/workers/lanes/limits.ts';
import { measurePluginContainerWire } from '#contracts/plugin-api/workers/lanes/measure.ts';
import type { Clock } from '../../lifecycle/clock.ts';
import type { Random } from '../../testing/random-steps.ts';
import { stampPluginLaneEnvelope, unwrapPluginLaneEnvelope } from './envelope.ts';
import { PluginHostLanes } from './host/host-lanes.ts';
import { PluginContainerLoaderLanes } from './loader/loader-lanes.ts';
import type { PluginLanePort, PluginLanePortEvent, PluginLanePorts, PluginWireMessage } from './ports.ts';
import { PluginLaneWindow, pluginLaneWindowLimits } from './window.ts';

export const SESSION = { sessionId: '11111111-1111-4111-8111-111111111111', generation: 'a'.repeat(32) };
/** Eight slots, and as many bytes again. */
export const SMALL_GRANTS = {
  toHost: PLUGIN_LANE_LIMITS.minimumGrantBytes,
  toWorker: PLUGIN_LANE_LIMITS.minimumGrantBytes,
};
/**
 * `wire` is declared further down, but a function declaration is hoisted, so this constant can
 * call it while the module loads.
 */
export const INIT = wire('init', { plugin: { id: 'sample', version: '1.0.0' }, source: '', commands: [] });

export function wire(type: string, members: object = {}): PluginWireMessage {
  // The members are spread last, so a test can override even `protocol` and `type`.
  return { protocol: 3, type, ...members };
}

export function command(requestId: string, deadlineMs = 60_000): PluginWireMessage {
  return wire('invoke-command', { requestId, command: 'run', deadlineMs });
}

export class TestPort implements PluginLanePort {
  onmessage: ((event: PluginLanePortEvent) => void) | null = null;
  readonly inbox: unknown[] = [];
  /**
   * A port posts to itself until `#pair` links it with another.
   */
  other = this;
  /** Nothing arrives here meanwhile. */
  held = false;

  postMessage(message: unknown): void {
    // The copy is made at the time of posting, so later changes to the sender's object don't show
    // at the receiver, and a value that can't be cloned throws here. No handler runs inside the
    // sender's call.
    this.other.inbox.push(structuredClone(message));
  }
}

export interface TestLanes extends PluginLanePorts {
  readonly data: TestPort;
  readonly control: TestPort;
}

/**
 * Holds the ports of every `lanes` call, so that one `step` chooses among all links at once. Order
 * holds within a port only: a cancel on the control lane can overtake its call on the data lane.
 */
export class TestNetwork {
  readonly ports: TestPort[] = [];

  lanes(): [TestLanes, TestLanes] {
    // Without a `random`, `step` takes the first ready port in the order of creation, so data goes
    // ahead of control on the same link.
    const [[data, farData], [control, farControl]] = [this.#pair(), this.#pair()];
    return [
      { data, control },
      { data: farData, control: farControl },
    ];
  }

  /** Delivers one frame, and lets its turn end. False when none waits. */
  async step(random?: Random): Promise<boolean> {
    // Promise work that is already queued gets twelve microtask turns, so that the frames it posts
    // can be among the choices below.
    for (let turn = 0; turn < 12; turn += 1) await Promise.resolve();
    // Frames for a port without a handler stay in its inbox, so nothing posted before the handler
    // is set gets lost.
    const ready = this.ports.filter(({ inbox, onmessage, held }) => inbox.length > 0 && onmessage && !held);
    const port = random && ready.length > 0 ? random.pick(ready) : ready[0];
    port?.onmessage?.({ data: port.inbox.shift() });
    return port !== undefined;
  }

  async settle(random?: Random): Promise<void> {
    // Frames at a held port don't count, so this can end while some still wait.
    while (await this.step(random));
  }

  #pair(): [TestPort, TestPort] {
    const [near, far] = [new TestPort(), new TestPort()];
    [near.other, far.other] = [far, near];
    this.ports.push(near, far);
    return [near, far];
  }
}

/** A worker that keeps to the protocol, behind a real loader's end. */
export class TestWorker {
  readonly loader: PluginContainerLoaderLanes;
  readonly ports: TestLanes;
  readonly faults: string[] = [];
  readonly heard: PluginWireMessage[] = [];
  /** The host's calls that it has not answered. */
  readonly asked = new Map<string, PluginWireMessage>();
  /** Its own calls that have not ended. */
  readonly calls = new Set<string>();
  /**
   * The slots are those of the host's calls, because their answers travel this way. `#pump`
   * charges it and the host's credit settles it.
   */
  readonly #toHost: PluginLaneWindow;
  /**
   * The slots are those of the worker's own calls, whose results come from the host. This side
   * never charges it.
   */
  readonly #toWorker: PluginLaneWindow;
  readonly #outbox: PluginWireMessage[] = [];
  /**
   * Ids stay for good, so that a cancel that comes after the answer is acknowledged as "settled".
   */
  readonly #answered = new Set<string>();
  /**
   * Keeps the id of a cancel that overtook its call, so that `#receive` drops the call when it
   * comes.
   */
  readonly #cancelled = new Set<string>();
  readonly #cancelling = new Set<string>();

  constructor(network: TestNetwork, host: PluginLanePorts, grants: PluginLaneGrants) {
    const [ports, loaderSide] = network.lanes();
    this.ports = ports;
    this.#toHost = new PluginLaneWindow(pluginLaneWindowLimits(grants.toHost));
    this.#toWorker = new PluginLaneWindow(pluginLaneWindowLimits(grants.toWorker));
    ports.data.onmessage = ports.control.onmessage = ({ data }) =>
      this.#receive(unwrapPluginLaneEnvelope(data, SESSION)!);
    this.loader = new PluginContainerLoaderLanes({
      ...SESSION,
      hostData: host.data,
      hostControl: host.control,
      grants,
      now: () => Date.now(),
      startWorker: (init) => {
        // The init comes by this call and not over a port, and both windows must exist by now.
        // What it makes the worker post lies in the inboxes of `loaderSide` until the loader
        // listens there.
        this.#receive(init);
        return loaderSide;
      },
      computeStart: (name) => this.loader.toHostFrame({ frame: 'compute-ready', name }),
      computeStop() {},
      terminate() {},
      fault: (_code, error) => this.faults.push(error),
    });
    // Comes after the assignment, because `computeStart` reads `this.loader`.
    this.loader.start();
  }

  post(lane: 'data' | 'control', message: PluginWireMessage): void {
    // Goes past the outbox and the books. Credit and control messages are posted this way, so they
    // get through even when the outbox is stuck.
    this.ports[lane].postMessage(stampPluginLaneEnvelope(message, SESSION));
  }

  send(message: PluginWireMessage): void {
    this.#outbox.push(message);
    this.#pump();
  }

  /** False without a free slot. */
  call(requestId: string, method: string, args: readonly unknown[] = [], invocationId?: string): boolean {
    const message = wire('broker-call', { requestId, method, args, ...(invocationId && { invocationId }) });
    // The room for the result is reserved before the call leaves. An id that has a slot already is
    // refused too, and then nothing is recorded or sent.
    if (!this.#toWorker.reserve(requestId, pluginLaneRequestBytes('worker', message))) return false;
    this.calls.add(requestId);
    this.send(message);
    return true;
  }

  cancel(requestId: string): void {
    // A cancel doesn't wait in the outbox, so it would be posted before a call that is still
    // there. Such a call is left alone, and can be cancelled once it has gone.
    const isUnsent = this.#outbox.some((message) => message.requestId === requestId);
    if (isUnsent || this.#cancelling.has(requestId)) return;
    this.#cancelling.add(requestId);
    this.post('control', wire('broker-cancel', { requestId }));
  }

  answer(requestId: string, value: unknown = null): void {
    const isEvent = this.asked.get(requestId)?.type === 'view-event';
    this.asked.delete(requestId);
    this.#answered.add(requestId);
    if (!isEvent) return this.send(wire('command-result', { requestId, ok: true, value }));
    // A view event is acknowledged on the control lane, which earns no credit that could free the
    // slot, so it is freed here. A command's slot stays until its result is credited.
    this.#toHost.release(requestId);
    this.post('control', wire('view-event-ack', { requestId, ok: true }));
  }

  #receive(message: PluginWireMessage): void {
    const { type, seq } = message;
    const requestId = String(message.requestId);
    // Handled before all else, so that credit is neither recorded as heard nor credited in turn.
    // Freed room may let the head of the outbox go.
    if (type === 'lane-credit') {
      if (!this.#toHost.settle(message['messages'])) this.faults.push('credit for nothing');
      return this.#pump();
    }
    this.heard.push(message);
    if (type === 'heartbeat') return this.post('control', wire('heartbeat-ack', { seq }));
    if (type.startsWith('lifecycle-')) return;
    if (type === 'broker-cancel-ack') {
      // A cancel that comes after the result's credit finds no call, and is "cancelled" too.
      if (message['outcome'] === 'cancelled' && this.calls.has(requestId)) this.#endCall(requestId);
      return;
    }
    if (pluginLaneCancelKey(message) !== null) {
      // After an answer the slot belongs to the result, and only the result's credit frees it.
      // Otherwise it is freed at once, which does nothing if the call has yet to come.
      const outcome = this.#answered.has(requestId) ? 'settled' : 'cancelled';
      if (outcome === 'cancelled') this.#toHost.release(requestId);
      this.#cancelled.add(requestId);
      this.post('control', wire('cancel-ack', { requestId, outcome }));
      // A plugin that was only slow still answers, on free credit.
      return this.asked.has(requestId) ? this.answer(requestId) : undefined;
    }
    // Each data message is credited on arrival, even a call that is dropped below as cancelled;
    // otherwise the host's window would stay charged for it.
    this.post('data', wire('lane-credit', { messages: 1 }));
    if (pluginLaneTerminalKey('host', message) !== null) this.#endCall(requestId);
    const key = pluginLaneRequestKey('host', message);
    if (key === null || this.#cancelled.has(key)) return;
    // The host should have reserved the same slot before it sent the call, so a refusal here means
    // that the two books differ.
    if (!this.#toHost.reserve(key, pluginLaneRequestBytes('host', message))) this.faults.push('a call without a slot');
    if (type === 'init') this.send(wire('activated'));
    else this.asked.set(key, message);
  }

  #endCall(requestId: string): void {
    if (!this.calls.delete(requestId)) this.faults.push(`${requestId} ended twice`);
    this.#toWorker.release(requestId);
  }

  #pump(): void {
    // Strictly in order: a head that doesn't fit stops all behind it until the next credit or
    // `send` tries again.
    for (let [message] = this.#outbox; message; [message] = this.#outbox) {
      const { bytes } = measurePluginContainerWire(stampPluginLaneEnvelope(message, SESSION));
      // An answer fills its call's slot first. With a slot of 500 bytes, an answer of 300 draws
      // nothing from the free credit, and one of 700 draws 200.
      if (!this.#toHost.charge(bytes, pluginLaneTerminalKey('worker', message))) return;
      this.post('data', message);
      this.#outbox.shift();
    }
  }
}

/** A real host's end, with a consumer that keeps what it hears. */
export class TestConsumer {
  readonly lanes: PluginHostLanes;
  readonly heard: PluginWireMessage[] = [];
  readonly faults: string[] = [];
  readonly reports: string[] = [];
  readonly frames: unknown[] = [];
  /** The worker's calls that it has not answered. */
  readonly asked = new Set<string>();
  /** Its own calls that have not ended. */
  readonly calls = new Set<string>();
  /**
   * While true, `deliver` returns false, though the message is in `heard` by then.
   */
  defers = false;

  constructor(ports: PluginLanePorts, grants: PluginLaneGrants, clock: Clock) {
    this.lanes = new PluginHostLanes({
      ...SESSION,
      ...ports,
      grants,
      clock,
      fail: (_code, message) => this.faults.push(message),
      liveness: (code) => this.reports.push(code),
      loaderFrame: (frame) => this.frames.push(frame),
      controlMessage: ({ type, requestId, outcome }) => {
        // Any other outcome leaves the call open until its result is delivered.
        if (type === 'cancel-ack' && outcome === 'cancelled') this.calls.delete(String(requestId));
      },
      deliver: (message) => {
        this.heard.push(message);
        if (message.type === 'broker-call') this.asked.add(String(message.requestId));
        else if (message.type.endsWith('-result')) this.calls.delete(String(message.requestId));
        return !this.defers;
      },
    });
    this.lanes.start();
  }

  call(message: PluginWireMessage): void {
    this.calls.add(String(message.requestId));
    this.lanes.send(message);
  }

  answer(requestId: string, value: unknown = null): void {
    this.asked.delete(requestId);
    this.lanes.send(wire('broker-result', { requestId, ok: true, value }));
  }
}

/** Calls, large answers and cancels from both sides while every lane lags at random; then lets all come to rest. */
export async function runRandomTraffic(
  random: Random,
  world: { readonly network: TestNetwork; readonly consumer: TestConsumer; readonly worker: TestWorker },
  calls: { readonly methods: readonly string[]; readonly viewEvents: boolean },
): Promise<void> {
  const { network, consumer, worker } = world;
  // The letter takes two bytes in UTF-8, so the longest text has 120,000 bytes and a count of
  // characters would fall short.
  const text = (): string => 'я'.repeat(random.pick([1, 1, 10_000, 60_000]));
  const any = (ids: Iterable<string>, act: (id: string) => void): void => {
    // A copy, because `act` may remove the id from the collection.
    const all = [...ids];
    if (all.length > 0) act(random.pick(all));
  };
  // The two that start calls must stay first, because the loop below slices them off by position.
  const actions: ((id: string) => unknown)[] = [
    (id) => consumer.call(calls.viewEvents && random.chance(0.4) ? wire('view-event', { requestId: id }) : command(id)),
    (id) => worker.call(id, random.pick(calls.methods)),
    () => any(worker.asked.keys(), (id) => worker.answer(id, text())),
    () => any(consumer.asked, (id) => consumer.answer(id, text())),
    () => any(consumer.calls, (requestId) => consumer.lanes.send(wire('cancel-command', { requestId }))),
    () => any(worker.calls, (id) => worker.cancel(id)),
    () => worker.send(wire('log', { level: 'info', text: 'x'.repeat(16_000) })),
    () => consumer.lanes.send(wire('setting-changed', { key: 'a', value: text() })),
    () => network.ports.forEach((port) => (port.held = random.chance(0.2))),
  ];
  for (let step = 0; step < 400; step += 1) {
    // Calls are favoured: with even picks, 0.3 + 0.7 × 2/9, or about 46% of the steps, start one.
    // A step starts one at most, so its id is unique across both sides.
    random.pick(random.chance(0.3) ? actions.slice(0, 2) : actions)(`r${step}`);
    for (let frames = random.below(12); frames > 0; frames -= 1) await network.step(random);
  }
  // `settle` passes over held ports, so frames left there would never arrive.
  for (const port of network.ports) port.held = false;
  // Settling can bring calls that were still under way, and these need answers too, so both are
  // repeated until neither side is asked anything.
  do {
    for (const id of worker.asked.keys()) worker.answer(id);
    for (const id of consumer.asked) consumer.answer(id);
    await network.settle(random);
  } while (worker.asked.size + consumer.asked.size > 0);
}
