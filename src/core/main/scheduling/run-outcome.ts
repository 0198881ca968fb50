/** What a schedule becomes once a run of it has ended. The caller keeps the result. */
import type { PluginScheduleOutcome } from '#contracts/plugin-api/schedules/runs.ts';
import { PLUGIN_SCHEDULE_CODES, PLUGIN_SCHEDULE_LIMITS } from './limits.ts';
import type { PluginScheduleState, SettledSchedule } from './schedule-record.ts';

export function isDispatchable({ state }: Pick<SettledSchedule, 'state'>): boolean {
  return state === 'scheduled' || state === 'pending';
}

/** The ordinals count afresh from now, so an occurrence that was owed is dropped. */
export function reanchored<Schedule extends SettledSchedule>(
  schedule: Schedule,
  now: number,
  revision: string,
): Schedule {
  const scheduleGeneration = schedule.scheduleGeneration + 1;
  return { ...schedule, anchorMs: now, lastSettledOrdinal: 0, scheduleGeneration, revision };
}

/** A schedule that was disabled, paused or lost its root during the run stays so. */
export function settledState({ state, pending }: Pick<SettledSchedule, 'state' | 'pending'>): PluginScheduleState {
  if (state !== 'running') return state;
  return pending ? 'pending' : 'scheduled';
}

/** A run that the host cut off or never began says nothing against the task. */
export function countsTowardsStreak(outcome: PluginScheduleOutcome): boolean {
  return outcome === 'failed';
}

export function applyRunOutcome<Schedule extends SettledSchedule>(
  schedule: Schedule,
  run: { readonly ordinal: number },
  outcome: PluginScheduleOutcome,
  now: number,
  [settledRevision, anchorRevision]: readonly [settled: string, reanchored: string],
  code?: string,
): Schedule {
  const failureStreak = streakAfter(schedule.failureStreak, outcome);
  const settled: Schedule = {
    ...schedule,
    lastSettledOrdinal: Math.max(run.ordinal, schedule.lastSettledOrdinal),
    lastSettledAtMs: now,
    lastOutcome: outcome,
    lastOutcomeCode: code ?? outcome,
    failureStreak,
    pendingConfig: null,
    revision: settledRevision,
  };
  const config = schedule.pendingConfig;
  const next = config === null ? settled : reanchored({ ...settled, ...config }, now, anchorRevision);

  const unknown = outcome === 'outcome_unknown';
  if (schedule.timing?.kind === 'once' && run.ordinal >= 1) {
    return { ...next, state: unknown ? 'paused' : 'disabled', pending: false };
  }
  if (!unknown && failureStreak < PLUGIN_SCHEDULE_LIMITS.failureStreakPause) {
    return { ...next, state: settledState(next) };
  }
  const pauseCode = unknown ? PLUGIN_SCHEDULE_CODES.deadline : PLUGIN_SCHEDULE_CODES.paused;
  return { ...next, state: 'paused', pending: false, pauseCode };
}

function streakAfter(streak: number, outcome: PluginScheduleOutcome): number {
  if (outcome === 'succeeded') return 0;
  return countsTowardsStreak(outcome) ? streak + 1 : streak;
}
