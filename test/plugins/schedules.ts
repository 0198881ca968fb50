/** What runs at its time, for tests that need not wait for it. */
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { PLUGIN_SCHEDULE_JOURNAL_FILENAME } from '#core/main/scheduling/limits.ts';
import { MINUTE_MS } from '#core/main/scheduling/occurrences.ts';
import type { PluginScheduleRecord } from '#core/main/scheduling/schedule-record.ts';
import type { Application } from '../driver/application.ts';

type Profile = Pick<Application, 'userData'>;

interface Journal {
  readonly records: readonly PluginScheduleRecord[];
}

/** Enough for a window to be there before. */
const SOON_MS = 10_000;

const fileOf = ({ userData }: Profile): string => join(userData, PLUGIN_SCHEDULE_JOURNAL_FILENAME);
const read = (profile: Profile): Journal => JSON.parse(readFileSync(fileOf(profile), 'utf8')) as Journal;

export function scheduledTasks(profile: Profile): readonly string[] {
  return existsSync(fileOf(profile)) ? read(profile).records.map(({ taskId }) => taskId) : [];
}

/** While the application is closed: what runs once or every minute is due soon, as if most of that minute had passed. */
export function passMostOfMinute(profile: Profile): void {
  const journal = read(profile);
  const soon = Date.now() + SOON_MS;
  const records = journal.records.map(({ timing, ...record }) => ({
    ...record,
    anchorMs: soon - (record.lastSettledOrdinal + 1) * MINUTE_MS,
    ...(timing && { timing: timing.kind === 'once' ? { ...timing, atMs: soon } : timing }),
  }));
  writeFileSync(fileOf(profile), JSON.stringify({ ...journal, records }));
}
