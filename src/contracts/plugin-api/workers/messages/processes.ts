/** What a worker hears of the processes, terminals and HTTP streams that it has started. */
import { isMintedPluginRefHandle, isPluginOpaqueRef } from '../../contracts/refs.ts';
import { isBoolean, isErrorText, isIdentifier, isNumber } from '../argument-primitives/primitives.ts';
import {
  either,
  having,
  nullable,
  oneOf,
  optional,
  shape,
  text,
  wholeNumber,
  type Tested,
} from '../argument-primitives/shapes.ts';
import { PLUGIN_WORKER_LIMITS } from '../limits.ts';
import { isPluginWorkerRpcRecord } from '../values.ts';
import { fromHost, message, typedMessage } from './row.ts';

/** "disposed": its record was dropped while it ran. */
export const NATIVE_PROCESS_STATES = Object.freeze(['running', 'exited', 'stopped', 'failed', 'disposed'] as const);
/** "uncertain": a write failed part-way. */
export const NATIVE_PROCESS_INPUT_STATES = Object.freeze(['open', 'closed', 'uncertain'] as const);
/** "exit": it ended by itself. "revoked": its owner went away. */
export const NATIVE_PROCESS_TERMINATION_CODES = Object.freeze([
  'exit',
  'signal',
  'stopped',
  'cancelled',
  'revoked',
  'timeout',
  'spawn_failed',
  'output_limit',
  'output_decode_failed',
  'secret_echo_detected',
] as const);

export const isNativeProcessSnapshot = shape({
  revision: wholeNumber(),
  state: oneOf(...NATIVE_PROCESS_STATES),
  inputState: oneOf(...NATIVE_PROCESS_INPUT_STATES),
  inputRevision: wholeNumber(),
  exitCode: optional(wholeNumber(Number.MIN_SAFE_INTEGER)),
  terminationCode: optional(oneOf(...NATIVE_PROCESS_TERMINATION_CODES)),
  /** The text streams that carry its output. */
  stdout: nullable(isPluginOpaqueRef),
  stderr: nullable(isPluginOpaqueRef),
});
export type NativeProcessSnapshot = Tested<typeof isNativeProcessSnapshot>;

/** The host's notice, to which the window has added the id of the call that started the process. */
export const isWorkerNativeProcessNotice = shape({
  process: isPluginOpaqueRef,
  snapshot: isNativeProcessSnapshot,
  requestId: isIdentifier,
});

const anyText = text(0, PLUGIN_WORKER_LIMITS.stringLength);
const processId = isMintedPluginRefHandle;

const isProcessOutput = typedMessage('process-output', {
  processId,
  stream: oneOf('stdout', 'stderr'),
  chunk: anyText,
});

/** For a native process it comes at every change of state, also while that is still "running". */
const isProcessExit = having(
  typedMessage('process-exit', {
    processId,
    code: isNumber,
    error: optional(isErrorText),
    nativeState: optional(isWorkerNativeProcessNotice),
  }),
  (exit) => exit.nativeState === undefined || exit.nativeState.process.handle === exit.processId,
);

const streamId = isIdentifier;
const status = wholeNumber(0, 999);
const isHttpStreamEvent = either(
  message({ streamId, event: oneOf('open'), status, ok: isBoolean }),
  message({ streamId, event: oneOf('chunk'), text: anyText }),
  message({ streamId, event: oneOf('error'), error: anyText }),
  message({ streamId, event: oneOf('done'), status }),
);

const isTerminalNews = message({ handle: isMintedPluginRefHandle, value: isPluginWorkerRpcRecord });
const isInstallProgress = message({ requestId: isIdentifier, progress: isPluginWorkerRpcRecord });

export const processes = {
  'package-progress': fromHost(isInstallProgress),
  'runtime-progress': fromHost(isInstallProgress),
  'process-output': fromHost(isProcessOutput),
  'process-exit': fromHost(isProcessExit),
  'http-stream': fromHost(isHttpStreamEvent),
  'terminal-launch-state': fromHost(isTerminalNews),
  'terminal-launch-metadata': fromHost(isTerminalNews),
};
