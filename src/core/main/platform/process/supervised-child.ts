import { type ChildProcess, spawn } from 'node:child_process';
import type { Readable, Writable } from 'node:stream';
import type { Environment } from './environment.ts';
import { watchProcessGroup } from './process-group.ts';
import type { KillableChild } from './process-tree.ts';

/** A running program and its streams, started here or in the execution thread. */
export interface SupervisedChild extends KillableChild {
  readonly stdin: Writable | null;
  readonly stdout: Readable | null;
  readonly stderr: Readable | null;
  unref(): void;
  on(event: 'spawn', listener: () => void): unknown;
  on(event: 'error', listener: (error: Error) => void): unknown;
  on(event: 'exit' | 'close', listener: (code: number | null, signal: NodeJS.Signals | null) => void): unknown;
  once(event: 'exit', listener: () => void): unknown;
  removeAllListeners(): unknown;
}

export interface SpawnOptions {
  readonly cwd?: string;
  /** The whole environment of the child; this process's own when it is left out. */
  readonly env?: Environment;
  /** "pipe" first gives the child an input; "ignore" second drops its output. */
  readonly stdio?: readonly ['pipe' | 'ignore', 'pipe' | 'ignore'];
  /** The child leads a process group of its own, so that its descendants can be ended with it. */
  readonly detached?: boolean;
  readonly windowsVerbatimArguments?: boolean;
}

export type SpawnProcess = (program: string, argv: readonly string[], options: SpawnOptions) => SupervisedChild;

/** Starts a program from this thread, which the system may hold for a tenth of a second. */
export function spawnDirectly(program: string, argv: readonly string[], options: SpawnOptions): ChildProcess {
  const [input, output] = options.stdio ?? ['ignore', 'pipe'];
  const child = spawn(program, argv, {
    ...(options.cwd === undefined ? {} : { cwd: options.cwd }),
    ...(options.env === undefined ? {} : { env: options.env }),
    stdio: [input, output, output],
    detached: options.detached ?? false,
    windowsVerbatimArguments: options.windowsVerbatimArguments ?? false,
    windowsHide: true,
  });
  if (options.detached) watchProcessGroup(child);
  return child;
}
