/*
 * Takes a worker's broker call from its arrival to its answer. `call` sorts out cancelled,
 * repeated and unsupported requests, `#admit` takes a slot and counts the call, and `#run` awaits
 * the broker and answers through `#deliver` or `#refuse`. Both end in `#answer`, which spends the
 * request id. The windows, slots, cancel marks and epoch live in the public `calls`; the marks and
 * the epoch are set outside this class, so `#run` checks them again after its await.
 */
import { isBrokerCallCode } from '#contracts/plugin-api/workers/broker-results.ts';
import { PLUGIN_LANE_LIMITS } from '#contracts/plugin-api/workers/lanes/limits.ts';
import type { PluginMessage } from '#contracts/plugin-api/workers/messages/table.ts';
import { pluginBrokerCallPolicy } from '#contracts/plugin-api/workers/methods/table.ts';
import { PLUGIN_NOTIFICATION_METHODS } from '#contracts/plugin-api/workers/methods/window.ts';
import { isPluginWorkerRpcValue } from '#contracts/plugin-api/workers/values.ts';
import type { Clock } from '#core/shared/lifecycle/clock.ts';
import { PLUGIN_BROKER_ADMISSION_LIMITS } from '#core/shared/plugin-api/failures/limits.ts';
import type { PluginCallTokenLedger } from '#core/shared/plugin-api/failures/token-ledger.ts';
import { isPluginBrokerPiece, pluginBrokerWorkload } from '#core/shared/plugin-api/lanes/broker-workloads.ts';
import { pluginErrorText } from '#core/shared/plugin-api/workers/error-text.ts';
import {
  type BrokerFlightResult,
  MAX_BROKER_CALLS_PER_MINUTE,
  MAX_NOTIFICATIONS_PER_MINUTE,
  PluginWorkerBrokerCalls,
} from '../broker/broker-calls.ts';
import type { PluginWorkerRuntimeOptions } from './contract.ts';

export interface PluginBrokerTrafficPorts {
  readonly clock: Clock;
  readonly tokens: PluginCallTokenLedger;
  /** The methods that this window serves. */
  readonly wire: readonly string[];
  /** Throws when the message can't be sent. */
  post(message: object): void;
  protocolFailure(error: Error): void;
}

type BrokerCall = PluginMessage<'broker-call'>;

/** The file system's own texts begin with their code and name the host's path: a plugin learns the code alone. */
function withoutPath(text: string, code: unknown): string {
  // With the code ENOENT, "ENOENT: no such file, open '/a/b'" becomes "ENOENT". A code with
  // lower-case letters, or one that the text doesn't begin with, leaves the text whole.
  return typeof code === 'string' && /^E[A-Z0-9]+$/.test(code) && text.startsWith(`${code}: `) ? code : text;
}

/** Admits a worker's broker calls by its windows, runs each under its deadline, and answers each once. */
export class PluginBrokerTraffic {
  readonly calls: PluginWorkerBrokerCalls;
  readonly #options: PluginWorkerRuntimeOptions;
  readonly #ports: PluginBrokerTrafficPorts;
  readonly #wire: ReadonlySet<string>;

  constructor(options: PluginWorkerRuntimeOptions, ports: PluginBrokerTrafficPorts) {
    this.#options = options;
    this.#ports = ports;
    this.#wire = new Set(ports.wire);
    this.calls = new PluginWorkerBrokerCalls({ tokens: ports.tokens, clock: ports.clock, options: () => options });
  }

  call(call: BrokerCall): void {
    const { requestId, method } = call;
    const { tokens } = this.#ports;
    // Its cancel came first, and has been acknowledged: nobody waits for an answer.
    if (this.calls.cancelledEarly.delete(requestId)) return tokens.spend(requestId);
    // An id stays used after its call was answered. This is a protocol failure, not a refusal,
    // because an answer under that id could be taken for the first call's.
    if (this.calls.brokerRequests.has(requestId) || tokens.isSpent(requestId)) {
      return this.#ports.protocolFailure(new Error(`Plugin worker reused a broker request id: ${requestId}`));
    }
    // The policy is looked up only for methods this window serves; the others are answered like
    // unknown ones.
    const policy = this.#wire.has(method) ? pluginBrokerCallPolicy(method) : null;
    const { broker } = this.#options;
    if (!policy || !broker) {
      return this.#refuse(requestId, { message: `method_unsupported: ${method}`, code: 'method_unsupported' });
    }
    const refusal = this.#admit(call);
    // Not awaited: calls run side by side, and each answers when it is done.
    if (refusal === null) return void this.#run(call, broker, policy.deadlineMs);
    // The answer spends the id, so a retry needs a new one.
    this.#refuse(requestId, { message: refusal });
    this.#options.onBudgetRefused?.(refusal);
  }

