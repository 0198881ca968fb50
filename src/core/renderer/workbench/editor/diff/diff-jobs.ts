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

/** A comparison's result. `release` gives back the memory reserved for it, once, when it is in use or dropped. */
export interface DiffLease {
  readonly data: PackedDiff;
  release(): void;
}

/** Compares two texts off the page's thread. Rejects with a `DiffComputeError`, or when the signal aborts. */
export type ComputeDiff = (input: DiffInput, signal: AbortSignal) => Promise<DiffLease>;

const WORKER_FAILURES: readonly DiffFailure[] = ['input-limit', 'row-limit'];

/** The window's runner of comparisons: a short queue before few workers, within a fixed memory. */
export class DiffJobs {
  private readonly createWorker: CreateWorker;
  private jobs = 0;
  private reservedBytes = 0;
  private workers = 0;
  private readonly waiting = new Set<() => void>();

  constructor(createWorker: CreateWorker) {
    this.createWorker = createWorker;
  }

  readonly compute: ComputeDiff = async (input, signal) => {
    signal.throwIfAborted();
    const reservation = diffReservation(input);
    const release = this.reserve(reservation.total);
    try {
      const data = await this.run(input, reservation.output, signal);
      return { data, release };
    } catch (error) {
      release();
      throw error;
    }
  };

  private reserve(bytes: number): () => void {
    if (this.jobs >= DIFF_COMPUTE_LIMITS.jobs || this.reservedBytes + bytes > DIFF_COMPUTE_LIMITS.reservedBytes) {
      throw new DiffComputeError('capacity');
    }
    this.jobs++;
    this.reservedBytes += bytes;
    let held = true;
    return () => {
      if (!held) return;
      held = false;
      this.jobs--;
      this.reservedBytes -= bytes;
    };
  }

  private async run(input: DiffInput, budget: number, signal: AbortSignal): Promise<PackedDiff> {
    const deadline = AbortSignal.timeout(DIFF_COMPUTE_LIMITS.timeoutMs);
    const stop = AbortSignal.any([signal, deadline]);
    try {
      const leaveWorker = await this.enterWorker(stop);
      try {
        return readReply(await runWorkerJob(this.createWorker, input, stop), budget);
      } finally {
        leaveWorker();
      }
    } catch (error) {
      signal.throwIfAborted();
      if (deadline.aborted) throw new DiffComputeError('timeout', { cause: error });
      if (error instanceof DiffComputeError) throw error;
      throw new DiffComputeError('failed', { cause: error });
    }
  }

  private async enterWorker(stop: AbortSignal): Promise<() => void> {
    if (this.workers < DIFF_COMPUTE_LIMITS.workers) this.workers++;
    else await this.waitForWorker(stop);
    return () => {
      const next = this.waiting.values().next().value;
      if (next) next();
      else this.workers--;
    };
  }

  /** Settles when a leaving job hands its place over. */
  private waitForWorker(stop: AbortSignal): Promise<void> {
    return new Promise((resolve, reject) => {
      const enter = () => {
        this.waiting.delete(enter);
        stop.removeEventListener('abort', abandon);
        resolve();
      };
      const abandon = () => {
        this.waiting.delete(enter);
        reject(stop.reason);
      };
      this.waiting.add(enter);
      stop.addEventListener('abort', abandon, { once: true });
    });
  }
}

function readReply(reply: unknown, budget: number): PackedDiff {
  const { ok, data, code } = (reply ?? {}) as { ok?: unknown; data?: unknown; code?: unknown };
  if (ok === true && isPackedDiff(data, budget)) return data;
  throw new DiffComputeError(WORKER_FAILURES.find((known) => known === code) ?? 'failed');
}
