import { systemClock, type Clock } from '#core/shared/lifecycle/clock.ts';
import { runWorkerJob, type CreateWorker } from '../jobs/worker-job.ts';
import { DIFF_COMPUTE_LIMITS } from './limits.ts';
import {
  DiffComputeError,
  diffReservation,
  isPackedDiff,
  type DiffFailure,
  type DiffInput,
  type PackedDiff,
} from './packed-diff.ts';

/** A comparison's result. `release` gives back the memory reserved for it, once it is in use or dropped. */
export interface DiffLease {
  readonly data: PackedDiff;
  release(): void;
}

/** Compares two texts off the page's thread. Rejects with a `DiffComputeError`, or when the signal aborts. */
export type ComputeDiff = (input: DiffInput, signal: AbortSignal) => Promise<DiffLease>;

/** What a worker may tell of itself; anything else it says is a failure. */
const WORKER_FAILURES: readonly DiffFailure[] = ['input-limit', 'row-limit'];

/** The window's runner of comparisons: a queue before few workers, within a fixed memory. */
export class DiffJobs {
  readonly #createWorker: CreateWorker;
  readonly #clock: Clock;
  readonly #waiting = new Set<() => void>();
  #jobs = 0;
  #reservedBytes = 0;
  #workers = 0;

  constructor(createWorker: CreateWorker, clock = systemClock) {
    this.#createWorker = createWorker;
    this.#clock = clock;
  }

  readonly compute: ComputeDiff = async (input, signal) => {
    signal.throwIfAborted();
    const reservation = diffReservation(input);
    const release = this.#reserve(reservation.total);
    try {
      return { data: await this.#run(input, reservation.output, signal), release };
    } catch (error) {
      release();
      throw error;
    }
  };

  #reserve(bytes: number): () => void {
    if (this.#jobs >= DIFF_COMPUTE_LIMITS.jobs || this.#reservedBytes + bytes > DIFF_COMPUTE_LIMITS.reservedBytes) {
      throw new DiffComputeError('capacity');
    }
    this.#jobs++;
    this.#reservedBytes += bytes;
    let held = true;
    return () => {
      if (!held) return;
      held = false;
      this.#jobs--;
      this.#reservedBytes -= bytes;
    };
  }

  /** The deadline covers the wait for a worker as well: a person waits for the answer, not for a turn. */
  async #run(input: DiffInput, budget: number, signal: AbortSignal): Promise<PackedDiff> {
    const deadline = new AbortController();
    const cancelDeadline = this.#clock.after(DIFF_COMPUTE_LIMITS.timeoutMs, () => deadline.abort());
    const stop = AbortSignal.any([signal, deadline.signal]);
    try {
      const leaveWorker = await this.#enterWorker(stop);
      try {
        return readReply(await runWorkerJob(this.#createWorker, { ...input }, stop), budget);
      } finally {
        leaveWorker();
      }
    } catch (error) {
      signal.throwIfAborted();
      if (deadline.signal.aborted) throw new DiffComputeError('timeout', { cause: error });
      if (error instanceof DiffComputeError) throw error;
      throw new DiffComputeError('failed', { cause: error });
    } finally {
      cancelDeadline();
    }
  }

  async #enterWorker(stop: AbortSignal): Promise<() => void> {
    if (this.#workers < DIFF_COMPUTE_LIMITS.workers) this.#workers++;
    else await this.#waitForWorker(stop);
    return () => {
      const [next] = this.#waiting;
      if (next) next();
      else this.#workers--;
    };
  }

  /** Settles when a leaving job hands its place over. */
  #waitForWorker(stop: AbortSignal): Promise<void> {
    return new Promise((resolve, reject) => {
      const enter = (): void => {
        this.#waiting.delete(enter);
        stop.removeEventListener('abort', abandon);
        resolve();
      };
      const abandon = (): void => {
        this.#waiting.delete(enter);
        reject(stop.reason as Error);
      };
      this.#waiting.add(enter);
      stop.addEventListener('abort', abandon, { once: true });
    });
  }
}

function readReply(reply: unknown, budget: number): PackedDiff {
  const { ok, data, code } = (reply ?? {}) as { ok?: unknown; data?: unknown; code?: unknown };
  if (ok === true && isPackedDiff(data, budget)) return data;
  throw new DiffComputeError(WORKER_FAILURES.find((known) => known === code) ?? 'failed');
}
