import type { DebugLaunchConfiguration } from '#contracts/shared/debug/records.ts';
import { overlaid } from '../../../language-services/launch/runtime.ts';
import type { Environment } from '../../../platform/process/environment.ts';
import type { DebugCollaborators, DebugEnvironment, DebugToolchain } from '../contract.ts';
import { codedError } from '../errors.ts';
import { recordIn } from '../protocol/untrusted.ts';
import { withGeneratedNodeRuntime } from './generated-launch.ts';
import { relativeInsideRoot } from './root-paths.ts';

const PYTHON_TYPES: ReadonlySet<string> = new Set(['python', 'debugpy']);
const NODE_TYPES: ReadonlySet<string> = new Set(['node', 'pwa-node', 'js-debug']);

export interface LaunchEnvironmentPorts extends Pick<DebugCollaborators, 'resolveProcessEnvironmentPlan'> {
  readonly environment: DebugEnvironment;
  /** What the person's programs get from the host. */
  readonly inherited: Environment;
  /** The canonical form of a path inside the root; throws for any other. */
  readonly authorize: (path: string) => string;
}

function textsOf(variables: unknown): Record<string, string> {
  return Object.fromEntries(
    Object.entries(recordIn(variables)).filter((variable): variable is [string, string] => typeof variable[1] === 'string'),
  );
}

/** Gives a launch its whole environment, and the root's selected interpreter where it names none. */
export async function prepareDebugLaunchConfiguration(
  configuration: DebugLaunchConfiguration,
  workspaceRoot: string | null,
  ports: LaunchEnvironmentPorts,
  signal?: AbortSignal,
): Promise<DebugLaunchConfiguration> {
  const { environment, authorize } = ports;
  const step = async <T>(work: Promise<T>): Promise<T> => {
    const result = await work;
    signal?.throwIfAborted();
    return result;
  };
  signal?.throwIfAborted();
  if (!workspaceRoot) return configuration;

  const { workspaceId, generation, languages } = await step(environment.snapshotFor(workspaceRoot));
  const selected = async (language: DebugToolchain) => {
    const bindingId = languages.find((entry) => entry.language === language)?.bindingId;
    if (!bindingId) return undefined;
    return await step(environment.resolveForStart({ workspaceId, generation, language, bindingId }, signal));
  };
  // The file is read here. An adapter that knows the field would read it again, by rules of its own.
  const { envFile, ...rest } = configuration;
  const { env } = await step(
    ports.resolveProcessEnvironmentPlan({
      workspaceRoot,
      envFile: typeof envFile === 'string' ? relativeInsideRoot(envFile, workspaceRoot) : null,
      explicitEnv: textsOf(configuration.env),
      inheritedEnv: textsOf(overlaid(ports.inherited, environment.terminalLaunchEnvironment(workspaceRoot))),
      authorize,
    }),
  );

  let prepared: DebugLaunchConfiguration = { ...rest, env };
  // debugpy refuses a launch that has `python` beside its older name.
  if (PYTHON_TYPES.has(prepared.type) && prepared.python === undefined && prepared.pythonPath === undefined) {
    const python = await selected('python');
    if (python) prepared = { ...prepared, python: python.executablePath };
  }
  if (NODE_TYPES.has(prepared.type) && prepared.runtimeExecutable === undefined) {
    const node = await selected('node');
    if (node) prepared = { ...prepared, runtimeExecutable: node.executablePath };
    prepared = withGeneratedNodeRuntime(prepared, workspaceRoot, node?.version ?? null);
  }

  const after = await step(environment.snapshotFor(workspaceRoot));
  if (after.workspaceId !== workspaceId || after.generation !== generation) {
    throw codedError('VORN_ENV_STALE_BINDING', 'Workspace environment changed during launch preparation');
  }
  return prepared;
}
