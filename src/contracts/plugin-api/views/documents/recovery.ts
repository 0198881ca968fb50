/** What a session stores of a buffer, and the checks of whole sets of such records. */
import { utf8Length } from '../../../shared/json/utf8.ts';
import { isRecord, isWholeNumber } from '../../workers/argument-primitives/primitives.ts';
import { closed } from '../closed.ts';
import {
  ADDRESS_FIELDS,
  pluginDocumentAddressIssue,
  pluginDocumentAddressOf,
  pluginDocumentBufferKey,
} from './address.ts';
import type { PluginDocumentBuffer } from './buffer.ts';
import {
  MAX_PLUGIN_RECOVERY_RECORDS,
  PLUGIN_DOCUMENT_BUFFER_LIMITS as LIMITS,
  PLUGIN_DOCUMENT_SCHEMA_VERSION,
} from './limits.ts';
import {
  isPluginDocumentDirtyMode,
  isPluginDocumentLanguage,
  isPluginDocumentRecoveryMode,
  isPluginDocumentSize,
} from './slots.ts';

/**
 * The omitted fields can be had again: the key from the address, the languages from the slot at
 * restoring, and the mark from the creation of the buffer.
 */
export interface PluginDocumentRecoveryRecord extends Omit<PluginDocumentBuffer, 'sourceClass' | 'key' | 'languages'> {
  /** True exactly when `recovery` is "host-session". */
  readonly persistable: boolean;
}

/**
 * Must name the same fields that `pluginDocumentRecoveryRecord` writes. A field added only there
 * would make `pluginDocumentRecoveryRecordIssue` reject each new record.
 */
const RECORD_FIELDS = [
  'schemaVersion',
  ...ADDRESS_FIELDS,
  'language',
  'dirtyMode',
  'recovery',
  'maxBytes',
  'revision',
  'bytes',
  'dirty',
  'text',
  'persistable',
];

/** The host compares two records of a buffer by their JSON text: the order of the fields is part of the format. */
export function pluginDocumentRecoveryRecord(buffer: PluginDocumentBuffer): PluginDocumentRecoveryRecord {
  const { schemaVersion, language, dirtyMode, recovery, maxBytes, revision, bytes, dirty, text } = buffer;
  return Object.freeze({
    schemaVersion,
    ...pluginDocumentAddressOf(buffer),
    language,
    dirtyMode,
    recovery,
    maxBytes,
    revision,
    bytes,
    dirty,
    text,
    persistable: recovery === 'host-session',
  });
}

/**
 * Answers the first problem found, or null for a sound record. The order matters in one place:
 * `maxBytes` is checked before it serves as the upper bound for `bytes`.
 */
export function pluginDocumentRecoveryRecordIssue(record: unknown): string | null {
  if (!isRecord(record)) return 'a recovery record is an object';
  if (!closed(record, RECORD_FIELDS)) return 'a recovery record has exactly its declared fields';
  const addressIssue = pluginDocumentAddressIssue(record);
  if (addressIssue) return addressIssue;
  const { schemaVersion, language, dirtyMode, recovery, maxBytes, revision, bytes, dirty, text, persistable } = record;
  if (schemaVersion !== PLUGIN_DOCUMENT_SCHEMA_VERSION) return 'the recovery schema version is unknown';
  if (!isPluginDocumentLanguage(language)) return 'language is invalid';
  if (!isPluginDocumentDirtyMode(dirtyMode)) return 'dirty mode is invalid';
  if (!isPluginDocumentRecoveryMode(recovery)) return 'recovery mode is invalid';
  if (!isPluginDocumentSize(maxBytes)) return 'maximum bytes is invalid';
  if (!isWholeNumber(revision)) return 'revision is invalid';
  // Every UTF-16 unit takes at least one byte in UTF-8, so `bytes` cannot be below `text.length`:
  // "é" has length 1 and 2 bytes. This cheap test runs first, and only then is the whole text
  // measured and compared.
  if (typeof text !== 'string' || !isWholeNumber(bytes, text.length, maxBytes) || utf8Length(text) !== bytes) {
    return 'text bytes are invalid';
  }
  if (typeof dirty !== 'boolean') return 'dirty flag is invalid';
  return persistable === (recovery === 'host-session') ? null : 'persistence mode is invalid';
}

/** One list of a session. An absent one passes. */
export function pluginDocumentRecoveryRecordsIssue(records: unknown, projectSessionId: string): string | null {
  if (records === undefined) return null;
  // The same answer covers a value that is no list, null included.
  if (!Array.isArray(records) || records.length > MAX_PLUGIN_RECOVERY_RECORDS) return 'too many recovery records';
  const keys = new Set<string>();
  let reserved = 0;
  for (const entry of records) {
    // Has to come first in the loop, since the cast and the reads below rely on a checked record.
    const issue = pluginDocumentRecoveryRecordIssue(entry);
    if (issue) return issue;
    const record = entry as PluginDocumentRecoveryRecord;
    if (!record.persistable) return 'a session keeps host-session buffers only';
    if (record.projectSessionId !== projectSessionId) return 'a record belongs to another project';
    // The record stores no key, so it is built again from the address. Two records with one
    // address are therefore duplicates, whatever their text or revision.
    const key = pluginDocumentBufferKey(record);
    if (keys.has(key)) return 'a buffer occurs twice';
    keys.add(key);
    // Counts the reservation and not the stored text. Eight records of 4 MiB reach the 32 MiB of a
    // session exactly and pass; a ninth is refused, even if all are empty.
    reserved += record.maxBytes;
    if (reserved > LIMITS.recoveryBytesPerSession) return 'session recovery quota exceeded';
  }
  return null;
}

/** The open and the retained list share one budget. A buffer may stand once in each. */
export function pluginDocumentRecoveryCollectionsIssue(
  active: unknown,
  retained: unknown,
  projectSessionId: string,
): string | null {
  // Each list is checked alone first. This also proves that both are arrays of sound records or
  // absent, which the cast below needs.
  const issue =
    pluginDocumentRecoveryRecordsIssue(active, projectSessionId) ??
    pluginDocumentRecoveryRecordsIssue(retained, projectSessionId);
  if (issue) return issue;
  const records = [active ?? [], retained ?? []].flat() as PluginDocumentRecoveryRecord[];
  // Two lists can each pass and still be too long together: 5000 open and 5000 retained records
  // make 10000, above the 8192 allowed.
  if (records.length > MAX_PLUGIN_RECOVERY_RECORDS) return 'too many plugin recovery records';
  // A buffer that stands in both lists counts twice. Lists that reserve 20 MiB each pass alone,
  // but their 40 MiB exceed the 32 MiB budget.
  const reserved = records.reduce((sum, { maxBytes }) => sum + maxBytes, 0);
  return reserved > LIMITS.recoveryBytesPerSession ? 'plugin recovery reservation exceeds the project quota' : null;
}
