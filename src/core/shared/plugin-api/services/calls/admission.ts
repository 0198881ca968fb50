/** Holds a call to what its provider has declared, before anything of it leaves the host. */
import { canonicalJson } from '#contracts/plugin-api/contracts/canonical-json.ts';
import { ownRow } from '#contracts/plugin-api/contracts/own.ts';
import type { PluginServiceOperation } from '#contracts/plugin-api/services/operation.ts';
import { pluginMainServiceRefused } from '#contracts/plugin-api/services/service-error.ts';
import { isRecord } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import type { ServiceCallControl } from '#contracts/plugin-api/workers/argument-primitives/services.ts';
import { isServiceIdempotencyKey } from '#contracts/plugin-api/workers/service-invocation.ts';
import { isPluginWorkerRpcList } from '#contracts/plugin-api/workers/values.ts';
import { utf8Length } from '#contracts/shared/json/utf8.ts';
import { decodeLegacyServiceValue } from '#core/shared/plugin-api/services/legacy-values.ts';
import type { ServiceDescriptor } from './parties.ts';
import { newServiceCallRecord, type ServiceCallRecord, type ServiceIdempotencyCache } from './idempotency.ts';

type AdmittedControl = Pick<ServiceCallControl, 'signalArgument' | 'cancellable' | 'idempotencyKey'>;

export interface KeyedMainServiceCall {
  readonly provider: { readonly descriptor: Pick<ServiceDescriptor, 'wire' | 'contract'> };
  readonly operation: string;
  readonly args: readonly unknown[];
  readonly control: AdmittedControl;
  readonly run: (record: ServiceCallRecord) => Promise<unknown>;
  readonly cache: Pick<ServiceIdempotencyCache, 'run'>;
  /** What a key is unique in. */
  readonly scope: string;
}

/** Every refusal is a rejection, and then neither the cache nor the provider has heard of the call. */
export async function keyedMainServiceCall(call: KeyedMainServiceCall): Promise<unknown> {
  const { provider, operation: name, args, control, run } = call;
  const { wire, contract } = provider.descriptor;
  // Falsy both when there is no wire contract and when it lacks the operation. The condition below
  // tells the two apart by testing `wire` again.
  const compiled = wire && ownRow(wire.operations, name);
  const legacy = ownRow(contract.operations, name);
  if (!legacy || (wire && !compiled)) {
    throw pluginMainServiceRefused('service_operation_undeclared', 'The provider did not declare this operation');
  }
  const isCooperative = compiled?.normalized.cancellation === 'cooperative';
  // A wire operation has no argument position for a signal, so `signalArgument` is refused
  // whatever its policy, while `cancellable` needs a cooperative one. Legacy calls pass here and
  // are judged in `prepareMainLegacyArguments`.
  if (compiled && (control.signalArgument !== undefined || (control.cancellable && !isCooperative))) {
    throw pluginMainServiceRefused('service_cancellation_invalid', 'Service cancellation is not declared');
  }
  // Only a closure is made here. Nothing is decoded or validated until the argument list has
  // passed the check below.
  const isValid = compiled
    ? () => args.length === 1 && compiled.validateRequest(args[0])
    : () => legacy.validateRequest(rehearsedArguments(args, legacy, control));
  // The order matters: a list that is not a valid RPC list never reaches decoding or a validator.
  // For a legacy call, a cancellation refusal thrown in the rehearsal becomes false in `passes`,
  // so it surfaces as `service_request_invalid`.
  if (!isPluginWorkerRpcList(args) || !passes(isValid)) {
    throw pluginMainServiceRefused('service_request_invalid', 'The service request violates its declared contract');
  }
  const { requestBytes } = (compiled?.normalized ?? legacy).limits;
  // A wire request is measured without the list around it, a legacy one with it: `{"a":1}` counts
  // 7 bytes for the first and 9 for the second, as `[{"a":1}]`.
  if (utf8Length(JSON.stringify(compiled ? args[0] : args) ?? 'null') > requestBytes) {
    throw pluginMainServiceRefused(
      'service_request_limit_exceeded',
      'The service request exceeds its declared byte limit',
    );
  }
  const { idempotencyKey } = control;
  assertKey(idempotencyKey, compiled?.normalized.idempotency ?? 'not-applicable');
  // Without a key the cache is bypassed and each call gets a fresh record, so two equal calls both
  // run.
  if (idempotencyKey === undefined) return run(newServiceCallRecord());
  return call.cache.run(call.scope, idempotencyKey, canonicalJson(args), run);
}

