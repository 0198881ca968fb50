/** The redo record of a commit. A transaction whose record exists is owed in full. */
import path from 'node:path';
import {
  isPluginStorageTxPath,
  isPluginStorageTxSettingKey,
  isPluginStorageTxSettingScope,
  isPluginStorageTxSettingValue,
  PLUGIN_STORAGE_TX_LIMITS as LIMITS,
  PLUGIN_STORAGE_TX_MAX_CONFIG_KEYS,
  PLUGIN_STORAGE_TX_MAX_SECRET_CHANGES,
  pluginStorageTxError,
} from '#contracts/plugin-api/storage/transactions.ts';
import {
  either,
  having,
  listOf,
  nullable,
  oneOf,
  optional,
  shape,
  text,
} from '#contracts/plugin-api/workers/argument-primitives/shapes.ts';
import { isSecretKey } from '#contracts/shared/settings/secret-keys.ts';
import { MAX_PATH_LENGTH } from '#core/shared/settings/limits.ts';
import { MAX_SECRET_VALUE_LENGTH } from '../../../settings/secrets/limits.ts';
import type { Publication } from './contract.ts';

const JOURNAL_VERSION = 1;
/** Three bytes for each character, as base64, with room for the vault's own. */
const SECRET_BLOB_MAX = 5 * MAX_SECRET_VALUE_LENGTH;
/**
 * The writer and the publisher's bounded read share this limit. Lowering it could strand journals
 * that already lie on the disk.
 */
export const MAX_JOURNAL_BYTES = 2 * LIMITS.maxTxBytes;

/**
 * An absolute path may still contain a NUL character as far as isAbsolute is concerned, so that is
 * tested separately.
 */
const isFolder = having(text(1, MAX_PATH_LENGTH), (folder) => path.isAbsolute(folder) && !folder.includes('\0'));
const isSecretLocation = either(
  shape({ scope: oneOf('machine') }),
  shape({ scope: oneOf('project'), folder: isFolder }),
);
const isJournalOp = shape({ path: isPluginStorageTxPath, text: nullable(text(0, LIMITS.maxFileBytes)) });
/**
 * Undefined is refused although null is a value: JSON.stringify drops a property that is
 * undefined, and the record would come back without its value.
 */
export const isJournalSettingOp = shape({
  key: isPluginStorageTxSettingKey,
  scope: isPluginStorageTxSettingScope,
  value: (value: unknown): value is NonNullable<unknown> | null =>
    value !== undefined && isPluginStorageTxSettingValue(value),
});
const isSecretOp = shape({ location: isSecretLocation, key: isSecretKey, blob: nullable(text(1, SECRET_BLOB_MAX)) });

/**
 * The key must go on after the colon. For the plugin `notes`, the key `notes:` has 6 characters
 * and fails 6 > 6, while `notes:t` has 7 and passes.
 */
export function isJournalSecretOp(value: unknown, pluginId: string): boolean {
  return isSecretOp(value) && value.key.startsWith(`${pluginId}:`) && value.key.length > pluginId.length + 1;
}

/**
 * A record without settings or secrets is still valid, and parseJournal reads the missing lists as
 * empty. The plugin id needs no upper bound here because parseJournal compares it with the
 * expected one.
 */
const isJournal = shape({
  schemaVersion: oneOf(JOURNAL_VERSION),
  pluginId: text(1, Infinity),
  folder: nullable(isFolder),
  ops: listOf(isJournalOp, 0, LIMITS.maxTouchedPaths),
  settings: optional(listOf(isJournalSettingOp, 0, PLUGIN_STORAGE_TX_MAX_CONFIG_KEYS)),
  secrets: optional(listOf(isSecretOp, 0, PLUGIN_STORAGE_TX_MAX_SECRET_CHANGES)),
});

/** Refuses a record that recovery would not read: JSON makes a control character six bytes long. */
export function journalText(publication: Publication): string {
  const written = JSON.stringify({ schemaVersion: JOURNAL_VERSION, ...publication });
  // Measured in bytes, not characters, since the file is read back under a byte limit: `é` is one
  // character but two bytes in UTF-8.
  if (Buffer.byteLength(written) <= MAX_JOURNAL_BYTES) return written;
  throw pluginStorageTxError('storage_quota_exceeded', 'the transaction is larger than its journal may be');
}

/** Null for whatever this host can't have written for the plugin. */
export function parseJournal(written: string, pluginId: string): Publication | null {
  let value: unknown;
  try {
    value = JSON.parse(written);
  } catch {
    return null;
  }
  // The shape can't know which plugin is expected, so the id and the secret keys are compared
  // separately. A single foreign secret key rejects the whole record, not just that entry.
  if (!isJournal(value) || value.pluginId !== pluginId) return null;
  const { folder, ops, settings = [], secrets = [] } = value;
  const isOwn = secrets.every((operation) => isJournalSecretOp(operation, pluginId));
  return isOwn ? { pluginId, folder, ops, settings, secrets } : null;
}
