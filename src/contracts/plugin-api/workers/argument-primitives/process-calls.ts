/** The arguments of the methods that run a command, start a process or call a sidecar. */
import { isGatewayAttemptBinding } from '../../agents/gateway-attempt.ts';
import { isWorkerSidecarSecretLane } from '../../secrets/binding-wires.ts';
import { isPluginSidecarHandshakeLaunch } from '../../sidecars/handshake-launch.ts';
import { isSidecarNetworkEndpointBindings } from '../../sidecars/network-endpoints.ts';
import { isSidecarRequest } from '../../sidecars/requests.ts';
import { isPluginSidecarTransferSlots, PLUGIN_SIDECAR_TRANSFER_FIELD_RE } from '../sidecar-transfer.ts';
import { isBoolean, isIdentifier, isPath } from './primitives.ts';
import {
  isDeclaredSidecarId,
  isEnvironmentUnsetList,
  isNativeExecOperation,
  isOutputViewId,
  isPackageLease,
  isProcessArguments,
  isProcessCommand,
  isProcessEnvironment,
  isProcessEnvironmentSecrets,
  isProcessRef,
  isPtyProbe,
  isStdin,
  isTerminalLocationRef,
  isTimeout,
  isWorkingDirectory,
} from './processes.ts';
import {
  argumentList,
  atLeast,
  either,
  exclusive,
  having,
  matching,
  nonEmpty,
  nullable,
  oneOf,
  optional,
  recordOf,
  shape,
  text,
  type Tested,
} from './shapes.ts';

/**
 * Builds the checks for the argument lists with which a worker runs a command, starts a process,
 * calls a sidecar or runs git. They are put together once, at load, from the combinators of
 * `shapes.ts` and the pieces of `processes.ts`. A `shape` judges its members one by one; rules
 * that tie members to each other are laid around it with `exclusive` and `having`. The option
 * types are read off the checks with `Tested`, so check and type change together.
 */
const MAX_PACKAGE_ROOTS = 8;
const MAX_SIDECAR_PATH_LENGTH = 256;

/**
 * `stdin` and `pty` rule each other out, since a probe brings its own `input` to type into the
 * terminal.
 */
export const isExecOptions = exclusive(
  shape({
    timeoutMs: isTimeout,
    env: isProcessEnvironment,
    stdin: isStdin,
    location: optional(isTerminalLocationRef),
    pty: isPtyProbe,
    operation: optional(isNativeExecOperation),
    outputView: isOutputViewId,
  }),
  'stdin',
  'pty',
);
export type ExecOptions = Tested<typeof isExecOptions>;

/** Command, arguments, working directory, options, request id. A list on the wire has no gaps: null says "none". */
export const isExecRunArgs = atLeast(
  4,
  argumentList(
    isProcessCommand,
    isProcessArguments,
    nullable(isWorkingDirectory),
    optional(nullable(isExecOptions)),
    optional(isIdentifier),
  ),
);

/**
 * `cwd`, `env`, `envUnset`, `envSecrets` and `stdin` need no `optional` here, because their checks
 * take undefined already. `isProcessStartArgs` reads `sidecar` as well and ties it to the empty
 * command.
 */
export const isServiceStartOptions = shape({
  cwd: isWorkingDirectory,
  env: isProcessEnvironment,
  envUnset: isEnvironmentUnsetList,
  envSecrets: isProcessEnvironmentSecrets,
  stdin: isStdin,
  runAsNode: optional(isBoolean),
  sidecarHandshake: optional(isPluginSidecarHandshakeLaunch),
  sidecar: optional(isDeclaredSidecarId),
  gatewayAttempt: optional(isGatewayAttemptBinding),
});
export type ServiceStartOptions = Tested<typeof isServiceStartOptions>;

/** Command, arguments, options. A declared sidecar has no command: the host starts its declared program. */
export const isProcessStartArgs = having(
  atLeast(
    3,
    argumentList(either(oneOf(''), isProcessCommand), isProcessArguments, optional(nullable(isServiceStartOptions))),
  ),
  ([command, , options]) => (command === '') === (options?.sidecar !== undefined),
);

/**
 * An empty record fails: a call that binds no package roots leaves the member out.
 */
export const isPackageRootSlots = nonEmpty(
  recordOf(matching(PLUGIN_SIDECAR_TRANSFER_FIELD_RE), shape({ lease: isPackageLease }), MAX_PACKAGE_ROOTS),
);

/**
 * The form alone; `isSidecarCallBindings` adds the rules that span several lanes.
 */
const hasBindingsForm = shape({
  outputView: isOutputViewId,
  secrets: optional(isWorkerSidecarSecretLane),
  transfers: optional(isPluginSidecarTransferSlots),
  packageRoots: optional(isPackageRootSlots),
  networkEndpoints: optional(isSidecarNetworkEndpointBindings),
});

/** What the system writes into the request's payload. No field is filled twice. */
export const isSidecarCallBindings = having(exclusive(hasBindingsForm, 'secrets', 'transfers'), (bindings) => {
  const { transfers, packageRoots, networkEndpoints } = bindings;
  // An absent lane counts as an empty one, as `Object.keys(undefined)` would throw. With `$a` in
  // `transfers` and `$a`, `$b` in `packageRoots` this gives three names but a set of two, so the
  // bindings are refused.
  const fields = [transfers, packageRoots, networkEndpoints].flatMap((lane) => Object.keys(lane ?? {}));
  // Bindings that bind nothing, such as `{}`, fail too. An `outputView` alone is enough.
  return Object.values(bindings).some(Boolean) && new Set(fields).size === fields.length;
});

/** Process, path, request, request id, bindings. */
export const isPluginSidecarCallArgs = argumentList(
  isProcessRef,
  text(0, MAX_SIDECAR_PATH_LENGTH),
  isSidecarRequest,
  isIdentifier,
  optional(isSidecarCallBindings),
);

export const isGitTimeout = isTimeout;

/** Arguments, options, request id. */
export const isGitRunArgs = atLeast(
  2,
  argumentList(
    isProcessArguments,
    optional(nullable(shape({ cwd: optional(isPath), timeoutMs: isGitTimeout, stdin: isStdin }))),
    optional(isIdentifier),
  ),
);
