/** Whether a call may reach a provider, by the provider's own contract. A refused call reaches nobody. */
import { canonicalJson } from '#contracts/plugin-api/contracts/canonical-json.ts';
import { ownRow } from '#contracts/plugin-api/contracts/own.ts';
import type { PluginServiceContract } from '#contracts/plugin-api/services/contract.ts';
import { pluginMainServiceRefused } from '#contracts/plugin-api/services/service-error.ts';
import type { ServiceWireContract } from '#contracts/plugin-api/services/wire/contract.ts';
import { isRecord } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import type { ServiceCallControl } from '#contracts/plugin-api/workers/argument-primitives/services.ts';
import { isServiceIdempotencyKey } from '#contracts/plugin-api/workers/service-invocation.ts';
import { isPluginWorkerRpcValue } from '#contracts/plugin-api/workers/values.ts';
import { utf8Length } from '#contracts/shared/json/utf8.ts';
import type { PluginServiceIdempotencyCache, ServiceCallAttempt } from './idempotency-cache.ts';
import { decodeLegacyServiceValue } from './legacy-values.ts';

/** What a provider has published: with a contract file, `wire` besides the contract that is derived from it. */
export interface ServiceProviderDescriptor {
  /**
   * Needed even beside `wire`: an operation without a row here is refused as undeclared.
   */
  readonly contract: PluginServiceContract;
  readonly wire?: ServiceWireContract | null | undefined;
}

type Control = Pick<ServiceCallControl, 'signalArgument' | 'cancellable' | 'idempotencyKey'>;

export interface ServiceCallAdmission<Outcome> {
  readonly provider: { readonly descriptor: ServiceProviderDescriptor };
  readonly operation: string;
  readonly args: readonly unknown[];
  readonly control: Control;
  readonly run: (attempt: ServiceCallAttempt) => Promise<Outcome>;
  readonly cache: PluginServiceIdempotencyCache;
  /** Tells the keys of one consumer and operation from all others. */
  readonly scope: string;
}

/**
 * A check that throws counts as failed. This also swallows the refusals that
 * `prepareMainLegacyArguments` throws while arguments are being validated, so the caller sees
 * `service_request_invalid` in place of their own codes.
 */
function holds(check: () => boolean): boolean {
  try {
    return check();
  } catch {
    return false;
  }
}

/** Runs an admitted call, at most once for each idempotency key. Every refusal is a rejection. */
export async function keyedMainServiceCall<Outcome>(input: ServiceCallAdmission<Outcome>): Promise<Outcome> {
  const { operation, args, control, run, cache, scope } = input;
  const { contract, wire } = input.provider.descriptor;
  const legacy = ownRow(contract.operations, operation);
  const compiled = wire ? ownRow(wire.operations, operation) : undefined;
  if (!legacy || (wire && !compiled)) {
    throw pluginMainServiceRefused('service_operation_undeclared', 'The provider did not declare this operation');
  }
  // Without a wire contract this is true for any cancellable call, because `undefined` differs
  // from `cooperative`. The test for `compiled` below keeps that from refusing legacy calls, whose
  // cancellation is checked during validation.
  const asksToCancel = control.cancellable === true && compiled?.normalized.cancellation !== 'cooperative';
  if (compiled && (control.signalArgument !== undefined || asksToCancel)) {
    throw pluginMainServiceRefused('service_cancellation_invalid', 'Service cancellation is not declared');
  }
  const isValid = (): boolean => {
    if (!isPluginWorkerRpcValue(args)) return false;
    // A wire operation takes exactly one argument, so `[]` and `[a, b]` fail before the validator
    // is asked.
    if (compiled) return args.length === 1 && compiled.validateRequest(args[0]);
    // Legacy validators expect the arguments in their delivered form, so that form is built here
    // with a signal that never aborts and callbacks that do nothing. The result is dropped after
    // the check.
    const signal = new AbortController().signal;
    return legacy.validateRequest(prepareMainLegacyArguments(args, legacy, control, signal, () => () => undefined));
  };
  if (!holds(isValid)) {
    throw pluginMainServiceRefused('service_request_invalid', 'The service request violates its declared contract');
  }
  const { requestBytes } = (compiled?.normalized ?? legacy).limits;
  // The limit counts UTF-8 bytes, not characters: the JSON text "é" with its quotes has 3
  // characters but 4 bytes. A request of exactly `requestBytes` passes. Where `JSON.stringify`
  // yields undefined, `null` is measured instead.
  if (utf8Length(JSON.stringify(compiled ? args[0] : args) ?? 'null') > requestBytes) {
    const message = 'The service request exceeds its declared byte limit';
    throw pluginMainServiceRefused('service_request_limit_exceeded', message);
  }
  const key = control.idempotencyKey;
  // Without a wire contract the policy is `not-applicable`, so a key on a legacy call is refused,
  // not silently ignored.
  assertIdempotencyKey(key, compiled?.normalized.idempotency ?? 'not-applicable');
  if (key === undefined) return run({ dispatched: false, carriesRefs: false });
  // Reached only after all checks have passed, so a refused call never brings its key to the
  // cache.
  return cache.run(scope, key, canonicalJson(args), run);
}