  /** Answers why not, or takes the call's slot and its place in the minute. */
  #admit({ requestId, method, args, invocationId }: BrokerCall): string | null {
    const { calls } = this;
    const now = this.#ports.clock.now();
    const workload = pluginBrokerWorkload(method, args, invocationId);
    const isPiece = isPluginBrokerPiece(method);
    // The windows this call counts in. A piece skips the first two, and an interactive call skips
    // the background one. A notification method that is neither counts in all three.
    const windows = [
      !isPiece && { window: calls.brokerCalls, name: 'Broker call', limit: MAX_BROKER_CALLS_PER_MINUTE },
      !isPiece &&
        workload !== 'interactive' && {
          window: calls.backgroundCalls,
          name: 'Background call',
          limit: PLUGIN_BROKER_ADMISSION_LIMITS.backgroundCallsPerMinute,
        },
      PLUGIN_NOTIFICATION_METHODS.includes(method) && {
        window: calls.notifications,
        name: 'Notification',
        limit: MAX_NOTIFICATIONS_PER_MINUTE,
      },
    ].filter((row) => row !== false);
    // All that can refuse comes before the counting below. A refused call so uses up no place in a
    // window, and the slot, taken last, never has to be given back here.
    const full = windows.find(({ window }) => window.isFull(now));
    if (full) return `${full.name} rate limit reached (${full.limit} per minute; busiest: ${calls.topMethods()})`;
    if (!calls.workloads.admit(requestId, workload, PLUGIN_LANE_LIMITS.reserveSlots)) {
      return `Too many broker calls in flight (${calls.active}; refused: ${method})`;
    }
    for (const { window } of windows) window.admit(now);
    calls.admitMethod(method);
    calls.brokerRequests.add(requestId);
    return null;
  }

  async #run(call: BrokerCall, broker: NonNullable<PluginWorkerRuntimeOptions['broker']>, ms: number): Promise<void> {
    const { requestId, method, args, invocationId } = call;
    const { calls } = this;
    const { epoch } = calls;
    // `allSettled` turns a failure into a value, so the bookkeeping below runs for both outcomes.
    // The deadline is a point in time: a call started at 5000 with 30000 ms ends at 35000. An
    // undefined result becomes null.
    const [outcome] = await Promise.allSettled([
      calls.flights.run<BrokerFlightResult>(requestId, this.#ports.clock.now() + ms, async (effect) => ({
        value: (await broker.call(method, args, invocationId, effect)) ?? null,
        serviceResult: method.startsWith('services.'),
      })),
    ]);
    // `delete` both reads and clears the cancel mark. In a later epoch it isn't reached, so a mark
    // of the new epoch under the same id stays. A call that nobody awaits leaves its id and slot
    // alone here.
    const isAwaited = calls.epoch === epoch && !calls.cancelled.delete(requestId);
    if (isAwaited) {
      calls.brokerRequests.delete(requestId);
      calls.workloads.release(requestId);
    }
    if (outcome.status === 'rejected') {
      const { code } = (outcome.reason ?? {}) as { code?: unknown };
      // A failure that nobody awaits is dropped without an answer.
      if (isAwaited) this.#refuse(requestId, { message: withoutPath(pluginErrorText(outcome.reason), code), code });
      return;
    }
    const { value, serviceResult } = outcome.value;
    const isDelivered = isAwaited && this.#deliver(call, value);
    // Only results of `services.` methods go on from here. They are reported even when the call
    // was cancelled, so the options learn whether the plugin got the value.
    if (!serviceResult || !isPluginWorkerRpcValue(value)) return;
    if (isDelivered) this.#options.onDeliveredServiceResult?.(value);
    else this.#options.onUndeliveredServiceResult?.(value);
  }

  /**
   * False means that the worker didn't get the value. When `post` throws, the same request is
   * refused instead, so the worker isn't left waiting.
   */
  #deliver({ requestId, method }: BrokerCall, value: unknown): boolean {
    try {
      this.#answer(requestId, { ok: true, value });
      return true;
    } catch (error) {
      this.#refuse(requestId, { message: `The result of ${method} can't be delivered: ${pluginErrorText(error)}` });
      return false;
    }
  }

  #refuse(requestId: string, { message, code }: { readonly message: string; readonly code?: unknown }): void {
    // A code outside the contract is left out, and the plugin gets the text alone.
    const isKnown = code === 'method_unsupported' || isBrokerCallCode(code);
    try {
      this.#answer(requestId, { ok: false, error: pluginErrorText(message), ...(isKnown && { code }) });
    } catch (error) {
      // A refusal is the last answer there is, so a failure to send it is logged and not thrown
      // on.
      console.warn(`[plugin ${this.#options.plugin.id}] a refusal was not sent:`, error);
    }
  }

  #answer(requestId: string, members: object): void {
    // Spent before the post, so the id counts as used even if the post throws. The refusal that
    // follows a failed delivery spends it a second time.
    this.#ports.tokens.spend(requestId);
    this.#ports.post({ protocol: 3, type: 'broker-result', requestId, ...members });
  }
}
