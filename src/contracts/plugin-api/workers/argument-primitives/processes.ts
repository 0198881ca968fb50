/** The pieces of every call that runs a program. What a plugin may run is decided in the host. */
import { isTerminalLocationScheme, type TerminalLocationRef } from '../../../shared/terminal/locations.ts';
import { isPluginLocalId } from '../../contracts/identity.ts';
import { isMintedPluginRefHandle, isPluginOpaqueRef } from '../../contracts/refs.ts';
import { isEnvironmentSecretMap, type EnvironmentSecretMap } from '../../secrets/refs.ts';
import { PLUGIN_WORKER_LIMITS, PLUGIN_WORKER_PROCESS_LIMITS as LIMITS } from '../limits.ts';
import { isIdentifier, isPath } from './primitives.ts';
import {
  distinct,
  either,
  having,
  listOf,
  optional,
  recordOf,
  shape,
  text,
  textLike,
  wholeNumber,
  type Test,
} from './shapes.ts';

export const MAX_ENVIRONMENT_UNSET_ENTRIES = 64;
export const MAX_DISPLAY_AUTHORITY_LENGTH = 1024;

/** The system ends a text at its first NUL, so a program would get another one than was checked. */
function systemText(min: number, max: number): Test<string> {
  return having(text(min, max), (value) => !value.includes('\0'));
}

export const isProcessCommand = systemText(1, LIMITS.commandLength);
export const isProcessArguments = listOf(systemText(0, LIMITS.argumentLength), 0, LIMITS.arguments);
export const isWorkingDirectory = optional(isPath);
export const isTimeout = optional(wholeNumber(1, LIMITS.timeoutMs));
export const isStdin = optional(text(0, LIMITS.stdinLength));

export const isEnvironmentName = textLike(/^[A-Za-z_]\w*$/, LIMITS.environmentNameLength);
export const isProcessEnvironment = optional(
  recordOf(isEnvironmentName, text(0, LIMITS.environmentValueLength), LIMITS.environmentEntries),
);
export const isEnvironmentUnsetList = optional(distinct(listOf(isEnvironmentName, 0, MAX_ENVIRONMENT_UNSET_ENTRIES)));

export function isProcessEnvironmentSecrets(value: unknown): value is EnvironmentSecretMap | undefined {
  return isEnvironmentSecretMap(value, isEnvironmentName);
}

/** The ref as it was handed out, or its handle alone, as the messages about a process name it. */
export const isProcessRef = either(isMintedPluginRefHandle, isPluginOpaqueRef);
export const isPackageLease = isPluginOpaqueRef;
export const isDeclaredSidecarId = isPluginLocalId;

/** The live view to which the protected refs of a projected output belong. */
export const isOutputViewId = optional(isIdentifier);

/** The name behind "process.exec." in a native profile's coordinate. */
export const isNativeExecOperation = textLike(/^[a-z][A-Za-z0-9-]*$/, 64);

export const isTerminalLocationRef: Test<TerminalLocationRef> = shape({
  handle: isMintedPluginRefHandle,
  generation: wholeNumber(Number.MIN_SAFE_INTEGER),
  scheme: isTerminalLocationScheme,
  displayAuthority: text(0, MAX_DISPLAY_AUTHORITY_LENGTH),
  displayPath: text(0, PLUGIN_WORKER_LIMITS.stringLength),
});

/** Runs a command in a pseudo-terminal, types `input` into it and captures what it shows. */
export const isPtyProbe = optional(
  shape({
    input: text(0, 64 * 1024),
    inputDelayMs: optional(wholeNumber(1, 30_000)),
    submitDelayMs: optional(wholeNumber(1, 5000)),
    captureMs: optional(wholeNumber(1, 120_000)),
    cols: optional(wholeNumber(1, 400)),
    rows: optional(wholeNumber(1, 200)),
  }),
);
