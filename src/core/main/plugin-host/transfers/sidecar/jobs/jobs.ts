/*
 * Keeps an in-memory table of transfer jobs, each with a frozen snapshot whose revision grows by
 * one at every change. A caller creates a job, starts it with revision 0, follows it through
 * snapshots, watchers or a long poll, and closes it once it has ended. A job with a direction
 * waits in the run queue and is moved on by reports and an output; one without a direction wraps a
 * single call. Changes go through #publish, which stores the new snapshot before it tells the
 * watchers. No timer sweeps the table: expired jobs leave it when a later call collects them.
 */
import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import type {
  SidecarTransferPhase,
  SidecarTransferSnapshot,
  SidecarTransferState,
} from '#contracts/plugin-api/sidecars/transfer-jobs.ts';
import { isWholeNumber } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import { systemClock, type Clock } from '#core/shared/lifecycle/clock.ts';
import { errorCode } from '../../../../filesystem/file-errors.ts';
import type { TransferDurability } from '../contract.ts';
import { transferFailureCode } from '../errors.ts';
import { JOB_LEASE_MS, LONG_POLL_MS, MAX_JOBS, MAX_JOBS_PER_PACKAGE } from '../limits.ts';
import { mintTransferId } from '../staging-path.ts';
import { PluginTransferRunQueue } from './run-queue.ts';

export type SidecarTransferJobCode =
  | 'transfer_ref_unknown'
  | 'transfer_capacity'
  | 'transfer_revision'
  | 'transfer_progress_invalid'
  | 'transfer_active'
  | 'transfer_not_started'
  | 'transfer_cancelled';

export class SidecarTransferJobError extends Error {
  override readonly name = 'SidecarTransferJobError';
  readonly code: SidecarTransferJobCode;

  constructor(code: SidecarTransferJobCode) {
    super(code);
    this.code = code;
  }
}

export interface SidecarTransferJobRequest {
  readonly pluginId: string;
  /** The id of the sidecar's process. */
  readonly generation: string;
  /** Of a declared transfer. Without it the job wraps one call. */
  readonly direction?: 'upload' | 'download';
  readonly maxBytes?: number;
  readonly totalBytes?: number;
  /**
   * The queue enforces this only while a declared job waits. The work itself gets startedAt, taken
   * before the wait, so it can count the time already spent.
   */
  readonly totalTimeoutMs?: number;
  readonly run: (signal: AbortSignal, startedAt: number) => Promise<unknown>;
  /**
   * Called by cancel() in addition to the abort signal, but not by closeGeneration(), which only
   * aborts.
   */
  readonly cancel?: () => void;
  /** Called once, when the job leaves the table. */
  readonly dispose: () => void;
}

export type SidecarTransferOutput =
  | { readonly result: unknown }
  | { readonly location: PluginRef; readonly achievedDurability: TransferDurability };

export interface SidecarTransferReport {
  readonly state: 'queued' | 'preparing' | 'transferring' | 'committing';
  readonly phase: SidecarTransferPhase;
  readonly transferredBytes?: number;
  readonly totalBytes?: number;
}

interface Job extends SidecarTransferJobRequest {
  readonly transfer: string;
  readonly controller: AbortController;
  readonly watchers: Set<(snapshot: SidecarTransferSnapshot) => void>;
  /**
   * Matters only while the job is created or ended; collect() never removes one that is under way.
   */
  expiresAt: number;
  snapshot: SidecarTransferSnapshot;
  /**
   * Unset until start(), which is how wait() tells that a job was not started.
   */
  pending?: Promise<unknown>;
  /**
   * Present only while a long poll is open. Its end function rejects the answer when the job
   * leaves the table.
   */
  poll?: { readonly answer: Promise<SidecarTransferSnapshot>; readonly end: (error: Error) => void };
  cancelRequested: boolean;
  output?: SidecarTransferOutput;
}