function passes(test: () => boolean): boolean {
  try {
    return test();
  } catch {
    return false;
  }
}

/**
 * With `optional-key`, a missing key passes and a given one must still be well formed.
 */
function assertKey(key: string | undefined, policy: 'not-applicable' | 'optional-key' | 'required-key'): void {
  const refuse = (code: string, message: string): never => {
    // The prefix is added here, so `required` reaches the caller as
    // `service_idempotency_key_required`.
    throw pluginMainServiceRefused(`service_idempotency_key_${code}`, message);
  };
  if (key === undefined) {
    if (policy === 'required-key') refuse('required', 'This operation requires an idempotency key');
    return;
  }
  if (policy === 'not-applicable') refuse('unexpected', 'This operation takes no idempotency key');
  if (!isServiceIdempotencyKey(key)) refuse('invalid', 'The service idempotency key is invalid');
}

/**
 * Builds what the legacy validator is to see, with a signal that nobody can abort and functions
 * that do nothing. The list goes to the validator alone; `run` is not given it.
 */
function rehearsedArguments(
  args: readonly unknown[],
  operation: PluginServiceOperation,
  control: AdmittedControl,
): unknown[] {
  return prepareMainLegacyArguments(args, operation, control, new AbortController().signal, () => () => undefined);
}

/** The arguments with functions in place of their tokens, and with the call's signal where the operation takes it. */
export function prepareMainLegacyArguments(
  args: readonly unknown[],
  { cancellation }: Pick<PluginServiceOperation, 'cancellation'>,
  { signalArgument, cancellable }: AdmittedControl,
  signal: AbortSignal,
  callback: (id: string) => unknown,
): unknown[] {
  // A new list, so that the signal written into it below doesn't show up in `args`, which are
  // later measured and serialised.
  const decoded = args.map((argument) => decodeLegacyServiceValue(argument, callback));
  const refuse = (message: string): never => {
    throw pluginMainServiceRefused('service_cancellation_invalid', message);
  };
  // Mode `abort-signal` does not count: an operation that takes the signal as a whole argument
  // gets it through `cancellable`, and naming its position in `signalArgument` is refused.
  const takesMember = cancellation.mode === 'abort-signal-property' && cancellation.property === 'signal';
  if (signalArgument !== undefined && !(takesMember && cancellation.argument === signalArgument)) {
    refuse('The legacy signal position is undeclared');
  }
  if (cancellable && cancellation.mode === 'none') refuse('The legacy operation does not support cancellation');
  // Any call that asks for a signal under mode `none` has already been refused, so the second test
  // never decides the result. It narrows the type, so that `argument` can be read below.
  if ((signalArgument === undefined && !cancellable) || cancellation.mode === 'none') return decoded;
  const { argument: position } = cancellation;
  if (cancellation.mode === 'abort-signal') {
    decoded[position] = signal;
    return decoded;
  }
  const container = decoded[position];
  // A container that was left out is refused as well; none is created for the signal.
  if (!isRecord(container)) {
    throw pluginMainServiceRefused('service_request_invalid', 'The signal container is not a record');
  }
  // The spread copies the record before the signal is added, so the decoded object itself stays
  // unchanged. A value already under that property gives way to the signal.
  decoded[position] = { ...container, [cancellation.property]: signal };
  return decoded;
}

/** Whether a call needs the person's gesture and a scope in the provider's window. */
export function pluginMainServiceEffectRequired({
  descriptor: { wire, contract },
  operation: name,
}: {
  readonly descriptor: Pick<ServiceDescriptor, 'wire' | 'contract'>;
  readonly operation: string;
}): boolean {
  const compiled = wire && ownRow(wire.operations, name)?.normalized;
  // The wire contract has the last word where it lists the operation: if it asks for neither
  // gesture nor delegated effect, the answer is false whatever the legacy row says.
  if (compiled) return compiled.userGesture || compiled.delegatedEffect !== null;
  const legacy = ownRow(contract.operations, name);
  // An undeclared operation yields false, so this answer alone doesn't show that a call would be
  // admitted.
  return legacy?.opensLocation === true || Boolean(legacy?.delegatedEffect);
}
