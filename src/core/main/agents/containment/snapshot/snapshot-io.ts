import { isWholeNumber } from '#contracts/shared/records/members.ts';
import { SNAPSHOT_WORKERS } from './limits.ts';
import { checkSnapshotCancellation } from './snapshot-errors.ts';

/** Bounds the file operations that run at a time, and the bytes that they hold together. */
export class SnapshotIo {
  readonly #byteCeiling: number;
  readonly #signal: AbortSignal | undefined;
  #held = 0;
  #waiting: (() => void)[] = [];

  /** With a ceiling of 0 it serves for `each` only. */
  constructor(byteCeiling: number, signal?: AbortSignal) {
    this.#byteCeiling = byteCeiling;
    this.#signal = signal;
  }

  /** Runs the work once so many bytes may be held. */
  async withBytes<Result>(bytes: number, run: () => Promise<Result>): Promise<Result> {
    checkSnapshotCancellation(this.#signal);
    if (!isWholeNumber(bytes) || bytes > this.#byteCeiling) {
      throw new RangeError('snapshot IO reservation exceeds the admitted file ceiling');
    }
    while (this.#held + bytes > this.#byteCeiling) {
      await this.#change();
      checkSnapshotCancellation(this.#signal);
    }
    this.#held += bytes;
    try {
      return await run();
    } finally {
      this.#held -= bytes;
      this.#wake();
    }
  }

  /** Handles the values in order, a few at a time. The first failure ends it once the work under way has settled. */
  async each<Value>(values: readonly Value[], run: (value: Value, index: number) => unknown): Promise<void> {
    checkSnapshotCancellation(this.#signal);
    const failures: unknown[] = [];
    let next = 0;
    const work = async (): Promise<void> => {
      while (next < values.length && failures.length === 0) {
        const index = next++;
        try {
          checkSnapshotCancellation(this.#signal);
          await run(values[index]!, index);
          checkSnapshotCancellation(this.#signal);
        } catch (error) {
          failures.push(error);
        }
      }
    };
    await Promise.all(Array.from({ length: Math.min(values.length, SNAPSHOT_WORKERS) }, work));
    checkSnapshotCancellation(this.#signal);
    if (failures.length > 0) throw failures[0];
  }

  #change(): Promise<void> {
    return new Promise((resolve) => {
      const done = (): void => {
        this.#signal?.removeEventListener('abort', done);
        resolve();
      };
      this.#waiting.push(done);
      this.#signal?.addEventListener('abort', done, { once: true });
    });
  }

  #wake(): void {
    const waiting = this.#waiting;
    this.#waiting = [];
    for (const wake of waiting) wake();
  }
}
