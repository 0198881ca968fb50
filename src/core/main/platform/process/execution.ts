import { childEnd, closeChildPipes } from './child-end.ts';
import type { Environment } from './environment.ts';
import {
  EMERGENCY_AFTER_MS,
  FORCE_KILL_AFTER_MS,
  GROUP_CHECK_MS,
  GROUP_WATCH_MS,
  PROCESS_EXEC_MAX_BUFFER_BYTES,
} from './limits.ts';
import { OutputCollector } from './output-collector.ts';
import { decodeOutput } from './output-text.ts';
import { ownsProcessGroup, posixProcessGroupExists } from './process-group.ts';
import { terminateProcessTree } from './process-tree.ts';
import { signalStrays, type Stray, straysOf } from './strays.ts';
import type { SupervisedChild } from './supervised-child.ts';
import { rememberSurvivingProcess } from './surviving-processes.ts';

export interface ExecutionOptions {
  readonly cwd?: string;
  readonly env?: Environment;
  /** Stops the program after that time. Without it a program may run for ever. */
  readonly timeoutMs?: number;
  readonly signal?: AbortSignal;
  /** The caller wants no output. */
  readonly stdio?: 'ignore';
  /** Takes the program's output piece by piece, however much it is. The answer has none of it then. */
  readonly onStdout?: (chunk: Uint8Array) => void;
  /** Text for the program's input. */
  readonly stdin?: string;
  /**
   * Answers only once the program, every request to end it and its whole process group are gone,
   * however long that takes. For work that would break what a left-over process still uses.
   */
  readonly requirePhysicalClose?: boolean;
  /** The program is an absolute path and is started as it is. */
  readonly nativeExecutable?: boolean;
}

export interface ExecutionResult {
  /** The exit code; -1 for a program that was stopped, did not start or was ended by a signal. */
  readonly code: number;
  readonly stdout: string;
  /** The program's error output, and after it what went wrong in running it. */
  readonly stderr: string;
}

/** Callers look for these words to tell an abort from a failure. */
export const ABORTED = 'Process aborted';

interface Close {
  readonly code: number | null;
  readonly signal: NodeJS.Signals | null;
}

/** Watches one started program until it is done, and ends it when it must be stopped. */
export class SupervisedExecution {
  readonly #child: SupervisedChild;
  readonly #command: string;
  readonly #options: ExecutionOptions;
  readonly #stdout = new OutputCollector(PROCESS_EXEC_MAX_BUFFER_BYTES);
  readonly #stderr = new OutputCollector(PROCESS_EXEC_MAX_BUFFER_BYTES);
  readonly #result = Promise.withResolvers<ExecutionResult>();
  readonly #timers = new Set<NodeJS.Timeout>();
  readonly #abort = (): void => this.#stop(ABORTED);
  #settled = false;
  #stopMessage: string | undefined;
  /** Of a stopped program: what it started outside its group. */
  #strays: Promise<readonly Stray[]> = Promise.resolve([]);
  #startError: Error | undefined;
  #close: Close | undefined;
  #groupTimer: NodeJS.Timeout | undefined;
  #groupCheckMs = GROUP_CHECK_MS;
  #pendingTerminations = 0;
  #terminationFailed = false;

  constructor(child: SupervisedChild, command: string, options: ExecutionOptions) {
    this.#child = child;
    this.#command = command;
    this.#options = options;
    child.on('error', (error) => this.#fail(error));
    if (this.#isPhysical) child.on('close', (code, signal) => this.#closed({ code, signal }));
    else void childEnd(child).then((end) => end.error || this.#closed(end));
    this.#collect('stdout', this.#stdout);
    this.#collect('stderr', this.#stderr);
    // A program that never reads its input closes it first; that is no failure of the run.
    child.stdin?.on('error', () => undefined);
    child.stdin?.end(options.stdin);
    if (options.signal?.aborted) this.#abort();
    else options.signal?.addEventListener('abort', this.#abort, { once: true });
    const { timeoutMs } = options;
    if (timeoutMs !== undefined) {
      this.#after(timeoutMs, () => this.#stop(`${command} timed out after ${timeoutMs} ms`));
    }
  }

  get result(): Promise<ExecutionResult> {
    return this.#result.promise;
  }

  get #isPhysical(): boolean {
    return this.#options.requirePhysicalClose ?? false;
  }

  get #groupExists(): boolean {
    const { pid } = this.#child;
    return pid !== undefined && ownsProcessGroup(this.#child) && posixProcessGroupExists(pid);
  }

  #collect(name: 'stdout' | 'stderr', collector: OutputCollector): void {
    const take = name === 'stdout' ? this.#options.onStdout : undefined;
    this.#child[name]?.on('data', (chunk: Uint8Array) => {
      if (this.#settled || this.#stopMessage !== undefined) return;
      if (take) return take(chunk);
      if (collector.add(chunk)) return;
      this.#stop(`${name} maxBuffer exceeded (${PROCESS_EXEC_MAX_BUFFER_BYTES} bytes)`);
    });
  }

  #closed(close: Close): void {
    this.#close = close;
    this.#finish();
  }

