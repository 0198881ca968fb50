/*
 * Checks how occurrences are planned, which timings are valid and what the end of a run makes of a
 * schedule. There is neither a journal nor a running clock: each case passes its moments in and
 * compares the answer. The cases for planning and for the end of a run vary one shared schedule.
 * The calendar cases read their dates in New York time, and the last case plans again from what
 * applyRunOutcome returned.
 */
import { afterAll, beforeAll, describe, expect, it, vi } from 'vitest';
import { validScheduleTiming, type ScheduleTiming } from './calendar-timing.ts';
import { PLUGIN_SCHEDULE_CODES, PLUGIN_SCHEDULE_DISPATCH_GRACE_MS as GRACE, PLUGIN_SCHEDULE_LIMITS } from './limits.ts';
import { MINUTE_MS, planScheduleOccurrence } from './occurrences.ts';
import { applyRunOutcome } from './run-outcome.ts';
import type { SettledSchedule } from './schedule-record.ts';

const HOUR_MS = 60 * MINUTE_MS;
const ANCHOR = Date.UTC(2026, 0, 1);
/**
 * Ordinals 1 and 2 are settled, so 3 is the next. The state is running because settledState passes
 * any other through unchanged.
 */
const SCHEDULE: SettledSchedule = {
  anchorMs: ANCHOR,
  intervalMinutes: 60,
  lastSettledOrdinal: 2,
  catchUp: { mode: 'one', maxLatenessMinutes: 30 },
  lastSettledAtMs: null,
  lastOutcome: null,
  lastOutcomeCode: null,
  failureStreak: 0,
  pendingConfig: null,
  state: 'running',
  pending: false,
  pauseCode: null,
  scheduleGeneration: 1,
  revision: 'r0',
};
const due = (ordinal: number): number => ANCHOR + ordinal * HOUR_MS;

describe('a schedule at intervals', () => {
  // At due(5) the ordinals 3, 4 and 5 are owed. The run takes the latest and coalesces the other
  // two; a skip gives up all three.
  const late = { kind: 'run', ordinal: 5, scheduledForMs: due(5), coalesced: 2 };
  const skipped = { kind: 'skip', throughOrdinal: 5, coalesced: 3, nextDueAtMs: due(6) };
  // The limits are inclusive. Late by exactly the grace still counts as scheduled, even without
  // catch-up, and late by exactly 30 minutes still as catch-up; one millisecond more is skipped.
  it.each([
    ['nothing is owed', due(3) - 1, 'one', { kind: 'idle', nextDueAtMs: due(3) }],
    ['just within the grace', due(5) + GRACE, 'none', { ...late, occurrence: 'scheduled', latenessMs: GRACE }],
    ['past the grace, no catch-up', due(5) + GRACE + 1, 'none', { ...skipped, reason: 'catch-up-disabled' }],
    [
      'at the greatest lateness',
      due(5) + 30 * MINUTE_MS,
      'one',
      { ...late, occurrence: 'catch-up', latenessMs: 30 * MINUTE_MS },
    ],
    ['a moment later', due(5) + 30 * MINUTE_MS + 1, 'one', { ...skipped, reason: 'too-late' }],
    [
      'the clock is far wrong',
      due(PLUGIN_SCHEDULE_LIMITS.maxOrdinal + 1),
      'one',
      { kind: 'exhausted', ordinal: PLUGIN_SCHEDULE_LIMITS.maxOrdinal + 1 },
    ],
  ] as const)('%s', (_name, now, mode, plan) => {
    const catchUp = mode === 'none' ? { mode } : SCHEDULE.catchUp;
    expect(planScheduleOccurrence({ ...SCHEDULE, catchUp }, now)).toEqual(plan);
  });
});

