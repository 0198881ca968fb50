/** The rules of what an operation is handed besides parameters. They keep secrets off every command line. */
import { isRepeat } from '../../packages/contributions/rows.ts';
import {
  manifestProperty,
  manifestRows,
  manifestValues,
  type PluginManifestRecord,
} from '../../packages/manifest-reading.ts';
import { isBoolean, isRecord } from '../../workers/argument-primitives/primitives.ts';
import { isEnvironmentName } from '../../workers/argument-primitives/processes.ts';
import { oneOf, textLike } from '../../workers/argument-primitives/shapes.ts';
import { below, firstIssue, isListOfSize, strayMember } from '../checks.ts';
import { isNativeEntityType } from '../entities.ts';
import { NATIVE_SLOT_RE } from '../names.ts';
import {
  isNativeLiteral,
  isPluginNativeTerminalEnvName,
  PLUGIN_NATIVE_BINDING_KINDS,
  PLUGIN_NATIVE_BINDING_SINKS,
  PLUGIN_NATIVE_LIMITS as LIMITS,
  PLUGIN_NATIVE_PRIVATE_FILE_FORMATS,
  PLUGIN_NATIVE_TERMINAL_ENV_PARAM_TYPES,
} from './vocabulary.ts';

const BINDING_FIELDS = ['id', 'kind', 'sink', 'required', 'env', 'entity', 'format'];

const isSlotId = textLike(NATIVE_SLOT_RE, 64);
const isKind = oneOf(...PLUGIN_NATIVE_BINDING_KINDS);
const isSink = oneOf(...PLUGIN_NATIVE_BINDING_SINKS);
const isFormat = oneOf(...PLUGIN_NATIVE_PRIVATE_FILE_FORMATS);
const isEnvironmentType = oneOf(...PLUGIN_NATIVE_TERMINAL_ENV_PARAM_TYPES);

/** What the segments of the command line name under one member, also inside a `join`. */
export function namedInArguments(operation: PluginManifestRecord, member: 'binding' | 'param'): unknown[] {
  // Parts are looked at one level down, in a segment and in its `join`. Repeated names stay in the
  // list, because `slotIssue` counts how often a binding stands there.
  return manifestRows(operation['argv'])
    .flatMap((segment) => [segment, ...manifestRows(segment['join'])])
    .map((part) => part[member])
    .filter((name) => name !== undefined);
}

/** The variables that the operation's secrets are put into. */
export function boundVariables(operation: PluginManifestRecord): unknown[] {
  // The names come back as written, since `terminalEnvironmentIssue` just compares them with the
  // variables that `env` sets.
  return manifestRows(operation['bindings'])
    .filter(({ sink }) => sink === 'env')
    .map(({ env }) => env);
}

export function bindingIssue(binding: unknown, operation: PluginManifestRecord): string | null {
  if (!isRecord(binding)) return 'bindings';
  // Unknown members are reported before any value is judged, so a misspelt field shows up under
  // its own name.
  return below('bindings', strayMember(binding, BINDING_FIELDS) ?? slotIssue(binding, operation));
}

function slotIssue(
  { id, kind, sink, required, env, entity, format }: PluginManifestRecord,
  operation: PluginManifestRecord,
): string | null {
  if (!isSlotId(id)) return 'id';
  if (!isKind(kind)) return 'kind';
  if (!isSink(sink)) return 'sink';
  if (required !== undefined && !isBoolean(required)) return 'required';
  // A variable name goes with the sink 'env' and no other, and just a secret may use that sink.
  if (sink === 'env' ? kind !== 'secret' || !isEnvironmentName(env) : env !== undefined) return 'env';
  // Entities go onto the command line and nothing else does. A secret with the sink 'argv' gives
  // false against true and is refused, which keeps its value out of the arguments.
  if ((kind === 'native-entity') !== (sink === 'argv')) return 'sink';
  if (kind === 'native-entity' ? !isNativeEntityType(entity) : entity !== undefined) return 'entity';
  if (format !== undefined && !(isFormat(format) && kind === 'secret' && sink === 'private-file')) return 'format';
  // A private file or an entity needs exactly one place in the arguments, and the other sinks
  // none. A secret for 'env' that a segment names once has 1 where 0 is due, so it fails.
  const positions = namedInArguments(operation, 'binding').filter((name) => name === id).length;
  return positions === (sink === 'private-file' || sink === 'argv' ? 1 : 0) ? null : 'position';
}

export function operationBindingsIssue(operation: PluginManifestRecord): string | null {
  const { bindings = [], stdin } = operation;
  if (!isListOfSize(bindings, 0, LIMITS.bindings)) return 'bindings';
  // `isRepeat` fills this set while it looks for duplicates, and the last check below reads it.
  // The loop must therefore have run through all bindings before that check.
  const ids = new Set<unknown>();
  const issue = firstIssue(
    bindings,
    (binding) =>
      bindingIssue(binding, operation) ?? (isRepeat(ids, manifestProperty(binding, 'id')) ? 'bindings.id' : null),
  );
  if (issue !== null) return issue;
  // One binding at most may feed standard input, and just where the operation itself declares
  // 'none' for it, so two sources can't compete for the same stream.
  const inputs = manifestRows(bindings).filter(({ sink }) => sink === 'stdin').length;
  if (inputs > (stdin === 'none' ? 1 : 0)) return 'bindings.sink';
  // The reverse of the count in `slotIssue`: a name in the arguments that no binding declares is
  // an issue as well.
  return namedInArguments(operation, 'binding').every((name) => ids.has(name)) ? null : 'bindings.position';
}

/** Of the `env` of any kind of operation: literals, and parameters that stand nowhere else. */
export function terminalEnvironmentIssue(operation: PluginManifestRecord): string | null {
  const { env, params } = operation;
  if (env === undefined) return null;
  // An operation without variables leaves `env` out, as an empty record is refused.
  if (!isRecord(env) || !isListOfSize(Object.keys(env), 1, LIMITS.envEntries)) return 'env';
  const bound = boundVariables(operation);
  // Starts with the parameters that the arguments name and grows with each one used here. A
  // parameter that stands in a segment, or feeds a second variable, is thus a repeat.
  const used = new Set(namedInArguments(operation, 'param'));
  return firstIssue(Object.entries(env), ([name, source]) => {
    // A variable that a secret is bound to can't be set here too, or two values would claim one
    // name.
    if (!isPluginNativeTerminalEnvName(name) || bound.includes(name)) return 'env.name';
    if (!isRecord(source) || Object.keys(source).length !== 1) return 'env.value';
    if (Object.hasOwn(source, 'literal')) return isNativeLiteral(source['literal']) ? null : 'env.value';
    const { param } = source;
    const declared = manifestValues(params).find((row) => manifestProperty(row, 'name') === param);
    // `isRepeat` comes last because it also records the name, which should happen just for a
    // declared parameter of a type that may go into a variable.
    return typeof param === 'string' && isEnvironmentType(manifestProperty(declared, 'type')) && !isRepeat(used, param)
      ? null
      : 'env.param';
  });
}
