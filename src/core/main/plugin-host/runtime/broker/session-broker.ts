/*
 * Admits a worker's broker calls for one session, runs those that have a host operation and posts
 * their answers. A call goes from accept through the denial, id, rate, policy and workload checks
 * into a flight with a deadline, and its authority is checked both before and after the operation.
 * The map of wanted requests decides who answers: a call that is no longer in it gets no post, and
 * its value is released instead. Ids are spent as calls end or are refused, so one that comes back
 * counts as a protocol failure.
 */
import { ACTION_CONTEXT_CONSUMED_REFUSAL } from '#contracts/plugin-api/contracts/action-slots.ts';
import type { PluginTrustTier } from '#contracts/plugin-api/contracts/identity.ts';
import { PluginMainServiceDeclaredFailure } from '#contracts/plugin-api/services/service-error.ts';
import { PLUGIN_FILE_EDITOR_CODES } from '#contracts/plugin-api/workers/argument-primitives/file-editor.ts';
import { BROKER_CALL_CODES, isBrokerCallCode } from '#contracts/plugin-api/workers/broker-results.ts';
import { BrokerCallFlights, type BrokerCallEffect } from '#contracts/plugin-api/workers/lanes/call-flights.ts';
import { pluginLaneBrokerCallCapacity } from '#contracts/plugin-api/workers/lanes/grants.ts';
import { PLUGIN_LANE_CODES, PLUGIN_LANE_LIMITS } from '#contracts/plugin-api/workers/lanes/limits.ts';
import {
  PLUGIN_WORKER_LIMITS,
  PLUGIN_WORKER_PROTOCOL_VERSION as protocol,
} from '#contracts/plugin-api/workers/limits.ts';
import { isPluginWorkerClientMessage, type PluginMessage } from '#contracts/plugin-api/workers/messages/table.ts';
import {
  isPluginWorkerBrokerCall,
  pluginBrokerCallPolicy,
  pluginWorkerMethodRefusal,
} from '#contracts/plugin-api/workers/methods/table.ts';
import { isPluginWorkerRpcValue } from '#contracts/plugin-api/workers/values.ts';
import { BoundaryError } from '#contracts/shared/boundary/envelope.ts';
import type { Clock } from '#core/shared/lifecycle/clock.ts';
import { PLUGIN_BROKER_ADMISSION_LIMITS } from '#core/shared/plugin-api/failures/limits.ts';
import { MinuteWindow } from '#core/shared/plugin-api/failures/minute-window.ts';
import { PluginCallTokenLedger } from '#core/shared/plugin-api/failures/token-ledger.ts';
import {
  isPluginBrokerPiece,
  pluginBrokerWorkload,
  PluginBrokerWorkloadBudget,
} from '#core/shared/plugin-api/lanes/broker-workloads.ts';
import { remember } from '#core/shared/plugin-api/lanes/recent.ts';
import {
  assertPluginCallCurrent,
  type PluginCallActor,
  type PluginHostOperation,
  type PluginSessionBinding,
  type PluginSessionLink,
} from './contract.ts';

/**
 * The answer for an error that has no text or code fit for the worker.
 */
export const PLUGIN_BROKER_FAILED = 'plugin_broker_failed';
/**
 * Sent when the method has no policy, is refused for this tier or these capabilities, or has
 * arguments that don't fit it.
 */
const PLUGIN_BROKER_REFUSED = 'plugin_broker_refused';
/**
 * Codes that may be sent to the worker as they stand.
 */
const PUBLIC_CODES: ReadonlySet<unknown> = new Set([
  ...Object.values(BROKER_CALL_CODES),
  ...PLUGIN_FILE_EDITOR_CODES,
  ACTION_CONTEXT_CONSUMED_REFUSAL,
]);

type BrokerCall = PluginMessage<'broker-call'>;

