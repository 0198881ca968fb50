/** One enabled background schedule, as it is kept and planned. */
import type { PluginScheduleOutcome } from '#contracts/plugin-api/schedules/runs.ts';
import type { PluginBackgroundTask } from '#contracts/plugin-api/schedules/tasks.ts';
import type { ScheduleTiming } from './calendar-timing.ts';

export type ScheduleCatchUp = PluginBackgroundTask['catchUp'];

export type PluginScheduleState = 'scheduled' | 'pending' | 'running' | 'paused' | 'unavailable' | 'disabled';

/** Occurrence n is the n-th due moment after the anchor; ordinal 0 means none. */
export interface ScheduleAnchor {
  readonly anchorMs: number;
  readonly intervalMinutes: number;
  readonly lastSettledOrdinal: number;
}

/** What planning reads of a schedule. */
export interface PlannedSchedule extends ScheduleAnchor {
  readonly catchUp: ScheduleCatchUp;
  /** Absent for a schedule that runs at intervals. */
  readonly timing?: ScheduleTiming;
}

/** What the end of a run changes. */
export interface SettledSchedule extends PlannedSchedule {
  readonly lastSettledAtMs: number | null;
  readonly lastOutcome: PluginScheduleOutcome | null;
  readonly lastOutcomeCode: string | null;
  readonly failureStreak: number;
  /** A change made during a run; it holds once the run has ended. */
  readonly pendingConfig: { readonly intervalMinutes: number; readonly catchUp: ScheduleCatchUp } | null;
  readonly state: PluginScheduleState;
  /** An occurrence was cut off and is still owed. */
  readonly pending: boolean;
  readonly pauseCode: string | null;
  readonly scheduleGeneration: number;
  readonly revision: string;
}
