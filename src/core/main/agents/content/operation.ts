import { retainContentWorkingBytes, type ContentRelease } from './quotas.ts';

/** One piece of content work with the memory that it takes. The memory is free again when the work has ended. */
export class ContentOperation implements Disposable {
  /** In milliseconds since the epoch. */
  readonly deadlineAt: number;
  readonly #credits: ContentRelease[] = [];

  constructor(maxWaitMs: number, bytes = 0) {
    this.deadlineAt = Date.now() + maxWaitMs;
    this.reserve(bytes);
  }

  reserve(bytes: number): void {
    if (bytes > 0) this.#credits.push(retainContentWorkingBytes(bytes));
  }

  /** Hands the memory over to whoever goes on holding the bytes. */
  takeCredit(): ContentRelease {
    const credits = this.#credits.splice(0);
    return () => {
      for (const release of credits) release();
    };
  }

  [Symbol.dispose](): void {
    this.takeCredit()();
  }
}