/**
 * The order is the rule: report() compares positions in this list, so a job may stay or skip ahead
 * but never go back.
 */
const ACTIVE: readonly SidecarTransferState[] = ['queued', 'preparing', 'transferring', 'committing'];
const TERMINAL: readonly SidecarTransferState[] = ['succeeded', 'failed', 'cancelled', 'outcome-unknown'];
const UNCONFIRMED_CLEANUPS: readonly unknown[] = ['cleanup_pending', 'cleanup_unresolved'];
const COMMIT_UNKNOWN = 'remote_commit_unknown';

const isTerminal = ({ snapshot }: Job): boolean => TERMINAL.includes(snapshot.state);

function commitPhase({ direction }: Pick<Job, 'direction'>): SidecarTransferPhase {
  return direction === 'upload' ? 'remote-commit' : 'local-commit';
}

/**
 * Each active state has exactly one valid phase, and only the committing one depends on the
 * direction.
 */
function phaseOf(job: Job, state: SidecarTransferReport['state']): SidecarTransferPhase {
  if (state === 'committing') return commitPhase(job);
  return ({ queued: 'waiting', preparing: 'verifying-source', transferring: 'remote-transfer' } as const)[state];
}

/** The host's handles of all transfers between plugins and their sidecars. It holds no bytes and knows no files. */
export class PluginSidecarTransferJobs {
  readonly #jobs = new Map<string, Job>();
  readonly #perPackage: number;
  readonly #application: number;
  readonly #mint: () => string;
  readonly #clock: Clock;
  readonly #queue: PluginTransferRunQueue;

  constructor(
    options: {
      readonly perPackage?: number;
      readonly application?: number;
      readonly mint?: () => string;
      readonly clock?: Clock;
    } = {},
  ) {
    // Options can lower the limits but not raise them: with a limit of 16, an option of 4 gives 4
    // and an option of 50 gives 16.
    this.#perPackage = Math.min(options.perPackage ?? Infinity, MAX_JOBS_PER_PACKAGE);
    this.#application = Math.min(options.application ?? Infinity, MAX_JOBS);
    this.#mint = options.mint ?? mintTransferId;
    this.#clock = options.clock ?? systemClock;
    this.#queue = new PluginTransferRunQueue(this.#clock);
  }

