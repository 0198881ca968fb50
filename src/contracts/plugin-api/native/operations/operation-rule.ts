/** The rule of one operation. Each function answers null, or the path of the member at fault. */
import { ownRow } from '../../contracts/own.ts';
import { isRepeat } from '../../packages/contributions/rows.ts';
import { manifestProperty, manifestRows, type PluginManifestRecord } from '../../packages/manifest-reading.ts';
import { isNativeLocalId } from '../../workers/argument-primitives/native-calls.ts';
import { isRecord, isWholeNumber } from '../../workers/argument-primitives/primitives.ts';
import {
  either,
  having,
  listOf,
  oneOf,
  optional,
  shape,
  text,
  wholeNumber,
  type Members,
} from '../../workers/argument-primitives/shapes.ts';
import { below, firstIssue, isListOfSize, strayMember } from '../checks.ts';
import { isPluginNativeProfileId } from '../profile-vocabulary.ts';
import { boundVariables, namedInArguments, operationBindingsIssue, terminalEnvironmentIssue } from './binding-rules.ts';
import { environmentParams } from './materialisation.ts';
import { isListParameter, pluginLaunchParameterIssue, type PluginLaunchParameter } from './parameters.ts';
import {
  isNativeLiteral,
  isPluginNativeTerminalEnvName,
  OUTPUT_CEILING,
  PLUGIN_LAUNCH_LIMITS,
  PLUGIN_NATIVE_BACKGROUND_ON_CLOSE,
  PLUGIN_NATIVE_CWD_POLICIES,
  PLUGIN_NATIVE_EFFECTS,
  PLUGIN_NATIVE_LIMITS as LIMITS,
  PLUGIN_NATIVE_OUTPUT_FOLDS,
  PLUGIN_NATIVE_STDIN_MODES,
} from './vocabulary.ts';

const OPERATION_FIELDS = [
  'id',
  'tool',
  'kind',
  'argv',
  'params',
  'env',
  'bindings',
  'effect',
  'cwd',
  'stdin',
  'stdout',
  'stderr',
  'timeoutMs',
  'stopGraceMs',
  'profile',
  'backgroundOnClose',
];
const OUTPUT_FIELDS = ['mode', 'fold', 'maxBytes'];

const name = text(1, 64);
const isSource = either(shape({ literal: isNativeLiteral }), shape({ param: name }));
const isSegment = either(
  isSource,
  shape({ binding: name }),
  shape({ join: listOf(isSource, 1, PLUGIN_LAUNCH_LIMITS.joinParts) }),
);
const areSegments = listOf(isSegment, 0, PLUGIN_LAUNCH_LIMITS.argvSegments);

const absent = (value: unknown): boolean => value === undefined;
const effect = oneOf(...PLUGIN_NATIVE_EFFECTS);
const cwd = oneOf(...PLUGIN_NATIVE_CWD_POLICIES);
const stopGraceMs = wholeNumber(0, LIMITS.stopGraceMaxMs);
const profile = optional(isPluginNativeProfileId);
const terminalProfile = optional(having(isPluginNativeProfileId, (id) => /^terminal\.launch(?:\..|$)/.test(id)));
const isFold = oneOf(...PLUGIN_NATIVE_OUTPUT_FOLDS);

function firstFault(operation: PluginManifestRecord, members: Members): string | null {
  return Object.entries(members).find(([member, test]) => !test(operation[member]))?.[0] ?? null;
}

export function pluginNativeOperationIssue(operation: unknown, toolIds: ReadonlySet<unknown>): string | null {
  if (!isRecord(operation)) return 'operation';
  const { kind = 'exec' } = operation;
  const kindIssue = ownRow({ exec: execOperationIssue, pty: terminalOperationIssue, child: childOperationIssue }, kind);
  return (
    strayMember(operation, OPERATION_FIELDS) ??
    firstFault(operation, { id: isNativeLocalId, tool: (tool) => toolIds.has(tool) }) ??
    (kindIssue ? kindIssue(operation) : 'kind') ??
    templateIssue(operation)
  );
}