export interface PluginMainBrokerPorts
  extends
    Required<Pick<PluginSessionBinding, 'bind' | 'onUndeliveredResult'>>,
    Pick<PluginSessionBinding, 'onDeliveredResult' | 'failureCode'>,
    Pick<PluginSessionLink, 'post'> {
  readonly clock: Clock;
  readonly tier: PluginTrustTier;
  readonly capabilities: readonly string[];
  /** The session's grant toward the worker. */
  readonly responseGrant: number;
  /**
   * The actor must carry the very signal of the effect it was given, or the call fails before its
   * operation runs.
   */
  authority(effect: BrokerCallEffect, invocationId?: string): PluginCallActor;
  assertInvocation(invocationId: string | undefined, method: string): void;
  /** What to answer a call with that needs what the person has denied the plugin; null when it needs nothing such. */
  denial(method: string): string | null;
  protocolFailure(error: Error): void;
  /**
   * Runs inside catch blocks, among them the one in #attempt, so an implementation that throws
   * would break through them.
   */
  reportFailure(error: unknown): void;
}

/** A capability was denied while the call ran. */
class PluginCallDenied extends Error {}

/**
 * Refuses every call of one session that the person's decisions don't allow, whoever would serve it, and serves those
 * that are bound to the host. Each gets one answer, unless the worker cancels it.
 */
export class PluginMainSessionBroker {
  readonly #ports: PluginMainBrokerPorts;
  readonly #workloads = new PluginBrokerWorkloadBudget();
  readonly #rate = new MinuteWindow(PLUGIN_BROKER_ADMISSION_LIMITS.callsPerMinute);
  /**
   * Work that isn't interactive counts here and in the general window too.
   */
  readonly #backgroundRate = new MinuteWindow(PLUGIN_BROKER_ADMISSION_LIMITS.backgroundCallsPerMinute);
  /**
   * Ids that were answered, refused or cancelled and may not come again.
   */
  readonly #tokens = new PluginCallTokenLedger();
  /** The calls whose answer is still wanted. */
  readonly #requests = new Map<string, BrokerCall>();
  /**
   * Ids whose cancel overtook the call itself.
   */
  readonly #cancelledEarly = new Set<string>();
  readonly #flights: BrokerCallFlights;
  #closed = false;

