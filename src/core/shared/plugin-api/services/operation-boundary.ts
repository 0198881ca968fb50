/** Holds one operation of a service to its contract while a call of it runs. */
import type { PluginServiceEvent, PluginServiceOperation } from '#contracts/plugin-api/services/operation.ts';
import {
  hasOnlyKeys,
  isNonEmptyString,
  isRecord,
} from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import {
  adaptLegacyOperationResult,
  type BoundaryCategory,
  BoundaryCompatibilityError,
  BoundaryError,
  type BoundaryReport,
  createBoundaryCorrelationId,
  serializeBoundaryFailure,
} from '#contracts/shared/boundary/index.ts';
import { utf8Length } from '#contracts/shared/json/utf8.ts';
import { type Clock, systemClock } from '../../lifecycle/clock.ts';
import type { PluginServiceLifetime } from './lifetime.ts';

/** Of a plugin's id or the path of an API's member. */
const MAX_INVOCATION_TEXT = 512;

type Call = (...args: unknown[]) => unknown;

export interface ServiceBoundaryPorts {
  readonly diagnostic?: ((report: BoundaryReport) => void) | undefined;
  /** The provider's. */
  readonly lifetime?: Pick<PluginServiceLifetime, 'isActive' | 'onRevoke'> | undefined;
  /** Only false leaves a failed result of the older form as the provider gave it. */
  readonly v1ResultConvention?: boolean | undefined;
  /**
   * Only settleAsync reads it, to schedule the timeout; systemClock stands in when it is absent.
   */
  readonly clock?: Clock | undefined;
}

/** One for each call. Once it has ended, the call's events are refused. */
export interface ServiceEventLifetime {
  /**
   * In these functions it only ever goes from true to false, when settleAsync fails. The callbacks
   * made by wrapEvents read it at each delivery, so both must be given the same object.
   */
  active: boolean;
}

/** Who invokes a function of a provider. */
export interface ServiceInvocationIdentity {
  readonly kind: 'plugin';
  readonly principalId: string;
  /** The path of the member that was called. */
  readonly entrypoint: string;
}

/**
 * Builds a new frozen identity instead of passing the input on, so later changes to the caller's
 * object can't alter it. Anything but a record with these keys, the kind 'plugin' and two
 * non-empty texts within the limit gives null, not an error.
 */
export function normalizeInvocation(value: unknown): ServiceInvocationIdentity | null {
  if (!isRecord(value) || !hasOnlyKeys(value, ['kind', 'principalId', 'entrypoint'])) return null;
  const { kind, principalId, entrypoint } = value;
  if (kind !== 'plugin') return null;
  if (!isNonEmptyString(principalId, MAX_INVOCATION_TEXT) || !isNonEmptyString(entrypoint, MAX_INVOCATION_TEXT)) {
    return null;
  }
  return Object.freeze({ kind, principalId, entrypoint });
}

/**
 * Each failure gets a correlation id of its own. `retryable` is taken out of the options because
 * it belongs in the envelope, while `cause` goes to the error itself and isn't put in the envelope
 * here.
 */
export function serviceFailure(
  operationId: string,
  code: string,
  category: BoundaryCategory,
  message: string,
  { retryable = false, ...options }: { readonly retryable?: boolean; readonly cause?: unknown } = {},
): BoundaryError {
  const correlationId = createBoundaryCorrelationId();
  return new BoundaryError({ code, category, message, retryable, operationId, correlationId }, options);
}

function cancelled(operationId: string): BoundaryError {
  return serviceFailure(operationId, 'service_operation_cancelled', 'cancelled', 'Service operation was cancelled');
}

/**
 * Marked as retryable, unlike a cancellation.
 */
function providerEnded(operationId: string): BoundaryError {
  const message = 'Service provider is no longer available';
  return serviceFailure(operationId, 'service_provider_unavailable', 'unavailable', message, { retryable: true });
}

/** What the emitter of an event gets in place of a failure. One of this form passes, and isn't reported again. */
export function compatibilityFailure(
  error: unknown,
  operationId: string,
  { diagnostic }: ServiceBoundaryPorts,
): BoundaryCompatibilityError {
  if (error instanceof BoundaryCompatibilityError) return error;
  const fallback = serviceFailure(operationId, 'service_operation_failed', 'internal', 'Service operation failed');
  const report = serializeBoundaryFailure(error, fallback.envelope, {});
  // The diagnostic port gets the whole report, the emitter only its envelope.
  diagnostic?.(report);
  return new BoundaryCompatibilityError(report.envelope);
}