  #fail(error: Error): void {
    // A started program's errors are those of signals that it refused; its close still comes.
    if (this.#child.pid !== undefined) return;
    this.#startError = error;
    this.#closed({ code: null, signal: null });
  }

  #stop(message: string): void {
    if (this.#settled || this.#stopMessage !== undefined) return;
    this.#stopMessage = message;
    this.#strays = straysOf(this.#child);
    this.#terminate(false);
    if (this.#isPhysical && this.#close && !this.#groupExists) return;
    this.#after(FORCE_KILL_AFTER_MS, () => this.#terminate(true));
    this.#after(EMERGENCY_AFTER_MS, () => this.#giveUp());
  }

  #terminate(force: boolean): void {
    this.#pendingTerminations += 1;
    this.#strays
      .then(() => terminateProcessTree(this.#child, force))
      .catch(() => {
        this.#terminationFailed = true;
      })
      .finally(() => {
        this.#pendingTerminations -= 1;
        if (this.#isPhysical && this.#close) this.#finish();
      });
  }

  /** The program did not end although it was killed: go on without it, and try again at shutdown. */
  #giveUp(): void {
    closeChildPipes(this.#child);
    rememberSurvivingProcess(this.#child, this.#command);
    if (this.#isPhysical) return;
    this.#child.unref();
    this.#settle({ code: null, signal: null });
  }

  #finish(): void {
    if (this.#settled || !this.#close) return;
    if (this.#isPhysical && this.#pendingTerminations > 0) return;
    // After a stop the caller goes on as if nothing of the program were left.
    if ((this.#isPhysical || this.#stopMessage !== undefined) && this.#groupExists) {
      this.#groupTimer ??= this.#after(this.#groupCheckMs, () => {
        this.#groupTimer = undefined;
        this.#groupCheckMs = Math.min(2 * this.#groupCheckMs, GROUP_WATCH_MS);
        this.#finish();
      });
      return;
    }
    this.#settle(this.#close);
  }

  #settle({ code, signal }: Close): void {
    this.#settled = true;
    closeChildPipes(this.#child);
    for (const timer of this.#timers) clearTimeout(timer);
    this.#options.signal?.removeEventListener('abort', this.#abort);
    const faults = [
      this.#stopMessage ??
        this.#startError?.message ??
        (signal === null ? undefined : `Process terminated by ${signal}`),
      this.#isPhysical && this.#terminationFailed ? 'Process termination failed' : undefined,
    ].filter((fault) => fault !== undefined);
    const result = {
      code: faults.length > 0 ? -1 : (code ?? -1),
      stdout: decodeOutput(this.#stdout.bytes()),
      stderr: faults.reduce(appendLine, decodeOutput(this.#stderr.bytes())),
    };
    const strayEnd = this.#strays.then((strays) => signalStrays(strays, 'SIGKILL'));
    this.#result.resolve(strayEnd.then(() => result));
  }

  #after(delayMs: number, run: () => void): NodeJS.Timeout {
    const timer = setTimeout(() => {
      this.#timers.delete(timer);
      run();
    }, delayMs);
    this.#timers.add(timer);
    return timer;
  }
}

function appendLine(text: string, line: string): string {
  return text === '' || text.endsWith('\n') ? text + line : `${text}\n${line}`;
}
