import { access } from 'node:fs/promises';
import { win32 } from 'node:path';
import { type Environment, environmentValue, windowsSystemProgram } from './environment.ts';
import {
  type CommandOptions,
  needsCandidate,
  resolveProcessCommand,
  windowsCommandCandidates,
} from './windows-command.ts';

/** How the system is told to start a program. */
export interface ProcessLaunch {
  readonly file: string;
  readonly argv: readonly string[];
  /** The arguments are quoted already and go to the system as they are. */
  readonly windowsVerbatimArguments?: true;
  /** The arguments as one text, for a pseudo-terminal. */
  readonly ptyArguments?: string;
}

export interface LaunchOptions {
  readonly platform?: NodeJS.Platform;
  readonly env?: Environment;
  readonly signal?: AbortSignal;
  readonly exists?: (file: string) => Promise<boolean>;
}

/** Finds the program of a command and answers how to start it. Fails only when it is aborted. */
export async function resolveProcessLaunchAsync(
  command: string,
  argv: readonly string[],
  options: LaunchOptions = {},
): Promise<ProcessLaunch> {
  const { platform = process.platform, env = process.env, signal, exists = fileExists } = options;
  signal?.throwIfAborted();
  let program = command;
  for (const candidate of needsCandidate(command, platform) ? windowsCommandCandidates(command, env) : []) {
    const found = await exists(candidate);
    signal?.throwIfAborted();
    if (found) {
      program = candidate;
      break;
    }
  }
  return serializeProcessLaunch(program, argv, platform, env);
}

/** The same for a caller that can't wait. Only on Windows does it look at the disk. */
export function resolveProcessLaunch(
  command: string,
  argv: readonly string[],
  options: CommandOptions = {},
): ProcessLaunch {
  const { platform = process.platform, env = process.env } = options;
  return serializeProcessLaunch(resolveProcessCommand(command, options), argv, platform, env);
}

/** Windows starts batch files only through its command interpreter, which reads its arguments anew. */
export function serializeProcessLaunch(
  program: string,
  argv: readonly string[],
  platform: NodeJS.Platform,
  env: Environment,
): ProcessLaunch {
  if (platform !== 'win32' || !/\.(?:cmd|bat)$/i.test(program)) return { file: program, argv: [...argv] };
  const isShim = /[\\/]node_modules[\\/]\.bin[\\/][^\\/]+$/i.test(program);
  const parts = [escapeMeta(win32.normalize(program)), ...argv.map((argument) => escapeArgument(argument, isShim))];
  const interpreterArguments = ['/d', '/s', '/c', `"${parts.join(' ')}"`];
  return {
    file: environmentValue(env, 'COMSPEC', platform) ?? windowsSystemProgram('cmd.exe', env),
    argv: interpreterArguments,
    windowsVerbatimArguments: true,
    ptyArguments: interpreterArguments.join(' '),
  };
}

/**
 * Quotes an argument for the program, then hides the quotes and every other sign from the
 * interpreter. A shim hands its arguments to the interpreter a second time.
 */
function escapeArgument(argument: string, isShim: boolean): string {
  // The interpreter ends a command there and would drop, or run, the rest.
  if (/[\r\n\0]/.test(argument)) throw new TypeError('A batch file takes no argument with a line break');
  const quoted = `"${argument.replaceAll(/(\\*)"/g, String.raw`$1$1\"`).replace(/(\\+)$/, '$1$1')}"`;
  const escaped = escapeMeta(quoted);
  return isShim ? escapeMeta(escaped) : escaped;
}

function escapeMeta(text: string): string {
  return text.replaceAll(/[()[\]%!^"`<>&|;, *?]/g, '^$&');
}

async function fileExists(file: string): Promise<boolean> {
  return await access(file).then(
    () => true,
    () => false,
  );
}
