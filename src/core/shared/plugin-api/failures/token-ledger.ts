import { remember } from '../lanes/recent.ts';
import { PluginCircuitBreaker, type PluginCircuitTrip } from './circuit-breaker.ts';
import { MAX_ABANDONED_TOKENS, MAX_SPENT_TOKENS, MAX_STRUCK_TOKENS } from './limits.ts';

/** What became of an instance's recent calls. Only those that stay unanswered count against it. */
export class PluginCallTokenLedger {
  readonly #abandoned = new Set<string>();
  readonly #struck = new Set<string>();
  readonly #spent = new Set<string>();
  readonly #circuit = new PluginCircuitBreaker();

  get trip(): PluginCircuitTrip | null {
    return this.#circuit.trip;
  }

  get standing(): number {
    return this.#circuit.standing('call_refusal');
  }

  /** The host stopped waiting, through no fault of the plugin. */
  abandon(token: string): void {
    remember(this.#abandoned, token, MAX_ABANDONED_TOKENS);
  }

  /** The call ran out of time. */
  strike(token: string): PluginCircuitTrip | null {
    remember(this.#struck, token, MAX_STRUCK_TOKENS);
    return this.#circuit.record('call_refusal', token);
  }

  /** An answer came that nobody waits for. False when its call is unknown. */
  settleLate(token: string): boolean {
    const known = [this.#struck.delete(token), this.#abandoned.delete(token)].includes(true);
    if (known) this.#circuit.clear('call_refusal', token);
    return known;
  }

  strikeProtocol(token: string): PluginCircuitTrip | null {
    return this.#circuit.record('protocol_violation', token);
  }

  spend(token: string): void {
    remember(this.#spent, token, MAX_SPENT_TOKENS);
  }

  isSpent(token: string): boolean {
    return this.#spent.has(token);
  }

  /** The trip stays: it says why the instance stopped. */
  clear(): void {
    this.#abandoned.clear();
    this.#struck.clear();
    this.#spent.clear();
  }
}
