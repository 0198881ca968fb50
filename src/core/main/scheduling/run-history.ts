/*
 * Keeps the ended runs of each plugin in memory, oldest first. Appending builds a new array and
 * cuts off the oldest entries beyond the limit, so a list that `of` handed out earlier doesn't
 * change.
 */
import type { PluginScheduleOutcome } from '#contracts/plugin-api/schedules/runs.ts';
import { PLUGIN_RUN_HISTORY_LIMITS } from './limits.ts';

/** The end of one run, however it came. */
export interface ScheduleRunClosure {
  readonly runId: string;
  readonly key: string;
  readonly pluginId: string;
  readonly taskId: string;
  readonly ordinal: number;
  readonly startedAtMs: number;
  readonly endedAtMs: number;
  readonly outcome: PluginScheduleOutcome;
  readonly code?: string;
}

/** The latest runs of each plugin, for as long as the host lives. */
export class PluginScheduleRunHistory {
  readonly #closures = new Map<string, readonly ScheduleRunClosure[]>();

  append(pluginId: string, entry: ScheduleRunClosure): void {
    this.#closures.set(pluginId, [...this.of(pluginId), entry].slice(-PLUGIN_RUN_HISTORY_LIMITS.perPlugin));
  }

  of(pluginId: string): readonly ScheduleRunClosure[] {
    return this.#closures.get(pluginId) ?? [];
  }

  all(): readonly ScheduleRunClosure[] {
    // The id it was stored under goes over the entry's own, so both always agree with what `of`
    // answers for.
    return [...this.#closures].flatMap(([pluginId, entries]) => entries.map((entry) => ({ ...entry, pluginId })));
  }

  forget(pluginId: string): void {
    this.#closures.delete(pluginId);
  }
}
