/*
 * Fixes one end time when a demand begins, and derives from it what is left for the instances
 * started under it.
 */
import { PLUGIN_ACTIVATION_DEADLINES } from '#contracts/plugin-api/activation/limits.ts';

/** The time that one demand may take, with all the plugins that it starts. */
export class ActivationDeadline {
  readonly expiresAt: number;
  readonly #clock: () => number;

  constructor(clock: () => number, totalMs: number = PLUGIN_ACTIVATION_DEADLINES.planMs) {
    this.#clock = clock;
    // A negative total counts as zero, and one above `planMs` is cut to it.
    this.expiresAt = clock() + Math.min(Math.max(0, totalMs), PLUGIN_ACTIVATION_DEADLINES.planMs);
  }

  remaining(): number {
    return Math.max(0, this.expiresAt - this.#clock());
  }

  expired(): boolean {
    return this.remaining() === 0;
  }

  forInstance(instanceMs: number = PLUGIN_ACTIVATION_DEADLINES.activateMs): number {
    return Math.min(instanceMs, this.remaining());
  }
}
