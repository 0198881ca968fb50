import { fork } from 'node:child_process';
import { fileURLToPath } from 'node:url';
import { environmentValue } from '../../platform/process/environment.ts';
import { resolveProcessCommand } from '../../platform/process/windows-command.ts';
import { serializeProcessLaunch } from '../../platform/process/launch.ts';
import type { PtyHelperLaunch } from './helper-protocol.ts';
import { IsolatedNativePty, type IsolatedPtyProgram, type PtyHelperProcess } from './isolated-native-pty.ts';

/** Tells a list of processes what this one is. */
const SERVICE_NAME = 'vorn-terminal-pty';

/** Starts the helper script in a process that knows nothing of this one's environment. */
function forkPtyHelper(script: URL): PtyHelperProcess {
  const env = Object.fromEntries(
    ['SystemRoot', 'SystemDrive'].flatMap((name) => {
      const value = environmentValue(process.env, name);
      return value === undefined ? [] : [[name, value]];
    }),
  );
  return fork(fileURLToPath(script), [SERVICE_NAME], {
    env,
    execArgv: [],
    stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
  });
}

/** A program as the helper starts it. */
function ptyHelperLaunch(program: IsolatedPtyProgram): PtyHelperLaunch {
  const { cols, rows, cwd, environment, useConptyDll, conptyInheritCursor } = program;
  const file = resolveProcessCommand(program.file, { env: environment });
  const launch = serializeProcessLaunch(file, program.args, process.platform, environment);
  return {
    file: launch.file,
    args: launch.ptyArguments ?? launch.argv,
    options: { name: 'xterm-256color', cols, rows, cwd, env: environment, useConptyDll, conptyInheritCursor },
  };
}

/** Starts a program behind a Windows pseudo-terminal, in a process of its own that runs the helper script. */
export function startIsolatedPty(script: URL, program: IsolatedPtyProgram): IsolatedNativePty {
  return new IsolatedNativePty(ptyHelperLaunch(program), {
    fork: () => forkPtyHelper(script),
    startBy: program.startBy,
  });
}
