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

interface HeldCallback {
  readonly call: (...args: unknown[]) => unknown;
  /** Set when nothing but the giver's end will end it. */
  giver?: string | undefined;
}

/** The functions of other plugins that one worker may call, each by a token that it was given. */
export class ServiceHostCallbacks {
  readonly #held = new Map<string, HeldCallback>();
  readonly #followed = new WeakSet<AbortSignal>();
  readonly #post: (message: PluginWireMessage) => void;
  readonly #report: (error: unknown) => void;

  constructor(post: (message: PluginWireMessage) => void, report: (error: unknown) => void) {
    this.#post = post;
    this.#report = report;
  }

  get size(): number {
    return this.#held.size;
  }

  /** With a giver it gives way to newer ones, as after `keepWhileRoom`. */
  hold(call: HeldCallback['call'], giver?: string): string {
    if (this.#held.size >= MAX_HOST_CALLBACKS && !this.#makeRoom()) {
      throw pluginMainServiceRefused('service_call_capacity_exceeded', 'The worker holds too many callbacks');
    }
    const id = mintPluginRefHandle();
    this.#held.set(id, { call, giver });
    return id;
  }

  /** For functions that came without a handle to close: the oldest of them give way to new ones. */
  keepWhileRoom(ids: Iterable<string>, giver: string, end?: AbortSignal): void {
    for (const id of ids) {
      const held = this.#held.get(id);
      if (held) held.giver = giver;
    }
    if (!end || this.#followed.has(end)) return;
    this.#followed.add(end);
    end.addEventListener('abort', () => this.forget(this.#givenBy().get(giver) ?? []), { once: true });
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
    const held = this.#held.get(id);
    if (!held) throw new Error('The subscription is no longer held');
    try {
      const value = (await held.call(...args)) ?? null;
      return isPluginWorkerRpcValue(value) ? clonePluginWorkerValue(value) : null;
    } catch (error) {
      this.#report(error);
      throw new Error('service_callback_failed', { cause: error });
    }
  }

  /** Takes from the giver with the most, so that nobody's loop ends what another still waits for. */
  #makeRoom(): boolean {
    const [most] = [...this.#givenBy().values()].toSorted((a, b) => b.length - a.length);
    return most !== undefined && this.#held.delete(most[0]!);
  }

  /** By giver, oldest first. */
  #givenBy(): Map<string, string[]> {
    const given = new Map<string, string[]>();
    for (const [id, { giver }] of this.#held) {
      if (giver === undefined) continue;
      const ids = given.get(giver);
      if (ids) ids.push(id);
      else given.set(giver, [id]);
    }
    return given;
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
