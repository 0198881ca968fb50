/** When an automation runs, as a person writes it: "weekdays 09:30", "every 15 minutes", in English or Russian. */
import { PLUGIN_BACKGROUND_TASK_LIMITS } from '../../schedules/tasks.ts';
import { isWholeNumber, utf8TextWithin } from '../../workers/argument-primitives/primitives.ts';
import { AGENT_AUTOMATION_SCHEDULE_POLICY } from './limits.ts';

/**
 * Hours take two digits, so "09:30" matches and "9:30" doesn't. Only the weekday words are
 * captured, which leaves that group undefined for a daily schedule.
 */
const TIMED = /^(?:(weekdays|будни)|daily|ежедневно)\s+([01][0-9]|2[0-3]):([0-5][0-9])$/;
const INTERVAL = /^(?:every|каждые)\s+([0-9]{1,5})\s+(?:minutes|минут|минуты)$/;
const DAY_MINUTES = 24 * 60;

export interface AgentAutomationSchedule {
  readonly intervalMinutes: number;
  /** Absent for a schedule at intervals. */
  readonly timing?: { readonly kind: 'daily' | 'weekdays'; readonly hour: number; readonly minute: number };
}

export function parseAgentAutomationSchedule(value: unknown): AgentAutomationSchedule | null {
  if (!utf8TextWithin(value, AGENT_AUTOMATION_SCHEDULE_POLICY.maxBytes)) return null;
  // The bytes were counted before this trim, so blanks around the text use up the limit too.
  const schedule = value.trim().toLowerCase();

  const timed = TIMED.exec(schedule);
  if (timed !== null) {
    const [, weekdays, hour, minute] = timed;
    const kind = weekdays === undefined ? 'daily' : 'weekdays';
    // A weekday schedule also gets 1440 minutes; only its kind tells it from a daily one.
    return { intervalMinutes: DAY_MINUTES, timing: { kind, hour: Number(hour), minute: Number(minute) } };
  }
  // Without a match this is NaN, which the range check below turns into null. "every 15 minutes"
  // gives 15, subject to the same limits.
  const intervalMinutes = Number(INTERVAL.exec(schedule)?.[1]);
  const { minIntervalMinutes, maxIntervalMinutes } = PLUGIN_BACKGROUND_TASK_LIMITS;
  return isWholeNumber(intervalMinutes, minIntervalMinutes, maxIntervalMinutes) ? { intervalMinutes } : null;
}
