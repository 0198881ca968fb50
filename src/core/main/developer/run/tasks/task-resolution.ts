/*
 * Works out exactly what a task or a proposed command line would start. A task is looked up in a
 * freshly read catalog and its variables are filled in, while a proposed line is used literally.
 * Both routes end in complete, which checks the directory and arguments, finds the executable and
 * computes the digest that grants are tied to. Real values go into the launch; a second version
 * with masked passwords serves for display and for the digest. Failures are thrown as errors whose
 * message is a code.
 */
import path from 'node:path';
import type { AssistantCommandPrepareRequest } from '#contracts/shared/channels/developer/tasks.ts';
import { isKnownShell, isShellEvaluation, programName } from '#contracts/shared/developer/launch-rules.ts';
import type { TaskCommandValue, TaskDefinition, TaskPrepareRequest } from '#contracts/shared/developer/tasks.ts';
import { resolveTaskVariables, type TaskVariableContext } from '#core/shared/developer/tasks/task-variables.ts';
import { isInsideFsPath } from '../../../platform/paths/comparable-path.ts';
import type { LaunchEnvironment } from '../contract.ts';
import { digestOf } from '../project-file.ts';
import { LanguageRunProjectFs } from '../targets/project-fs.ts';
import type { ProjectShell, ResolvedTask, TaskResolutionPorts } from './contract.ts';
import {
  buildTaskShellCommandLine,
  type ShellVariables,
  taskShellArguments,
  taskShellKind,
} from './shell-command-line.ts';
import { readTaskCatalog } from './task-catalog.ts';

/** What a task starts, with one set of values for its variables. */
interface Program {
  /**
   * The shell if there is one, else the task's own program, as written; complete looks up the
   * executable.
   */
  readonly command: string;
  readonly args: readonly string[];
  /**
   * With a shell, the line it receives. Without one, the command and arguments joined by spaces
   * for display only, so word boundaries are lost.
   */
  readonly commandLine: string;
  /**
   * May be relative or empty; complete resolves it against the root, so an empty one means the
   * root itself.
   */
  readonly cwd: string;
  /** Over those of the project. */
  readonly env: LaunchEnvironment;
}

/**
 * The same for any password, so the digest, and with it a grant, survives a changed password and
 * the length is not shown.
 */
const PASSWORD_MASK = '********';
const VARIABLE_FAULTS = {
  'input-missing': 'task_input_missing',
  unsupported: 'task_variable_unsupported',
  'file-unavailable': 'task_file_unavailable',
} as const;

/** The launch of a task as the project defines it now. Throws an error whose message is a "task_" code. */
export async function resolveTask(
  ports: TaskResolutionPorts,
  root: string,
  request: TaskPrepareRequest,
): Promise<ResolvedTask> {
  const catalog = await readTaskCatalog(root, (target) => ports.authorizeRead(target, root), ports.platform);
  const entry = catalog.entries.find(({ label }) => label === request.label);
  // An entry that is gone has an undefined digest, so a removed task and an edited one both end as
  // stale.
  if (entry?.digest !== request.digest) throw new Error('task_plan_stale');
  const { task } = entry;
  if (task.isInvalid || !task.command) throw new Error('task_definition_invalid');
  const { command } = task;
  const base = await ports.environment(root);
  const shell = task.kind === 'shell' ? shellFor(task, ports.shell(root)) : null;
  const passwords = new Set(catalog.inputs.filter(({ password }) => password).map(({ id }) => id));
  const context: TaskVariableContext = {
    workspaceFolder: root,
    ...activeFileOf(ports, root, request.file),
    pathSeparator: path.sep,
    env: base,
    envCaseInsensitive: ports.platform === 'win32',
    inputs: request.inputs,
  };
  // The masks are spread last to win over what was typed: { port: '80', pin: '1234' } with pin as
  // a password becomes { port: '80', pin: '********' }.
  const inputs = { ...request.inputs, ...Object.fromEntries(Array.from(passwords, (id) => [id, PASSWORD_MASK])) };
  // Repeats the whole substitution with other values. Replacing the password in the finished text
  // would also hit equal text elsewhere.
  const programWith = (changes: Partial<TaskVariableContext>): Program =>
    programOf(task, command, shell, variablesOf({ ...context, ...changes }, passwords));
  const real = programWith({});
  // A task without a shell of its own still needs a grant when its program and arguments amount to
  // a shell evaluating text.
  const needsGrant = shell !== null || isShellEvaluation(real.command, real.args);
  return {
    ...complete(ports, { root, label: task.label, base, needsGrant }, real, programWith({ inputs })),
    publicArgs: programWith({ inputs, env: {} }).args,
  };
}

/** A proposed line is taken as it stands, without variables; it may name a shell, but no other program as one. */
export async function resolveAssistantCommand(
  ports: TaskResolutionPorts,
  root: string,
  { label, command: commandLine, cwd, shell: named }: AssistantCommandPrepareRequest,
): Promise<ResolvedTask> {
  const own = ports.shell(root);
  const isOwn = named === '' || programName(named) === programName(own.command);
  if (!isOwn && !isKnownShell(named)) throw new Error('task_shell_unavailable');
  if (commandLine.trim() === '') throw new Error('task_definition_invalid');
  // Arguments and variables of the project's shell apply only to that shell. Another one is
  // reduced to its program name and looked up like any command.
  const { command, args: leading, env } = isOwn ? own : { command: programName(named), args: [], env: {} };
  const args = taskShellArguments({ executable: command, args: leading }, commandLine);
  const program = { command, args, commandLine, cwd, env };
  const base = await ports.environment(root);
  // Nothing is substituted, so the real and the shown program are the same.
  return { ...complete(ports, { root, label, base, needsGrant: true }, program, program), publicArgs: args };
}

