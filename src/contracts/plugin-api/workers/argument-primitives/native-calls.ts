/** Running a declared operation of a tool. The host holds the call against the declaration. */
import { isAgentWorkspaceLeaseRef } from '../../agents/refs.ts';
import { isPluginOpaqueRef, isRootRefValue } from '../../contracts/refs.ts';
import { isNativeEntityBindingPayload, isNativeEntityRef } from '../../native/entities.ts';
import { MAX_NATIVE_BINDINGS, MAX_NATIVE_PARAMETERS, NATIVE_LOCAL_ID_RE, NATIVE_SLOT_RE } from '../../native/names.ts';
import { MAX_PLUGIN_SECRET_KEY_LENGTH } from '../../secrets/limits.ts';
import { isPluginSecretScope, isSecretKeyReference } from '../../secrets/refs.ts';
import { PLUGIN_WORKER_PATH_LENGTH } from '../limits.ts';
import { isPluginWorkerRpcValue } from '../values.ts';
import { isIdentifier, isRecord } from './primitives.ts';
import { isOutputViewId, isTerminalLocationRef, isTimeout, isWorkingDirectory } from './processes.ts';
import {
  argumentList,
  either,
  exclusive,
  having,
  matching,
  nullable,
  optional,
  recordOf,
  shape,
  text,
  textLike,
  type AnyTest,
  type Tested,
} from './shapes.ts';

const relativePath = text(0, PLUGIN_WORKER_PATH_LENGTH);

export const isNativeLocalId = textLike(NATIVE_LOCAL_ID_RE, 64);
export const isNativeParameters = having(isRecord, (params) => Object.keys(params).length <= MAX_NATIVE_PARAMETERS);

/** A working directory, or a place inside a root. It may be absent. */
export const isNativeWorkingDirectory = either(shape({ root: isRecord, relativePath }), isWorkingDirectory);

function bindingsOf<Binding extends AnyTest>(binding: Binding) {
  return optional(recordOf(matching(NATIVE_SLOT_RE), binding, MAX_NATIVE_BINDINGS));
}

const isEntityOrSecret = either(shape({ entity: isNativeEntityRef }), shape({ secret: isSecretKeyReference }));
const isResource = shape({ resource: isPluginOpaqueRef });

/** Of a launch in a terminal, which takes no resource. */
export const isNativeEntityBindings = bindingsOf(isEntityOrSecret);

const SHARED_OPTIONS = {
  cwd: isNativeWorkingDirectory,
  location: optional(isTerminalLocationRef),
  /** Only the operation's declaration says what it takes. */
  stdin: (_value: unknown) => true,
  bindings: bindingsOf(either(isResource, isEntityOrSecret)),
};
const OPERATION = [isNativeLocalId, isNativeLocalId, isNativeParameters] as const;

const isRunOptions = shape({ ...SHARED_OPTIONS, timeoutMs: isTimeout, outputView: isOutputViewId });
const isStartOptions = shape({ ...SHARED_OPTIONS, lease: optional(isAgentWorkspaceLeaseRef) });

/** Tool, operation, parameters, options, request id. */
export const isNativeRunArgs = argumentList(
  ...OPERATION,
  optional(nullable(exclusive(isRunOptions, 'cwd', 'location'))),
  optional(isIdentifier),
);

/** The same for an operation that goes on as a process; it may run in an agent's leased workspace. */
export const isNativeStartArgs = argumentList(
  ...OPERATION,
  optional(nullable(exclusive(isStartOptions, 'cwd', 'location', 'lease'))),
);

/** The options as the host gets them from the window, which has resolved the entities. */
export const isNativeRunOptions = exclusive(
  shape({
    cwd: either(shape({ root: isRootRefValue, relativePath }), isWorkingDirectory),
    location: optional(isTerminalLocationRef),
    stdin: optional(isPluginWorkerRpcValue),
    timeoutMs: isTimeout,
    bindings: bindingsOf(
      either(
        shape({ secret: shape({ key: text(1, MAX_PLUGIN_SECRET_KEY_LENGTH), scope: optional(isPluginSecretScope) }) }),
        shape({ entity: isNativeEntityBindingPayload }),
        isResource,
      ),
    ),
  }),
  'cwd',
  'location',
);
export type NativeRunOptions = Tested<typeof isNativeRunOptions>;
