/** The calls between a worker and the services that it provides or uses. */
import { isPluginServiceHandleRef } from '../../contracts/refs.ts';
import {
  isPluginServiceName,
  isPluginServiceOperationName,
  isPluginServiceVersion,
  MAX_PLUGIN_SERVICE_ARGUMENTS,
} from '../../contracts/service-names.ts';
import { MAX_PLUGIN_SERVICES } from '../../services/declarations.ts';
import { isBoolean, isIdentifier } from '../argument-primitives/primitives.ts';
import { isPluginServiceRequirementKey, isServiceOperationList } from '../argument-primitives/services.ts';
import {
  having,
  listOf,
  nullable,
  optional,
  recordOf,
  text,
  wholeNumber,
  type Tested,
} from '../argument-primitives/shapes.ts';
import { PLUGIN_WORKER_LIMITS } from '../limits.ts';
import { isServiceInvocation, isServiceRevisionCursor } from '../service-invocation.ts';
import { isPluginWorkerRpcList, isPluginWorkerRpcValue } from '../values.ts';
import { cancelFromHost, fromHost, fromWorker, message, result, VALUE_TERMINAL_BYTES as terminalBytes } from './row.ts';

const names = { name: isPluginServiceName, operation: isPluginServiceOperationName };
const isValueResult = result({ value: isPluginWorkerRpcValue });

const isArguments = having(isPluginWorkerRpcList, ({ length }) => length <= MAX_PLUGIN_SERVICE_ARGUMENTS);
/** Names a provider. The longest plugin id and the longest service name fit. */
const isCoordinate = text(1, 512);

/** What a worker knows of one of its requirements. It gets one for each at its start, and another after any change. */
const isServiceChanged = message({
  /** The requirement's own id. */
  name: isPluginServiceRequirementKey,
  available: isBoolean,
  operations: isServiceOperationList,
  events: optional(listOf(isPluginServiceOperationName, 0, PLUGIN_WORKER_LIMITS.arrayLength)),
  /** The normal form of the contract file, as JSON. */
  contract: optional(text(1, PLUGIN_WORKER_LIMITS.stringLength)),
  version: optional(isPluginServiceVersion),
  /** Every provider, for a requirement of the mode "all". */
  bindings: optional(listOf(isCoordinate, 0, PLUGIN_WORKER_LIMITS.arrayLength)),
  /** Null when the service can be used. */
  reason: optional(nullable(isIdentifier)),
  selectionRevision: optional(wholeNumber()),
  availabilityRevision: optional(wholeNumber()),
  revisionCursor: optional(isServiceRevisionCursor),
});
export type PluginServiceChanged = Tested<typeof isServiceChanged>;

/** The call of a function that the other side has handed over as a token. */
const isCallback = message({
  requestId: isIdentifier,
  callbackId: isIdentifier,
  args: isArguments,
});

export const serviceCalls = {
  'invoke-service': fromHost(
    (value) => isServiceInvocation(value, names, isPluginWorkerRpcValue, MAX_PLUGIN_SERVICE_ARGUMENTS),
    {
      call: { terminals: ['service-result'], cancel: 'cancel-service', terminalBytes },
    },
  ),
  'service-result': fromWorker(isValueResult),
  'cancel-service': cancelFromHost(),

  // A function of the worker's, called by the host.
  'invoke-callback': fromHost(isCallback, {
    call: { terminals: ['service-provider-callback-result'], cancel: 'cancel-callback', terminalBytes },
  }),
  'service-provider-callback-result': fromWorker(isValueResult),
  'cancel-callback': cancelFromHost(),

  // A function of the host's, called by the worker.
  'service-callback': fromWorker(isCallback, { call: { terminals: ['service-callback-result'], terminalBytes } }),
  'service-callback-result': fromHost(isValueResult),

  'service-changed': fromHost(isServiceChanged),
  /** With an `eventId` it wants its acknowledgement, without which the next events wait. */
  'service-event': fromHost(
    message({
      name: isPluginServiceRequirementKey,
      event: isPluginServiceOperationName,
      args: isArguments,
      eventId: optional(isIdentifier),
      binding: optional(isCoordinate),
      selectionRevision: optional(wholeNumber()),
    }),
  ),
  'service-event-ack': fromWorker(message({ eventId: isIdentifier })),

  // Of a provider.
  'service-emit': fromWorker(
    message({
      name: isPluginServiceName,
      version: isPluginServiceVersion,
      event: isPluginServiceOperationName,
      args: isArguments,
    }),
  ),
  /** Answers that stand for those of the operations that are served as mirrors. */
  'service-mirror': fromWorker(
    message({
      name: isPluginServiceName,
      version: isPluginServiceVersion,
      values: recordOf(isPluginServiceOperationName, isPluginWorkerRpcValue, MAX_PLUGIN_SERVICES * 8),
    }),
  ),
  /** A consumer holds this handle of the provider's from now on. */
  'service-handle-adopt': fromHost(message({ ref: isPluginServiceHandleRef })),
};
