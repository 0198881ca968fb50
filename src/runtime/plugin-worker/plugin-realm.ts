/*
 * Runs one plugin's entry inside its worker, between the lanes to the host and the plugin's own
 * functions. `activate` starts the lanes, imports the entry and hands it a link, through which the
 * plugin sends messages, listens and loads features. Messages that arrive before anyone listens
 * are kept up to a limit and delivered to the first listeners. The host's lifecycle messages are
 * handled here and don't reach the listeners: a fence makes later requests fail, and a
 * deactivation runs the plugin's own function against a deadline.
 */
import { pluginLaneRequestFailure } from '#contracts/plugin-api/workers/lanes/calls.ts';
import type { PluginLanePorts, PluginWireMessage } from '#core/shared/plugin-api/lanes/ports.ts';
import { pluginErrorText } from '#core/shared/plugin-api/workers/error-text.ts';
import type { PluginLink, PluginLinkMessage, PluginWorkerStart } from './contract.ts';
import { PluginWorkerLanes } from './worker-lanes.ts';

type Listener = Parameters<PluginLink['onMessage']>[0];

/**
 * A module may export anything under these names, so each is checked to be a function before it is
 * called.
 */
interface PluginEntry {
  readonly activate?: unknown;
  readonly deactivate?: unknown;
}

const protocol = 3;
/** Kept for a plugin that doesn't listen yet. One that never does must not collect events for ever. */
const MAX_UNHEARD_MESSAGES = 1024;

/** Runs one plugin's entry on its lanes. Nothing that the plugin throws into it becomes an error of the worker. */
export class PluginRealm {
  readonly #start: PluginWorkerStart;
  readonly #load: (address: string) => Promise<unknown>;
  readonly #lanes: PluginWorkerLanes;
  readonly #listeners = new Set<Listener>();
  /**
   * Null from the first delivery on, and never a list again: a message that comes when all
   * listeners have gone is dropped.
   */
  #unheard: Parameters<Listener>[] | null = [];
  /**
   * Empty until the entry has loaded, so a deactivation before that finds no function to call and
   * ends as "ok".
   */
  #entry: PluginEntry = {};
  #isFenced = false;
  /**
   * The id of the deactivation that is running, or null. Progress is passed on only while it is
   * set.
   */
  #deactivation: unknown = null;

  /** `load` imports the module at an address of the container's own scheme. */
  constructor(start: PluginWorkerStart, ports: PluginLanePorts, load: (address: string) => Promise<unknown>) {
    this.#start = start;
    this.#load = load;
    this.#lanes = new PluginWorkerLanes(start, ports, (message, along) => this.#receive(message, along));
  }

