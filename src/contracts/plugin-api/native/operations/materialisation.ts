/** What the host spawns for a declared operation. All of it takes declarations that have passed their rule. */
import { asText, ownRow } from '../../contracts/own.ts';
import { manifestProperty, manifestRows } from '../../packages/manifest-reading.ts';
import { isRecord, isWholeNumber, membersOf } from '../../workers/argument-primitives/primitives.ts';
import { launchRefusal, type PluginLaunchRefusal, type PluginLaunchTemplate } from './launch-template.ts';
import { pluginLaunchParamValue } from './parameters.ts';
import {
  OUTPUT_CEILING,
  type PluginLaunchSegment,
  type PluginNativeOperation,
  type PluginNativeTool,
} from './vocabulary.ts';

/** Stands where the host has not yet written a binding's path. */
const BINDING_PLACEHOLDER = 'binding';

function catalogueRows(manifest: unknown, list: 'tools' | 'operations') {
  return manifestRows(manifestProperty(manifestProperty(manifest, 'nativeOperations'), list));
}

export function declaredTool(manifest: unknown, toolId: string): PluginNativeTool | undefined {
  return catalogueRows(manifest, 'tools').find(({ id }) => id === toolId) as PluginNativeTool | undefined;
}

export function pluginNativeOperation(
  manifest: unknown,
  toolId: string,
  operationId: string,
): { readonly tool: PluginNativeTool; readonly operation: PluginNativeOperation } | null {
  const tool = declaredTool(manifest, toolId);
  const operation = catalogueRows(manifest, 'operations').find(
    (row) => row['tool'] === toolId && row['id'] === operationId,
  ) as PluginNativeOperation | undefined;
  return tool && operation ? Object.freeze({ tool, operation }) : null;
}

/** The parameters that go into the environment, and so never onto the command line. */
export function environmentParams(operation: { readonly env?: unknown }): Set<string> {
  const named = Object.values(membersOf(operation.env)).map((source) => manifestProperty(source, 'param'));
  return new Set(named.filter((name) => typeof name === 'string'));
}

/** With a placeholder for each binding. */
export function templateOf(operation: PluginNativeOperation): PluginLaunchTemplate {
  const hidden = environmentParams(operation);
  return {
    id: operation.id,
    executableId: operation.tool,
    argv: (operation.argv ?? []).map((segment) => ('binding' in segment ? { literal: BINDING_PLACEHOLDER } : segment)),
    params: (operation.params ?? []).filter(({ name }) => !hidden.has(name)),
  };
}

/** `hostTokens` has, by slot, the path of a private file or the arguments of an entity. */
export function pluginNativeLaunchTemplate(
  operation: PluginNativeOperation,
  hostTokens: Readonly<Record<string, string | readonly string[]>> = {},
): PluginLaunchTemplate {
  const entitySlots = new Set(operation.bindings?.filter(({ kind }) => kind === 'native-entity').map(({ id }) => id));
  const argv = (operation.argv ?? []).flatMap((segment): PluginLaunchSegment[] => {
    if (!('binding' in segment)) return [segment];
    const given = ownRow(hostTokens, segment.binding);
    if (!entitySlots.has(segment.binding))
      return [{ literal: typeof given === 'string' ? given : BINDING_PLACEHOLDER }];
    return Array.isArray(given) ? given.map((token) => ({ literal: asText(token) })) : [];
  });
  return { ...templateOf(operation), argv };
}

export interface PluginNativeEnvironment {
  readonly ok: true;
  readonly argvParams: Readonly<Record<string, unknown>>;
  readonly env: Readonly<Record<string, string>>;
}

/** Parts a caller's values into those of the command line and the operation's environment. */
export function pluginNativeTerminalEnvironment(
  operation: PluginNativeOperation,
  params: unknown,
): PluginNativeEnvironment | PluginLaunchRefusal {
  if (!isRecord(params)) return launchRefusal('launch_params_invalid');
  const env: [name: string, value: string][] = [];
  for (const [variable, source] of Object.entries(operation.env ?? {})) {
    const { literal, param: name } = membersOf(source);
    if (typeof literal === 'string') {
      env.push([variable, literal]);
      continue;
    }
    if (typeof name !== 'string') return launchRefusal('launch_param_out_of_domain');
    const param = operation.params?.find((declared) => declared.name === name);
    const value = ownRow(params, name) ?? null;
    if (value === null && param?.optional === true) continue;
    if (value === null) return launchRefusal('launch_param_missing', name);
    const token = param ? pluginLaunchParamValue(param, value) : null;
    if (token === null) return launchRefusal('launch_param_out_of_domain', name);
    env.push([variable, token]);
  }
  const hidden = environmentParams(operation);
  const argvParams = Object.fromEntries(Object.entries(params).filter(([name]) => !hidden.has(name)));
  return Object.freeze({
    ok: true,
    argvParams: Object.freeze(argvParams),
    env: Object.freeze(Object.fromEntries(env)),
  });
}

/** Whether its process may outlive its terminal's tab. */
export function pluginNativeTerminalMayBackground(operation: PluginNativeOperation): boolean {
  return operation.kind === 'pty' && operation.backgroundOnClose === 'allowed';
}

export function pluginNativeOutputCeiling(output: unknown): number {
  const { mode, maxBytes } = membersOf(output);
  const ceiling = ownRow<number>(OUTPUT_CEILING, mode) ?? 0;
  return isWholeNumber(maxBytes) ? Math.min(maxBytes, ceiling) : ceiling;
}
