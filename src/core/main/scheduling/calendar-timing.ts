/** Due moments by the calendar and the clock on the wall, in the time zone that the host is in. */
import { either, oneOf, shape, wholeNumber, type Tested } from '#contracts/shared/records/shapes.ts';

const DAY_MS = 24 * 60 * 60_000;
/** The last moment that a `Date` can hold. */
const LAST_MOMENT_MS = 8.64e15;

const wallClock = { hour: wholeNumber(0, 23), minute: wholeNumber(0, 59) };
export const validScheduleTiming = either(
  shape({ kind: oneOf('once'), atMs: wholeNumber(0, LAST_MOMENT_MS) }),
  shape({ kind: oneOf('daily', 'weekdays'), ...wallClock }),
);
export type ScheduleTiming = Tested<typeof validScheduleTiming>;
export type WallClockTiming = Exclude<ScheduleTiming, { readonly kind: 'once' }>;

export function isCalendarMoment(ms: number): boolean {
  return Math.abs(ms) <= LAST_MOMENT_MS;
}

export function weekday(date: Date): boolean {
  return date.getDay() % 6 !== 0;
}

export function addDays(date: Date, days: number): Date {
  const moved = new Date(date);
  moved.setDate(moved.getDate() + days);
  return moved;
}

/** The n-th weekday after the date; the date itself for 0. */
export function addWeekdays(date: Date, count: number): Date {
  if (count === 0) return date;
  const weeks = Math.floor((count - 1) / 5);
  let moved = addDays(date, weeks * 7);
  for (let left = count - weeks * 5; left > 0; left -= 1) moved = toWeekday(addDays(moved, 1), 1);
  return moved;
}

/** The date, or the nearest weekday in that direction. */
function toWeekday(date: Date, step: 1 | -1): Date {
  let moved = date;
  while (!weekday(moved)) moved = addDays(moved, step);
  return moved;
}

/** The number of the local calendar day: a difference counts days, however long each was. */
export function dateDay(date: Date): number {
  return Date.UTC(date.getFullYear(), date.getMonth(), date.getDate()) / DAY_MS;
}

/** The weekdays after `first`, up to and including `latest`. */
export function weekdayCount(first: Date, latest: Date): number {
  const days = dateDay(latest) - dateDay(first);
  const weeks = Math.floor(days / 7);
  let count = weeks * 5;
  for (let day = 1; day <= days - weeks * 7; day += 1) if (((first.getDay() + day) % 7) % 6 !== 0) count += 1;
  return count;
}

/** Set anew after each move: a time that the clocks skip one night stands an hour later on that night alone. */
function atWallClock(date: Date, { hour, minute }: WallClockTiming): Date {
  const moment = new Date(date);
  moment.setHours(hour, minute, 0, 0);
  return moment;
}

export interface CalendarPosition {
  /** The ordinal of the latest due moment; 0 when none came yet. */
  readonly ordinal: number;
  readonly latestMs: number;
  /** The due moment of an ordinal; NaN where no date can hold it. */
  readonly dueAtMs: (ordinal: number) => number;
}

export function calendarPosition(timing: WallClockTiming, anchorMs: number, nowMs: number): CalendarPosition {
  const onWeekdays = timing.kind === 'weekdays';
  const nearest = (date: Date, step: 1 | -1): Date => atWallClock(onWeekdays ? toWeekday(date, step) : date, timing);

  const anchorDay = atWallClock(new Date(anchorMs), timing);
  const first = nearest(anchorDay.getTime() <= anchorMs ? addDays(anchorDay, 1) : anchorDay, 1);
  const today = atWallClock(new Date(nowMs), timing);
  const latest = nearest(today.getTime() > nowMs ? addDays(today, -1) : today, -1);

  const count = onWeekdays ? weekdayCount : (from: Date, to: Date) => dateDay(to) - dateDay(from);
  const add = onWeekdays ? addWeekdays : addDays;
  return {
    ordinal: latest < first ? 0 : count(first, latest) + 1,
    latestMs: latest.getTime(),
    dueAtMs: (ordinal) => atWallClock(add(first, ordinal - 1), timing).getTime(),
  };
}
