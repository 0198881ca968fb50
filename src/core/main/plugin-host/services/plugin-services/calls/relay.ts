/** The host's calls to one worker on behalf of other plugins. */
import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import { PLUGIN_SERVICE_CALL_TOTAL_MS } from '#contracts/plugin-api/contracts/service-names.ts';
import { pluginMainServiceRefused } from '#contracts/plugin-api/services/service-error.ts';
import { PLUGIN_WORKER_PROTOCOL_VERSION as protocol } from '#contracts/plugin-api/workers/limits.ts';
import { clonePluginWorkerValue } from '#contracts/plugin-api/workers/values.ts';
import type { Clock } from '#core/shared/lifecycle/clock.ts';
import { WorkerServiceDispatchTurn } from '#core/shared/plugin-api/lanes/dispatch-turn.ts';
import { PluginLaneExhaustedError } from '#core/shared/plugin-api/lanes/host/contract.ts';
import type { PluginWireMessage } from '#core/shared/plugin-api/lanes/ports.ts';
import { keepNewest } from '#core/shared/plugin-api/lanes/recent.ts';
import type { PluginDataPlaneSession } from '../../../runtime/broker/contract.ts';
import type {
  RelayCall,
  RelayInvocation,
  ServiceDispatchRequest,
} from '#core/shared/plugin-api/services/calls/invocation.ts';
import { MAX_LATE_ANSWERS } from '../limits.ts';
import { ProviderAnsweredFailure } from '#core/shared/plugin-api/services/calls/refusals.ts';

export interface ServiceRelayPorts {
  readonly session: Pick<PluginDataPlaneSession, 'generation' | 'post' | 'retire' | 'run'>;
  readonly clock: Clock;
  readonly reportFailure: (error: unknown) => void;
}

/**
 * The two ends of the promise that one `#request` waits on.
 */
interface Pending {
  resolve(value: unknown): void;
  reject(error: Error): void;
}

/**
 * The message names of each kind of call. The prefix opens the request id and tells this relay's
 * replies from others: the third request of generation 4 is `main-service:4:3` if it invokes a
 * service. Neither prefix begins with the other, so the kinds stay apart.
 */
const KINDS = {
  'invoke-service': { prefix: 'main-service:', reply: 'service-result', cancel: 'cancel-service' },
  'invoke-callback': {
    prefix: 'main-service-callback:',
    reply: 'service-provider-callback-result',
    cancel: 'cancel-callback',
  },
} as const;
const REPLIES: ReadonlySet<string> = new Set(Object.values(KINDS).map(({ reply }) => reply));

export class ServiceWorkerRelay {
  readonly #ports: ServiceRelayPorts;
  readonly #pending = new Map<string, Pending>();
  /**
   * Cleanup for calls that were given up after posting, run if the worker answers after all.
   */
  readonly #late = new Map<string, (value: unknown) => unknown>();
  #sequence = 0;
  #disposed = false;

  constructor(ports: ServiceRelayPorts) {
    this.#ports = ports;
  }

  get active(): number {
    return this.#pending.size;
  }

  invoke(
    name: string,
    version: number,
    operation: string,
    args: readonly unknown[],
    options: RelayInvocation = {},
  ): Promise<unknown> {
    // The named members go to the worker in the message. What remains, such as the signal,
    // deadline and hooks, steers the request on the host's side.
    const { consumerVersion, serviceCall, caller, idempotencyKey, apiHandle, maxHandles, ...call } = options;
    const members = { consumerVersion, serviceCall, caller, idempotencyKey, apiHandle, maxHandles };
    // Members that were not given are left out, rather than sent as undefined.
    const given = Object.fromEntries(Object.entries(members).filter(([, value]) => value !== undefined));
    return this.#request('invoke-service', { ...given, name, version, operation, args }, call);
  }

  /** Calls a function that the worker has handed out. */
  callback(callbackId: string, args: readonly unknown[], call: RelayCall = {}): Promise<unknown> {
    return this.#request('invoke-callback', { callbackId, args }, call);
  }

  adoptHandle({ handle, revision }: PluginRef): void {
    this.#post({ protocol, type: 'service-handle-adopt', ref: { handle, revision } });
  }

