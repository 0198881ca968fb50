/** A plugin's terminals: an empty one, a line for the shell, a program, a signed operation, a prepared agent view. */
import { isTerminalLocationScheme, MAX_TERMINAL_PATH_CHARS } from '../../../shared/terminal/locations.ts';
import { isTerminalProfileId } from '../../../shared/terminal/profile-id.ts';
import { isAgentTaskRef, isAgentWorkspaceLeaseRef } from '../../agents/refs.ts';
import {
  isNativeEntityBindings,
  isNativeLocalId,
  isNativeParameters,
  isNativeWorkingDirectory,
} from './native-calls.ts';
import { isBoolean } from './primitives.ts';
import {
  isProcessArguments,
  isProcessCommand,
  isProcessEnvironment,
  isProcessEnvironmentSecrets,
  isWorkingDirectory,
  MAX_DISPLAY_AUTHORITY_LENGTH,
} from './processes.ts';
import { argumentList, having, oneOf, optional, shape, text, textLike } from './shapes.ts';

/**
 * Checks the options and argument lists with which a plugin opens a terminal. Members that several
 * ways of opening have in common stand in `PLACE` and `TAB`, plain objects of checks that are
 * spread into each shape. Rules between members are added with `having`.
 */
export const PLUGIN_WORKER_TERMINAL_HISTORY_MODES = Object.freeze(['persist', 'session', 'off'] as const);

/** What `terminalProfileGeneration` answers. */
export const isTerminalProfileGeneration = textLike(/^tpg1-[0-9a-f]{32}$/, 64);

const historyMode = optional(oneOf(...PLUGIN_WORKER_TERMINAL_HISTORY_MODES));
const remote = optional(
  shape({
    scheme: isTerminalLocationScheme,
    providerSessionId: text(1, 4096),
    displayAuthority: text(0, MAX_DISPLAY_AUTHORITY_LENGTH),
    cwd: text(0, MAX_TERMINAL_PATH_CHARS),
  }),
);
/**
 * When spread into a shape, a later member of the same name replaces the one from here.
 */
const PLACE = { cwd: isWorkingDirectory, remote, historyMode };
const TAB = { title: optional(text(0, 256)), backgroundOnClose: optional(isBoolean) };

/**
 * A generation without the profile it belongs to is refused; a profile without a generation
 * passes, and so does `{}`.
 */
export const isTerminalOpenOptions = having(
  shape({
    historyMode,
    profileId: optional(isTerminalProfileId),
    profileGeneration: optional(isTerminalProfileGeneration),
  }),
  ({ profileId, profileGeneration }) => profileGeneration === undefined || profileId !== undefined,
);

export const isTerminalRunArgs = argumentList(
  isProcessCommand,
  shape({ ...PLACE, envSecrets: isProcessEnvironmentSecrets }),
);

export const isTerminalLaunchArgs = argumentList(
  isProcessCommand,
  isProcessArguments,
  shape({ ...PLACE, ...TAB, env: isProcessEnvironment }),
);

/**
 * `cwd` must stay below `...PLACE`: it replaces the plain path check with that of a native working
 * directory. With the order turned round, the plain one would win.
 */
export const isTerminalLaunchSpecArgs = argumentList(
  having(
    shape({
      ...PLACE,
      ...TAB,
      tool: isNativeLocalId,
      operation: isNativeLocalId,
      params: optional(isNativeParameters),
      cwd: isNativeWorkingDirectory,
      bindings: isNativeEntityBindings,
      task: optional(isAgentTaskRef),
      lease: optional(isAgentWorkspaceLeaseRef),
    }),
    // The lease says where it runs.
    (spec) => spec.lease === undefined || (spec.cwd === undefined && spec.remote === undefined),
  ),
);

/**
 * Takes nothing from `PLACE`, so neither `cwd` nor `remote` is offered, and the history mode can
 * only be left out or `off`.
 */
export const isTerminalLaunchPreparedArgs = argumentList(
  shape({ ...TAB, prepared: textLike(/^managed-agent-view:[0-9a-f-]{36}$/, 64), historyMode: optional(oneOf('off')) }),
);
