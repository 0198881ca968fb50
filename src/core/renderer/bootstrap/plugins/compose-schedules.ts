import type { PluginScheduleDelivery } from '#contracts/plugin-api/schedules/deliveries.ts';
import { type PluginScheduleReport, SCHEDULE_PLUGIN_UNAVAILABLE } from '#contracts/plugin-api/schedules/runs.ts';
import type { PluginHostFeature } from '../../plugin-host/feature.ts';
import type { PluginHost } from '../../plugin-host/host.ts';
import type { WorkbenchServices } from '../features/contract.ts';

type Outcome = Omit<PluginScheduleReport, 'runId'>;

/** Runs plugins' background tasks while the window's plugins are up. */
export function composeSchedules({ hostApi }: WorkbenchServices, host: PluginHost): PluginHostFeature {
  let isUp = false;
  const restarts = new Map<string, Promise<void>>();

  function active(pluginId: string) {
    const runtime = host.runtimes.workers.get(pluginId)?.runtime;
    return runtime?.active ? runtime : null;
  }

  async function started(pluginId: string) {
    await host.passes.ownerReady(pluginId).catch(() => undefined);
    return active(pluginId);
  }

  /** Tasks that are due together share one: a second would stop the plugin under the first task. */
  async function restart(pluginId: string): Promise<void> {
    if (active(pluginId)) return;
    const restarting =
      restarts.get(pluginId) ??
      host
        .reload(pluginId)
        .catch(() => undefined)
        .finally(() => restarts.delete(pluginId));
    restarts.set(pluginId, restarting);
    await restarting;
  }

  async function outcomeOf({ pluginId, token, descriptor }: PluginScheduleDelivery): Promise<Outcome> {
    const { taskId, expiresAtMs } = token;
    let runtime = await started(pluginId);
    if (!runtime) {
      // What kept it from starting may have passed, and nobody may be there to ask for another try.
      await restart(pluginId);
      runtime = await started(pluginId);
    }
    if (!runtime) return { outcome: 'not_started', code: SCHEDULE_PLUGIN_UNAVAILABLE };
    try {
      await runtime.invokeSchedule(taskId, descriptor, expiresAtMs);
      return { outcome: 'succeeded' };
    } catch {
      if (Date.now() >= expiresAtMs) return { outcome: 'outcome_unknown', code: 'schedule_deadline' };
      return runtime.active
        ? { outcome: 'failed', code: 'schedule_task_failed' }
        : { outcome: 'aborted', code: 'schedule_plugin_stopped' };
    }
  }
  const participant = {
    run: async (delivery: PluginScheduleDelivery): Promise<PluginScheduleReport> => ({
      runId: delivery.token.runId,
      ...(await outcomeOf(delivery)),
    }),
  };

  return {
    ports: { schedules: () => (isUp ? participant : undefined) },
    afterFirstFrame() {
      isUp = true;
      // What is due need not wait for the next renewal, which also makes up for a failure.
      hostApi.scheduleCandidacy().catch(() => undefined);
    },
    suspended: () => void (isUp = false),
    stopping: () => void (isUp = false),
  };
}
