import path from 'node:path';
import { isRecord } from '#contracts/shared/records/members.ts';
import { SharedJournal } from '../filesystem/durable/shared-journal.ts';
import {
  MAX_SCHEDULE_JOURNAL_BYTES,
  PLUGIN_SCHEDULE_JOURNAL_FILENAME,
  PLUGIN_SCHEDULE_SCHEMA_VERSION,
} from './limits.ts';
import { isPluginScheduleRecord, type PluginScheduleRecord } from './schedule-record.ts';
import { pluginScheduleRecordKey } from './record-key.ts';

export type PluginScheduleRecords = readonly PluginScheduleRecord[];

/** Both throw with a document's refusal code where the file is damaged, newer or too large. It is left alone then. */
export interface PluginScheduleJournalStore {
  read(): PluginScheduleRecords;
  /** Decides over the newest records while no other process changes them. The very same list writes nothing. */
  change(decide: (records: PluginScheduleRecords) => PluginScheduleRecords): void;
}

/** A record that was tampered with, or that this version can't plan, is passed over. */
function soundRecords(records: readonly unknown[]): PluginScheduleRecords {
  const sound = new Map<string, PluginScheduleRecord>();
  for (const record of records) {
    if (!isPluginScheduleRecord(record) || record.key !== pluginScheduleRecordKey(record)) continue;
    if (record.projectKey === null || record.rootGrantId === null) sound.set(record.key, record);
  }
  return [...sound.values()];
}

export function createPluginScheduleJournalStore(directory: string): PluginScheduleJournalStore {
  return new SharedJournal<PluginScheduleRecords>({
    file: path.join(directory, PLUGIN_SCHEDULE_JOURNAL_FILENAME),
    maxBytes: MAX_SCHEDULE_JOURNAL_BYTES,
    mode: 0o600,
    empty: [],
    serialize: (records) => `${JSON.stringify({ schemaVersion: PLUGIN_SCHEDULE_SCHEMA_VERSION, records }, null, 2)}\n`,
    schema: {
      version: PLUGIN_SCHEDULE_SCHEMA_VERSION,
      parse(stored) {
        const document: unknown = JSON.parse(stored);
        const records = isRecord(document) ? document['records'] : null;
        return Array.isArray(records) ? soundRecords(records) : null;
      },
    },
  });
}