/** Of the value as JSON. What JSON has no form for counts as a short text. */
export function boundaryBytes(value: unknown, operationId: string, kind: string): number {
  const seen = new WeakSet<object>();
  // JSON.stringify throws on a bigint and on a cycle, so both are replaced before it meets them.
  // It would drop functions and symbols, or write null for them in a list; as text they count
  // towards the size.
  const measurable = (_key: string, member: unknown): unknown => {
    if (typeof member === 'bigint' || typeof member === 'symbol') return member.toString();
    if (typeof member === 'function') return '[function]';
    if (typeof member !== 'object' || member === null) return member;
    if (seen.has(member)) return '[circular]';
    seen.add(member);
    return member;
  };
  try {
    // JSON.stringify answers undefined for a bare undefined, which is measured as 'null', so 4
    // bytes. Quotes and brackets count too: ['é'] is 6 bytes, two of them for the letter.
    return utf8Length(JSON.stringify(value, measurable) ?? 'null');
  } catch (cause) {
    const message = `Service ${kind} size could not be measured`;
    // A getter or a toJSON that throws ends up here. For the kind 'response' the code is
    // service_response_measurement_failed.
    throw serviceFailure(operationId, `service_${kind}_measurement_failed`, 'internal', message, { cause });
  }
}

/**
 * The limit is inclusive: with a maxBytes of 100, a value of 100 bytes passes and one of 101 is
 * refused.
 */
export function enforceLimit(value: unknown, maxBytes: number, operationId: string, kind: string): void {
  if (boundaryBytes(value, operationId, kind) <= maxBytes) return;
  const message = `Service ${kind} exceeds its declared byte limit`;
  throw serviceFailure(operationId, `service_${kind}_limit_exceeded`, 'validation', message);
}

/**
 * Keeps two failures apart: a validator that throws is an 'internal' failure that carries its
 * cause, and one that answers false makes the value a 'validation' failure.
 */
export function validateValue(
  validate: (value: never) => boolean,
  value: unknown,
  operationId: string,
  kind: string,
): void {
  let isValid: boolean;
  try {
    isValid = validate(value as never);
  } catch (cause) {
    const message = `Service ${kind} validator failed`;
    throw serviceFailure(operationId, `service_${kind}_validator_failed`, 'internal', message, { cause });
  }
  // Decided outside the try, or the refusal below would be caught and recast as a validator that
  // failed.
  if (isValid) return;
  throw serviceFailure(
    operationId,
    `service_${kind}_invalid`,
    'validation',
    `Service ${kind} does not match its contract`,
  );
}

/**
 * Without a lifetime port the provider counts as live.
 */
export function assertProviderLive({ lifetime }: ServiceBoundaryPorts, operationId: string): void {
  if (lifetime && !lifetime.isActive()) throw providerEnded(operationId);
}

/** An event is the list of what the provider calls back with. */
export function validateEvent(event: PluginServiceEvent, args: readonly unknown[], operationId: string): void {
  // Size comes first, so the validator only runs on a payload within the limit.
  enforceLimit(args, event.maxBytes, operationId, 'event');
  validateValue(event.validate, args, operationId, 'event');
}

/** By its brand: a signal may come from another frame. */
function isAbortSignal(value: unknown): value is AbortSignal {
  return Object.prototype.toString.call(value) === '[object AbortSignal]';
}

type Cancellable = Pick<PluginServiceOperation, 'cancellation'>;

/** Null for a call that nothing can cancel. */
export function signalFor(
  args: readonly unknown[],
  { cancellation }: Cancellable,
  operationId: string,
): AbortSignal | null {
  // With 'abort-signal' the argument is itself the signal; otherwise the signal is a property of
  // that argument.
  if (cancellation.mode === 'none') return null;
  const argument = args[cancellation.argument];
  const container = typeof argument === 'object' ? (argument as Record<string, unknown> | null) : null;
  const candidate = cancellation.mode === 'abort-signal' ? argument : container?.[cancellation.property];
  // Only undefined counts as absent. An optional signal given as null fails the check below, but a
  // null argument that should have held the signal as a property yields undefined here, and so
  // passes when the signal is optional.
  if (candidate === undefined && !cancellation.required) return null;
  if (!isAbortSignal(candidate)) {
    const message = 'Service cancellation signal does not match its contract';
    throw serviceFailure(operationId, 'service_cancellation_signal_invalid', 'validation', message);
  }
  // A signal that has already fired won't fire again, so a listener added later would never hear
  // of it.
  if (candidate.aborted) throw cancelled(operationId);
  return candidate;
}

/** The arguments without callbacks and signal. */
export function requestPayload(
  args: readonly unknown[],
  { cancellation, events }: Pick<PluginServiceOperation, 'cancellation' | 'events'>,
): unknown[] {
  const controls = new Set(events.map(({ argument }) => argument));
  if (cancellation.mode === 'abort-signal') controls.add(cancellation.argument);
  // Mapping keeps the length, so positions still match the operation's argument numbers when the
  // filter runs; filtering first would shift them. With an event at 1 and a signal at 2, [query,
  // callback, signal] becomes [query]. With the signal as a property of argument 0, [{ path,
  // signal }, callback] becomes [{ path }].
  const data = args.map((argument, position) => {
    if (cancellation.mode !== 'abort-signal-property' || position !== cancellation.argument) return argument;
    return isRecord(argument) ? withoutMember(argument, cancellation.property) : argument;
  });
  return data.filter((_argument, position) => !controls.has(position));
}

/**
 * Copies instead of deleting, so the caller's own object keeps its signal.
 */
