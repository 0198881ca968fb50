/*
 * Forwards a worker's log lines while the minute window admits them. The first line refused is
 * reported through `onBudgetRefused`, and later ones vanish silently. Only `reset` clears that
 * flag, so a second flood brings no second notice.
 */
import { type Clock, systemClock } from '#core/shared/lifecycle/clock.ts';
import { MinuteWindow } from '#core/shared/plugin-api/failures/minute-window.ts';
import type { PluginLogLevel, PluginWorkerReports } from './contract.ts';
import { MAX_LOGS_PER_MINUTE } from './limits.ts';

/** Drops the lines of a plugin that logs too much, and says so once. */
export class PluginWorkerLogBudget {
  readonly #ports: () => Partial<PluginWorkerReports>;
  readonly #clock: Clock;
  readonly #lines = new MinuteWindow(MAX_LOGS_PER_MINUTE);
  #floodReported = false;

  constructor(ports: () => Partial<PluginWorkerReports>, clock: Clock = systemClock) {
    this.#ports = ports;
    this.#clock = clock;
  }

  forward(level: PluginLogLevel, text: string): void {
    // `admit` both asks and counts, so it must run exactly once per line.
    if (this.#lines.admit(this.#clock.now())) return this.#ports().onLog?.(level, text);
    if (this.#floodReported) return;
    this.#floodReported = true;
    this.#ports().onBudgetRefused?.(
      `Log rate limit reached (${MAX_LOGS_PER_MINUTE} lines per minute); further lines are dropped`,
    );
  }

  reset(): void {
    this.#lines.reset();
    this.#floodReported = false;
  }
}
