/*
 * Gives a plugin's ready hook the shorter of the ready limit and the time left to the deadline. No
 * timer runs here, so the hook itself has to keep to the budget it is handed.
 */
import { PLUGIN_ACTIVATION_DEADLINES } from '#contracts/plugin-api/activation/limits.ts';
import { type Clock, systemClock } from '#core/shared/lifecycle/clock.ts';
import type { PluginFailureReporter } from '../workers/runtime/contract.ts';
import { pluginReadyTimeout } from '../workers/runtime/ready-request.ts';

/** Runs an active plugin's ready hook within its budget. A failure is reported and answers false. */
export async function runPluginReadyPhase(
  pluginId: string,
  ready: (budgetMs: number, deadlineAt: number | undefined) => Promise<unknown>,
  reportFailure: PluginFailureReporter,
  deadlineAt?: number,
  clock: Clock = systemClock,
): Promise<boolean> {
  // With a deadline of 5000 at time 4200, at most 800 remain. A past deadline gives 0, and without
  // one the ready limit applies.
  const budgetMs = Math.min(PLUGIN_ACTIVATION_DEADLINES.readyMs, Math.max(0, (deadlineAt ?? Infinity) - clock.now()));
  try {
    // Written as a negation so that NaN is refused too.
    if (!(budgetMs > 0)) throw pluginReadyTimeout(pluginId, budgetMs);
    await ready(budgetMs, deadlineAt);
    return true;
  } catch (error) {
    reportFailure(pluginId, 'plugin.lifecycle.ready', 'plugin_ready_failed', 'Plugin ready hook failed', error);
    return false;
  }
}
