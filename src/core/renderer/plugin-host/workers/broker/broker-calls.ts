import { BrokerCallFlights } from '#contracts/plugin-api/workers/lanes/call-flights.ts';
import { PLUGIN_LANE_LIMITS } from '#contracts/plugin-api/workers/lanes/limits.ts';
import { membersOf } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import { isPluginWorkerRpcValue, type PluginWorkerValue } from '#contracts/plugin-api/workers/values.ts';
import { systemClock, type Clock } from '#core/shared/lifecycle/clock.ts';
import { PLUGIN_BROKER_ADMISSION_LIMITS } from '#core/shared/plugin-api/failures/limits.ts';
import { MinuteWindow } from '#core/shared/plugin-api/failures/minute-window.ts';
import type { PluginCallTokenLedger } from '#core/shared/plugin-api/failures/token-ledger.ts';
import { PluginBrokerWorkloadBudget } from '#core/shared/plugin-api/lanes/broker-workloads.ts';

export const MAX_BROKER_CALLS_PER_MINUTE = PLUGIN_BROKER_ADMISSION_LIMITS.callsPerMinute;
export const MAX_NOTIFICATIONS_PER_MINUTE = 30;
/** A plugin that calls ever new names can't grow the table. */
const MAX_TRACKED_METHODS = 128;
const NAMED_METHODS = 3;

/** What the work of a flight answers. Only a service's result holds something when nobody takes it. */
export interface BrokerFlightResult {
  readonly value: unknown;
  readonly serviceResult: boolean;
}

export interface PluginWorkerBrokerCallsDeps {
  readonly tokens: Pick<PluginCallTokenLedger, 'isSpent' | 'spend'>;
  options(): { onUndeliveredServiceResult?(value: PluginWorkerValue): void };
  readonly clock?: Clock | undefined;
}

/** One worker's calls in flight, and the windows that admit more. Its runtime consults and updates it. */
export class PluginWorkerBrokerCalls {
  readonly workloads = new PluginBrokerWorkloadBudget();
  readonly brokerCalls = new MinuteWindow(MAX_BROKER_CALLS_PER_MINUTE);
  readonly backgroundCalls = new MinuteWindow(PLUGIN_BROKER_ADMISSION_LIMITS.backgroundCallsPerMinute);
  readonly notifications = new MinuteWindow(MAX_NOTIFICATIONS_PER_MINUTE);
  /** They only count, so that a refusal can say what has spent the minute. */
  readonly callsByMethod = new Map<string, MinuteWindow>();
  readonly brokerRequests = new Set<string>();
  /** Cancelled in flight. Whoever meets the flight's end takes the id out. */
  readonly cancelled = new Set<string>();
  /** Cancels that overtook their calls, oldest first. */
  readonly cancelledEarly = new Set<string>();
  epoch = 0;
  flights: BrokerCallFlights;
  readonly #deps: PluginWorkerBrokerCallsDeps;
  readonly #clock: Clock;

  constructor(deps: PluginWorkerBrokerCallsDeps) {
    this.#deps = deps;
    this.#clock = deps.clock ?? systemClock;
    this.flights = this.#createFlights();
  }

  get active(): number {
    return this.brokerRequests.size;
  }

  admitMethod(method: string): void {
    let window = this.callsByMethod.get(method);
    if (!window) {
      if (this.callsByMethod.size >= MAX_TRACKED_METHODS) {
        this.callsByMethod.delete(
          this.#counts().reduce((least, row) => (row.count < least.count ? row : least)).method,
        );
      }
      window = new MinuteWindow(MAX_BROKER_CALLS_PER_MINUTE);
      this.callsByMethod.set(method, window);
    }
    window.admit(this.#clock.now());
  }

  /** "fs.stat ×1200, ui.notify ×30". */
  topMethods(): string {
    const busiest = this.#counts()
      .filter(({ count }) => count > 0)
      .sort((first, second) => second.count - first.count)
      .slice(0, NAMED_METHODS);
    return busiest.map(({ method, count }) => `${method} ×${count}`).join(', ') || 'unknown';
  }

  /** A cancel travels on another lane than its call, and may come first. */
  cancel(requestId: string): void {
    const { tokens } = this.#deps;
    if (tokens.isSpent(requestId)) return;
    if (this.brokerRequests.has(requestId)) {
      this.cancelled.add(requestId);
      this.flights.cancel(requestId);
      this.brokerRequests.delete(requestId);
      this.workloads.release(requestId);
      tokens.spend(requestId);
      return;
    }
    this.cancelledEarly.add(requestId);
    for (const oldest of this.cancelledEarly) {
      if (this.cancelledEarly.size <= PLUGIN_LANE_LIMITS.tombstones) break;
      this.cancelledEarly.delete(oldest);
    }
  }

  /** Aborts what is in flight, and forgets everything. */
  reset(): void {
    this.epoch += 1;
    this.flights.dispose();
    this.flights = this.#createFlights();
    for (const table of [
      this.brokerRequests,
      this.workloads,
      this.callsByMethod,
      this.cancelled,
      this.cancelledEarly,
    ]) {
      table.clear();
    }
    for (const window of [this.backgroundCalls, this.brokerCalls, this.notifications]) window.reset();
  }

  #counts(): { method: string; count: number }[] {
    const now = this.#clock.now();
    return Array.from(this.callsByMethod, ([method, window]) => ({ method, count: window.count(now) }));
  }

  #createFlights(): BrokerCallFlights {
    return new BrokerCallFlights({
      clock: this.#clock,
      onLateResult: (result) => {
        const { serviceResult, value } = membersOf(result);
        if (serviceResult === true && isPluginWorkerRpcValue(value)) {
          this.#deps.options().onUndeliveredServiceResult?.(value);
        }
      },
      // The call has failed already, and nobody is left to tell.
      onCleanupError: () => undefined,
    });
  }
}
