/*
 * Runs one plugin's session from its opening to its single end. The host's two ports go to the
 * lanes, which call back to start the worker, to start or stop compute workers and to report
 * faults. The plugin's worker is created at once but gets its init only when the lanes pass one
 * on. A fault is told to the host and then ends the session. Sending and ending share one flag, so
 * nothing is sent on the lanes after the end and the clean-up runs once.
 */
import { pluginFeatureAssetUrl } from '#contracts/plugin-api/features/addresses.ts';
import { isRecord } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import type {
  PluginContainerLoaderToMain,
  PluginContainerMainToLoader,
} from '#contracts/plugin-api/workers/container-messages.ts';
import { PLUGIN_CONTAINER_CODES, type PluginContainerCode } from '#contracts/plugin-api/workers/container.ts';
import type { PluginLoaderOwnFrame } from '#core/shared/plugin-api/lanes/frames.ts';
import { PluginContainerLoaderLanes } from '#core/shared/plugin-api/lanes/loader/loader-lanes.ts';
import type { PluginLanePorts, PluginWireMessage } from '#core/shared/plugin-api/lanes/ports.ts';
import { pluginErrorText } from '#core/shared/plugin-api/workers/error-text.ts';
import { ComputeRealms } from './compute-realms.ts';
import type { LoaderPrimitives, LoaderWorker } from './contract.ts';
import { closePorts, stopWorker } from './resources.ts';

export type SessionOpening = Extract<PluginContainerMainToLoader, { type: 'session-open' }>;

export interface LoaderSessionPorts {
  readonly primitives: LoaderPrimitives;
  send(message: PluginContainerLoaderToMain): void;
  /**
   * Called once, before the clean-up, so the loader has let go of the id by the time the final
   * message is sent.
   */
  ended(): void;
}

/** One plugin in a container: its worker, its compute workers and the loader's end of its lanes. */
export class LoaderSession {
  readonly compute: ComputeRealms;
  /**
   * Just what is needed after construction, without the bytes of the source.
   */
  readonly #opening: Pick<SessionOpening, 'sessionId' | 'pluginId' | 'generation' | 'grants'>;
  /** What the loader adds to the init: the window names nothing that runs. */
  readonly #addresses: { readonly source: string; readonly features?: Readonly<Record<string, string>> };
  readonly #ports: LoaderSessionPorts;
  readonly #lanes: PluginContainerLoaderLanes;
  readonly #worker: LoaderWorker;
  #ended = false;

