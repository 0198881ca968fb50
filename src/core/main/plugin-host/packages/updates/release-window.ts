/*
 * Gathers what is known of a released update into one call of `health.open` and passes on its
 * answer. It keeps no state; false means that no window was opened, either by the conditions here
 * or by `open` itself.
 */
import type { PluginUpdateHealthWindows } from './health-windows.ts';
import type { InstallationRow } from './rules/candidates.ts';
import type { RetainedPackage } from './rules/health.ts';
import { pluginUpdateSchemaMoved } from './rules/impact.ts';
import type { UpdatePlan } from './rules/plans.ts';
import type { UpdateRecord } from './rules/records.ts';

export interface ReleasedUpdate {
  readonly opId: string;
  readonly health: Pick<PluginUpdateHealthWindows, 'open' | 'rollingBack'>;
  readonly plan: UpdatePlan | undefined;
  readonly record: UpdateRecord | undefined;
  readonly rows: readonly InstallationRow[];
  readonly pluginIds: readonly string[];
  readonly retained: readonly RetainedPackage[];
  readonly reverseSet: boolean;
}

/** Puts a released update under watch, if there is something to return to. A way back is not watched itself. */
export function openReleasedPluginUpdateWindow(input: ReleasedUpdate): boolean {
  const { opId, health, plan, record, rows, pluginIds, retained, reverseSet } = input;
  if (reverseSet || !plan || retained.length === 0 || pluginIds.length === 0) return false;
  // One member that is already rolling back leaves the whole set unwatched.
  if (pluginIds.some((pluginId) => health.rollingBack(pluginId))) return false;
  const rowOf = (pluginId: string) => rows.find((row) => row.pluginId === pluginId);
  return health.open({
    opId,
    revision: record?.revision ?? 0,
    members: pluginIds.map((pluginId) => ({ pluginId, installationId: rowOf(pluginId)?.installationId ?? pluginId })),
    retained,
    migrated: plan.candidateRows.some((candidate) => pluginUpdateSchemaMoved(candidate, rowOf(candidate.pluginId))),
  });
}
