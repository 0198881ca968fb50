import { isPluginServiceHandleRef, isPluginRefHandle } from '../contracts/refs.ts';
import { isPluginServiceVersion } from '../contracts/service-names.ts';
import { isIdentifier } from './argument-primitives/primitives.ts';
import { optional, shape, wholeNumber, type AnyTest, type Tested } from './argument-primitives/shapes.ts';
import { message } from './messages/row.ts';
import type { PluginWorkerValue } from './values.ts';

const MAX_HANDLES_PER_CALL = 16;

const hasInvocationForm = message({
  consumerVersion: optional(isPluginServiceVersion),
  /** The service call that this invocation belongs to. */
  serviceCall: optional(isIdentifier),
  caller: optional(isIdentifier),
  idempotencyKey: optional(isIdentifier),
  /** The service API object that the call goes through. */
  apiHandle: optional(isPluginServiceHandleRef),
  requestId: isIdentifier,
  name: (value): value is string => typeof value === 'string',
  version: isPluginServiceVersion,
  operation: (value): value is string => typeof value === 'string',
  maxHandles: optional(wholeNumber(0, MAX_HANDLES_PER_CALL)),
  args: (value): value is readonly PluginWorkerValue[] => Array.isArray(value),
});
export type PluginServiceInvocation = Tested<typeof hasInvocationForm>;

/** One call of a service operation, as its provider's worker gets it. The caller brings the vocabulary. */
export function isServiceInvocation(
  value: unknown,
  names: { readonly name: AnyTest; readonly operation: AnyTest },
  rpcValue: AnyTest,
  argumentLimit: number,
): value is PluginServiceInvocation {
  return (
    hasInvocationForm(value) &&
    names.name(value.name) &&
    names.operation(value.operation) &&
    value.args.length <= argumentLimit &&
    rpcValue(value.args)
  );
}

/** A key travels on to the provider in its invocation. */
export const isServiceIdempotencyKey = isIdentifier;

/** The revisions of one requirement that a worker was shown, with the keyed digest by which their issuer knows them. */
export const isServiceRevisionCursor = shape({
  selectionRevision: wholeNumber(),
  availabilityRevision: wholeNumber(),
  token: isPluginRefHandle,
});