describe('a schedule by the calendar', () => {
  // `at` reads strings without an offset in local time. It must be called inside a case, since the
  // body of describe runs before this hook has set the zone.
  beforeAll(() => void vi.stubEnv('TZ', 'America/New_York'));
  afterAll(() => void vi.unstubAllEnvs());

  const at = (text: string): number => new Date(text).getTime();
  const plan = (timing: ScheduleTiming, anchor: string, now: string, lastSettledOrdinal = 0) =>
    planScheduleOccurrence({ ...SCHEDULE, timing, anchorMs: at(anchor), lastSettledOrdinal }, at(now));
  const nine = { kind: 'daily', hour: 9, minute: 0 } as const;
  const night = { kind: 'daily', hour: 2, minute: 30 } as const;
  const workday = { ...nine, kind: 'weekdays' } as const;

  it('owes its first occurrence strictly after it was enabled', () => {
    const now = '2026-06-02T09:00';
    // Enabled at 09:00 sharp, that day's moment is not later than the anchor, so the first is
    // tomorrow's. Enabled one millisecond earlier, it is ordinal 1.
    expect(plan(nine, now, now)).toEqual({ kind: 'idle', nextDueAtMs: at('2026-06-03T09:00') });
    expect(plan(nine, '2026-06-02T08:59:59.999', now)).toMatchObject({ kind: 'run', ordinal: 1, latenessMs: 0 });
  });

  it('keeps to the wall clock when clocks go forward, also when enabled that very night', () => {
    // The clocks go forward on 8 March 2026. Ordinals 1 to 3 are 09:00 on the 7th, 8th and 9th;
    // with 1 settled, the 9th runs 3 and coalesces 2, although one of the days between is an hour
    // short.
    expect(plan(nine, '2026-03-06T10:00', '2026-03-09T09:00', 1)).toMatchObject({ ordinal: 3, coalesced: 1 });
    expect(plan(nine, '2026-03-06T10:00', '2026-03-07T10:00', 1)).toMatchObject({
      nextDueAtMs: at('2026-03-08T09:00'),
    });
    // There is no 02:30 that night, and a Date built for it lands on 03:30, which is when ordinal
    // 1 is due. The night after is back at 02:30.
    expect(plan(night, '2026-03-08T00:30', '2026-03-08T03:30')).toMatchObject({ ordinal: 1, latenessMs: 0 });
    expect(plan(night, '2026-03-08T00:30', '2026-03-08T04:00', 1)).toMatchObject({
      nextDueAtMs: at('2026-03-09T02:30'),
    });
    expect(plan(night, '2026-03-08T00:30', '2026-03-10T02:30', 1)).toMatchObject({ ordinal: 3, latenessMs: 0 });
  });

  it('counts weekdays alone, the same whichever day it is asked on', () => {
    const friday = '2026-06-05T10:00';
    expect(plan(workday, friday, friday)).toEqual({ kind: 'idle', nextDueAtMs: at('2026-06-08T09:00') });
    expect(plan(workday, '2026-06-05T08:00', '2026-06-07T12:00')).toMatchObject({ kind: 'skip', throughOrdinal: 1 });

    let workdays = 0;
    for (let day = 6; day < 40; day += 1) {
      // Days past 30 roll over into July. Each day is asked at 09:00 with its own workday already
      // settled, so the plan must be idle until the next workday.
      const now = new Date(2026, 5, day, 9);
      if (now.getDay() !== 0 && now.getDay() !== 6) workdays += 1;
      const idle = plan(workday, friday, now.toISOString(), workdays);
      const next = new Date(now);
      do next.setDate(next.getDate() + 1);
      while (next.getDay() === 0 || next.getDay() === 6);
      expect(idle).toEqual({ kind: 'idle', nextDueAtMs: next.getTime() });
    }
  });

  it('runs a single occurrence however late, and never again', () => {
    const once = { kind: 'once', atMs: at('2026-06-05T10:00') } as const;
    const before = '2026-06-05T09:00';
    expect(plan(once, before, before)).toEqual({ kind: 'idle', nextDueAtMs: once.atMs });
    expect(plan(once, before, '2026-06-05T10:00')).toMatchObject({ occurrence: 'scheduled', latenessMs: 0 });
    // A month late is far over the 30 minutes of the catch-up, which don't bind a single
    // occurrence.
    expect(plan(once, before, '2026-07-05T10:00')).toMatchObject({ kind: 'run', ordinal: 1, occurrence: 'catch-up' });
    expect(plan(once, before, '2026-07-05T10:00', 1)).toEqual({ kind: 'exhausted', ordinal: 1 });
  });

  it('stops where no date can hold the moment', () => {
    const last = { ...SCHEDULE, timing: nine, lastSettledOrdinal: 0 };
    const exhausted = { kind: 'exhausted', ordinal: PLUGIN_SCHEDULE_LIMITS.maxOrdinal + 1 };
    expect(planScheduleOccurrence(last, Number.NaN)).toEqual(exhausted);
    // 8.64e15 is the last millisecond a Date can hold, so no next day exists.
    expect(planScheduleOccurrence({ ...last, anchorMs: 8.64e15 }, 8.64e15)).toEqual(exhausted);
  });
});

