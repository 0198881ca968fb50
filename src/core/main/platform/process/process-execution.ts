import type { Environment } from './environment.ts';
import { isPathLike, resolveProcessExecutable } from './tools/executable.ts';
import { ABORTED, type ExecutionOptions, type ExecutionResult, SupervisedExecution } from './execution.ts';
import { type ProcessLaunch, resolveProcessLaunchAsync, serializeProcessLaunch } from './launch.ts';
import { EMERGENCY_AFTER_MS } from './limits.ts';
import { ProcessThread } from './thread/process-thread.ts';
import { spawnDirectly, type SpawnOptions, type SpawnProcess, type SupervisedChild } from './supervised-child.ts';
import { type SurvivingProcess, terminateSurvivingProcesses } from './surviving-processes.ts';

/**
 * Runs a program to its end and answers its code and output. Never fails: a program that can't be
 * started, takes too long, is aborted or prints too much answers code -1 and says so in `stderr`.
 */
export type ExecuteProcess = (
  program: string,
  argv: readonly string[],
  options?: ExecutionOptions,
) => Promise<ExecutionResult>;

export interface ProcessExecution {
  /** Starts a program that goes on running. Its owner ends it, with its tree. */
  readonly spawnSupervisedProcess: SpawnProcess;
  readonly executeProcess: ExecuteProcess;
  /**
   * For shutdown: ends the execution thread with its children, and then whatever else did not stop
   * when it was told to. Answers what outlives even that.
   */
  readonly disposeProcessExecThread: () => Promise<SurvivingProcess[]>;
}

/**
 * Starts the host's outside programs. With the address of the execution thread's script they are
 * started there, so that a start never holds the host's loop; otherwise by the caller's thread.
 */
export function createProcessExecution(threadAddress?: URL): ProcessExecution {
  let thread: ProcessThread | undefined;
  let isDisposed = false;

  const spawnSupervisedProcess = (program: string, argv: readonly string[], options: SpawnOptions): SupervisedChild => {
    // Windows would look for it in the working directory first, where a project can plant it.
    if (process.platform === 'win32' && !isPathLike(program)) throw new Error(`spawn ${program} ENOENT`);
    if (threadAddress && !isDisposed) thread ??= new ProcessThread(threadAddress);
    return thread?.isOpen ? thread.spawn(program, argv, options) : spawnDirectly(program, argv, options);
  };

  return {
    spawnSupervisedProcess,
    async executeProcess(program, argv, options = {}) {
      if (options.signal?.aborted) return { code: -1, stdout: '', stderr: ABORTED };
      try {
        const launch = await launchOf(program, argv, options);
        const child = spawnSupervisedProcess(launch.file, launch.argv, {
          ...(options.cwd === undefined ? {} : { cwd: options.cwd }),
          ...(options.env === undefined ? {} : { env: options.env }),
          stdio: [options.stdin === undefined ? 'ignore' : 'pipe', options.stdio ?? 'pipe'],
          detached: process.platform !== 'win32',
          windowsVerbatimArguments: launch.windowsVerbatimArguments ?? false,
        });
        return await new SupervisedExecution(child, program, options).result;
      } catch (error) {
        return { code: -1, stdout: '', stderr: (error as Error).message };
      }
    },
    async disposeProcessExecThread() {
      isDisposed = true;
      await thread?.dispose(EMERGENCY_AFTER_MS);
      return await terminateSurvivingProcesses();
    },
  };
}

async function launchOf(program: string, argv: readonly string[], options: ExecutionOptions): Promise<ProcessLaunch> {
  if (options.nativeExecutable || process.platform !== 'win32') return { file: program, argv };
  const env: Environment = options.env ?? process.env;
  const launch = await resolveProcessLaunchAsync(program, argv, { env });
  if (isPathLike(launch.file)) return launch;
  const found = await resolveProcessExecutable(program, { cwd: options.cwd ?? process.cwd(), env });
  if (found === null) throw new Error(`spawn ${program} ENOENT`);
  return serializeProcessLaunch(found, argv, process.platform, env);
}
