/** Holds a request against the operation that its plugin has declared. */
import {
  buildPluginLaunchArgv,
  type PluginLaunchRefusal,
} from '#contracts/plugin-api/native/operations/launch-template.ts';
import {
  pluginNativeLaunchTemplate,
  pluginNativeOperation,
  pluginNativeTerminalEnvironment,
} from '#contracts/plugin-api/native/operations/materialisation.ts';
import {
  PLUGIN_NATIVE_LIMITS,
  type PluginNativeOperation,
  type PluginNativeTool,
} from '#contracts/plugin-api/native/operations/vocabulary.ts';
import { isWholeNumber } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import type { Environment } from '../../../platform/process/environment.ts';
import { PluginNativeRunError, type NativeOperationName, type NativeRequest } from './contract.ts';

/**
 * The two halves travel together because a launch needs both: the tool gives the argument prefix
 * and base environment, the operation gives everything else.
 */
export interface Declared {
  readonly tool: PluginNativeTool;
  readonly operation: PluginNativeOperation;
}

/**
 * An operation that states no kind counts as "exec". One that exists under another kind gets the
 * same error as one that doesn't exist, so asking for a "pty" operation as "exec" fails just like
 * a wrong id.
 */
export function declarationOf(manifest: unknown, name: NativeOperationName, kind: 'exec' | 'pty' | 'child'): Declared {
  const declared = pluginNativeOperation(manifest, name.toolId, name.operationId);
  if (declared && (declared.operation.kind ?? 'exec') === kind) return declared;
  const detail = kind === 'child' ? 'no such signed child operation' : 'no such signed operation';
  throw new PluginNativeRunError('native_operation_undeclared', detail);
}

/**
 * The detail is the most precise thing the refusal has: the parameter, else the field, else the
 * bare code.
 */
function invalidParams({ parameter, field, code }: PluginLaunchRefusal): Error {
  return new PluginNativeRunError('native_params_invalid', parameter ?? field ?? code);
}

/** `hostTokens` has, by slot, the path of a private file or the arguments of an entity. */
export function renderOperation(
  { tool, operation }: Declared,
  params: unknown,
  hostTokens: Readonly<Record<string, string | readonly string[]>> = {},
): { readonly argv: string[]; readonly literalEnv: Environment } {
  // The split has to come first, because it takes out the parameters that go into the environment.
  // The template then sees only `argvParams`.
  const split = pluginNativeTerminalEnvironment(operation, params);
  if (!split.ok) throw invalidParams(split);
  const rendered = buildPluginLaunchArgv(pluginNativeLaunchTemplate(operation, hostTokens), split.argvParams);
  if (!rendered.ok) throw invalidParams(rendered);
  // The tool's prefix stands before the rendered arguments. The split environment is spread last,
  // so it wins where the tool sets the same name.
  return { argv: [...(tool.argvPrefix ?? []), ...rendered.argv], literalEnv: { ...tool.env, ...split.env } };
}

export function cwdRefused(): Error {
  return new PluginNativeRunError('native_cwd_refused', 'that working directory is not granted here');
}

export function workingDirectoryOf(
  { cwd: policy }: Pick<PluginNativeOperation, 'cwd'>,
  request: Pick<NativeRequest, 'resolveCwd'>,
): string | undefined {
  // Declared outside the `try` so that the check for a missing folder runs after the resolver's
  // own errors have been replaced.
  let cwd: string | undefined;
  try {
    cwd = request.resolveCwd(policy);
  } catch {
    // The caller's own reason may name a path.
    throw cwdRefused();
  }
  // Only "bound-root" insists on a folder, and an empty string counts as none there. Under another
  // policy an undefined folder goes back to the caller as it is.
  if (!cwd && policy === 'bound-root') throw cwdRefused();
  return cwd;
}

/** A request can shorten the declared time, and never lengthen it. */
export function deadlineOf({ timeoutMs = Infinity }: PluginNativeOperation, requested: number | undefined): number {
  // The check comes before `Math.min`, which would turn NaN into a NaN deadline and let a negative
  // number through.
  if (requested !== undefined && !isWholeNumber(requested, 1))
    throw new PluginNativeRunError('native_params_invalid', 'timeoutMs');
  // With 30000 declared, a request for 5000 gives 5000 and a request for 60000 gives 30000. With
  // neither side set the result is Infinity, so callers must cope with a run that has no deadline.
  return Math.min(timeoutMs, requested ?? Infinity);
}

/**
 * `JSON.stringify` throws on a cycle or a BigInt and returns undefined for undefined or a
 * function. Both come out as undefined here, which `stdinOf` refuses.
 */
function jsonOf(value: unknown): string | undefined {
  try {
    return JSON.stringify(value);
  } catch {
    return undefined;
  }
}

/**
 * Undefined means that there is nothing to write. The modes without initial stdin refuse any other
 * value, even an empty string, while the other modes need a value and turn it into bytes.
 */
export function stdinOf({ stdin: mode = 'none' }: PluginNativeOperation, value: unknown): Buffer | undefined {
  const invalid = (detail: string): Error => new PluginNativeRunError('native_stdin_invalid', detail);
  if (mode === 'none' || mode === 'interactive-text') {
    if (value === undefined) return undefined;
    throw invalid('this operation takes no initial stdin');
  }
  const text = mode === 'initial-text' ? value : jsonOf(value);
  if (typeof text !== 'string') throw invalid(mode === 'initial-text' ? 'stdin is text' : 'stdin is JSON');
  // The ceiling is in bytes and not in characters: "é" has length 1 but takes 2 bytes. A text of
  // exactly the ceiling passes.
  if (Buffer.byteLength(text) > PLUGIN_NATIVE_LIMITS.stdinBytes) throw invalid('stdin exceeds its ceiling');
  return Buffer.from(text);
}