  constructor(ports: PluginMainBrokerPorts) {
    this.#ports = ports;
    this.#flights = new BrokerCallFlights({
      clock: ports.clock,
      // A value that comes after its flight has ended goes to the same port as one that could not
      // be posted.
      onLateResult: (value) => ports.onUndeliveredResult(value),
      onCleanupError: (error) => ports.reportFailure(error),
    });
  }

  get active(): number {
    return this.#requests.size;
  }

  get livenessDeadlineAt(): number | null {
    return this.#flights.livenessDeadlineAt;
  }

  /** False leaves the call to the window. */
  accept(message: unknown): boolean {
    // Claims the message, so that after disposal no call is passed on to the window.
    if (this.#closed) return true;
    if (!isPluginWorkerClientMessage(message) || message.type !== 'broker-call') {
      this.#ports.protocolFailure(new Error('MAIN broker received an invalid call'));
      return true;
    }
    const { requestId, method } = message;
    // Asked before the binding, so a denied method is refused here even if the window would have
    // served it.
    const denial = this.#ports.denial(method);
    if (denial !== null) {
      if (this.#isNew(requestId)) this.#refuse(requestId, denial);
      return true;
    }
    const operation = this.#ports.bind(method);
    // The id is looked at just for calls that are served here. A reused or already cancelled id
    // still returns true, because the call is not the window's.
    if (operation && this.#isNew(requestId)) this.#start(message, operation);
    return Boolean(operation);
  }

  /** The worker's own cancel, which has its answer on the control lane. */
  cancel(requestId: string): void {
    if (this.#closed || this.#tokens.isSpent(requestId)) return;
    // The call hasn't been taken up here yet; the note lets #isNew drop it when it arrives.
    if (!this.#requests.has(requestId)) return remember(this.#cancelledEarly, requestId, PLUGIN_LANE_LIMITS.tombstones);
    // Finishing comes first, so when the flight then fails, #run finds the call unwanted and posts
    // no second answer.
    this.#finish(requestId);
    this.#flights.cancel(requestId);
  }

  /** The worker still waits for these calls, so each is answered as cancelled. */
  cancelInvocation(invocationId: string): void {
    for (const [requestId, call] of this.#requests) {
      // Leaves the request in the map, unlike cancel, so #run still posts the cancelled failure
      // and does the finishing itself.
      if (call.invocationId === invocationId) this.#flights.cancel(requestId);
    }
  }

  dispose(): void {
    if (this.#closed) return;
    this.#closed = true;
    // With the requests gone, whatever is still running counts as unwanted: its value is released
    // and its error is not posted.
    for (const books of [this.#requests, this.#workloads, this.#cancelledEarly, this.#tokens]) books.clear();
    this.#rate.reset();
    this.#backgroundRate.reset();
    this.#flights.dispose();
  }

  /** False for a call that was cancelled before it came, and for one whose id was used before. */
  #isNew(requestId: string): boolean {
    // The delete both tests and uses up the note. The id is spent, so sending the call once more
    // is a protocol failure.
    if (this.#cancelledEarly.delete(requestId)) {
      this.#tokens.spend(requestId);
      return false;
    }
    const isUsed = this.#requests.has(requestId) || this.#tokens.isSpent(requestId);
    if (isUsed) this.#ports.protocolFailure(new Error('Plugin worker reused a MAIN broker request id'));
    return !isUsed;
  }

  #refuse(requestId: string, error: string): void {
    // A refused id is spent as well, so the worker needs a new one to try again.
    this.#tokens.spend(requestId);
    this.#postFailure(requestId, error);
  }

  #start(call: BrokerCall, operation: PluginHostOperation): void {
    const { requestId, method, args, invocationId } = call;
    const { clock, tier, capabilities, responseGrant } = this.#ports;
    const refuse = (error: string): void => this.#refuse(requestId, error);
    const now = clock.now();
    const workload = pluginBrokerWorkload(method, args, invocationId);
    // Pieces count in no window, interactive calls in one and other work in both.
    const windows = isPluginBrokerPiece(method)
      ? []
      : workload === 'interactive'
        ? [this.#rate]
        : [this.#rate, this.#backgroundRate];
    // This only looks. The windows are charged after all checks have passed, so a refused call
    // takes nothing from the minute's allowance.
    if (windows.some((window) => window.isFull(now))) return refuse(PLUGIN_LANE_CODES.queueExhausted);
    const policy = pluginBrokerCallPolicy(method);
    if (!policy || pluginWorkerMethodRefusal(method, tier, capabilities) || !isPluginWorkerBrokerCall(method, args)) {
      return refuse(PLUGIN_BROKER_REFUSED);
    }
    // Last of the checks because it takes a place, which #finish gives back. A refusal after this
    // point would have to release it.
    if (!this.#workloads.admit(requestId, workload, pluginLaneBrokerCallCapacity(responseGrant))) {
      return refuse(PLUGIN_LANE_CODES.queueExhausted);
    }
    for (const window of windows) window.admit(now);
    this.#requests.set(requestId, call);
    // Measured from the time read at the start. A policy of 30000 ms for a call admitted at 1000
    // ends it at 31000.
    void this.#run(call, operation, now + policy.deadlineMs);
  }

  async #run(call: BrokerCall, operation: PluginHostOperation, deadlineAt: number): Promise<void> {
    const { requestId } = call;
    // Compares the call object, so the answer belongs to this very request and not merely to its
    // id.
    const isWanted = (): boolean => this.#requests.get(requestId) === call;
    try {
      const value = await this.#flights.run(requestId, deadlineAt, (effect) => this.#perform(call, operation, effect));
      if (isWanted()) this.#postValue(requestId, value);
      else this.#release(value);
    } catch (error) {
      if (!isWanted()) return;
      const code: unknown = (error as { readonly code?: unknown } | null)?.code;
      // A cancel is an expected end and isn't reported, but the worker still gets its failure.
      if (code !== BROKER_CALL_CODES.cancelled) this.#ports.reportFailure(error);
      this.#postFailure(requestId, this.#safeFailure(error, code), code);
    } finally {
      // After the worker's own cancel or a disposal the books are already settled, so there is
      // nothing left to finish.
      if (isWanted()) this.#finish(requestId);
    }
  }

  async #perform(call: BrokerCall, operation: PluginHostOperation, effect: BrokerCallEffect): Promise<unknown> {
    const granted = this.#ports.authority(effect, call.invocationId);
    // With another signal, the operation would not notice that its flight was cancelled or had run
    // out of time.
    if (granted.signal !== effect.signal) throw new Error('MAIN broker authority lost its cancellation signal');
    const actor: PluginCallActor = Object.freeze({
      ...granted,
      // A family asks this after every wait, and so the person's decisions too.
      assertCurrent: () => {
        granted.assertCurrent();
        const denial = this.#ports.denial(call.method);
        if (denial !== null) throw new PluginCallDenied(denial);
      },
    });
    const assertAllowed = (): void => {
      assertPluginCallCurrent(actor);
      this.#ports.assertInvocation(call.invocationId, call.method);
    };
    assertAllowed();
    // An operation that returns nothing answers with null, so the value is never undefined.
    const value = (await operation(actor, call.args)) ?? null;
    try {
      // The session, the invocation or a permission may have changed during the wait. The value is
      // then released before the error goes on, since nobody else holds it.
      assertAllowed();
    } catch (error) {
      this.#release(value);
      throw error;
    }
    return value;
  }

  #postValue(requestId: string, value: unknown): void {
    try {
      if (!isPluginWorkerRpcValue(value)) throw new Error('MAIN broker returned invalid data');
      this.#ports.post(
        { protocol, type: 'broker-result', requestId, ok: true, value },
        {
          // Wrapped so that an error in the delivery callback is reported and not thrown into the
          // port's post.
          transferred: () => this.#attempt(() => this.#ports.onDeliveredResult?.(value)),
          discarded: () => this.#release(value),
        },
      );
    } catch (error) {
      // Covers invalid data as well as a post that throws. #run then sends a failure for the same
      // request, and does not release the value again.
      this.#release(value);
      throw error;
    }
  }

  #postFailure(requestId: string, error: string, code?: unknown): void {
    const failure = { protocol, type: 'broker-result', requestId, ok: false, error };
    // #run calls this from its catch block and nobody awaits #run, so an error thrown by the post
    // would become an unhandled rejection.
    this.#attempt(() => this.#ports.post(isBrokerCallCode(code) ? { ...failure, code } : failure));
  }

  /** An error's own text may hold a path or a secret. */
  #safeFailure(error: unknown, code: unknown): string {
    // The first match wins, from the most specific source to the general one. A plain Error
    // without a code, for which the port's failureCode gives nothing, ends as
    // PLUGIN_BROKER_FAILED.
    if (error instanceof PluginCallDenied) return error.message;
    const known = this.#attempt(() => this.#ports.failureCode?.(error));
    if (known) return known;
    if (error instanceof BoundaryError) return error.envelope.message.slice(0, PLUGIN_WORKER_LIMITS.errorLength);
    if (error instanceof PluginMainServiceDeclaredFailure) return error.code;
    return PUBLIC_CODES.has(code) ? (code as string) : PLUGIN_BROKER_FAILED;
  }

  #finish(requestId: string): void {
    // Ends the call in all three books together; leaving out the workload would keep its place
    // taken.
    this.#requests.delete(requestId);
    this.#workloads.release(requestId);
    this.#tokens.spend(requestId);
  }

  #release(value: unknown): void {
    this.#attempt(() => this.#ports.onUndeliveredResult(value));
  }

  #attempt<Answer>(step: () => Answer): Answer | undefined {
    try {
      return step();
    } catch (error) {
      // Reports the error and yields undefined, which callers treat as no answer.
      this.#ports.reportFailure(error);
      return undefined;
    }
  }
}
