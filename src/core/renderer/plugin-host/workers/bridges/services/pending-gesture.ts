import { PLUGIN_SERVICE_DELEGATION_REFUSALS as REFUSALS } from '#contracts/plugin-api/services/delegation.ts';
import { pluginMainServiceRefused } from '#contracts/plugin-api/services/service-error.ts';
import type { PluginActionContexts } from '../../../api/action-contexts.ts';

/** What the person did, kept for one call from its admission until its provider is entered. */
export class PendingGesture {
  readonly #actions: Pick<PluginActionContexts, 'hold'> | undefined;
  #held: ReturnType<PluginActionContexts['hold']> = null;

  constructor(actions: Pick<PluginActionContexts, 'hold'> | undefined) {
    this.#actions = actions;
  }

  /** Refuses a call that nobody has asked for. */
  holdGesture(invocation: string | undefined): void {
    this.#held = this.#actions?.hold('service-gesture', { invocation }) ?? null;
    if (!this.#held)
      throw pluginMainServiceRefused(REFUSALS.gestureRequired, 'This call needs an action of the person');
  }

  /** Right before the provider hears of the call. */
  spend(): void {
    const held = this.#held;
    this.#held = null;
    held?.spend();
  }

  /** Gives back what was not spent. */
  release(): void {
    const held = this.#held;
    this.#held = null;
    held?.release();
  }
}