it.each([
  [{ kind: 'once', atMs: 8.64e15 }, true],
  [{ kind: 'once', atMs: 8.64e15 + 1 }, false],
  [{ kind: 'daily', hour: 23, minute: 59 }, true],
  [{ kind: 'daily', hour: 24, minute: 0 }, false],
  [{ kind: 'weekdays', hour: 1 }, false],
  [{ kind: 'weekdays', hour: 1, minute: 0, atMs: 1 }, false],
  [null, false],
])('takes %j as a timing: %s', (timing, valid) => {
  expect(validScheduleTiming(timing)).toBe(valid);
});

describe('after a run', () => {
  const NOW = due(9);
  const once = { kind: 'once', atMs: due(1) } as const;
  const streak = PLUGIN_SCHEDULE_LIMITS.failureStreakPause - 1;
  const { paused, deadline } = PLUGIN_SCHEDULE_CODES;
  // Ordinal 2 is already settled, as for a run that a person asked for, and doesn't move the
  // count. A single occurrence is over from ordinal 1 on, while ordinal 0 ran ahead of it and
  // leaves it scheduled. With its end unknown it is paused without a pause code.
  it.each([
    ['a success clears the streak', { failureStreak: 3 }, 5, 'succeeded', { state: 'scheduled', failureStreak: 0 }],
    ['an occurrence is still owed', { pending: true }, 5, 'aborted', { state: 'pending', failureStreak: 0 }],
    ['it was disabled meanwhile', { state: 'disabled' }, 5, 'failed', { state: 'disabled', failureStreak: 1 }],
    ['it failed too often', { failureStreak: streak }, 5, 'failed', { state: 'paused', pauseCode: paused }],
    ['nobody knows the end', { pending: true }, 5, 'outcome_unknown', { pauseCode: deadline, pending: false }],
    ['a person ran it', {}, 2, 'succeeded', { lastSettledOrdinal: 2, lastOutcomeCode: 'succeeded' }],
    ['it was the only one', { timing: once }, 1, 'succeeded', { state: 'disabled', pauseCode: null }],
    ['the only one, end unknown', { timing: once }, 1, 'outcome_unknown', { state: 'paused', pauseCode: null }],
    ['a person ran the only one early', { timing: once }, 0, 'succeeded', { state: 'scheduled' }],
  ] as const)('%s', (_name, members, ordinal, outcome, expected) => {
    const after = applyRunOutcome({ ...SCHEDULE, ...members }, { ordinal }, outcome, NOW, ['r1', 'r2']);
    expect(after).toMatchObject({ lastSettledAtMs: NOW, revision: 'r1', scheduleGeneration: 1, ...expected });
  });

  it('counts afresh when its interval was changed meanwhile', () => {
    const pendingConfig = { intervalMinutes: 10, catchUp: { mode: 'none' } } as const;
    const after = applyRunOutcome(
      { ...SCHEDULE, pendingConfig },
      { ordinal: 5 },
      'failed',
      NOW,
      ['r1', 'r2'],
      'no_net',
    );
    const expected = { ...pendingConfig, pendingConfig: null, revision: 'r2', scheduleGeneration: 2 };
    expect(after).toMatchObject({ ...expected, lastOutcomeCode: 'no_net' });
    // The anchor is now the end of the run and no ordinal is settled, so the first occurrence is
    // due one new interval later.
    expect(planScheduleOccurrence(after, NOW)).toEqual({ kind: 'idle', nextDueAtMs: NOW + 10 * MINUTE_MS });
  });
});
