/** One-shot runs start one at a time in the whole application, so that a burst of them can't hold the host's loop. */
import type { Environment } from '../../../../platform/process/environment.ts';
import { resolveProcessLaunchAsync, type ProcessLaunch } from '../../../../platform/process/launch.ts';
import { PluginNativeRunError } from '../contract.ts';
import { PLUGIN_PROCESS_QUOTA } from '../limits.ts';

export interface ExecTurn {
  readonly started: number;
  /** Counted from the beginning of the wait; infinite for a run without a limit. */
  readonly deadlineAt: number;
  release(): void;
}

type Schedule = (callback: () => void) => () => void;

const nextTurn: Schedule = (callback) => {
  const immediate = setImmediate(callback);
  return () => clearImmediate(immediate);
};

/** Calls `stop` at the abort, or when the time has passed. Answers the end of the watch. */
export function watchDeadline(
  signal: AbortSignal,
  leftMs: number,
  stop: (code: 'cancelled' | 'timeout') => void,
): () => void {
  const timer = Number.isFinite(leftMs) ? setTimeout(stop, Math.max(0, leftMs), 'timeout') : undefined;
  const cancel = (): void => stop('cancelled');
  signal.addEventListener('abort', cancel);
  return () => {
    clearTimeout(timer);
    signal.removeEventListener('abort', cancel);
  };
}

export class PluginNativeExecTurns {
  readonly #schedule: Schedule;
  /** The admissions of those who wait, oldest first. */
  readonly #waiting = new Set<() => void>();
  #isBusy = false;
  #cancelAdmission: (() => void) | undefined;

  constructor(schedule = nextTurn) {
    this.#schedule = schedule;
  }

  async wait(signal: AbortSignal, deadlineMs: number, now: () => number = Date.now): Promise<ExecTurn> {
    if (signal.aborted) throw new PluginNativeRunError('cancelled');
    if (this.#waiting.size >= PLUGIN_PROCESS_QUOTA.perApplication)
      throw new PluginNativeRunError('process_capacity_exceeded');
    const started = now();
    const { promise, resolve, reject } = Promise.withResolvers<ExecTurn>();
    const leave = (): void => {
      unwatch();
      this.#waiting.delete(admit);
      if (this.#waiting.size > 0) return;
      this.#cancelAdmission?.();
      this.#cancelAdmission = undefined;
    };
    const fail = (code: string): void => {
      leave();
      reject(new PluginNativeRunError(code));
    };
    const admit = (): void => {
      if (Math.max(0, now() - started) >= deadlineMs) return fail('timeout');
      leave();
      resolve({ started, deadlineAt: started + deadlineMs, release: this.#hold() });
    };
    const unwatch = watchDeadline(signal, deadlineMs, fail);
    this.#waiting.add(admit);
    this.#advance();
    return await promise;
  }

  #hold(): () => void {
    let isHeld = true;
    this.#isBusy = true;
    return () => {
      if (!isHeld) return;
      isHeld = false;
      this.#isBusy = false;
      this.#advance();
    };
  }

  #advance(): void {
    if (this.#isBusy || this.#cancelAdmission || this.#waiting.size === 0) return;
    this.#cancelAdmission = this.#schedule(() => {
      this.#cancelAdmission = undefined;
      this.#waiting.values().next().value?.();
      this.#advance();
    });
  }
}

/** On success the turn stays the caller's. Otherwise it is released, but never while the resolution still runs. */
export async function resolvePluginNativeExecLaunch(
  command: string,
  argv: readonly string[],
  env: Environment,
  signal: AbortSignal,
  turn: ExecTurn,
  now: () => number = Date.now,
  resolveLaunch = resolveProcessLaunchAsync,
): Promise<ProcessLaunch> {
  if (signal.aborted || now() >= turn.deadlineAt) {
    turn.release();
    throw new PluginNativeRunError(signal.aborted ? 'cancelled' : 'timeout');
  }
  const { promise, resolve, reject } = Promise.withResolvers<ProcessLaunch>();
  const stopped = new AbortController();
  const unwatch = watchDeadline(signal, turn.deadlineAt - now(), (code) => {
    stopped.abort(new PluginNativeRunError(code));
    reject(stopped.signal.reason);
  });
  resolveLaunch(command, argv, { env, signal: stopped.signal }).then(
    (launch) => (stopped.signal.aborted ? turn.release() : resolve(launch)),
    () => {
      turn.release();
      reject(new PluginNativeRunError('spawn_failed'));
    },
  );
  return await promise.finally(unwatch);
}
