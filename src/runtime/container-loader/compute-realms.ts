/*
 * Runs a plugin's compute workers, each known by its name. A request asks for the source, and the
 * answer is verified before a worker gets that source and one end of a new channel. When the
 * worker reports ready, the other end goes to the plugin's own worker and the host is told. A name
 * waits among the requests first and then moves to the realms. Failures after the request are
 * cleaned up before the host hears of them.
 */
import type { PluginContainerMainToLoader } from '#contracts/plugin-api/workers/container-messages.ts';
import type { PluginLoaderOwnFrame } from '#core/shared/plugin-api/lanes/frames.ts';
import { pluginErrorText } from '#core/shared/plugin-api/workers/error-text.ts';
import type { ComputeReport, ComputeStart } from '../plugin-worker/contract.ts';
import type { LoaderPrimitives, LoaderWorker } from './contract.ts';
import { admittedSource, closePorts, stopWorker } from './resources.ts';

export interface ComputeRealmPorts {
  readonly primitives: LoaderPrimitives;
  readonly builtinStd: string | undefined;
  /** Whether the plugin's own worker runs. */
  initialized(): boolean;
  askForSource(requestId: string, name: string): void;
  toHost(frame: PluginLoaderOwnFrame): void;
  handToPlugin(name: string, port: MessagePort): void;
}

interface Realm {
  readonly worker: LoaderWorker;
  readonly channel: readonly [plugin: MessagePort, own: MessagePort];
  ready: boolean;
}

/** The compute workers of one session. A name has at most one, or one request for its source. */
export class ComputeRealms {
  readonly #ports: ComputeRealmPorts;
  readonly #realms = new Map<string, Realm>();
  /** By name. A request stays while its answer is verified, so that a stop still finds it. */
  readonly #requests = new Map<string, { readonly id: string; answered: boolean }>();

  constructor(ports: ComputeRealmPorts) {
    this.#ports = ports;
  }

  request(name: string): void {
    // Refusing changes neither map, so a realm or request that already has this name goes on
    // undisturbed.
    if (!this.#ports.initialized() || this.#realms.has(name) || this.#requests.has(name)) {
      return this.#ports.toHost({ frame: 'compute-failed', name, error: `compute worker cannot start now: ${name}` });
    }
    const id = this.#ports.primitives.randomId();
    this.#requests.set(name, { id, answered: false });
    this.#ports.askForSource(id, name);
  }

  async answer(answer: Extract<PluginContainerMainToLoader, { type: 'compute-source' }>): Promise<void> {
    const { name } = answer;
    const request = this.#requests.get(name);
    // The id rules out an answer to an earlier request of the same name, and the flag a second
    // answer while the first is being verified.
    if (request?.id !== answer.requestId || request.answered) return;
    request.answered = true;
    try {
      if (!answer.ok) throw new Error(answer.error);
      const source = await admittedSource(answer, this.#ports.primitives, this.#ports.builtinStd);
      if (source === null) throw new Error('the compute source was refused');
      // The wait may have seen a stop, or a stop and a new request for the name. Comparing the
      // object itself detects both.
      if (this.#requests.get(name) !== request) return;
      // The request is deleted only after the start, so that if the start throws, the catch still
      // finds it and reports the loss.
      this.#start(name, source);
      this.#requests.delete(name);
    } catch (error) {
      if (this.#requests.get(name) === request) this.#lose(name, error);
    }
  }

  stop(name: string): void {
    const realm = this.#realms.get(name);
    this.#requests.delete(name);
    this.#realms.delete(name);
    if (!realm) return;
    stopWorker(realm.worker);
    // Those of a ready realm belong to the two workers.
    if (!realm.ready) closePorts(realm.channel);
  }

  stopAll(): void {
    // A Map may lose entries while its keys are iterated, so stop can delete as it goes.
    for (const name of this.#realms.keys()) this.stop(name);
    this.#requests.clear();
  }

  #start(name: string, source: string): void {
    const { primitives } = this.#ports;
    const { port1, port2 } = primitives.createChannel();
    const worker = primitives.createWorker('compute', name);
    const realm: Realm = { worker, channel: [port1, port2], ready: false };
    // Registered before the source is posted, so that a throw from there on still lets stop reach
    // the worker and its ports.
    this.#realms.set(name, realm);
    worker.onerror = (event) => {
      event.preventDefault?.();
      this.#lose(name, event.message || 'the compute worker crashed');
    };
    worker.onmessageerror = () => this.#lose(name, 'the compute worker sent an unreadable message');
    // The plugin's code can post here as well: it says nothing that counts once the realm is ready.
    worker.onmessage = ({ data }: MessageEvent<ComputeReport | null>) => {
      if (realm.ready) return;
      if (data?.type === 'failed') return this.#lose(name, data.error);
      if (data?.type !== 'ready') return;
      // The port is handed over before the realm counts as ready, because from then on stop no
      // longer closes the channel.
      this.#ports.handToPlugin(name, port1);
      realm.ready = true;
      this.#ports.toHost({ frame: 'compute-ready', name });
    };
    worker.postMessage({ source } satisfies ComputeStart, [port2]);
  }

  #lose(name: string, error: unknown): void {
    // Read before the stop, which removes the realm and with it the answer.
    const frame = this.#realms.get(name)?.ready ? 'compute-gone' : 'compute-failed';
    this.stop(name);
    this.#ports.toHost({ frame, name, error: pluginErrorText(error) });
  }
}
