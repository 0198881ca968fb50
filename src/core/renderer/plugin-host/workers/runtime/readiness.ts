/*
 * Turns many requests for a runtime's ready hook into one run with a shared outcome. The first
 * `ready` call stores the outcome and starts `#runHook` a microtask later, which lends the
 * caller's turn to the runtime's phase while the hook runs. Later calls go through `#join`, in
 * some cases by way of the lifecycle, and can fail on their own deadline without touching the
 * shared outcome.
 */
import { type Clock, systemClock } from '#core/shared/lifecycle/clock.ts';
import type { PluginReadyPromise } from './contract.ts';

export interface PluginReadyRuntime {
  ready(timeoutMs: number, deadlineAt?: number): PluginReadyPromise;
}

/** Gives a plugin's calls their lifecycle turn and their deadline. */
export interface PluginRuntimePhase<Turn> {
  turn?: Turn | undefined;
  beforeReady?: Turn | undefined;
  readyDepth?: number;
  readyDeadlineAt?: number | undefined;
}

export interface PluginReadinessPorts<Runtime, Turn> {
  readonly clock?: Clock;
  projection(runtime: Runtime): { readonly phase: PluginRuntimePhase<Turn> } | null | undefined;
  readonly lifecycle?:
    | { joinReadiness(turn: Turn, providerTurn: Turn, deadlineAt: number, join: () => Promise<void>): Promise<void> }
    | undefined;
}

interface Outcome<Turn> {
  readonly promise: Promise<void>;
  readonly turn: Turn | undefined;
  pending: boolean;
}

/** Runs each runtime's ready hook at most once. Later callers get that outcome, each within its own deadline. */
export class PluginRuntimeReadiness<Runtime extends PluginReadyRuntime, Turn> {
  readonly #ports: PluginReadinessPorts<Runtime, Turn>;
  readonly #clock: Clock;
  readonly #outcomes = new WeakMap<Runtime, Outcome<Turn>>();

  constructor(ports: PluginReadinessPorts<Runtime, Turn>) {
    this.#ports = ports;
    this.#clock = ports.clock ?? systemClock;
  }

  async ready(runtime: Runtime, timeoutMs: number, callerDeadlineAt = Infinity, turn?: Turn): Promise<void> {
    // The earlier limit wins: at 1000, with a timeout of 500 and a caller's deadline of 1200, this
    // gives 1200. A negative timeout counts as 0.
    const deadlineAt = Math.min(this.#clock.now() + Math.max(0, timeoutMs), callerDeadlineAt);
    const held = this.#outcomes.get(runtime);
    if (held) {
      const { lifecycle } = this.#ports;
      const join = (): Promise<void> => this.#join(held.promise, deadlineAt);
      // The lifecycle takes part only while the hook still runs and both turns are known.
      if (!held.pending || held.turn == null || turn == null || !lifecycle) return join();
      return lifecycle.joinReadiness(turn, held.turn, deadlineAt, join);
    }
    // The hook starts in a microtask, after the outcome is stored, so a call made from inside the
    // hook finds it and doesn't start a second run. A failure stays stored too.
    const promise: Promise<void> = Promise.resolve()
      .then(() => this.#runHook(runtime, timeoutMs, deadlineAt, turn))
      .finally(() => (outcome.pending = false));
    const outcome: Outcome<Turn> = { promise, turn, pending: true };
    this.#outcomes.set(runtime, outcome);
    return promise;
  }

  #join(outcome: Promise<void>, deadlineAt: number): Promise<void> {
    const clock = this.#clock;
    return new Promise((resolve, reject) => {
      const expire = (): void => reject(new Error('Plugin readiness join deadline expired'));
      if (!Number.isFinite(deadlineAt) || deadlineAt <= clock.now()) return expire();
      const cancel = clock.after(deadlineAt - clock.now(), expire);
      // A timer can fire late, so the clock is read again: an outcome seen after the deadline is
      // refused even if `expire` hasn't run yet.
      void outcome.finally(cancel).then(() => (clock.now() > deadlineAt ? expire() : resolve()), reject);
    });
  }

  async #runHook(runtime: Runtime, timeoutMs: number, deadlineAt: number, turn: Turn | undefined): Promise<void> {
    const phase = this.#ports.projection(runtime)?.phase;
    if (!phase) return runtime.ready(timeoutMs, deadlineAt);
    // Runs that overlap on one phase are counted. The outermost saves the turn, and the last to
    // end puts it back.
    if (!phase.readyDepth) {
      phase.beforeReady = phase.turn;
      phase.turn = turn;
    }
    phase.readyDepth = (phase.readyDepth ?? 0) + 1;
    try {
      const ready = runtime.ready(timeoutMs, deadlineAt);
      phase.readyDeadlineAt = ready.deadlineAt;
      await ready;
    } finally {
      if (--phase.readyDepth === 0) {
        phase.turn = phase.beforeReady;
        phase.beforeReady = undefined;
        phase.readyDeadlineAt = undefined;
      }
    }
  }
}