  create(request: SidecarTransferJobRequest): { readonly transfer: string; readonly revision: 0 } {
    // Expired jobs go first, so that they don't count against the limits checked below.
    this.collect();
    const { direction, maxBytes, totalBytes, pluginId } = request;
    if (direction) {
      const fits = isWholeNumber(maxBytes, 1) && (totalBytes === undefined || isWholeNumber(totalBytes, 0, maxBytes));
      if (!fits) throw new SidecarTransferJobError('transfer_progress_invalid');
    }
    // Ended jobs count until they are closed or collected. With a limit of 16, a package holding
    // 16 finished jobs is refused a 17th.
    if (this.live(pluginId) >= this.#perPackage || this.#jobs.size >= this.#application) {
      throw new SidecarTransferJobError('transfer_capacity');
    }
    const transfer = this.#mint();
    // Setting an id that is already in the table would silently replace a job and lose its dispose
    // call.
    if (this.#jobs.has(transfer)) throw new SidecarTransferJobError('transfer_capacity');
    const declared = direction && {
      phase: 'waiting' as const,
      direction,
      transferredBytes: 0,
      ...(totalBytes !== undefined && { totalBytes }),
    };
    this.#jobs.set(transfer, {
      ...request,
      transfer,
      controller: new AbortController(),
      watchers: new Set(),
      expiresAt: this.#clock.now() + JOB_LEASE_MS,
      snapshot: Object.freeze({ revision: 0, state: 'created', ...declared }),
      cancelRequested: false,
    });
    return Object.freeze({ transfer, revision: 0 });
  }

  /** The first call launches the work. Every other one only looks. */
  start(transfer: string, expectedRevision: number): SidecarTransferSnapshot {
    const job = this.#job(transfer);
    // Starting is tied to the first revision. A repeated start also passes 0 and gets the current
    // snapshot back, without launching the work twice.
    if (expectedRevision !== 0) throw new SidecarTransferJobError('transfer_revision');
    if (job.snapshot.state !== 'created') return job.snapshot;
    const startedAt = this.#clock.now();
    const first = this.#publish(job, job.direction ? { state: 'queued' } : { state: 'preparing' });
    const run = async (): Promise<unknown> => {
      // Catches a cancel that came after the launch but before the work began, such as one from a
      // watcher during the publish above, when the queue has no entry to remove yet.
      if (job.cancelRequested) throw new SidecarTransferJobError('transfer_cancelled');
      return await job.run(job.controller.signal, startedAt);
    };
    // Either way start() returns before the work begins: the queue pumps in a microtask, and a job
    // without direction waits for setImmediate.
    const { pluginId: packageId, totalTimeoutMs } = job;
    const work = job.direction
      ? this.#queue.enqueue({ id: transfer, packageId, totalTimeoutMs, run })
      : new Promise((resolve) => setImmediate(resolve)).then(run);
    // Whoever waits goes on after the end has been published.
    job.pending = work.then(
      (result) => {
        this.#succeeded(job);
        return result;
      },
      (error: unknown) => {
        this.#failed(job, error);
        throw error;
      },
    );
    // Keeps a failure that nobody waits for from becoming an unhandled rejection. wait() still
    // sees it, since it awaits the same promise.
    job.pending.catch(() => {});
    return first;
  }

  snapshot(transfer: string): SidecarTransferSnapshot {
    return this.#job(transfer).snapshot;
  }

  /** Only a declared runner moves its job on. */
  report(transfer: string, update: SidecarTransferReport): SidecarTransferSnapshot {
    const job = this.#job(transfer);
    const { snapshot, maxBytes = Number.MAX_SAFE_INTEGER } = job;
    if (!job.direction || isTerminal(job) || snapshot.state === 'created') {
      throw new SidecarTransferJobError('transfer_active');
    }
    const { state, phase } = update;
    // Values left out of an update keep their last known figure.
    const transferredBytes = update.transferredBytes ?? snapshot.transferredBytes ?? 0;
    const totalBytes = update.totalBytes ?? snapshot.totalBytes;
    // Bytes never fall, and a total, once known, is fixed. With a maximum of 1000, a total of 900
    // and 400 bytes so far, reports of 300 bytes, of 901 bytes or of a new total of 950 are all
    // refused.
    const isSound =
      ACTIVE.indexOf(state) >= ACTIVE.indexOf(snapshot.state) &&
      phase === phaseOf(job, state) &&
      isWholeNumber(transferredBytes, snapshot.transferredBytes ?? 0, maxBytes) &&
      (totalBytes === undefined ||
        (isWholeNumber(totalBytes, transferredBytes, maxBytes) && totalBytes === (snapshot.totalBytes ?? totalBytes)));
    if (!isSound) throw new SidecarTransferJobError('transfer_progress_invalid');
    return this.#publish(job, { state, phase, transferredBytes, ...(totalBytes !== undefined && { totalBytes }) });
  }

  /** Stays private until the work has answered. */
  setOutput(transfer: string, output: SidecarTransferOutput): void {
    const job = this.#job(transfer);
    if (!job.direction || isTerminal(job) || job.output) throw new SidecarTransferJobError('transfer_active');
    // Tests for the property and not its value, so an upload whose result is undefined still
    // counts as having one.
    const has = (name: string): boolean => Object.hasOwn(output, name);
    const isSound =
      job.direction === 'upload'
        ? has('result') && !has('location') && !has('achievedDurability')
        : has('location') && has('achievedDurability');
    if (!isSound) throw new SidecarTransferJobError('transfer_progress_invalid');
    job.output = Object.freeze({ ...output });
  }

  watch(transfer: string, listener: (snapshot: SidecarTransferSnapshot) => void): () => void {
    const job = this.#job(transfer);
    job.watchers.add(listener);
    // The listener hears the current snapshot at once, so a caller needs no separate read that
    // could miss a change in between.
    listener(job.snapshot);
    return () => void job.watchers.delete(listener);
  }

  /** One long poll per job: a second caller shares the first one's answer. */
  async waitAfter(transfer: string, observedRevision: number): Promise<SidecarTransferSnapshot> {
    const job = this.#job(transfer);
    const { revision } = job.snapshot;
    if (!isWholeNumber(observedRevision, 0, revision)) throw new SidecarTransferJobError('transfer_revision');
    // Past this line the observed revision equals the current one, which is why callers can share
    // one poll.
    if (revision > observedRevision || isTerminal(job)) return job.snapshot;
    return (job.poll ??= this.#openPoll(job, observedRevision)).answer;
  }

  cancel(transfer: string): SidecarTransferSnapshot {
    const job = this.#job(transfer);
    if (isTerminal(job) || job.cancelRequested) return job.snapshot;
    // Set before the abort, because abort listeners run synchronously and #failed() later reads
    // this flag to choose the end state.
    job.cancelRequested = true;
    job.controller.abort(new SidecarTransferJobError('transfer_cancelled'));
    job.cancel?.();
    const { state } = job.snapshot;
    // Only a job whose work has not begun ends here. Otherwise the work decides after the abort:
    // it may still succeed, and then the job ends as succeeded despite the request.
    if (state === 'created' || (state === 'queued' && this.#queue.cancel(transfer))) {
      this.#end(job, { state: 'cancelled', ...(job.direction && { phase: 'cleanup' }) });
    }
    return job.snapshot;
  }

  /** The work's own answer. */
  async wait(transfer: string): Promise<unknown> {
    const { pending } = this.#job(transfer);
    if (!pending) throw new SidecarTransferJobError('transfer_not_started');
    return await pending;
  }

  close(transfer: string): void {
    // An unknown id is ignored, so closing twice does no harm. A created job counts as not ended
    // and must be cancelled first or left to its lease.
    const job = this.#jobs.get(transfer);
    if (!job) return;
    if (!isTerminal(job)) throw new SidecarTransferJobError('transfer_active');
    this.#remove(job);
  }

  /** The sidecar's process has ended. */
  closeGeneration(generation: string): void {
    for (const job of this.#jobs.values()) {
      if (job.generation !== generation) continue;
      // A waiting entry is taken out so that it never begins. The job leaves the table before the
      // abort, so the rejection that follows finds it no longer current and publishes nothing.
      this.#queue.cancel(job.transfer, 'revoked');
      this.#jobs.delete(job.transfer);
      job.poll?.end(new SidecarTransferJobError('transfer_ref_unknown'));
      job.controller.abort(new SidecarTransferJobError('transfer_cancelled'));
      job.watchers.clear();
      job.dispose();
    }
  }

  collect(): void {
    for (const job of this.#jobs.values()) {
      // Work under way has no lease here. A job created at time 0 and never started can go from
      // 600,000 ms on.
      const isIdle = isTerminal(job) || job.snapshot.state === 'created';
      if (isIdle && this.#clock.now() >= job.expiresAt) this.#remove(job);
    }
  }

  /** Of one package, or of all. */
  live(pluginId?: string): number {
    // Without an id each job is compared with its own package, so every one adds 1.
    return this.#jobs.values().reduce((sum, job) => sum + Number((pluginId ?? job.pluginId) === job.pluginId), 0);
  }

  #job(transfer: string): Job {
    this.collect();
    const job = this.#jobs.get(transfer);
    if (!job) throw new SidecarTransferJobError('transfer_ref_unknown');
    return job;
  }

  /**
   * Guards against late answers. When cancel() ends a queued job, the queue's rejection arrives
   * afterwards and must not overwrite the cancelled state.
   */
  #isCurrent(job: Job): boolean {
    return this.#jobs.get(job.transfer) === job && !isTerminal(job);
  }

  #succeeded(job: Job): void {
    if (!this.#isCurrent(job)) return;
    // A declared transfer has to hand in its output before its work resolves. Without one the job
    // fails, though wait() still resolves with the work's result.
    if (job.direction && !job.output) {
      this.#end(job, { state: 'failed', phase: 'cleanup', errorCode: 'transfer_protocol_error' });
    } else {
      this.#end(job, { state: 'succeeded', ...(job.direction && { phase: commitPhase(job), ...job.output }) });
    }
  }

  #failed(job: Job, error: unknown): void {
    if (!this.#isCurrent(job)) return;
    const code = transferFailureCode(error);
    // An upload with an unknown commit ends as outcome-unknown even if it was cancelled, because
    // the remote side may have kept the data.
    const isUnknown = job.direction === 'upload' && errorCode(error) === COMMIT_UNKNOWN;
    // A remote rest that nobody has confirmed gone is no clean cancellation.
    const isCancelled = job.cancelRequested && !UNCONFIRMED_CLEANUPS.includes(code);
    const state = isUnknown ? 'outcome-unknown' : isCancelled ? 'cancelled' : 'failed';
    // A job without direction publishes only its state; its error is seen through wait().
    const declared = job.direction && {
      phase: 'cleanup' as const,
      ...(state !== 'cancelled' && { errorCode: isUnknown ? COMMIT_UNKNOWN : code }),
    };
    this.#end(job, { state, ...declared });
  }

  #end(job: Job, update: Partial<SidecarTransferSnapshot>): void {
    // The lease starts anew at the end, so a long transfer still leaves its result readable for
    // the full time.
    job.expiresAt = this.#clock.now() + JOB_LEASE_MS;
    this.#publish(job, update);
  }

  #publish(job: Job, update: Partial<SidecarTransferSnapshot>): SidecarTransferSnapshot {
    // The revision comes last, so no update can override it: 4 becomes 5 whatever the update
    // holds.
    const snapshot = Object.freeze({ ...job.snapshot, ...update, revision: job.snapshot.revision + 1 });
    // Stored before the loop, so that a watcher calling back into this class meets the new state.
    job.snapshot = snapshot;
    for (const watcher of job.watchers) {
      try {
        watcher(snapshot);
      } catch (error) {
        console.error('[plugins] a watcher of a transfer failed:', error);
      }
    }
    return snapshot;
  }

  #openPoll(job: Job, observedRevision: number): NonNullable<Job['poll']> {
    const { promise: answer, resolve, reject } = Promise.withResolvers<SidecarTransferSnapshot>();
    answer.catch(() => {});
    // Each way out of the poll passes here, which stops the timer and frees the slot for the next
    // poll.
    const finish = (): void => {
      stopTimer();
      job.watchers.delete(watcher);
      delete job.poll;
    };
    const watcher = (snapshot: SidecarTransferSnapshot): void => {
      if (snapshot.revision <= observedRevision && !TERMINAL.includes(snapshot.state)) return;
      finish();
      resolve(snapshot);
    };
    // Running out of time is no error: the caller gets the unchanged snapshot and may ask again.
    const expire = (): void => {
      finish();
      resolve(job.snapshot);
    };
    const stopTimer = this.#clock.after(LONG_POLL_MS, expire, { background: true });
    job.watchers.add(watcher);
    const end = (error: Error): void => {
      finish();
      reject(error);
    };
    return { answer, end };
  }

  #remove(job: Job): void {
    // Deleted before dispose() runs, so nothing called from there can find the job and dispose of
    // it again.
    this.#jobs.delete(job.transfer);
    job.poll?.end(new SidecarTransferJobError('transfer_ref_unknown'));
    job.watchers.clear();
    job.dispose();
  }
}
