import { settleAll } from '#core/shared/lifecycle/settle-all.ts';
import type { PluginDataPlaneFamily, PluginDataPlaneSession, PluginSessionBinding } from './contract.ts';

/** The families of methods that the host serves itself. One that joins serves the sessions opened from then on. */
export class PluginDataPlane {
  readonly #families: PluginDataPlaneFamily[] = [];
  readonly #reportFailure: (ownerId: string, error: unknown) => void;

  /** `reportFailure` hears, with the window's owner id, of what fails outside of any call. */
  constructor(reportFailure: (ownerId: string, error: unknown) => void) {
    this.#reportFailure = reportFailure;
  }

  join(family: PluginDataPlaneFamily): void {
    this.#families.push(family);
  }

  /** All families as one. The first that binds a method or takes a message has it. */
  open(session: PluginDataPlaneSession): Required<PluginSessionBinding> {
    const report = (error: unknown): void => this.#reportFailure(session.ownerId, error);
    const bindings: PluginSessionBinding[] = [];
    const first = <Answer>(ask: (binding: PluginSessionBinding) => Answer): Answer | undefined =>
      bindings.values().map(ask).find(Boolean);
    const tellAll = (tell: (binding: PluginSessionBinding) => void): void => {
      for (const binding of bindings) {
        try {
          tell(binding);
        } catch (error) {
          report(error);
        }
      }
    };
    const dispose = (): Promise<void> =>
      joinCleanups(
        bindings.map((binding) => () => binding.dispose?.()),
        'Plugin data plane cleanup failed',
      );
    try {
      for (const family of this.#families) bindings.push(family(session));
    } catch (error) {
      dispose().catch(report);
      throw error;
    }
    return {
      initialized: () => tellAll((binding) => binding.initialized?.()),
      get active() {
        return bindings.reduce((sum, { active = 0 }) => sum + active, 0);
      },
      bind: (method) => first((binding) => binding.bind?.(method)),
      acceptClient: (message) => bindings.some((binding) => binding.acceptClient?.(message)),
      onDeliveredResult: (value) => tellAll((binding) => binding.onDeliveredResult?.(value)),
      onUndeliveredResult: (value) => tellAll((binding) => binding.onUndeliveredResult?.(value)),
      failureCode: (error) => first((binding) => binding.failureCode?.(error)),
      trace: () => Object.fromEntries(bindings.flatMap((binding) => Object.entries(binding.trace?.() ?? {}))),
      dispose,
    };
  }
}

/** Starts every step at once, in order, and rejects with all failures when the last has settled. */
export async function joinCleanups(steps: readonly (() => unknown)[], message: string): Promise<void> {
  await settleAll(
    message,
    steps.map((step) => new Promise((resolve) => resolve(step()))),
  );
}
