import { setTimeout as delay } from 'node:timers/promises';

import { fileError } from '../file-errors.ts';
import { sleep } from './file-calls.ts';
import { type HeldLease, isHeldHere, leasePath, tryTakeLease } from './lease-file.ts';
import { LEASE_RETRY_MAX_MS, LEASE_RETRY_MIN_MS, LEASE_WAIT_MS, LEASE_WAIT_SYNC_MS } from './limits.ts';

export interface FileLeaseOptions {
  /** Cancels the wait for the lease, and the work if it did not begin yet. */
  readonly signal?: AbortSignal | undefined;
  readonly maxWaitMs?: number | undefined;
}

/** One file's lease for callers that hold it across steps of their own. Prefer {@link withCrossProcessFileLease}. */
export class CrossProcessFileLease {
  readonly #file: string;
  readonly #options: FileLeaseOptions;
  #held: HeldLease | undefined;

  constructor(file: string, options: FileLeaseOptions = {}) {
    this.#file = file;
    this.#options = options;
  }

  async acquire(): Promise<void> {
    const { signal, maxWaitMs = LEASE_WAIT_MS } = this.#options;
    const lease = leasePath(this.#file);
    const deadline = performance.now() + maxWaitMs;
    for (let pauseMs = LEASE_RETRY_MIN_MS; ; pauseMs = Math.min(pauseMs * 2, LEASE_RETRY_MAX_MS)) {
      signal?.throwIfAborted();
      this.#held = tryTakeLease(lease);
      if (this.#held !== undefined) return;
      const remainingMs = deadline - performance.now();
      if (remainingMs <= 0) throw busyError(this.#file);
      await delay(Math.min(pauseMs, remainingMs), undefined, signal === undefined ? {} : { signal });
    }
  }

  /** Harmless when the lease was never taken or is released already. */
  release(): void {
    const held = this.#held;
    this.#held = undefined;
    held?.release();
  }
}

/**
 * Runs work that reads a file, decides and writes it back, while no other process of the profile does the same. The
 * work must not take the lease of the same file again.
 */
export async function withCrossProcessFileLease<Value>(
  file: string,
  work: () => Promise<Value>,
  options: FileLeaseOptions = {},
): Promise<Value> {
  const lease = new CrossProcessFileLease(file, options);
  let value: Value;
  try {
    await lease.acquire();
    options.signal?.throwIfAborted();
    value = await work();
  } catch (error) {
    try {
      lease.release();
    } catch (cleanupFailure) {
      console.error('[file-lease] cleanup failed after primary refusal', cleanupFailure);
    }
    throw error;
  }
  lease.release();
  return value;
}

/**
 * Takes the leases of several files within one turn, all or none. Only for short synchronous decisions: the host
 * stands still while it waits.
 */
export function holdCrossProcessFilesSync(files: readonly string[], options: FileLeaseOptions = {}): HeldLease {
  const deadline = performance.now() + (options.maxWaitMs ?? LEASE_WAIT_SYNC_MS);
  const leases = new Map(files.map((file) => [leasePath(file), file]));
  const held: HeldLease[] = [];
  const release = (): void => {
    for (const lease of held.splice(0).toReversed()) lease.release();
  };
  try {
    // One order for all processes, so that two of them never wait for each other.
    for (const lease of [...leases.keys()].toSorted()) {
      held.push(takeWithin(lease, leases.get(lease) ?? lease, deadline, options.signal));
    }
  } catch (error) {
    release();
    throw error;
  }
  return { release };
}

function takeWithin(lease: string, file: string, deadline: number, signal: AbortSignal | undefined): HeldLease {
  for (;;) {
    signal?.throwIfAborted();
    const taken = tryTakeLease(lease);
    if (taken !== undefined) return taken;
    if (isHeldHere(lease) || performance.now() >= deadline) throw busyError(file);
    sleep(LEASE_RETRY_MIN_MS);
  }
}

function busyError(file: string): Error {
  return fileError('EBUSY', `Another process is using ${file}`);
}
