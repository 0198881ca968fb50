/** The background tasks of a plugin's manifest, as schedules that may be enabled. */
import { hash } from 'node:crypto';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import { pluginScheduleMethodClass } from '#contracts/plugin-api/schedules/runs.ts';
import {
  canonicalScheduleDeclaration,
  PLUGIN_BACKGROUND_TASK_LIMITS,
  type PluginBackgroundTask,
} from '#contracts/plugin-api/schedules/tasks.ts';
import { isPluginWorkerBrokerMethod } from '#contracts/plugin-api/workers/methods/table.ts';
import { PLUGIN_SCHEDULE_CODES } from './limits.ts';
import type { PluginScheduleDeclaration } from './schedule-declaration.ts';

type Manifest = Pick<PluginManifest, 'contributes'>;

/** Throws when one of the tasks names a method that no scheduled run may call. */
export function pluginScheduleDeclarations(
  { contributes }: Manifest,
  pluginId: string,
  installationId: string,
): readonly { readonly task: PluginBackgroundTask; readonly declaration: PluginScheduleDeclaration }[] {
  return (contributes?.backgroundTasks ?? []).map((task) => {
    const operations = [...new Set(task.backgroundOperations)].sort();
    const denied = operations.find(
      (method) => !isPluginWorkerBrokerMethod(method) || !pluginScheduleMethodClass(method).schedulable,
    );
    if (denied !== undefined) {
      throw new Error(`${PLUGIN_SCHEDULE_CODES.operationUndeclared}: ${pluginId}/${task.id} may not run ${denied}`);
    }
    const { id: taskId, scope, intervalMinutes, catchUp } = task;
    const declaration = Object.freeze({
      installationId,
      pluginId,
      taskId,
      declarationDigest: `sha256:${hash('sha256', canonicalScheduleDeclaration(task, operations).join('\0'))}`,
      scope,
      intervalMinutes: Object.freeze({ ...intervalMinutes }),
      catchUp,
      timeoutMs: task.timeoutMs ?? PLUGIN_BACKGROUND_TASK_LIMITS.defaultTimeoutMs,
      operations: Object.freeze(operations),
    });
    return Object.freeze({ task, declaration });
  });
}

/** By task id, to see which tasks an update changes. None where a task can't be declared. */
export function scheduleTaskDigests(
  manifest: Manifest,
  pluginId: string,
  installationId: string,
): Readonly<Record<string, string>> {
  try {
    const declared = pluginScheduleDeclarations(manifest, pluginId, installationId);
    return Object.fromEntries(declared.map(({ declaration }) => [declaration.taskId, declaration.declarationDigest]));
  } catch {
    return {};
  }
}
