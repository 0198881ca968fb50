/*
 * Prepares the code of enabled plugins that is still pending, in idle time and with a limited
 * number of preparations at once. A successful pass supplies the entries, `reconcile` makes them
 * the queue, and `#pump` waits for idleness before `#start` fills the free lanes. Each finished
 * preparation pumps again, until the queue is used up or its generation is no longer live.
 */
import { PLUGIN_ACTIVATION_DEADLINES } from '#contracts/plugin-api/activation/limits.ts';
import { systemClock, type CancelTimer } from '#core/shared/lifecycle/clock.ts';
import { isPluginCodePending } from '#core/shared/plugin-api/activation/code-preparation.ts';
import type { PluginEntry } from '../contract.ts';
import { PREPARATION_LANES, PREWARM_IDLE_TIMEOUT_MS, PREWARM_SETTLE_MS } from '../limits.ts';

/**
 * The settle delay applies to the first wait only; later ones ask for an idle callback after a
 * delay of 0. The returned function cancels whichever stage is outstanding, the timer or the idle
 * callback.
 */
export function windowIdlePrewarmSchedule(first: boolean, start: () => void): CancelTimer {
  let idle: number | undefined;
  const cancelDelay = systemClock.after(first ? PREWARM_SETTLE_MS : 0, () => {
    idle = requestIdleCallback(start, { timeout: PREWARM_IDLE_TIMEOUT_MS });
  });
  return () => {
    cancelDelay();
    if (idle !== undefined) cancelIdleCallback(idle);
  };
}

export interface PluginCodePrewarmingPorts {
  now(): number;
  live(generation: number): boolean;
  prepare(entry: PluginEntry, generation: number, deadlineAt: number): Promise<unknown>;
  readonly idle?: ((first: boolean, start: () => void) => CancelTimer) | undefined;
}

/** Has the host admit the code of waiting plugins while the window is idle. It starts no worker. */
export class PluginCodePrewarming {
  readonly #ports: PluginCodePrewarmingPorts;
  /**
   * Remembers passes already followed, since following one again would empty the queue it had
   * filled.
   */
  readonly #passes = new WeakSet<Promise<unknown>>();
  #latestPass: Promise<unknown> | undefined;
  #pending: readonly PluginEntry[] = [];
  #cursor = 0;
  #running = 0;
  #generation = 0;
  #cancelWait: CancelTimer | undefined;
  #settled = false;
  #disposed = false;

  constructor(ports: PluginCodePrewarmingPorts) {
    this.#ports = ports;
  }

  /** Rests until the pass has succeeded. */
  after(pass: Promise<unknown>, entries: () => readonly PluginEntry[], generation: number): void {
    if (this.#passes.has(pass)) return;
    this.#passes.add(pass);
    this.#latestPass = pass;
    // Empties the queue at once, so nothing from before is started while the new pass runs.
    this.reconcile([], generation);
    pass.then(
      () => this.#latestPass === pass && this.#ports.live(generation) && this.reconcile(entries(), generation),
      // Its failure is its caller's.
      () => undefined,
    );
  }

  reconcile(entries: readonly PluginEntry[], generation: number): void {
    // `#running` is deliberately not reset here: preparations begun for an older queue still
    // occupy their lanes until they finish.
    this.#pending = this.#disposed ? [] : entries.filter((entry) => entry.enabled && isPluginCodePending(entry));
    this.#cursor = 0;
    this.#generation = generation;
    this.#cancelWait?.();
    this.#cancelWait = undefined;
    this.#settled = false;
    queueMicrotask(() => this.#pump());
  }

  dispose(): void {
    this.#disposed = true;
    this.#latestPass = undefined;
    this.reconcile([], this.#generation);
  }

  #hasWork(): boolean {
    return (
      this.#running < PREPARATION_LANES && this.#cursor < this.#pending.length && this.#ports.live(this.#generation)
    );
  }

  #pump(): void {
    // A wait already under way will call `#start`, so a second one would be redundant.
    if (this.#cancelWait || !this.#hasWork()) return;
    const { idle } = this.#ports;
    if (!idle) return this.#start();
    this.#cancelWait = idle(!this.#settled, () => {
      this.#cancelWait = undefined;
      this.#settled = true;
      this.#start();
    });
  }

  #start(): void {
    const ports = this.#ports;
    const generation = this.#generation;
    while (this.#hasWork()) {
      const entry = this.#pending[this.#cursor++]!;
      // The entry was pending when queued, but may have been prepared since.
      if (!isPluginCodePending(entry)) continue;
      this.#running += 1;
      // Checked in a later microtask, just before preparing, because a `reconcile` may have
      // replaced the queue in between. It does not stop a preparation that has begun.
      const isWanted = (): boolean => ports.live(generation) && this.#pending.includes(entry);
      const goOn = (): void => {
        this.#running -= 1;
        this.#pump();
      };
      // Starting from a resolved promise turns a synchronous throw into a rejection, so `goOn`
      // gives the lane back on either outcome.
      Promise.resolve()
        .then(
          () => isWanted() && ports.prepare(entry, generation, ports.now() + PLUGIN_ACTIVATION_DEADLINES.activateMs),
        )
        .then(goOn, goOn);
    }
  }
}