  /** For a source that has been verified. */
  constructor(opening: SessionOpening, hostData: MessagePort, hostControl: MessagePort, ports: LoaderSessionPorts) {
    const { sessionId, pluginId, generation, grants, digest, builtinStd, features = [] } = opening;
    const { primitives } = ports;
    const featureOf = (id: string) =>
      [id, pluginFeatureAssetUrl(primitives.origin, sessionId, generation, id)] as const;
    this.#opening = { sessionId, pluginId, generation, grants };
    this.#ports = ports;
    // For session s1, generation 2 and digest ab the source is at /entry/s1/2/ab.mjs under the
    // origin. Spreading false adds nothing, so without features the key is absent.
    this.#addresses = {
      source: `${primitives.origin}/entry/${sessionId}/${generation}/${digest}.mjs`,
      ...(features.length > 0 && { features: Object.fromEntries(features.map(featureOf)) }),
    };
    // These callbacks use the compute realms and the worker, which are made further down, so none
    // may run before the constructor is done. The lanes therefore start in start().
    this.#lanes = new PluginContainerLoaderLanes({
      hostData,
      hostControl,
      sessionId,
      generation,
      grants,
      now: () => primitives.now(),
      startWorker: (init, grant) => this.startWorker(init, grant),
      computeStart: (name) => this.compute.request(name),
      computeStop: (name) => this.compute.stop(name),
      terminate: () => this.end('closed'),
      fault: (code, error) => this.fault(code, error),
    });
    this.compute = new ComputeRealms({
      primitives,
      builtinStd,
      // Asked anew for each request, since the worker is initialized only later.
      initialized: () => this.#lanes.initialized,
      askForSource: (requestId, name) => ports.send({ type: 'compute-request', sessionId, requestId, name }),
      toHost: (frame) => this.toHost(frame),
      handToPlugin: (name, port) => this.#lanes.toWorkerData({ protocol: 3, type: 'compute-port', name }, [port]),
    });
    this.#worker = primitives.createWorker('worker', pluginId);
    // An error with a message is passed to the host and the session goes on; one without ends it.
    this.#worker.onerror = (event) => {
      event.preventDefault?.();
      // A runtime that didn't load is not the plugin's fault.
      if (event.message === undefined)
        this.fault(PLUGIN_CONTAINER_CODES.unavailable, 'the worker runtime did not load');
      else this.toHost({ frame: 'worker-error', error: pluginErrorText(event.message) });
    };
  }

  start(): void {
    this.#lanes.start();
  }

  /** Answers the loader's ends of the worker's lanes, or null after a fault. */
  startWorker(init: PluginWireMessage, grant: number): PluginLanePorts | null {
    if (!this.#admits(init)) {
      this.fault(PLUGIN_CONTAINER_CODES.frameRefused, 'the workbench sent an init this session refuses');
      return null;
    }
    // Collects the ports as they are made, so that the first channel is closed too if making the
    // second one throws.
    const made: MessagePort[] = [];
    const createChannel = () => {
      const channel = this.#ports.primitives.createChannel();
      made.push(channel.port1, channel.port2);
      return channel;
    };
    try {
      const [data, control] = [createChannel(), createChannel()];
      // The second port of each channel moves to the worker, and the loader keeps the first.
      this.#postInit(init, grant, [data.port2, control.port2]);
      return { data: data.port1, control: control.port1 };
    } catch (error) {
      closePorts(made);
      this.fault(PLUGIN_CONTAINER_CODES.unavailable, error);
      return null;
    }
  }

  /** Starts the worker on lanes whose other ends someone else holds. A refusal is no fault. */
  startRelayedWorker(init: PluginWireMessage, grant: number, endpoints: MessagePort[]): boolean {
    // The grant must be the one this session was opened with. Unlike in startWorker, a refused
    // init leaves the session running.
    if (this.#ended || grant !== this.#opening.grants.toHost || !this.#admits(init)) return false;
    this.#postInit(init, grant, endpoints);
    return true;
  }

  toHost(frame: PluginLoaderOwnFrame): void {
    try {
      if (!this.#ended) this.#lanes.toHostFrame(frame);
    } catch {
      // Ends directly, because fault would send its frame through here again.
      this.end(PLUGIN_CONTAINER_CODES.frameRefused);
    }
  }

  fault(code: PluginContainerCode, error: unknown): void {
    // The frame has to go first, as nothing is sent once the session has ended. If sending it ends
    // the session, that code stands and the call below does nothing.
    this.toHost({ frame: 'fault', code, error: pluginErrorText(error) });
    this.end(code);
  }

  /** Without a code when the host has asked for it, and needs no word. */
  end(code?: PluginContainerCode | 'closed'): void {
    if (this.#ended) return;
    // Set before the clean-up, so that a call back into end or toHost during it has no effect.
    this.#ended = true;
    this.#ports.ended();
    this.compute.stopAll();
    stopWorker(this.#worker);
    this.#lanes.close();
    if (code) this.#ports.send({ type: 'session-ended', sessionId: this.#opening.sessionId, code });
  }

  #admits(init: PluginWireMessage): boolean {
    const { plugin, source } = init;
    // It is the presence of features that counts: even an undefined value under that key is
    // refused. The plugin must be the one the session was opened for.
    return source === '' && !('features' in init) && isRecord(plugin) && plugin['id'] === this.#opening.pluginId;
  }

  #postInit(init: PluginWireMessage, grant: number, endpoints: MessagePort[]): void {
    const { sessionId, generation, grants } = this.#opening;
    const lanes = { grant, toWorkerGrant: grants.toWorker };
    // The session's own fields follow the init, so they win over fields of the same name in it.
    // This is also where the source address replaces the init's source.
    this.#worker.postMessage({ ...init, sessionId, generation, ...this.#addresses, lanes }, endpoints);
  }
}
