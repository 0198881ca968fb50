import { systemClock, type Clock } from '#core/shared/lifecycle/clock.ts';
import type { JobInput } from '../../jobs/job-messages.ts';
import { runWorkerJob, type CreateWorker } from '../../jobs/worker-job.ts';

export interface ComputePoolSettings<Value> {
  /** Starts the worker of one job. */
  readonly create: CreateWorker;
  /** Names the pool in failures. */
  readonly name: string;
  readonly jobs: number;
  /** What all running jobs may cost together. */
  readonly bytes: number;
  readonly timeoutMs: number;
  /** Checks a worker's reply. What it throws fails the job. */
  readonly receive: (reply: unknown) => Value;
}

/** A job's result. Its worker has ended; its cost counts against the pool until `release`. */
export interface ComputeLease<Value> {
  readonly value: Value;
  release(): void;
}

/** A job was ended because it did not answer in time. */
export class ComputeTimeoutError extends Error {}

/** Runs jobs in one-shot workers, within a number of jobs and a sum of costs. Others wait for their turn. */
export class BrowserComputePool<Value> {
  readonly #settings: ComputePoolSettings<Value>;
  readonly #clock: Clock;
  readonly #waiting: { readonly cost: number; readonly start: () => void }[] = [];
  #jobs = 0;
  #bytes = 0;

  constructor(settings: ComputePoolSettings<Value>, clock = systemClock) {
    this.#settings = settings;
    this.#clock = clock;
  }

  async compute(request: JobInput, cost: number, signal: AbortSignal): Promise<ComputeLease<Value>> {
    signal.throwIfAborted();
    if (cost > this.#settings.bytes) throw new Error(`${this.#settings.name} exceeds its memory limit`);
    await this.#turn(cost, signal);
    let isHeld = true;
    const release = (): void => {
      if (!isHeld) return;
      isHeld = false;
      this.#bytes -= cost;
      this.#startWaiting();
    };
    try {
      return { value: await this.#run(request, signal), release };
    } catch (error) {
      release();
      throw error;
    } finally {
      this.#jobs--;
      this.#startWaiting();
    }
  }

  async #run(request: JobInput, signal: AbortSignal): Promise<Value> {
    const { create, name, receive, timeoutMs } = this.#settings;
    const deadline = new AbortController();
    const cancel = this.#clock.after(timeoutMs, () =>
      deadline.abort(new ComputeTimeoutError(`${name} took too long and was stopped`)),
    );
    try {
      return receive(await runWorkerJob(create, request, AbortSignal.any([signal, deadline.signal])));
    } finally {
      cancel();
    }
  }

  /** Settles when the job's share is taken. */
  #turn(cost: number, signal: AbortSignal): Promise<void> {
    return new Promise((resolve, reject) => {
      const turn = {
        cost,
        start: () => {
          signal.removeEventListener('abort', leave);
          resolve();
        },
      };
      const leave = (): void => {
        this.#waiting.splice(this.#waiting.indexOf(turn), 1);
        reject(signal.reason as Error);
        this.#startWaiting();
      };
      signal.addEventListener('abort', leave, { once: true });
      this.#waiting.push(turn);
      this.#startWaiting();
    });
  }

  #startWaiting(): void {
    const { jobs, bytes } = this.#settings;
    for (let next = this.#waiting[0]; next; next = this.#waiting[0]) {
      if (this.#jobs >= jobs || this.#bytes + next.cost > bytes) return;
      this.#waiting.shift();
      this.#jobs++;
      this.#bytes += next.cost;
      next.start();
    }
  }
}
