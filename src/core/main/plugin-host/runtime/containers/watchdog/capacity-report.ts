/*
 * Builds the capacity view that one window gets of the plugin containers, as plain data from the
 * sources passed in. Limits, usage, profile and holds are copied into new objects, container rows
 * are joined with their latest reading and sorted, and recent diagnostics are cut down to the
 * reported fields. The part on the runtime budget is left out when there is none.
 */
import type {
  PluginContainerCapacityReport,
  PluginContainerCapacityRow,
  PluginContainerUsage,
} from '#contracts/plugin-api/workers/container-reports.ts';
import { PLUGIN_CONTAINER_CAPACITY } from '#contracts/plugin-api/workers/container.ts';
import { pluginLaneBrokerCallCapacity } from '#contracts/plugin-api/workers/lanes/grants.ts';
import type { PluginContainerBudgetProfile } from '../pages/budget-profile.ts';
import type { PluginContainerRow, PluginRuntimeBudget } from '../supervisor/contract.ts';
import type { PluginContainerDiagnostic, PluginContainerReading } from './contract.ts';

export interface PluginContainerCapacitySources {
  /** The window that asks. */
  readonly windowId: number;
  readonly containers: readonly PluginContainerRow[];
  readonly runtimeBudget?: PluginRuntimeBudget;
  readonly usage: PluginContainerUsage;
  readonly profile: PluginContainerBudgetProfile;
  readonly recent: readonly PluginContainerDiagnostic[];
  reading(containerId: string): PluginContainerReading | null;
}

export function describePluginContainerCapacity(
  sources: PluginContainerCapacitySources,
): PluginContainerCapacityReport {
  const { runtimeBudget, profile } = sources;
  // Gives 0 to a product container of the asking window, 1 to its other containers, 2 to a product
  // container elsewhere and 3 to the rest. The sort is stable, so rows of equal rank keep their
  // source order.
  const rank = (row: PluginContainerCapacityRow): number =>
    (row.thisWindow ? 0 : 2) + (row.domain === 'product' ? 0 : 1);
  return {
    ...(runtimeBudget && {
      runtimeBudget: {
        ...runtimeBudget.snapshot(),
        profile: runtimeBudget.profile.name,
        applicationBytes: runtimeBudget.profile.applicationBytes,
        rpcCapacity: pluginLaneBrokerCallCapacity(runtimeBudget.profile.laneBytes),
      },
    }),
    limits: { ...PLUGIN_CONTAINER_CAPACITY },
    used: { ...sources.usage },
    profile: { platform: profile.platform, version: profile.profileVersion, ratified: profile.ratified },
    containers: sources.containers.map((row) => describeRow(row, sources)).sort((a, b) => rank(a) - rank(b)),
    diagnostics: sources.recent.map(({ at, code, containerId, domain, plugins, message }) => ({
      at,
      code,
      containerId,
      domain,
      message,
      plugins: [...new Set(plugins)].slice(0, PLUGIN_CONTAINER_CAPACITY.mainWorkers),
    })),
  };
}

/**
 * Without a pid the row is `starting` and no reading is looked up. With a pid but no reading it is
 * `warming`, and both figures are null. A measured 0 stays 0, because `??` replaces only null and
 * undefined.
 */
function describeRow(row: PluginContainerRow, sources: PluginContainerCapacitySources): PluginContainerCapacityRow {
  const { containerId, domain, pid, sessions } = row;
  const reading = pid === null ? null : sources.reading(containerId);
  return {
    containerId,
    domain,
    thisWindow: row.windowId === sources.windowId,
    pid,
    cpuPercent: reading?.cpuPercent ?? null,
    memoryMiB: reading?.memoryMiB ?? null,
    state: pid === null ? 'starting' : (reading?.state ?? 'warming'),
    plugins: sessions.map(({ pluginId, holds }) => ({ pluginId, holds: [...holds] })),
  };
}
