import { PLUGIN_ACTIVATION_DEADLINES } from '#contracts/plugin-api/activation/limits.ts';
import { systemClock, type CancelTimer, type Clock } from '#core/shared/lifecycle/clock.ts';

/** As long as a plugin may take until it is ready; after it the person gets the file as text. */
export const DECLARED_HANDLER_WAIT_MS: number = PLUGIN_ACTIVATION_DEADLINES.readyMs;

interface HeldPath {
  readonly open: () => boolean;
  readonly cancel: CancelTimer;
}

/** Files that wait for a handler whose plugin is still starting. */
export class FileHandlerWaitlist {
  readonly #waitMs: number;
  readonly #clock: Clock;
  readonly #held = new Map<string, HeldPath>();

  constructor(waitMs = DECLARED_HANDLER_WAIT_MS, clock: Clock = systemClock) {
    this.#waitMs = waitMs;
    this.#clock = clock;
  }

  get size(): number {
    return this.#held.size;
  }

  /**
   * `open` tries a registered handler and answers whether one took the file; `fallback` runs when none has in time.
   * `held` gets what ends the wait without either. False for a path that waits already.
   */
  hold(path: string, open: () => boolean, fallback: () => void, held?: (release: () => void) => void): boolean {
    if (this.#held.has(path)) return false;
    const entry: HeldPath = {
      open,
      cancel: this.#clock.after(this.#waitMs, () => {
        if (this.#release(path, entry) && !open()) fallback();
      }),
    };
    this.#held.set(path, entry);
    held?.(() => void this.#release(path, entry));
    return true;
  }

  /** A handler has come: every waiting file is offered again. */
  flush(): void {
    for (const [path, entry] of Array.from(this.#held)) if (entry.open()) this.#release(path, entry);
  }

  dispose(): void {
    for (const [path, entry] of this.#held) this.#release(path, entry);
  }

  #release(path: string, entry: HeldPath): boolean {
    if (this.#held.get(path) !== entry) return false;
    entry.cancel();
    return this.#held.delete(path);
  }
}
