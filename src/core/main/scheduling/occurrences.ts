/** Whether a schedule owes an occurrence at a moment, and which. Only the latest owed one runs; older ones are counted. */
import { calendarPosition, isCalendarMoment } from './calendar-timing.ts';
import { PLUGIN_SCHEDULE_DISPATCH_GRACE_MS, PLUGIN_SCHEDULE_LIMITS } from './limits.ts';
import type { PlannedSchedule, ScheduleAnchor, ScheduleCatchUp } from './schedule-record.ts';

export const MINUTE_MS = 60_000;
const { maxOrdinal } = PLUGIN_SCHEDULE_LIMITS;

export type SchedulePlan =
  | { readonly kind: 'idle'; readonly nextDueAtMs: number }
  | {
      readonly kind: 'run';
      readonly ordinal: number;
      readonly occurrence: 'scheduled' | 'catch-up';
      readonly scheduledForMs: number;
      readonly latenessMs: number;
      /** Older owed occurrences that this run stands for. */
      readonly coalesced: number;
    }
  | {
      readonly kind: 'skip';
      readonly throughOrdinal: number;
      /** All that are skipped, the latest included. */
      readonly coalesced: number;
      readonly nextDueAtMs: number;
      readonly reason: 'catch-up-disabled' | 'too-late';
    }
  | { readonly kind: 'exhausted'; readonly ordinal: number };

/**
 * Without timing, the plan follows the plain interval. Otherwise the clock and the anchor must
 * both be calendar moments, or the plan is exhausted; a single run needs no position, while the
 * other timings take theirs from `calendarPosition`.
 */
export function planScheduleOccurrence(schedule: PlannedSchedule, nowMs: number): SchedulePlan {
  const { timing, anchorMs, catchUp, lastSettledOrdinal } = schedule;
  if (timing === undefined) return planOccurrence(scheduleAnchorOf(schedule), catchUp, nowMs);
  if (!isCalendarMoment(nowMs) || !isCalendarMoment(anchorMs)) return { kind: 'exhausted', ordinal: maxOrdinal + 1 };
  if (timing.kind === 'once') return planOnce(timing.atMs, lastSettledOrdinal, nowMs);

  const { ordinal, latestMs, dueAtMs } = calendarPosition(timing, anchorMs, nowMs);
  return planLatest({ ordinal, scheduledForMs: latestMs, dueAtMs }, lastSettledOrdinal, catchUp, nowMs);
}

export function scheduleAnchorOf({ anchorMs, intervalMinutes, lastSettledOrdinal }: ScheduleAnchor): ScheduleAnchor {
  return { anchorMs, intervalMinutes, lastSettledOrdinal };
}

/**
 * Ordinal 0 is the anchor itself and never runs. With an interval of 15 minutes, ordinal 3 is due
 * 45 minutes after the anchor.
 */
export function dueAtMs({ anchorMs, intervalMinutes }: ScheduleAnchor, ordinal: number): number {
  return anchorMs + ordinal * intervalMinutes * MINUTE_MS;
}

/** 0 or less when none is due yet. */
export function latestDueOrdinal({ anchorMs, intervalMinutes }: ScheduleAnchor, nowMs: number): number {
  // Rounds down to the last full interval: 47 minutes after the anchor, at 15 minutes each, gives
  // 3. A clock 1 minute before the anchor gives -1, which counts as not yet due.
  return Math.floor((nowMs - anchorMs) / (intervalMinutes * MINUTE_MS));
}

export function planOccurrence(anchor: ScheduleAnchor, catchUp: ScheduleCatchUp, nowMs: number): SchedulePlan {
  const ordinal = latestDueOrdinal(anchor, nowMs);
  const latest = { ordinal, scheduledForMs: dueAtMs(anchor, ordinal), dueAtMs: (n: number) => dueAtMs(anchor, n) };
  return planLatest(latest, anchor.lastSettledOrdinal, catchUp, nowMs);
}

/** It runs however late, whatever its catch-up rule: nothing comes after it. */
function planOnce(atMs: number, lastSettledOrdinal: number, nowMs: number): SchedulePlan {
  // A single run has ordinal 1, so once that is settled there is nothing left to plan.
  if (lastSettledOrdinal >= 1) return { kind: 'exhausted', ordinal: 1 };
  return nowMs < atMs ? { kind: 'idle', nextDueAtMs: atMs } : run(1, atMs, nowMs, 0);
}

interface LatestOccurrence {
  readonly ordinal: number;
  readonly scheduledForMs: number;
  readonly dueAtMs: (ordinal: number) => number;
}

function planLatest(
  latest: LatestOccurrence,
  lastSettledOrdinal: number,
  catchUp: ScheduleCatchUp,
  nowMs: number,
): SchedulePlan {
  const { ordinal, scheduledForMs } = latest;
  // Takes the higher of the two, in case the clock was set back: with 5 settled and 2 now the
  // latest, the next is 6, not 3, and nothing runs twice.
  const nextDueAtMs = latest.dueAtMs(Math.max(ordinal, lastSettledOrdinal) + 1);
  if (!isCalendarMoment(nextDueAtMs)) return { kind: 'exhausted', ordinal: maxOrdinal + 1 };
  if (ordinal <= lastSettledOrdinal) return { kind: 'idle', nextDueAtMs };
  if (ordinal > maxOrdinal) return { kind: 'exhausted', ordinal };

  // With 3 settled and 7 the latest, 4, 5 and 6 are folded into the run of 7, which makes 3. A
  // skip passes over 7 as well and so reports 4.
  const coalesced = ordinal - lastSettledOrdinal - 1;
  const reason = skipReason(nowMs - scheduledForMs, catchUp);
  return reason === null
    ? run(ordinal, scheduledForMs, nowMs, coalesced)
    : { kind: 'skip', throughOrdinal: ordinal, coalesced: coalesced + 1, nextDueAtMs, reason };
}

/**
 * The grace goes first, so an occurrence up to 2 minutes late runs even without catch-up. Beyond
 * that, the limit itself still counts: with 60 minutes allowed, exactly 60 late runs and anything
 * more is too late.
 */
function skipReason(latenessMs: number, catchUp: ScheduleCatchUp): 'catch-up-disabled' | 'too-late' | null {
  if (latenessMs <= PLUGIN_SCHEDULE_DISPATCH_GRACE_MS) return null;
  if (catchUp.mode === 'none') return 'catch-up-disabled';
  return latenessMs > catchUp.maxLatenessMinutes * MINUTE_MS ? 'too-late' : null;
}

function run(ordinal: number, scheduledForMs: number, nowMs: number, coalesced: number): SchedulePlan {
  const latenessMs = nowMs - scheduledForMs;
  // Uses the same grace as `skipReason`, so an occurrence that runs without needing the catch-up
  // rule is also the one labelled `scheduled`.
  const occurrence = latenessMs <= PLUGIN_SCHEDULE_DISPATCH_GRACE_MS ? 'scheduled' : 'catch-up';
  return { kind: 'run', ordinal, occurrence, scheduledForMs, latenessMs, coalesced };
}
