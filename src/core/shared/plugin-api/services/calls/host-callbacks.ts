import { mintPluginRefHandle } from '#contracts/plugin-api/contracts/refs.ts';
import { pluginMainServiceRefused } from '#contracts/plugin-api/services/service-error.ts';
import { PLUGIN_WORKER_PROTOCOL_VERSION as protocol } from '#contracts/plugin-api/workers/limits.ts';
import {
  clonePluginWorkerValue,
  isPluginWorkerRpcValue,
  type PluginWorkerValue,
} from '#contracts/plugin-api/workers/values.ts';
import type { PluginWireMessage } from '#core/shared/plugin-api/lanes/ports.ts';
import { MAX_HOST_CALLBACKS } from './limits.ts';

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
    void this.#answer(requestId, String(callbackId), args as readonly unknown[]);
    return true;
  }

  dispose(): void {
    this.#held.clear();
  }

  /** What the function answers, as data. Fails in words that a worker may read. */
  async call(id: string, args: readonly unknown[]): Promise<PluginWorkerValue> {
    const callback = this.#held.get(id);
    if (!callback) throw new Error('The subscription is no longer held');
    try {
      const value = (await callback(...args)) ?? null;
      return isPluginWorkerRpcValue(value) ? clonePluginWorkerValue(value) : null;
    } catch (error) {
      this.#report(error);
      throw new Error('service_callback_failed', { cause: error });
    }
  }

  async #answer(requestId: unknown, id: string, args: readonly unknown[]): Promise<void> {
    const reply = { protocol, type: 'service-callback-result', requestId };
    const outcome = await this.call(id, args).then(
      (value) => ({ ok: true, value }),
      ({ message }: Error) => ({ ok: false, error: message }),
    );
    try {
      this.#post({ ...reply, ...outcome });
    } catch (error) {
      this.#report(error);
    }
  }
}