function shellFor({ shell }: TaskDefinition, own: ProjectShell): ProjectShell {
  return shell ? { command: shell.executable, args: shell.args, env: {} } : own;
}

/** A file outside the root is none. */
function activeFileOf({ authorizeRead }: TaskResolutionPorts, root: string, written: string | null) {
  try {
    if (written === null) return { file: null, relativeFile: null };
    const spelt = path.resolve(root, written);
    const canonical = authorizeRead(spelt, root);
    // A path spelt inside the root keeps its spelling even if it is a link. One spelt outside that
    // leads inside is replaced by its canonical form.
    const file = isInsideFsPath(spelt, root) ? spelt : canonical;
    return { file, relativeFile: path.relative(root, file) };
  } catch {
    // A refused file counts as no file, because throwing here would also fail tasks that never
    // refer to it.
    return { file: null, relativeFile: null };
  }
}

function variablesOf(context: TaskVariableContext, passwords: ReadonlySet<string>): ShellVariables {
  return {
    substitute(text, place) {
      const result = resolveTaskVariables(text, context, place);
      if (!result.ok) throw new Error(VARIABLE_FAULTS[result.reason]);
      return result.value;
    },
    isOneWord: ({ kind, name }) => kind === 'builtin' || (kind === 'input' && passwords.has(name)),
  };
}

function programOf(
  task: TaskDefinition,
  written: TaskCommandValue,
  shell: ProjectShell | null,
  variables: ShellVariables,
): Program {
  const { substitute } = variables;
  const cwd = substitute(task.cwd ?? '');
  const env = Object.fromEntries(Object.entries(task.env).map(([name, value]) => [name, substitute(value)]));
  if (!shell) {
    // Each argument is substituted separately, so a value "a b" stays one argument although it
    // looks like two in the command line.
    const [command, args] = [substitute(written.value), task.args.map(({ value }) => substitute(value))];
    return { command, args, commandLine: [command, ...args].join(' '), cwd, env };
  }
  const commandLine = buildTaskShellCommandLine(written, task.args, taskShellKind(shell.command), variables);
  const args = taskShellArguments({ executable: shell.command, args: shell.args }, commandLine);
  // The task's variables are spread last and win over those of the shell.
  return { command: shell.command, args, commandLine, cwd, env: { ...shell.env, ...env } };
}

function complete(
  ports: TaskResolutionPorts,
  { root, label, base, needsGrant }: { root: string; label: string; base: LaunchEnvironment; needsGrant: boolean },
  real: Program,
  shown: Program,
): Omit<ResolvedTask, 'publicArgs'> {
  const project = new LanguageRunProjectFs(root, (target) => ports.authorizeRead(target, root));
  const cwd = project.directory(path.resolve(root, real.cwd));
  if (cwd === null) throw new Error('task_cwd_invalid');
  // Arguments and variables reach a process as text that ends at the first NUL, so the rest of
  // such a value would be lost.
  if ([...real.args, ...Object.values(real.env)].some((text) => text.includes('\0'))) {
    throw new Error('task_argument_unsafe');
  }
  const env = overlaid(base, real.env, ports.platform);
  const command = ports.resolveCommand(real.command, cwd, env);
  if (command === null) throw new Error(needsGrant ? 'task_shell_unavailable' : 'task_command_missing');
  // Windows starts a batch file through its command interpreter, which reads the arguments again.
  const isBatch = ports.platform === 'win32' && /\.(?:cmd|bat)$/i.test(command);
  // Checked after the lookup, because only the resolved path shows the extension: a plain "npm"
  // may turn out to be "npm.cmd". An argument "a&b" is refused there, "a b" is not.
  if (isBatch && real.args.some((each) => /["%&|<>^\r\n]/.test(each))) throw new Error('task_argument_unsafe');
  // The two differ when a password is part of the directory. The masked path is then only shown
  // and never checked for existence.
  const shownCwd = real.cwd === shown.cwd ? cwd : path.resolve(root, shown.cwd);
  // Sorted by name, so reordering variables in the file does not change the digest. The order of
  // arguments does count.
  const variables = Object.entries(shown.env).toSorted(([left], [right]) => (left < right ? -1 : 1));
  const semantics = digestOf(JSON.stringify([root, label, command, shown.args, shownCwd, variables]));
  return {
    launch: { command, args: real.args, cwd, env },
    semantics: needsGrant ? semantics : null,
    commandLine: shown.commandLine,
    shownArgs: shown.args,
    shownCwd,
  };
}

function overlaid(base: LaunchEnvironment, over: LaunchEnvironment, platform: NodeJS.Platform): LaunchEnvironment {
  // Names ignore case on Windows: a base of { Path: 'a' } under { PATH: 'b' } must leave only
  // PATH, not two spellings of one variable. Elsewhere this set is empty and only exact names are
  // replaced.
  const replaced = new Set(platform === 'win32' ? Object.keys(over).map((name) => name.toUpperCase()) : []);
  const kept = Object.entries(base).filter(([name]) => !replaced.has(name.toUpperCase()));
  return { ...Object.fromEntries(kept), ...over };
}
