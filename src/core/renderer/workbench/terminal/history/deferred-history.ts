/*
 * Stands in for a history that is still loading. Recordings wait in a queue until the load ends
 * and are then replayed in order; from then on every call goes straight to the loaded history.
 */
import type { CommandHistory } from '../contract.ts';
import { MAX_QUEUED_COMMANDS } from '../limits.ts';

type Recording = Parameters<CommandHistory['record']>;

/** A window's history before and after its load. Until then it suggests nothing, and keeps what is to be recorded. */
export class DeferredTerminalHistory implements CommandHistory {
  readonly #load: () => Promise<CommandHistory>;
  readonly #queue: Recording[] = [];
  #history: CommandHistory | undefined;
  #loading: Promise<void> | undefined;

  constructor(load: () => Promise<CommandHistory>) {
    this.#load = load;
  }

  /** Loads once. Never rejects. */
  start(): Promise<void> {
    // The promise is kept after a failure too, so there is no second try.
    return (this.#loading ??= this.#load().then(
      (history) => {
        this.#history = history;
        // Emptying the queue while replaying it keeps a recording from being made twice.
        for (const recording of this.#queue.splice(0)) history.record(...recording);
      },
      (error: unknown) => console.error('[terminal] the history could not be loaded:', error),
    ));
  }

  suggest(prefix: string, cwd: string): string[] {
    return this.#history?.suggest(prefix, cwd) ?? [];
  }

  known(cwd: string): string[] {
    return this.#history?.known(cwd) ?? [];
  }

  record(...recording: Recording): void {
    // The push returns the new length: with a limit of 5000, recording number 5001 drops the
    // oldest.
    if (this.#history) this.#history.record(...recording);
    else if (this.#queue.push(recording) > MAX_QUEUED_COMMANDS) this.#queue.shift();
  }
}
