/*
 * Reruns one selected test target after saves that concern it. enable sets the selection, saved
 * starts a timer that a further save restarts, and when it fires, a stop and a run are chained to
 * #tail, so a rerun waits until the one before it has settled. The epoch rises with each accepted
 * save and each disable, which lets a queued rerun see that it is out of date.
 */
import type { CancelTimer, Clock } from '#core/shared/lifecycle/clock.ts';
import { CONTINUOUS_DELAY_MS } from '../../../model/developer/test/limits.ts';

export interface ContinuousSelection {
  readonly root: string;
  readonly file: string;
  /** Null for the whole file. */
  readonly line: number | null;
}

export interface ContinuousPorts {
  readonly clock: Clock;
  readonly changed: (file: string, on: boolean) => void;
  readonly root: () => string | null;
  /** Without it, every file of the root concerns the selection. */
  readonly related?: (saved: string, selected: string) => boolean;
  readonly stop: () => Promise<void>;
  readonly run: (file: string, line: number | null) => Promise<void>;
}

/** Runs one target again after each save. */
export class ContinuousTests {
  readonly #ports: ContinuousPorts;
  #selected: ContinuousSelection | null = null;
  #cancelTimer: CancelTimer | undefined;
  #epoch = 0;
  #tail: Promise<void> = Promise.resolve();

  constructor(ports: ContinuousPorts) {
    this.#ports = ports;
  }

  /** Nothing runs before the next save. */
  enable(root: string, file: string, line: number | null): void {
    this.disable();
    this.#selected = { root, file, line };
    this.#ports.changed(file, true);
  }

  disable(): void {
    const selected = this.#selected;
    this.#epoch += 1;
    this.#cancelTimer?.();
    // Cleared before changed is called, so a listener that asks state() already gets null.
    this.#selected = null;
    if (selected) this.#ports.changed(selected.file, false);
  }

  state(): ContinuousSelection | null {
    return this.#selected;
  }

  saved(file: string): void {
    const { clock, root, related, stop, run } = this.#ports;
    const selected = this.#selected;
    if (!selected || root() !== selected.root) return;
    if (!(related ? related(file, selected.file) : liesInside(file, selected.root))) return;
    this.#cancelTimer?.();
    const epoch = ++this.#epoch;
    const isWanted = (): boolean => epoch === this.#epoch && root() === selected.root;
    const rerun = async (): Promise<void> => {
      // Asked twice, since a newer save, a disable or a change of root may come while stop is
      // awaited.
      if (isWanted()) await stop();
      if (isWanted()) await run(selected.file, selected.line);
    };
    this.#cancelTimer = clock.after(CONTINUOUS_DELAY_MS, () => {
      // Passing rerun for both outcomes keeps the chain going after a failed run.
      this.#tail = this.#tail.then(rerun, rerun);
      this.#tail.catch((error: unknown) => console.warn('[testing] a continuous run failed:', error));
    });
  }

  /** Settles with the run that is being started, if any. */
  dispose(): Promise<void> {
    this.disable();
    return this.#tail;
  }
}

function liesInside(file: string, root: string): boolean {
  // The separator is added back so that /w/app does not take in /w/app2/a.ts; trailing ones are
  // cut first, so /w/app/ gives the same prefix.
  return file.startsWith(root.replace(/[\\/]+$/, '') + (root.includes('\\') ? '\\' : '/'));
}
