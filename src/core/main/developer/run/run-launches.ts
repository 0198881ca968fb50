/*
 * Turns a request for a configuration, a preset or a package script into a command with its
 * arguments, folder and environment, or into a refusal with a code. The resolvers hold no state
 * and read the project anew at each call, so the same request can be resolved again later and
 * compared. They check what the request was chosen from before they compose an environment.
 * Nothing is started here, and errors that aren't turned into refusals pass to the caller.
 */
import path from 'node:path';
import type {
  ConfigurationRunRequest,
  NpmScriptRunRequest,
  RunPresetPlan,
  TypeScriptRunner,
} from '#contracts/shared/developer/runs.ts';
import { errorCode } from '../../filesystem/file-errors.ts';
import { readsTypeScript } from '../debug/launch/generated-launch.ts';
import { refused, resolved, type RunResolution, type RunResolutionPorts } from './contract.ts';
import { bindingFits, projectFsFor, resolveLanguageRunLaunch } from './language-launch.ts';
import { discoverNpmScripts } from './npm-scripts.ts';
import { readRunConfigurations, resolveRunConfiguration } from './run-configuration-reader.ts';
import { MAX_PROJECT_MANIFEST_BYTES } from './targets/limits.ts';
import type { LanguageRunProjectFs } from './targets/project-fs.ts';

/**
 * The language that a plan's binding must have. A project's TypeScript runner needs a Node
 * binding, because Node starts the runner's script.
 */
const PLAN_LANGUAGES = { 'go-run': 'go', 'python-file': 'python', 'node-file': 'node', 'ts-project-runner': 'node' };

export async function resolveConfigurationLaunch(
  ports: RunResolutionPorts,
  root: string,
  { name, digest }: ConfigurationRunRequest,
): Promise<RunResolution> {
  const authorize = (target: string): string => ports.authorizeWithin(target, root);
  // The files are read again here, so the digest in the request is compared with what they say
  // now.
  const found = resolveRunConfiguration(await readRunConfigurations({ workspaceRoot: root, authorize }), name, digest);
  if (!found.ok) return refused(found.reason === 'stale' ? 'run_configuration_stale' : 'run_configuration_invalid');
  const { command: written, args, cwd: directory = '', envFile = null, env: explicitEnv = {} } = found.configuration;
  // Backslashes become slashes, so `src\app` names the same folder on each platform. A missing cwd
  // is the empty string, which joins to the root itself.
  const cwd = projectFsFor(ports, root).directory(path.join(root, directory.replaceAll('\\', '/')));
  if (cwd === null) return refused('run_cwd_missing');
  try {
    const env = await ports.composeEnvironment({ workspaceRoot: root, envFile, explicitEnv });
    // The lookup takes the folder and the composed environment, so both must be known before it.
    const command = ports.resolveCommand({ command: written, cwd, env });
    return command === null ? refused('run_command_missing') : resolved(name, { command, args, cwd, env });
  } catch (error) {
    const code = errorCode(error);
    // Only a failure of an env file that the configuration names becomes a refusal, with that file
    // and the code for the window. An error without a code, or with another one, goes on to the
    // caller.
    if (!code?.startsWith('VORN_ENV_FILE_') || envFile === null) throw error;
    return { ...refused('run_configuration_invalid'), envFile: { file: envFile, code } };
  }
}

export async function resolvePresetLaunch(
  ports: RunResolutionPorts,
  root: string,
  plan: RunPresetPlan,
): Promise<RunResolution> {
  if (plan.kind === 'language-run') return await resolveLanguageRunLaunch(ports, root, plan);
  const project = projectFsFor(ports, root);
  // Checked first, so a binding of another language or workspace costs no environment and is never
  // resolved.
  if (!bindingFits(plan.bindingRef, PLAN_LANGUAGES[plan.kind], project)) return refused('environment_stale_binding');
  const env = await ports.composeEnvironment({ workspaceRoot: root, envFile: null, explicitEnv: {} });
  const { executablePath: command, version = null } = await ports.resolveBinding(plan.bindingRef);
  if (plan.kind === 'go-run') {
    const cwd = project.directory(path.join(root, plan.moduleDir));
    // The go.mod must lie directly in the module's folder; one further up doesn't count.
    if (cwd === null || project.file(path.join(cwd, 'go.mod')) === null) return refused('go-module-missing');
    // The label names the module from the root while the arguments name it from its own folder:
    // for `cmd` the label is `go run ./cmd`, and `go run .` is started inside cmd.
    return resolved(`go run ${plan.moduleDir === '' ? '.' : `./${plan.moduleDir}`}`, {
      command,
      args: ['run', '.'],
      cwd,
      env,
    });
  }
  // By its absolute path, which no interpreter takes for one of its switches.
  const file = project.file(path.join(root, plan.file));
  if (file === null) return refused('run_start_failed');
  if (plan.kind !== 'ts-project-runner') {
    // As the debugger does: the application's own Node stands in for one that can't read TypeScript.
    const isUnread = plan.kind === 'node-file' && /\.[mc]?ts$/i.test(file) && !readsTypeScript(version);
    // The pattern takes .ts, .mts and .cts. With Node 22.17.1, a.ts is started by the
    // application's executable and a.js by the selected one; a Python file keeps its interpreter
    // whatever the version.
    return resolved(plan.file, { command: isUnread ? process.execPath : command, args: [file], cwd: root, env });
  }
  const script = runnerScript(project, plan.runner);
  if (script !== null) return resolved(plan.file, { command, args: [script, file], cwd: root, env });
  // Used when the package's script can't be found. The launcher is then the command itself, and
  // the selected Node's path isn't passed on.
  const launcher = runnerLauncher(project, plan.runner);
  if (launcher === null) return refused('ts-runner-missing');
  return resolved(plan.file, { command: launcher, args: [file], cwd: root, env });
}

