import { PLUGIN_FAILURE_POLICY, type PluginFailureClass } from './policy.ts';

export interface PluginCircuitTrip {
  readonly failureClass: PluginFailureClass;
  readonly outstanding: number;
  readonly ceiling: number;
}

/** Counts an instance's standing failures by class, and opens for good at the first class above its ceiling. */
export class PluginCircuitBreaker {
  readonly #outstanding = new Map<PluginFailureClass, Set<string>>();
  #tripped: PluginCircuitTrip | null = null;

  get trip(): PluginCircuitTrip | null {
    return this.#tripped;
  }

  get open(): boolean {
    return this.#tripped !== null;
  }

  standing(failureClass: PluginFailureClass): number {
    return this.#outstanding.get(failureClass)?.size ?? 0;
  }

  /** Answers the trip only to the call that opened the circuit. */
  record(failureClass: PluginFailureClass, token: string): PluginCircuitTrip | null {
    const ceiling = PLUGIN_FAILURE_POLICY[failureClass].strikeCeiling;
    if (ceiling === null) return null;
    const tokens = (this.#outstanding.get(failureClass) ?? new Set<string>()).add(token);
    this.#outstanding.set(failureClass, tokens);
    if (tokens.size <= ceiling || this.#tripped) return null;
    this.#tripped = Object.freeze({ failureClass, outstanding: tokens.size, ceiling });
    return this.#tripped;
  }

  /** The failure turned out not to be one. An open circuit stays open. */
  clear(failureClass: PluginFailureClass, token: string): void {
    this.#outstanding.get(failureClass)?.delete(token);
  }

  reset(): void {
    this.#outstanding.clear();
    this.#tripped = null;
  }
}
