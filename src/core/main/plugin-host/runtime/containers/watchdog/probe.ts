/*
 * Measures whether a container's page answers, with one ping in flight at a time. Ticks send a
 * ping when the interval has passed and, while one is pending, turn its age into verdicts; an
 * answer clears the pending ping and the suspicion.
 */
import { PLUGIN_LIVENESS_CODES, PluginLiveness } from '#core/shared/plugin-api/lanes/liveness.ts';
import {
  PLUGIN_CONTAINER_WATCHDOG_CODES,
  type PluginContainerVerdict,
  type PluginContainerWatchdogPorts,
} from './contract.ts';

/** Pings one container's page. A spinning worker leaves it answered: only its session's heartbeat sees that. */
export class PluginContainerProbe {
  /** How long the last answered ping took. */
  lagMs: number | null = null;
  readonly #containerId: string;
  readonly #ports: PluginContainerWatchdogPorts;
  readonly #liveness = new PluginLiveness();
  #pending: { readonly at: number } | null = null;
  /**
   * Minus infinity makes the first tick ping at once.
   */
  #lastPingAt = -Infinity;

  constructor(containerId: string, ports: PluginContainerWatchdogPorts) {
    this.#containerId = containerId;
    this.#ports = ports;
  }

  get unresponsive(): boolean {
    return this.#liveness.unresponsive;
  }

  /** The latest deadline of the container's operations in flight. */
  operationDeadline(): number | null {
    try {
      return this.#ports.deadlineAt(this.#containerId);
    } catch {
      return null;
    }
  }

  /**
   * With a deadline of 5000, a ping sent at 1000 gives nothing at 4000 and is reported as missed
   * from 6000 on, provided the container is warm. One tick can yield both the suspicion and the
   * fatal verdict.
   */
  tick(now: number, isWarm: boolean): PluginContainerVerdict[] {
    const { pingIntervalMs, deadlineMs } = this.#ports.profile.responsiveness;
    if (!this.#pending) {
      if (now - this.#lastPingAt >= pingIntervalMs) this.#ping(now);
      return [];
    }
    const lag = { signal: 'lag', value: now - this.#pending.at, threshold: deadlineMs } as const;
    if (!isWarm || lag.value < deadlineMs) return [];
    const { suspected, deadlineAt, termination } = this.#liveness.missed(now, this.operationDeadline(), deadlineMs);
    const verdicts: PluginContainerVerdict[] = [];
    if (suspected) {
      const message = `The plugin container is unresponsive; bounded recovery ends at ${deadlineAt}`;
      verdicts.push({ ...lag, code: PLUGIN_CONTAINER_WATCHDOG_CODES.unresponsive, message });
    }
    if (termination) {
      const message =
        termination === PLUGIN_LIVENESS_CODES.deadline
          ? 'The unresponsive plugin container reached its original operation deadline'
          : 'The unresponsive idle plugin container did not recover within its recovery deadline';
      verdicts.push({ ...lag, code: termination, message, fatal: true });
    }
    return verdicts;
  }

  /**
   * Keeps `lagMs` and the time of the last ping, so the interval still holds after a reset.
   */
  reset(): void {
    this.#pending = null;
    this.#liveness.recovered();
  }

  #ping(at: number): void {
    const pending = { at };
    const answered = (): void => {
      // The object's identity tells pings apart: a late answer to one dropped by `reset` must not
      // clear its successor.
      if (this.#pending !== pending) return;
      this.reset();
      this.lagMs = Math.max(0, this.#ports.clock.now() - at);
    };
    try {
      const answer = this.#ports.ping(this.#containerId);
      // Leaves before the ping is recorded, so the next tick tries again and no lag builds up.
      if (!answer) return;
      answer.then(answered, () => undefined);
    } catch {
      // A ping that fails is one that is never answered.
    }
    this.#pending = pending;
    this.#lastPingAt = at;
  }
}
