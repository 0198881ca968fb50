/*
 * Turns a written launch configuration into one with a composed environment and, for Python and
 * Node, the interpreter selected for the workspace. The selected toolchains are recorded first and
 * compared last, so a launch never mixes an old interpreter with a new selection. Cancellation is
 * checked after each awaited step. The given configuration isn't modified: changes go into copies.
 */
import type { DebugLaunchConfiguration } from '#contracts/shared/debug/records.ts';
import {
  bindingRefOf,
  type DeveloperEnvironmentSnapshot,
  type EnvironmentLanguage,
} from '#contracts/shared/developer/environment.ts';
import { environmentError, type ToolchainSource } from '../../environment/contract.ts';
import type { DeveloperWorkflow } from '../../workflow/developer-workflow.ts';
import { recordIn } from '../protocol/untrusted.ts';
import { withGeneratedNodeRuntime } from './generated-launch.ts';

const PYTHON_TYPES: ReadonlySet<string> = new Set(['python', 'debugpy']);
const NODE_TYPES: ReadonlySet<string> = new Set(['node', 'pwa-node', 'js-debug']);

export interface LaunchEnvironmentPorts extends Pick<DeveloperWorkflow, 'composeEnvironment'> {
  readonly environment: Pick<ToolchainSource, 'snapshotFor' | 'resolveForStart'>;
}

/**
 * Values that are no text are dropped, not converted: { TEXT: 'a', NUMBER: 1 } leaves { TEXT: 'a'
 * }.
 */
function textsOf(variables: unknown): Record<string, string> {
  return Object.fromEntries(
    Object.entries(recordIn(variables)).filter(
      (variable): variable is [string, string] => typeof variable[1] === 'string',
    ),
  );
}

/** The same for each search that finds the selected toolchains as they were. */
function selectionsOf({ workspaceId, languages }: DeveloperEnvironmentSnapshot): string {
  // Compares binding ids in the order of the languages. Other fields, such as a generation
  // counter, are left out, since a mere new search would otherwise fail the launch.
  return JSON.stringify([workspaceId, ...languages.map(({ bindingId }) => bindingId)]);
}

/** Gives a launch its whole environment, and the root's selected interpreter where it names none. */
export async function prepareDebugLaunchConfiguration(
  configuration: DebugLaunchConfiguration,
  workspaceRoot: string | null,
  ports: LaunchEnvironmentPorts,
  signal?: AbortSignal,
): Promise<DebugLaunchConfiguration> {
  const { environment, composeEnvironment } = ports;
  const step = async <T>(work: Promise<T>): Promise<T> => {
    const result = await work;
    signal?.throwIfAborted();
    return result;
  };
  signal?.throwIfAborted();
  // Without a root nothing is composed, and `envFile` stays in the configuration.
  if (!workspaceRoot) return configuration;

  const before = await step(environment.snapshotFor(workspaceRoot));
  // Reads the binding from the first snapshot, which the check at the end compares with the
  // latest. A language without a binding gives a falsy result, and the launch keeps no interpreter
  // of its own.
  const selected = async (language: EnvironmentLanguage) => {
    const binding = bindingRefOf(before, language);
    return binding && (await step(environment.resolveForStart(binding, signal)));
  };
  // The file is read here. An adapter that knows the field would read it again, by rules of its own.
  const { envFile, ...rest } = configuration;
  const env = await step(
    composeEnvironment({
      workspaceRoot,
      envFile: typeof envFile === 'string' ? envFile : null,
      explicitEnv: textsOf(configuration.env),
    }),
  );

  // `env` comes last to replace the written variables, which the composed environment was already
  // given.
  let prepared: DebugLaunchConfiguration = { ...rest, env };
  // debugpy refuses a launch that has `python` beside its older name.
  if (PYTHON_TYPES.has(prepared.type) && prepared.python === undefined && prepared.pythonPath === undefined) {
    const python = await selected('python');
    if (python) prepared = { ...prepared, python: python.executablePath };
  }
  if (NODE_TYPES.has(prepared.type) && prepared.runtimeExecutable === undefined) {
    const node = await selected('node');
    if (node) prepared = { ...prepared, runtimeExecutable: node.executablePath };
    // Must follow the selected Node's assignment: the application's Node fills an empty place, and
    // replaces a selected one just for a generated TypeScript launch without tsx that its version
    // can't read.
    prepared = withGeneratedNodeRuntime(prepared, workspaceRoot, node?.version ?? null);
  }

  const after = await step(environment.snapshotFor(workspaceRoot));
  if (selectionsOf(after) !== selectionsOf(before)) {
    throw environmentError('VORN_ENV_STALE_BINDING', 'Workspace environment changed during launch preparation');
  }
  return prepared;
}
