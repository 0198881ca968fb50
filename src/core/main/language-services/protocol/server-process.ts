import type { Readable, Writable } from 'node:stream';
import { watchProcessGroup } from '../../platform/process/process-group.ts';
import { terminateProcessTree, type KillableChild } from '../../platform/process/process-tree.ts';
import { observeProcessClose, type CloseBarrier } from './closing.ts';
import { CLOSE_LAST_WAIT_MS } from './limits.ts';

/** A started server with its three pipes; Node's `ChildProcess` has it all. */
export interface ServerProcess extends KillableChild {
  readonly spawnfile?: string;
  readonly stdin: Writable;
  readonly stdout: Readable;
  readonly stderr: Readable;
  on(event: 'error', listener: (error: Error) => void): unknown;
  once(event: 'exit', listener: (code: number | null, signal: NodeJS.Signals | null) => void): unknown;
  once(event: 'close', listener: () => void): unknown;
}

/** The steps that end a server and whatever it started. A step that fails is noted, and the others still run. */
export class ProcessEnding {
  readonly #process: ServerProcess;
  readonly #close: CloseBarrier;
  readonly #steps = new Map<string, Promise<void>>();
  readonly #failures = new Map<string, unknown>();

  constructor(process: ServerProcess) {
    this.#process = process;
    this.#close = observeProcessClose(process);
    watchProcessGroup(process);
  }

  /** Whether the process closed within the ordinary time. */
  closes(): Promise<boolean> {
    return this.#close.wait();
  }

  /** Its children get the signal too, also when the server itself has already exited. */
  ask(): void {
    const { stdin, stdout, stderr } = this.#process;
    this.#step('stdout-destroy', () => stdout.destroy());
    this.#step('stderr-destroy', () => stderr.destroy());
    this.#step('stdin-end', () => stdin.end());
    this.#step('kill', () => terminateProcessTree(this.#process, false));
  }

  /** Leaves nothing of the server, and answers the failures of all steps. */
  async force(): Promise<unknown[]> {
    this.#step('force-kill', () => terminateProcessTree(this.#process, true));
    this.#step('stdin-destroy', () => this.#process.stdin.destroy());
    if (!(await this.#close.wait(CLOSE_LAST_WAIT_MS)))
      this.#failures.set('process-close', new Error('Language server did not close after bounded cleanup'));
    await Promise.all(this.#steps.values());
    return [...this.#failures.values()];
  }

  #step(key: string, run: () => unknown): void {
    if (this.#steps.has(key)) return;
    const note = (error: unknown): void => void this.#failures.set(key, error);
    this.#steps.set(
      key,
      Promise.try(run).then(() => undefined, note),
    );
  }
}