function templateIssue(operation: PluginManifestRecord): string | null {
  const { argv = [], params = [] } = operation;
  if (!isListOfSize(params, 0, PLUGIN_LAUNCH_LIMITS.params)) return 'params';
  const names = new Set<unknown>();
  const malformed = firstIssue(
    params,
    (param) => pluginLaunchParameterIssue(param) ?? (isRepeat(names, manifestProperty(param, 'name')) ? 'name' : null),
  );
  if (malformed !== null) return below('params', malformed);
  if (!areSegments(argv)) return 'argv';
  const inArguments = new Set(namedInArguments(operation, 'param'));
  const joined = new Set(namedInArguments({ argv: argv.filter((segment) => 'join' in segment) }, 'param'));
  const inEnvironment = environmentParams(operation);
  if (!inArguments.isSubsetOf(names)) return 'argv.param';
  return firstIssue(params as readonly PluginLaunchParameter[], (param) => {
    if (!inArguments.has(param.name)) return inEnvironment.has(param.name) ? null : 'params.unused';
    // Every process of the machine can read a command line.
    if (param.type === 'credential') return 'argv.param';
    return isListParameter(param) && joined.has(param.name) ? 'argv.join' : null;
  });
}

export function outputIssue(output: unknown, stream: 'stdout' | 'stderr'): string | null {
  if (!isRecord(output)) return stream;
  const stray = strayMember(output, OUTPUT_FIELDS);
  if (stray !== null) return below(stream, stray);
  const { mode, fold, maxBytes } = output;
  const ceiling = ownRow<number>(OUTPUT_CEILING, mode);
  if (ceiling === undefined) return `${stream}.mode`;
  if (fold !== undefined && (mode === 'discard' || !isFold(fold))) return `${stream}.fold`;
  return maxBytes === undefined || isWholeNumber(maxBytes, 1, ceiling) ? null : `${stream}.maxBytes`;
}

function execOperationIssue(operation: PluginManifestRecord): string | null {
  const variables = boundVariables(operation);
  return (
    firstFault(operation, { backgroundOnClose: absent, stdin: oneOf(...PLUGIN_NATIVE_STDIN_MODES) }) ??
    outputIssue(operation['stdout'], 'stdout') ??
    outputIssue(operation['stderr'], 'stderr') ??
    operationBindingsIssue(operation) ??
    (new Set(variables).size === variables.length ? null : 'bindings.env') ??
    terminalEnvironmentIssue(operation) ??
    firstFault(operation, {
      timeoutMs: optional(wholeNumber(1, LIMITS.timeoutMaxMs)),
      stopGraceMs: optional(stopGraceMs),
      effect,
      cwd,
      profile,
    })
  );
}

/** The terminal owns the process's input and output. */
export function terminalOperationIssue(operation: PluginManifestRecord): string | null {
  const fitsTerminal = ({ kind, sink }: PluginManifestRecord) =>
    kind === 'native-entity' || (kind === 'secret' && (sink === 'private-file' || sink === 'env'));
  return (
    firstFault(operation, { stdin: absent, stdout: absent, stderr: absent, timeoutMs: absent, stopGraceMs: absent }) ??
    operationBindingsIssue(operation) ??
    (manifestRows(operation['bindings']).every(fitsTerminal) ? null : 'bindings.kind') ??
    (boundVariables(operation).every(isPluginNativeTerminalEnvName) ? null : 'bindings.env') ??
    terminalEnvironmentIssue(operation) ??
    firstFault(operation, {
      effect,
      cwd,
      profile: terminalProfile,
      backgroundOnClose: optional(oneOf(...PLUGIN_NATIVE_BACKGROUND_ON_CLOSE)),
    })
  );
}

/** No call starts it, so it takes nothing; and what it writes beside its protocol reaches nobody. */
export function childOperationIssue(operation: PluginManifestRecord): string | null {
  return (
    firstFault(operation, {
      stdin: absent,
      stdout: absent,
      timeoutMs: absent,
      bindings: absent,
      backgroundOnClose: absent,
      params: optional((params) => isListOfSize(params, 0, 0)),
      stderr: shape({ mode: oneOf('discard') }),
      stopGraceMs,
      effect,
      cwd: oneOf('none'),
      profile,
    }) ??
    operationBindingsIssue(operation) ??
    terminalEnvironmentIssue(operation)
  );
}