/** What the package manager has put into the project to start a runner. */
export function runnerLauncher(project: LanguageRunProjectFs, runner: TypeScriptRunner): string | null {
  const name = project.platform === 'win32' ? `${runner}.cmd` : runner;
  return project.file(path.join(project.root, 'node_modules', '.bin', name));
}

/** The script behind that launcher, which may be a shell's: the selected Node starts it with no shell in between. */
function runnerScript(project: LanguageRunProjectFs, runner: TypeScriptRunner): string | null {
  const directory = path.join(project.root, 'node_modules', runner);
  const manifest = project.json(path.join(directory, 'package.json'), MAX_PROJECT_MANIFEST_BYTES) as {
    bin?: string | Record<string, unknown> | null;
  } | null;
  // A manifest may give `bin` as one path or as a record by command name. For tsx, `"cli.mjs"`
  // leads to node_modules/tsx/cli.mjs; a missing or non-string entry gives null, and the launcher
  // is tried instead.
  const entry = typeof manifest?.bin === 'string' ? manifest.bin : manifest?.bin?.[runner];
  return typeof entry === 'string' ? project.file(path.join(directory, entry)) : null;
}

/** `lastGeneration` is that of the root's newest listing: a script of any earlier one runs while its manifest stays. */
export async function resolveNpmLaunch(
  ports: RunResolutionPorts,
  root: string,
  request: NpmScriptRunRequest,
  lastGeneration: number,
): Promise<RunResolution> {
  const { bindingRef, workspaceId, generation, packageId, scriptName, digest } = request;
  const project = projectFsFor(ports, root);
  if (!bindingFits(bindingRef, 'node', project)) return refused('environment_stale_binding');
  // A generation above the last one was never given out by a listing. A lower one passes, because
  // the digest below decides whether the package is still the same.
  if (workspaceId !== bindingRef.workspaceId || generation > lastGeneration) return refused('run_configuration_stale');
  const authorize = (target: string): string => ports.authorizeWithin(target, root);
  const listing = await discoverNpmScripts({ workspaceRoot: root, workspaceId, generation, authorize });
  if (listing.kind !== 'ok') return refused('run_configuration_invalid');
  const found = listing.snapshot.packages.find((each) => each.packageId === packageId);
  // A package that is gone has no digest, so it is stale as well, and `found` is certain to exist
  // from here on.
  if (found?.digest !== digest) return refused('run_configuration_stale');
  const cwd = project.directory(path.join(root, found.directory));
  if (cwd === null || !found.scripts.some(({ name }) => name === scriptName))
    return refused('run_configuration_invalid');

  const env = await ports.composeEnvironment({ workspaceRoot: root, envFile: null, explicitEnv: {} });
  const { executablePath, realPath } = await ports.resolveBinding(bindingRef);
  const launcher = project.platform === 'win32' ? 'npm.cmd' : 'npm';
  // npm is looked for beside the Node that was selected, then beside the file its path really
  // leads to: /bin/node gives /bin/npm. Lookups that find nothing drop out, so the first element
  // is the first hit.
  const [command] = [executablePath, realPath ?? executablePath].flatMap(
    (node) => ports.resolveCommand({ command: path.join(node, '..', launcher), cwd, env }) ?? [],
  );
  if (command === undefined) return refused('npm-launcher-missing');
  // A script of the root package is labelled `npm: dev`; one of another package has the package's
  // name added, since several may share a script name.
  const label = found.directory === '' ? `npm: ${scriptName}` : `npm: ${scriptName} (${found.name})`;
  return resolved(label, { command, args: ['run', scriptName], cwd, env });
}
