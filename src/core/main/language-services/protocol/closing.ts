import { CLOSE_TIMEOUT_MS } from './limits.ts';

/** A stream, a socket or a process. */
export interface Closable {
  once(event: 'close', listener: () => void): unknown;
}

/** Remembers the first "close" of its source, so that it can be waited for at any later time. */
export class CloseBarrier {
  readonly #waits = new Set<(closed: boolean) => void>();
  #isClosed: boolean;

  constructor(source: Closable, alreadyClosed = false) {
    this.#isClosed = alreadyClosed;
    if (alreadyClosed) return;
    source.once('close', () => {
      this.#isClosed = true;
      for (const end of this.#waits) end(true);
    });
  }

  get isClosed(): boolean {
    return this.#isClosed;
  }

  /** Answers whether the source closed in time; never rejects. */
  wait(timeoutMs = CLOSE_TIMEOUT_MS): Promise<boolean> {
    if (this.#isClosed) return Promise.resolve(true);
    return new Promise((resolve) => {
      const end = (closed: boolean): void => {
        clearTimeout(timer);
        this.#waits.delete(end);
        resolve(closed);
      };
      const timer = setTimeout(end, timeoutMs, false);
      this.#waits.add(end);
    });
  }
}

/** Call it right after the start: a child that has exited may still hold its streams, so only "close" counts. */
export function observeProcessClose(child: Closable): CloseBarrier {
  return new CloseBarrier(child);
}

/** Closes each resource once, and lets a disposal wait for all that are still closing. */
export class RetirementCohort<Resource extends object> {
  readonly #close: (resource: Resource) => unknown;
  readonly #retirements = new WeakMap<Resource, Promise<void>>();
  readonly #unfinished = new Set<Promise<void>>();

  constructor(close: (resource: Resource) => unknown) {
    this.#close = close;
  }

  /** The answer may be ignored: a failure stays in the cohort. */
  retire(resource: Resource): Promise<void> {
    const known = this.#retirements.get(resource);
    if (known) return known;
    const retirement = Promise.resolve().then(async () => {
      await this.#close(resource);
    });
    this.#retirements.set(resource, retirement);
    this.#unfinished.add(retirement);
    retirement.then(
      () => this.#unfinished.delete(retirement),
      () => undefined,
    );
    return retirement;
  }

  /** The retirements that are under way or have failed. */
  snapshot(): Promise<void>[] {
    return [...this.#unfinished];
  }
}
