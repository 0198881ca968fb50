/*
 * Lets a worker call host-side functions that it knows only by token. A function enters the map
 * through `hold` and stays callable until `forget` or `dispose` removes it. When the worker names
 * a token in a message, `accept` looks the function up, and the result goes back through the post
 * port under the same request id.
 */
import { mintPluginRefHandle } from '#contracts/plugin-api/contracts/refs.ts';
import { pluginMainServiceRefused } from '#contracts/plugin-api/services/service-error.ts';
import { PLUGIN_WORKER_PROTOCOL_VERSION as protocol } from '#contracts/plugin-api/workers/limits.ts';
import { clonePluginWorkerValue, isPluginWorkerRpcValue } from '#contracts/plugin-api/workers/values.ts';
import type { PluginWireMessage } from '#core/shared/plugin-api/lanes/ports.ts';
import { MAX_HOST_CALLBACKS } from '../limits.ts';

type Callback = (...args: unknown[]) => unknown;

/** The functions of other plugins that one worker may call, each by a token that it was given. */
export class ServiceHostCallbacks {
  readonly #held = new Map<string, Callback>();
  readonly #post: (message: PluginWireMessage) => void;
  readonly #report: (error: unknown) => void;

  constructor(post: (message: PluginWireMessage) => void, report: (error: unknown) => void) {
    this.#post = post;
    this.#report = report;
  }

  get size(): number {
    return this.#held.size;
  }

  hold(callback: Callback): string {
    // The limit is tested before a token is minted, so a refused function leaves nothing behind.
    if (this.#held.size >= MAX_HOST_CALLBACKS) {
      throw pluginMainServiceRefused('service_call_capacity_exceeded', 'The worker holds too many callbacks');
    }
    const id = mintPluginRefHandle();
    this.#held.set(id, callback);
    return id;
  }

  forget(ids: Iterable<string>): void {
    for (const id of ids) this.#held.delete(id);
  }

  /** True for a call of such a function. It is always answered. */
  accept({ type, requestId, callbackId, args }: PluginWireMessage): boolean {
    if (type !== 'service-callback') return false;
    // The lookup happens before the call starts, so forgetting the token while the function runs
    // does not take its answer away.
    void this.#answer(requestId, this.#held.get(String(callbackId)), args as readonly unknown[]);
    return true;
  }

  dispose(): void {
    this.#held.clear();
  }

  async #answer(requestId: unknown, callback: Callback | undefined, args: readonly unknown[]): Promise<void> {
    const reply = { protocol, type: 'service-callback-result', requestId };
    let outcome: object = { ok: false, error: 'The subscription is no longer held' };
    try {
      if (callback) {
        const value = (await callback(...args)) ?? null;
        // A result that cannot travel becomes null instead of failing the call, as does undefined.
        outcome = { ok: true, value: isPluginWorkerRpcValue(value) ? clonePluginWorkerValue(value) : null };
      }
    } catch (error) {
      this.#report(error);
      // The worker sees this fixed code only; the error itself goes to the report port.
      outcome = { ok: false, error: 'service_callback_failed' };
    }
    try {
      this.#post({ ...reply, ...outcome });
    } catch (error) {
      this.#report(error);
    }
  }
}
