/** What outlives a session or a container for a moment: its last word to the window, and its process. */
import {
  isPluginContainerControlFromWorkbench,
  type PluginContainerControlToWorkbench,
} from '#contracts/plugin-api/workers/container-messages.ts';
import { PLUGIN_CONTAINER_CAPACITY } from '#contracts/plugin-api/workers/container.ts';
import type { Port } from '#contracts/shared/shell/index.ts';
import type { CancelTimer, Clock } from '#core/shared/lifecycle/clock.ts';
import { PLUGIN_CONTAINER_TERMINAL_DELIVERY_MS } from './limits.ts';

export const SUPERVISOR_STOPPED = 'plugin_container_supervisor_stopped';

/** Keeps an ended session's control port until the window has read why it ended. */
export class PluginContainerTerminalPorts {
  readonly #clock: Clock;
  readonly #pending = new Map<Port, { readonly windowId: number; readonly cancel: CancelTimer }>();

  constructor(clock: Clock) {
    this.#clock = clock;
  }

  get size(): number {
    return this.#pending.size;
  }

  has(port: Port): boolean {
    return this.#pending.has(port);
  }

  publish(port: Port, windowId: number, message: PluginContainerControlToWorkbench): void {
    if (this.#pending.has(port)) return;
    // A map iterates in the order of insertion, so the longest waiting ports go first, and only
    // until there is room for one more.
    for (const oldest of this.#pending.keys()) {
      if (this.#pending.size >= PLUGIN_CONTAINER_CAPACITY.mainWorkers) this.#retire(oldest);
    }
    const retire = (): void => this.#retire(port);
    const cancel = this.#clock.after(PLUGIN_CONTAINER_TERMINAL_DELIVERY_MS, retire, { background: true });
    // Entered before the listeners are attached, so that a close or a failing post finds the entry
    // and its timer.
    this.#pending.set(port, { windowId, cancel });
    try {
      port.onMessage((answer) => {
        if (isPluginContainerControlFromWorkbench(answer) && answer.type === 'close') retire();
      });
      port.onClose(retire);
      port.post(message);
    } catch {
      retire();
    }
  }

  closeWindow(windowId: number): void {
    for (const [port, entry] of this.#pending) if (entry.windowId === windowId) this.#retire(port);
  }

  dispose(): void {
    for (const port of this.#pending.keys()) this.#retire(port);
  }

  #retire(port: Port): void {
    this.#pending.get(port)?.cancel();
    // The delete succeeds once per entry, so a close event, the timer and an answer may all lead
    // here and the port is closed a single time.
    if (this.#pending.delete(port)) port.close();
  }
}

/** Counts containers' processes until they are gone, and lets the shutdown wait for all that is still ending. */
export class PluginContainerProcessRetirements {
  readonly #pending = new Set<Promise<unknown>>();
  readonly #failures: unknown[] = [];
  #physicalCount = 0;
  #nextStop = Promise.withResolvers<void>();
  #joining = false;
  #joined: Promise<void> | undefined;

  /** The processes that take a slot. One that could not be ended keeps it. */
  get physicalCount(): number {
    return this.#physicalCount;
  }

  nextStop(): Promise<void> {
    return this.#nextStop.promise;
  }

  /** Starts a process, unless the shutdown has begun. */
  track<Process extends { readonly stopped: Promise<void> }>(spawn: () => Process, takesSlot: boolean): Process {
    if (this.#joining) throw new Error(SUPERVISOR_STOPPED);
    const process = spawn();
    // Counted after the spawn, so one that throws takes no slot.
    if (takesSlot) this.#physicalCount += 1;
    this.trackWork(
      process.stopped.then(() => {
        // Skipped when stopped rejects: the slot stays taken, no waiter is woken, and the error is
        // kept for the join.
        if (takesSlot) this.#physicalCount -= 1;
        // Wakes those who already wait, then sets up a new promise, so that later callers wait for
        // the stop after this one.
        this.#nextStop.resolve();
        this.#nextStop = Promise.withResolvers();
      }),
    );
    return process;
  }

  trackWork(work: unknown): void {
    // Failures are collected instead of thrown, so the tracked promise doesn't reject and waiting
    // for the set can't break off early.
    const tracked: Promise<unknown> = Promise.resolve(work)
      .catch((error: unknown) => this.#failures.push(error))
      .finally(() => this.#pending.delete(tracked));
    this.#pending.add(tracked);
  }

  join(cleanups: readonly (() => unknown)[]): Promise<void> {
    // Later calls share the first join, and the cleanups they pass are not run.
    this.#joined ??= this.#join(cleanups);
    return this.#joined;
  }

  async #join(cleanups: readonly (() => unknown)[]): Promise<void> {
    this.#joining = true;
    // The promise constructor turns a cleanup that throws at once into a rejection, so the
    // remaining cleanups still run.
    for (const cleanup of cleanups) this.trackWork(new Promise((resolve) => resolve(cleanup())));
    // Work can be added while this waits, so it looks again until the set is empty.
    while (this.#pending.size > 0) await Promise.all(this.#pending);
    if (this.#failures.length > 0) throw new AggregateError(this.#failures, 'Plugin container retirement failed');
  }
}
