/*
 * Takes a run request through the ports: asks for a prepared run, checks the answer, launches it,
 * then mirrors the handle's changes into snapshots for the listeners. The generation numbers a run
 * for readers, while the epoch tells a start under way that a later run, a stop or a disposal has
 * overtaken it. A start first waits for the release of the run before it, so that two terminals
 * don't overlap. A token that is not launched is given back through `discard`; a launched one is
 * given back after its handle is released.
 */
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import { MAX_RUN_PATH_CHARS } from '#contracts/shared/developer/run-limits.ts';
import type { Subscription } from '#core/shared/lifecycle/scoped-event-emitter.ts';
import { isUnderWay, type RunHandle, type RunHandleSnapshot } from '../run-handle.ts';
import {
  type PreparedRun,
  RUN_CANCELLED,
  type RunPorts,
  type RunRefusal,
  type RunRequest,
  type RunSnapshot,
} from './contract.ts';

/**
 * Bounds the token as well as the label: 512 characters pass, 513 do not.
 */
export const MAX_RUN_LABEL_CHARS = 512;
const CLEANUP_FAILED = 'Run cleanup failed';

interface Launched {
  readonly handle: RunHandle;
  readonly runToken: string;
  readonly subscription: Subscription;
}

/**
 * Requires exactly three keys, so an answer with an extra field is refused too. The root must be
 * the very string of the request, or a terminal could open for another folder than the one asked
 * for.
 */
export function validPreparedRun(value: unknown, request: RunRequest): value is PreparedRun {
  if (!isPlainRecord(value) || Object.keys(value).length !== 3) return false;
  const { label, runToken, workspaceRoot } = value;
  const isText = (text: unknown, max: number): boolean => typeof text === 'string' && text !== '' && text.length <= max;
  return (
    isText(label, MAX_RUN_LABEL_CHARS) &&
    isText(runToken, MAX_RUN_LABEL_CHARS) &&
    isText(workspaceRoot, MAX_RUN_PATH_CHARS) &&
    workspaceRoot === request.workspaceRoot
  );
}

/** Takes one run at a time from its preparation to its release. A new run ends the one before it. */
export class RunController {
  readonly #ports: RunPorts;
  readonly #listeners = new Set<(snapshot: RunSnapshot) => void>();
  /**
   * Starts that have not settled yet, overtaken ones included. `stop` waits for them, so that
   * their tokens are handled before it answers.
   */
  readonly #starts = new Set<Promise<void>>();
  #snapshot: RunSnapshot = { generation: 0, status: 'idle' };
  /** A start of an earlier one keeps nothing. */
  #epoch = 0;
  /**
   * Stays set after the program has ended, so that its terminal can still be revealed. The next
   * run or the disposal takes it away.
   */
  #launched: Launched | undefined;
  /**
   * The release under way, kept so that a second caller waits for the same one instead of going
   * ahead of it.
   */
  #releasing: Promise<void> | undefined;
  #disposed = false;

  constructor(ports: RunPorts) {
    this.#ports = ports;
  }

  snapshot(): RunSnapshot {
    return this.#snapshot;
  }