function assertIdempotencyKey(key: unknown, policy: 'not-applicable' | 'optional-key' | 'required-key'): void {
  // Comes before the check of the key's form: an operation that takes no keys reports even a
  // malformed one as unexpected. Only undefined means no key; an empty string is treated as one.
  if (key !== undefined && policy === 'not-applicable') {
    throw pluginMainServiceRefused('service_idempotency_key_unexpected', 'This operation takes no idempotency key');
  }
  if (key === undefined && policy === 'required-key') {
    throw pluginMainServiceRefused('service_idempotency_key_required', 'This operation requires an idempotency key');
  }
  if (key !== undefined && !isServiceIdempotencyKey(key)) {
    throw pluginMainServiceRefused('service_idempotency_key_invalid', 'The service idempotency key is invalid');
  }
}

/** The arguments as a provider without a contract file gets them, with the signal where its operation has it. */
export function prepareMainLegacyArguments(
  args: readonly unknown[],
  { cancellation }: Pick<PluginServiceContract['operations'][string], 'cancellation'>,
  { signalArgument, cancellable }: Pick<Control, 'signalArgument' | 'cancellable'>,
  signal: AbortSignal,
  callback: (id: string) => unknown,
): unknown[] {
  // `map` makes a new array, so putting the signal in below leaves the caller's `args` as they
  // were. `keyedMainServiceCall` still measures and serialises those after its trial run.
  const prepared = args.map((argument) => decodeLegacyServiceValue(argument, callback));
  if (signalArgument !== undefined) {
    // Both the mode and the place must match: with the signal declared in argument 0, a
    // `signalArgument` of 1 is refused, and so is a declared property of any other name.
    const isDeclared =
      cancellation.mode === 'abort-signal-property' &&
      cancellation.property === 'signal' &&
      cancellation.argument === signalArgument;
    if (!isDeclared) {
      throw pluginMainServiceRefused('service_cancellation_invalid', 'The legacy signal position is undeclared');
    }
  }
  if (signalArgument === undefined && cancellable !== true) return prepared;
  // Only a `cancellable` call without `signalArgument` can fail here, since mode `none` has
  // already refused every given position.
  if (cancellation.mode === 'none') {
    const message = 'The legacy operation does not support cancellation';
    throw pluginMainServiceRefused('service_cancellation_invalid', message);
  }
  const container = prepared[cancellation.argument];
  // The signal is an argument of its own here. With position 2 and one argument given, the list
  // becomes that argument, undefined and the signal.
  if (cancellation.mode === 'abort-signal') {
    // An argument that was left out before the signal is absent all the same.
    while (prepared.length < cancellation.argument) prepared.push(undefined);
    prepared[cancellation.argument] = signal;
  } else if (isRecord(container)) {
    // Copying the record keeps the signal out of the original object. The signal is spread in
    // last, so it replaces a property of the same name that the caller sent.
    prepared[cancellation.argument] = { ...container, [cancellation.property]: signal };
  } else {
    throw pluginMainServiceRefused('service_request_invalid', 'The signal container is not a record');
  }
  return prepared;
}

/** Whether the person must have asked for what the operation does. */
export function pluginMainServiceEffectRequired(plan: {
  readonly descriptor: ServiceProviderDescriptor;
  readonly operation: string;
}): boolean {
  const compiled = ownRow(plan.descriptor.wire?.operations ?? {}, plan.operation)?.normalized;
  // When the wire contract lists the operation it decides alone, and the flags of the derived
  // contract are not read.
  if (compiled) return compiled.userGesture || compiled.delegatedEffect !== null;
  const legacy = ownRow(plan.descriptor.contract.operations, plan.operation);
  // An operation in neither contract gives false here; refusing it is left to
  // `keyedMainServiceCall`.
  return legacy?.opensLocation === true || (legacy?.delegatedEffect ?? null) !== null;
}
