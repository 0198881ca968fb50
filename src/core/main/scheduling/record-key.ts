import { hash } from 'node:crypto';
import type { PluginScheduleRecord } from './schedule-record.ts';

type KeyMembers = 'installationId' | 'taskId' | 'declarationDigest' | 'rootGrantId' | 'projectKey';

/** The same in every version: a stored record under another key is not its own. */
export function pluginScheduleRecordKey(record: Pick<PluginScheduleRecord, KeyMembers>): string {
  const { installationId, taskId, declarationDigest, rootGrantId, projectKey } = record;
  return hash('sha256', JSON.stringify([installationId, taskId, declarationDigest, rootGrantId, projectKey]));
}

export function mintScheduleId(): string {
  return crypto.randomUUID();
}
