/*
 * Asks a session's container for compute workers by name and settles each request from the frames
 * that come back. An entry stays in the map from the start frame until the worker ends, is stopped
 * or the session closes, so it covers running workers too.
 */
import type { PluginHostLanes } from '#core/shared/plugin-api/lanes/host/host-lanes.ts';
import type { PluginComputeLauncher, PluginComputeRealm } from '../runtime/compute-workers.ts';

interface Start extends PromiseWithResolvers<PluginComputeRealm> {
  ready: boolean;
  onGone(error: string): void;
}

/** The compute workers that a session has asked its container for. */
export class ContainerComputeStarts implements PluginComputeLauncher {
  readonly #lanes: () => Pick<PluginHostLanes, 'sendFrame'> | null;
  readonly #starts = new Map<string, Start>();

  /** `lanes` answers null unless the session is open. */
  constructor(lanes: () => Pick<PluginHostLanes, 'sendFrame'> | null) {
    this.#lanes = lanes;
  }

  start(name: string, onGone: (error: string) => void, signal?: AbortSignal): Promise<PluginComputeRealm> {
    const lanes = this.#lanes();
    if (!lanes) return Promise.reject(new Error('the plugin container is not open'));
    // A name identifies the worker in the frames, so it can't be reused while its entry is there.
    if (this.#starts.has(name)) return Promise.reject(new Error(`compute worker cannot start now: ${name}`));
    const start: Start = { ...Promise.withResolvers(), ready: false, onGone };
    this.#starts.set(name, start);
    // This also stops a worker that is already running.
    signal?.addEventListener('abort', () => this.#stop(name, start), { once: true });
    lanes.sendFrame({ frame: 'compute-start', name });
    return start.promise;
  }

  ready(name: string): void {
    const start = this.#starts.get(name);
    if (!start || start.ready) return;
    start.ready = true;
    start.resolve({ stop: () => this.#stop(name, start) });
  }

  ended(name: string, error: string): void {
    const start = this.#starts.get(name);
    this.#starts.delete(name);
    // Before `ready` the caller still waits on the promise; afterwards that is settled, and only
    // `onGone` can tell it.
    if (start?.ready) start.onGone(error);
    else start?.reject(new Error(error));
  }

  rejectAll(reason: string): void {
    for (const { reject } of this.#starts.values()) reject(new Error(reason));
    this.#starts.clear();
  }

  #stop(name: string, start: Start): void {
    // A late stop must not hit a newer worker that was started under the same name.
    if (this.#starts.get(name) !== start) return;
    this.#starts.delete(name);
    start.reject(new Error('it was stopped'));
    this.#lanes()?.sendFrame({ frame: 'compute-stop', name });
  }
}