  /** True for a reply to a call of this relay's, whoever still waits for it. */
  accept(message: PluginWireMessage): boolean {
    const { type, requestId, ok, value, error } = message;
    if (!REPLIES.has(type) || typeof requestId !== 'string') return false;
    // A reply of a known type under a foreign prefix is declined, so that another receiver can
    // take it.
    if (!Object.values(KINDS).some(({ prefix }) => requestId.startsWith(prefix))) return false;
    const pending = this.#pending.get(requestId);
    if (pending) {
      // Anything but exactly true counts as a failure that the provider answered.
      if (ok === true) pending.resolve(value);
      else pending.reject(new ProviderAnsweredFailure(String(error)));
      return true;
    }
    const late = this.#late.get(requestId);
    // Removed before it runs, so a repeated answer triggers no second cleanup. A late failure runs
    // none, and a reply that nobody knows any more is still accepted.
    this.#late.delete(requestId);
    if (late && ok === true) Promise.try(late, value).catch(this.#ports.reportFailure);
    return true;
  }

  dispose(): void {
    // Set first, so that nothing more is posted to the ended worker. The pending entries are only
    // rejected here; each `#request` removes its own in `finally`.
    this.#disposed = true;
    this.#late.clear();
    for (const { reject } of this.#pending.values()) reject(workerEnded());
  }

  async #request(
    type: keyof typeof KINDS,
    members: Readonly<Record<string, unknown>> & { readonly args: readonly unknown[] },
    { signal, deadlineAt, onDispatched, prepareDispatch, onLate }: RelayCall,
  ): Promise<unknown> {
    // From this check to the abort listener below nothing is awaited, so an abort cannot slip in
    // between unnoticed.
    signal?.throwIfAborted();
    if (this.#disposed) throw workerEnded();
    const { session, clock, reportFailure } = this.#ports;
    const { prefix, cancel } = KINDS[type];
    const requestId = `${prefix}${session.generation}:${++this.#sequence}`;
    const request = { type, requestId, deadlineAt: deadlineAt ?? clock.now() + PLUGIN_SERVICE_CALL_TOTAL_MS };
    const turn = new WorkerServiceDispatchTurn<ServiceDispatchRequest>(
      { prepareDispatch, reportDispatchFailure: reportFailure, clock },
      request,
    );
    const { promise, resolve, reject } = Promise.withResolvers<unknown>();
    // Tells whether the worker may know of the call. One given up earlier needs no cancel message
    // and no late cleanup.
    let isPosted = false;
    const giveUp = (reason: Error): void => {
      if (!this.#pending.delete(requestId)) return;
      if (isPosted && !this.#disposed) {
        // Stored before the cancel goes out, because an answer may already be on its way.
        // `keepNewest` bounds how many such handlers wait.
        if (onLate) keepNewest(this.#late.set(requestId, onLate), MAX_LATE_ANSWERS);
        this.#post({ protocol, type: cancel, requestId });
        session.retire(type, requestId);
      }
      reject(reason);
    };
    const aborted = (): void => giveUp(signal?.reason as Error);
    const timedOut = (): void =>
      giveUp(pluginMainServiceRefused('service_operation_timeout', 'Service operation timed out'));
    const post = (): void => {
      // The lanes refuse a message that holds one object twice.
      const message = { protocol, type, requestId, ...members, args: clonePluginWorkerValue(members.args) };
      try {
        session.run(() =>
          session.post(message, { transferred: onDispatched, inWindow: prepareDispatch !== undefined }),
        );
        isPosted = true;
      } catch (error) {
        // A full lane is a refusal for lack of room and is not reported. Any other failure to post
        // is reported, and the caller sees it as an ended provider.
        if (error instanceof PluginLaneExhaustedError) throw noRoom();
        reportFailure(error);
        throw workerEnded();
      }
    };
    signal?.addEventListener('abort', aborted, { once: true });
    // A caller with a signal keeps the time itself.
    const leftMs = Math.max(0, request.deadlineAt - clock.now());
    const stopTimer = signal ? undefined : clock.after(leftMs, timedOut, { background: true });
    // The entry must stand before the turn runs, since a reply without one would be taken for a
    // late answer and the caller would go on waiting.
    this.#pending.set(requestId, { resolve, reject });
    turn.run(post, reject);
    try {
      const value = await promise;
      // The turn is closed before the value is handed on. If closing fails, the call fails too and
      // the turn is abandoned.
      await turn.close();
      return value;
    } catch (error) {
      turn.abandon();
      throw error;
    } finally {
      this.#pending.delete(requestId);
      stopTimer?.();
      signal?.removeEventListener('abort', aborted);
    }
  }

  #post(message: PluginWireMessage): void {
    const { session, reportFailure } = this.#ports;
    if (this.#disposed) return;
    // Used for cancel and adopt notices, which no caller waits for. A failure is reported instead
    // of thrown, so that `giveUp` still gets to reject its call.
    try {
      session.run(() => session.post(message));
    } catch (error) {
      reportFailure(error);
    }
  }
}

function noRoom(): Error {
  return pluginMainServiceRefused('service_call_capacity_exceeded', 'The provider has no room for another call');
}

function workerEnded(): Error {
  return pluginMainServiceRefused('service_provider_unavailable', 'The service provider ended');
}