  async activate(): Promise<void> {
    this.#lanes.start();
    try {
      const entry = (await this.#load(this.#start.source)) as PluginEntry;
      if (typeof entry.activate !== 'function') throw new Error('The plugin entry exports no activate function');
      // Stored before `activate` is awaited, so that a deactivation that arrives in the meantime
      // can still call the plugin's `deactivate`.
      this.#entry = entry;
      await entry.activate(this.#link());
      this.#lanes.send({ protocol, type: 'activated' });
    } catch (error) {
      this.#lanes.send({ protocol, type: 'activation-failed', error: pluginErrorText(error) });
    }
  }

  /** Writes what the plugin has left unhandled to its log. */
  report(error: unknown): void {
    try {
      this.#lanes.send({ protocol, type: 'log', level: 'error', text: pluginErrorText(error) });
    } catch {
      // The lane is full, and the failure may be just that.
    }
  }

  #link(): PluginLink {
    // The session, the generation and the lane grants are the worker's own affair, so the plugin's
    // `init` goes without them.
    const { sessionId: _session, generation: _generation, lanes: _lanes, ...init } = this.#start;
    const features = new Map(Object.entries(init.features ?? {}));
    return Object.freeze<PluginLink>({
      init,
      send: (message) => this.#send(message),
      onMessage: (listener) => {
        this.#listeners.add(listener);
        // Waits until the plugin's current code has run. The listener then already has its
        // unsubscribe function, and others added in the same stretch hear the kept messages too.
        queueMicrotask(() => this.#catchUp());
        return () => void this.#listeners.delete(listener);
      },
      loadFeature: async (id) => {
        const address = features.get(id);
        if (address === undefined) throw new Error(`Feature is not declared in plugin.json: ${id}`);
        return this.#load(address);
      },
    });
  }

  /**
   * Progress takes the control lane, and its request id comes from here and not from the plugin.
   * Outside a deactivation it is dropped without an error.
   */
  #send(message: PluginLinkMessage): void {
    const { type } = message;
    if (type !== 'deactivate-progress') this.#lanes.send(message);
    else if (this.#deactivation !== null) this.#lanes.control({ type, requestId: this.#deactivation });
  }

  #receive(message: PluginWireMessage, ports: readonly MessagePort[]): void {
    const { type, requestId } = message;
    if (type === 'lifecycle-deactivate') return void this.#deactivate(requestId, Number(message['deadlineMs']));
    if (type === 'lifecycle-fence') {
      // Set before the acknowledgement, so that no request received after it reaches the plugin.
      this.#isFenced = true;
      return this.#lanes.control({ type: 'lifecycle-ack', requestId, stage: 'fence', outcome: 'ok' });
    }
    // Only a message with a failure form is refused. The others still go to the listeners behind
    // the fence.
    const refusal = this.#isFenced ? pluginLaneRequestFailure(message) : null;
    if (refusal && type === 'view-event') this.#lanes.send({ protocol, type: 'view-event-ack', requestId, ok: false });
    else if (refusal) this.#lanes.send('error' in refusal ? { ...refusal, error: 'The plugin is stopping' } : refusal);
    else if (!this.#unheard) this.#announce(message as PluginLinkMessage, ports);
    else if (this.#unheard.length < MAX_UNHEARD_MESSAGES) this.#unheard.push([message as PluginLinkMessage, ports]);
  }

  #catchUp(): void {
    const unheard = this.#unheard ?? [];
    // Cleared before the delivery, so a second listener's catch-up finds nothing and no message is
    // delivered twice.
    this.#unheard = null;
    for (const [message, ports] of unheard) this.#announce(message, ports);
  }

  #announce(message: PluginLinkMessage, ports: readonly MessagePort[]): void {
    // Iterates over a copy: a set would also visit a listener that is added during the loop.
    for (const listener of Array.from(this.#listeners)) {
      // `Promise.try` turns a synchronous throw into a rejection as well, so one failing listener
      // neither stops the next nor escapes into the worker.
      Promise.try(listener, message, ports).catch((error: unknown) => this.report(error));
    }
  }

  async #deactivate(requestId: unknown, deadlineMs: number): Promise<void> {
    const { deactivate } = this.#entry;
    const { promise, resolve } = Promise.withResolvers<object>();
    // The timer and the plugin race for one promise. The first to resolve it decides the outcome,
    // and the later one has no effect.
    const timer = setTimeout(resolve, deadlineMs, { outcome: 'timeout', code: 'plugin_deactivate_timeout' });
    // Set before the plugin's function is called, which may report progress synchronously.
    this.#deactivation = requestId;
    // An entry without `deactivate` yields false here, which counts as "ok".
    Promise.try(() => typeof deactivate === 'function' && deactivate()).then(
      () => resolve({ outcome: 'ok' }),
      (error: unknown) => {
        this.report(error);
        resolve({ outcome: 'failed', code: 'plugin_deactivate_failed' });
      },
    );
    const outcome = await promise;
    clearTimeout(timer);
    this.#deactivation = null;
    // The host ends the session at this word, which takes the faster lane.
    this.#lanes.afterConsumed(() =>
      this.#lanes.control({ type: 'lifecycle-ack', requestId, stage: 'deactivate', ...outcome }),
    );
  }
}
