/*
 * Starts and stops a plugin's named compute workers, within the names its manifest declares, a cap
 * on how many live at once and a cap on starts per minute. `start` first asks `#refusal`, then
 * books the start in the minute window, and `#launch` ties the realm, its ready timer and its
 * abort signal to one `close` function. The map of live entries is the shared state: an entry goes
 * in before the launcher runs and leaves only through its `close`, whether by stop, disposal,
 * time-out, failed start or a realm that ended by itself. After `disposeAll` each further start is
 * refused.
 */
import {
  pluginDeclaredWorkerEntries,
  pluginWorkerEntryName,
} from '#contracts/plugin-api/packages/artifacts/entries.ts';
import { MAX_PLUGIN_WORKER_ENTRIES } from '#contracts/plugin-api/packages/limits.ts';
import { type Clock, systemClock } from '#core/shared/lifecycle/clock.ts';
import { MinuteWindow } from '#core/shared/plugin-api/failures/minute-window.ts';
import { pluginErrorText } from '#core/shared/plugin-api/workers/error-text.ts';
import { COMPUTE_READY_TIMEOUT_MS, MAX_COMPUTE_STARTS_PER_MINUTE } from './limits.ts';

export interface PluginComputeRealm {
  stop(): void;
}

export interface PluginComputeLauncher {
  /** `gone`: a started realm has ended by itself. `signal` also ends one that never gets ready, and might spin. */
  start(name: string, gone: (error: string) => void, signal?: AbortSignal): Promise<PluginComputeRealm>;
}

export interface PluginComputeOptions {
  readonly manifest: unknown;
  readonly pluginId: string;
  readonly launcher?: PluginComputeLauncher | undefined;
  onGone?(name: string, error: string): void;
  readonly readyTimeoutMs?: number | undefined;
  readonly clock?: Clock | undefined;
}

const STOPPED = 'The plugin is no longer running';

/** The compute workers of one plugin. They run in its container only, and none outlives it. */
export class PluginComputeWorkers {
  readonly #options: PluginComputeOptions;
  readonly #clock: Clock;
  /** Also those that are starting. */
  readonly #live = new Map<string, { close(): void }>();
  readonly #starts = new MinuteWindow(MAX_COMPUTE_STARTS_PER_MINUTE);
  #disposed = false;

  constructor(options: PluginComputeOptions) {
    this.#options = options;
    this.#clock = options.clock ?? systemClock;
  }

  /** While any lives, its plugin's container is in use, however long that takes. */
  get busy(): boolean {
    return this.#live.size > 0;
  }

  isRunning(name: string): boolean {
    return this.#live.has(name);
  }

  async start(name: string): Promise<null> {
    const { launcher } = this.#options;
    // The launcher is checked after the refusal, so a more telling reason, such as an undeclared
    // name, wins over the missing realm.
    const refusal = this.#refusal(name);
    if (refusal !== null || !launcher) throw new Error(refusal ?? 'No compute realm is available');
    // Booked only once nothing refuses the start, so refused attempts use up none of the minute's
    // budget, while a launch that fails later still does.
    this.#starts.admit(this.#clock.now());
    return this.#launch(launcher, name);
  }

  stop(name: string): null {
    const entry = this.#live.get(name);
    if (!entry) throw new Error(`Compute worker is not running: ${name}`);
    entry.close();
    return null;
  }

  disposeAll(): void {
    this.#disposed = true;
    // Each `close` deletes its own entry during this loop, which a Map's iteration allows.
    for (const entry of this.#live.values()) entry.close();
  }

  #refusal(name: string): string | null {
    const { manifest, pluginId } = this.#options;
    const declared = pluginDeclaredWorkerEntries(manifest).map(pluginWorkerEntryName);
    if (this.#disposed) return STOPPED;
    if (declared.length === 0) return `Plugin ${pluginId} declares no workerEntries, so it can start no compute worker`;
    if (!declared.includes(name)) {
      return `Compute worker is not declared in plugin.json: ${name} (declared: ${declared.join(', ')})`;
    }
    if (this.#live.has(name)) return `Compute worker is already running: ${name}`;
    // Starting workers count too, since their entries are already in the map.
    if (this.#live.size >= MAX_PLUGIN_WORKER_ENTRIES) {
      return `A plugin may run ${MAX_PLUGIN_WORKER_ENTRIES} compute workers at once`;
    }
    if (!this.#starts.isFull(this.#clock.now())) return null;
    return `Compute worker start rate limit reached (${MAX_COMPUTE_STARTS_PER_MINUTE} per minute); try again shortly`;
  }

  #launch(launcher: PluginComputeLauncher, name: string): Promise<null> {
    const { readyTimeoutMs = COMPUTE_READY_TIMEOUT_MS } = this.#options;
    const { promise, resolve, reject } = Promise.withResolvers<null>();
    const lifetime = new AbortController();
    let realm: PluginComputeRealm | undefined;

    const close = (reason = STOPPED): void => {
      // The aborted signal marks the end of this launch. Without this check, a second `close`
      // could delete the entry of a newer worker that has taken the same name.
      if (lifetime.signal.aborted) return;
      this.#live.delete(name);
      cancelTimer();
      // Has no effect once the start has resolved; before that, it is how the waiting caller
      // learns the reason.
      reject(new Error(reason));
      lifetime.abort();
      stopQuietly(realm);
    };
    const cancelTimer = this.#clock.after(readyTimeoutMs, () =>
      close(`Compute worker ${name} did not start within ${readyTimeoutMs / 1000}s`),
    );
    const gone = (error: string): void => {
      // A realm that ends because it was closed on purpose is not reported; `onGone` hears only of
      // ends that nobody here asked for.
      if (lifetime.signal.aborted) return;
      close();
      this.#options.onGone?.(name, error);
    };
    // Entered before the launcher runs, so that a second start of the name is refused and `stop`
    // can reach a worker that isn't ready yet.
    this.#live.set(name, { close });
    Promise.try(() => launcher.start(name, gone, lifetime.signal)).then(
      (started) => {
        // The realm came up after its launch was closed. `close` had no realm to stop then, so it
        // is stopped here, or it would run on unowned.
        if (lifetime.signal.aborted) return stopQuietly(started);
        realm = started;
        cancelTimer();
        resolve(null);
      },
      (error: unknown) => close(`Compute worker ${name} failed to start: ${pluginErrorText(error)}`),
    );
    return promise;
  }
}

function stopQuietly(realm: PluginComputeRealm | undefined): void {
  try {
    realm?.stop();
  } catch {
    // Its container is gone, and the realm with it.
  }
}
