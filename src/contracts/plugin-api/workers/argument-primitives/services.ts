/** Calling a plugin service, and providing one. */
import { isPluginServiceHandleRef } from '../../contracts/refs.ts';
import {
  isPluginServiceName,
  isPluginServiceOperationName,
  isPluginServiceVersion,
  MAX_PLUGIN_SERVICE_ARGUMENTS,
} from '../../contracts/service-names.ts';
import { SERVICE_LOCAL_ID_RE } from '../../services/requirement.ts';
import type { PluginWorkerValue } from '../values.ts';
import { isIdentifier, isRecord } from './primitives.ts';
import {
  argumentList,
  distinct,
  either,
  exclusive,
  having,
  listOf,
  oneOf,
  optional,
  shape,
  text,
  textLike,
  wholeNumber,
  type Tested,
} from './shapes.ts';

export const PLUGIN_WORKER_SERVICE_LIMITS = Object.freeze({ arguments: MAX_PLUGIN_SERVICE_ARGUMENTS, operations: 256 });

/** A requirement's id, or the name of its service. */
export const isPluginServiceRequirementKey = either(textLike(SERVICE_LOCAL_ID_RE, 128), isPluginServiceName);

export const isServiceOperationList = distinct(
  listOf(isPluginServiceOperationName, 0, PLUGIN_WORKER_SERVICE_LIMITS.operations),
);

function isOperationArguments(value: unknown): value is readonly PluginWorkerValue[] {
  return Array.isArray(value) && value.length <= PLUGIN_WORKER_SERVICE_LIMITS.arguments;
}

const hasControlForm = shape({
  /** Needed to cancel the call. */
  callId: optional(isIdentifier),
  /** The argument whose `signal` member gets the call's cancellation. */
  signalArgument: optional(wholeNumber()),
  cancellable: optional(oneOf(true)),
  /** The provider that the call is aimed at, and the selection under which it was chosen. */
  binding: optional(text(0, 256)),
  selectionRevision: optional(wholeNumber()),
  idempotencyKey: optional(isIdentifier),
  parentCall: optional(isIdentifier),
  apiHandle: optional(isPluginServiceHandleRef),
});
export type ServiceCallControl = Tested<typeof hasControlForm>;

const isControl = having(
  exclusive(hasControlForm, 'signalArgument', 'cancellable'),
  ({ callId, signalArgument, cancellable, binding, selectionRevision }) =>
    (callId !== undefined || (signalArgument ?? cancellable) === undefined) &&
    (binding === undefined) === (selectionRevision === undefined),
);

/** Requirement, least version, operation, its arguments, control. */
export const isServiceCallArgs = having(
  argumentList(
    isPluginServiceRequirementKey,
    isPluginServiceVersion,
    isPluginServiceOperationName,
    isOperationArguments,
    optional(isControl),
  ),
  ([, , , args, control]) => control?.signalArgument === undefined || isRecord(args[control.signalArgument]),
);

/** Name, version, operations, and those of them that are served as mirrors. */
export const isServiceProvideArgs = having(
  argumentList(isPluginServiceName, isPluginServiceVersion, isServiceOperationList, isServiceOperationList),
  ([, , operations, mirrors]) => mirrors.every((mirror) => operations.includes(mirror)),
);
