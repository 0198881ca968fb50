import type { PluginBackgroundTask } from '#contracts/plugin-api/schedules/tasks.ts';
import type { ScheduleTiming } from './calendar-timing.ts';

/** A background task that may be enabled, from a plugin's manifest or from the host itself. */
export interface PluginScheduleDeclaration extends Pick<PluginBackgroundTask, 'scope' | 'intervalMinutes' | 'catchUp'> {
  readonly installationId: string;
  readonly pluginId: string;
  readonly taskId: string;
  /** Covers all that a person agrees to by enabling the task. */
  readonly declarationDigest: string;
  readonly timeoutMs: number;
  readonly operations: readonly string[];
  /** A task of a manifest never has one. */
  readonly timing?: ScheduleTiming;
}