  onDidChange(listener: (snapshot: RunSnapshot) => void): Subscription {
    this.#listeners.add(listener);
    return { dispose: () => void this.#listeners.delete(listener) };
  }

  /** Answers once the terminal is open, or the start has ended otherwise. Never rejects. */
  async run(request: RunRequest): Promise<RunSnapshot> {
    if (this.#disposed) return this.#snapshot;
    const generation = this.#snapshot.generation + 1;
    const epoch = ++this.#epoch;
    this.#publish({ generation, status: 'starting' });
    const start = this.#start(request, generation, () => this.#epoch === epoch);
    this.#starts.add(start);
    await start.finally(() => this.#starts.delete(start));
    return this.#snapshot;
  }

  /**
   * A launched run is stopped through its handle, whose changes update the snapshot. A run that is
   * still starting has no handle: raising the epoch keeps it from launching, and the cancelled
   * state is published at once under the same generation.
   */
  async stop(): Promise<RunSnapshot> {
    const { generation, status, label } = this.#snapshot;
    if (this.#launched) {
      await this.#launched.handle.stop();
      return this.#snapshot;
    }
    if (status === 'starting') {
      this.#epoch += 1;
      this.#publish({ generation, status: 'exited', label, failureCode: 'run_cancelled' });
    }
    await Promise.all(this.#starts);
    return this.#snapshot;
  }

  /** Whether a terminal came to the front. */
  reveal(): boolean {
    return this.#launched?.handle.reveal() ?? false;
  }

  /** Ends the program. A start under way is not waited for: it gives its token back by itself. */
  async dispose(): Promise<void> {
    // The flag turns away later runs, the epoch stops a start under way from launching, and the
    // listeners go before the release, so they don't hear of it. Rejects when the release fails.
    this.#disposed = true;
    this.#epoch += 1;
    this.#listeners.clear();
    await this.#releaseCurrent();
  }

  async #start(request: RunRequest, generation: number, isCurrent: () => boolean): Promise<void> {
    // An overtaken start publishes nothing, since the snapshot by then belongs to whatever
    // overtook it. A cancellation counts as "exited", and other refusals as "failed".
    const refuse = ({ failureCode, cleanupFailureCode, envFile }: RunRefusal): void => {
      const status = failureCode === 'run_cancelled' ? 'exited' : 'failed';
      if (isCurrent()) this.#publish({ generation, status, failureCode, cleanupFailureCode, envFile });
    };
    try {
      await this.#releaseCurrent();
    } catch {
      // The new run is given up when the old one can't be released, as its program may still be
      // running.
      return refuse({ ok: false, failureCode: 'run_cleanup_failed', cleanupFailureCode: 'run_cleanup_failed' });
    }
    let unusedToken: string | undefined;
    let refusal = RUN_CANCELLED;
    try {
      // The release was awaited, so the start may have been overtaken meanwhile; then no token is
      // asked for.
      const answer = isCurrent() ? await this.#ports.prepare(request) : RUN_CANCELLED;
      if (!answer.ok) return refuse(answer);
      const { label, runToken } = answer.prepared;
      // Noted before the check, so that the token of an answer that doesn't fit is still discarded
      // below.
      unusedToken = runToken;
      if (!validPreparedRun(answer.prepared, request)) throw new Error('The prepared run does not fit its request');
      // Checked once more after `prepare`. From here to the assignment of `#launched` nothing is
      // awaited, so no other run can come between.
      const handle = isCurrent() ? this.#ports.launch(answer.prepared) : null;
      if (handle) {
        const subscription = handle.onDidChange((snapshot) => this.#accept(label, generation, snapshot));
        this.#launched = { handle, runToken, subscription };
        // The subscription tells of later changes, so the state the handle already has is
        // published here.
        return this.#accept(label, generation, handle.snapshot());
      }
    } catch (error) {
      console.error('[run] a run could not be started:', error);
      refusal = { ok: false, failureCode: 'run_start_failed' };
    }
    const isClean = unusedToken === undefined || (await this.#discard(unusedToken));
    return refuse(isClean ? refusal : { ...refusal, cleanupFailureCode: 'run_cleanup_failed' });
  }

  #accept(label: string, generation: number, snapshot: RunHandleSnapshot): void {
    const { state, exitCode } = snapshot;
    // A run snapshot has no "disposed" state; such a run reads as "exited", with the failure code
    // "run_cancelled".
    const status = state === 'disposed' ? 'exited' : state;
    this.#publish({ generation, status, label, exitCode, failureCode: failureCodeOf(snapshot) });
  }

  #releaseCurrent(): Promise<void> {
    const launched = this.#launched;
    if (!launched) return this.#releasing ?? Promise.resolve();
    // Cleared before anything is awaited, so that a second call can't release the same handle
    // twice. Dropping the subscription keeps the old run from overwriting the snapshot of the new
    // one.
    this.#launched = undefined;
    launched.subscription.dispose();
    this.#releasing = this.#releasePreparedHandle(launched).finally(() => (this.#releasing = undefined));
    return this.#releasing;
  }

  /** The token goes last, so that the host never loses one that a terminal is still redeeming. */
  async #releasePreparedHandle({ handle, runToken }: Launched): Promise<void> {
    // Settled rather than awaited plainly, so that the token is discarded even when the handle
    // fails to stop. That first failure is the one thrown on.
    const [released] = await Promise.allSettled([releaseHandle(handle)]);
    const isDiscarded = await this.#discard(runToken);
    if (released.status === 'rejected') throw released.reason;
    if (!isDiscarded) throw new Error(CLEANUP_FAILED);
  }

  async #discard(runToken: string): Promise<boolean> {
    const [discarded] = await Promise.allSettled([this.#ports.discard(runToken)]);
    return discarded.status === 'fulfilled';
  }

  #publish(snapshot: RunSnapshot): void {
    this.#snapshot = snapshot;
    for (const listener of this.#listeners) listener(snapshot);
  }
}

async function releaseHandle(handle: RunHandle): Promise<void> {
  try {
    // A handle that has already ended is not stopped again. A stop can also fail without
    // rejecting, which its reason tells, and the `finally` releases the handle in either case.
    const settled = isUnderWay(handle.snapshot().state) ? await handle.stop() : undefined;
    if (settled?.reason === 'stop_failed') throw new Error(CLEANUP_FAILED);
  } finally {
    handle.release();
  }
}

function failureCodeOf({ state, exitCode, reason }: RunHandleSnapshot): string | undefined {
  if (state === 'failed') return reason === 'stop_failed' ? 'run_cleanup_failed' : 'run_start_failed';
  // The code of a program that was stopped tells of the signal, and of no fault.
  if (state === 'disposed' || reason === 'stopped') return 'run_cancelled';
  // An exit code of 2 gives "run_nonzero_exit"; 0 or a missing code gives no failure.
  return state === 'exited' && (exitCode ?? 0) !== 0 ? 'run_nonzero_exit' : undefined;
}
