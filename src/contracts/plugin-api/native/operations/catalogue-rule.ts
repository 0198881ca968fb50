/** The whole rule of "nativeOperations". Each function answers null, or the path of the member at fault. */
import { asText } from '../../contracts/own.ts';
import { faultyField, isRepeat } from '../../packages/contributions/rows.ts';
import { manifestProperty } from '../../packages/manifest-reading.ts';
import { isNativeLocalId } from '../../workers/argument-primitives/native-calls.ts';
import { isRecord, membersOf } from '../../workers/argument-primitives/primitives.ts';
import { isEnvironmentName } from '../../workers/argument-primitives/processes.ts';
import { either, listOf, oneOf, optional, recordOf, textLike } from '../../workers/argument-primitives/shapes.ts';
import { below, firstIssue, isListOfSize, strayMember } from '../checks.ts';
import { boundVariables } from './binding-rules.ts';
import { pluginNativeOperationIssue } from './operation-rule.ts';
import { isNativeLiteral, PLUGIN_NATIVE_LIMITS as LIMITS, PLUGIN_NATIVE_RELINK_VERSION_ARGS } from './vocabulary.ts';

const TOOL_FIELDS = ['id', 'command', 'argvPrefix', 'env', 'relink'];
const RELINK_FIELDS = {
  binding: isNativeLocalId,
  versionArgs: listOf(isNativeLiteral, 1, PLUGIN_NATIVE_RELINK_VERSION_ARGS),
};

/** A name that the host looks up, never a path. */
const isCommand = textLike(/^[A-Za-z0-9][\w.+-]*$/, 64);
const isPrefix = optional(listOf(isNativeLiteral, 0, LIMITS.argvPrefix));
const isToolEnvironment = optional(recordOf(isEnvironmentName, either(isNativeLiteral, oneOf('')), LIMITS.envEntries));

export function pluginNativeRelinkIssue(relink: unknown): string | null {
  return isRecord(relink) ? below('tool.relink', faultyField(relink, RELINK_FIELDS)) : 'tool.relink';
}

export function pluginNativeToolIssue(tool: unknown): string | null {
  if (!isRecord(tool)) return 'tool';
  const { id, command, relink, argvPrefix, env } = tool;
  return (
    below('tool', strayMember(tool, TOOL_FIELDS)) ??
    (isNativeLocalId(id) ? null : 'tool.id') ??
    (isCommand(command) ? null : 'tool.command') ??
    (relink === undefined ? null : pluginNativeRelinkIssue(relink)) ??
    (isPrefix(argvPrefix) ? null : 'tool.argvPrefix') ??
    (isToolEnvironment(env) ? null : 'tool.env')
  );
}

export function pluginNativeOperationsIssue(value: unknown): string | null {
  if (value === undefined) return null;
  if (!isRecord(value)) return 'nativeOperations';
  const stray = strayMember(value, ['tools', 'operations']);
  if (stray !== null) return stray;
  const { tools, operations } = value;
  if (!isListOfSize(tools, 1, LIMITS.tools)) return 'tools';
  const toolIds = new Set<unknown>();
  const toolIssue = firstIssue(
    tools,
    (tool) => pluginNativeToolIssue(tool) ?? (isRepeat(toolIds, manifestProperty(tool, 'id')) ? 'tool.id' : null),
  );
  if (toolIssue !== null) return toolIssue;
  if (!isListOfSize(operations, 1, LIMITS.operations)) return 'operations';
  const pairs = new Set<string>();
  return firstIssue(operations, (operation) => {
    const { id, tool } = membersOf(operation);
    const issue =
      pluginNativeOperationIssue(operation, toolIds) ??
      (overridesTool(
        operation,
        tools.find((row) => manifestProperty(row, 'id') === tool),
      )
        ? 'env.name'
        : null) ??
      (isRepeat(pairs, `${asText(tool)}/${asText(id)}`) ? 'duplicate' : null);
    return issue === null ? null : `operation ${asText(id ?? '')}: ${issue}`;
  });
}

function overridesTool(operation: unknown, tool: unknown): boolean {
  const variablesOf = (row: unknown): unknown[] => Object.keys(membersOf(manifestProperty(row, 'env')));
  const fixed = variablesOf(tool);
  return [...variablesOf(operation), ...boundVariables(membersOf(operation))].some((name) => fixed.includes(name));
}