function withoutMember(record: Readonly<Record<string, unknown>>, member: string): Record<string, unknown> {
  const { [member]: _left, ...others } = record;
  return others;
}

/** The arguments as the provider gets them: each callback checks what it is called with. */
export function wrapEvents(
  args: readonly unknown[],
  { events }: Pick<PluginServiceOperation, 'events'>,
  operationId: string,
  ports: ServiceBoundaryPorts,
  signal: AbortSignal | null,
  eventLifetime: ServiceEventLifetime,
): unknown[] {
  // A copy, so the caller's list keeps its bare callbacks.
  const wrapped = [...args];
  for (const event of events) {
    const callback = args[event.argument];
    // Every declared event needs its function: a callback left out is refused here as well, before
    // any wrapped list is returned.
    if (typeof callback !== 'function') {
      const message = 'Service event callback does not match its contract';
      throw serviceFailure(operationId, 'service_event_callback_invalid', 'validation', message);
    }
    const eventId = `${operationId}.event_${event.argument}`;
    // A function and not an arrow, so that the `this` the provider calls it with reaches the
    // consumer's callback.
    wrapped[event.argument] = function deliver(this: unknown, ...payload: unknown[]): unknown {
      try {
        // Checked at each delivery, because the provider, the signal and the call can all end
        // after the wrapping. The payload is measured and validated only once all three still
        // stand.
        assertProviderLive(ports, eventId);
        if (signal?.aborted) throw cancelled(eventId);
        if (!eventLifetime.active) {
          const message = 'Service operation is no longer active';
          throw serviceFailure(eventId, 'service_operation_closed', 'cancelled', message);
        }
        validateEvent(event, payload, eventId);
        return Reflect.apply(callback as Call, this, payload);
      } catch (error) {
        // What the consumer's callback throws passes here too, so the provider gets a
        // BoundaryCompatibilityError and not the consumer's own error.
        throw compatibilityFailure(error, eventId, ports);
      }
    };
  }
  return wrapped;
}

/** The answer as the consumer gets it. */
export function validateResponse(
  value: unknown,
  { limits, validateResponse: validate }: Pick<PluginServiceOperation, 'limits' | 'validateResponse'>,
  operationId: string,
  ports: ServiceBoundaryPorts,
): unknown {
  // Asked again at the answer, since the provider may have ended while it was being awaited.
  assertProviderLive(ports, operationId);
  enforceLimit(value, limits.responseBytes, operationId, 'response');
  validateValue(validate, value, operationId, 'response');
  // Adapted last, so the limit and the validator see the value as the provider gave it.
  return ports.v1ResultConvention === false ? value : adaptLegacyOperationResult(value, operationId);
}

/**
 * Waits for a provider's answer until it is cancelled, ends or takes too long. After a good answer events go on: a
 * subscription ends by its signal or with its provider.
 */
export function settleAsync(
  answer: unknown,
  operation: Pick<PluginServiceOperation, 'limits' | 'validateResponse' | 'timeoutMs'>,
  operationId: string,
  signal: AbortSignal | null,
  ports: ServiceBoundaryPorts,
  eventLifetime: ServiceEventLifetime,
): Promise<unknown> {
  const { promise, resolve, reject } = Promise.withResolvers<unknown>();
  const cleanUp: (() => void)[] = [];
  let isSettled = false;
  // The one gate for every outcome: the first to arrive wins and the rest do nothing. The flag is
  // set before the undo steps run, so nothing they trigger can settle the call a second time.
  const settle = (finish: () => void): void => {
    if (isSettled) return;
    isSettled = true;
    for (const undo of cleanUp) undo();
    finish();
  };
  const fail = (error: unknown): void =>
    settle(() => {
      // Only a failure closes the events; the path of a good answer leaves the flag alone.
      eventLifetime.active = false;
      reject(error);
    });
  const timedOut = (): void => {
    const message = 'Service operation timed out';
    fail(serviceFailure(operationId, 'service_operation_timeout', 'timeout', message, { retryable: true }));
  };
  const abort = (): void => fail(cancelled(operationId));

  // The clock hands back the function that stops the timer, which makes it one of the undo steps.
  cleanUp.push((ports.clock ?? systemClock).after(operation.timeoutMs, timedOut, { background: true }));
  signal?.addEventListener('abort', abort, { once: true });
  cleanUp.push(() => signal?.removeEventListener('abort', abort));
  const forget = ports.lifetime?.onRevoke(() => fail(providerEnded(operationId)));
  if (forget) cleanUp.push(forget);
  // The signal may have fired since signalFor looked at it, before the listener was added.
  if (signal?.aborted) abort();

  // Also takes an answer that is no promise. A rejection by the provider goes to `fail` as it is.
  Promise.resolve(answer).then((value) => {
    // A late answer is dropped without validation: with a timeoutMs of 1000, one that comes after
    // 1200 finds the call already rejected.
    if (isSettled) return;
    try {
      const checked = validateResponse(value, operation, operationId, ports);
      settle(() => resolve(checked));
    } catch (error) {
      fail(error);
    }
  }, fail);
  return promise;
}
