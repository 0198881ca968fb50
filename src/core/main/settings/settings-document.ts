/*
 * Turns settings text into a record and back, and ties both to a versioned document on disk.
 * Reading accepts one JSON object and leaves the check of single values to others; writing keeps
 * to the same size limit as reading.
 */
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import { SETTINGS_VERSION } from '#core/shared/settings/defaults.ts';
import { MAX_SETTINGS_FILE_BYTES } from '#core/shared/settings/limits.ts';
import { VersionedDocumentStore } from '../filesystem/durable/versioned-document-store.ts';
import { fileError } from '../filesystem/file-errors.ts';

export type SettingsRecord = Readonly<Record<string, unknown>>;

/** The durable document behind one settings file. An older version is read as it is. */
export function settingsDocument(file: string, beforePublish?: () => void): VersionedDocumentStore<SettingsRecord> {
  // The version and the value are both taken from the same text, so the last result is kept to
  // parse it once. A text that fails to parse isn't kept.
  let last: { readonly text: string; readonly record: SettingsRecord } | undefined;
  const parse = (text: string): SettingsRecord => {
    last = last?.text === text ? last : { text, record: parseSettingsText(text) };
    return last.record;
  };
  return new VersionedDocumentStore({
    file,
    maxBytes: MAX_SETTINGS_FILE_BYTES,
    schema: { version: SETTINGS_VERSION, storedVersion: (text) => storedVersion(parse(text)), parse },
    ...(beforePublish ? { beforePublish } : {}),
  });
}

/** Throws for a text that is no settings file. */
export function parseSettingsText(text: string): SettingsRecord {
  const value: unknown = JSON.parse(text);
  if (!isPlainRecord(value)) throw new SyntaxError('Settings must be one JSON object');
  return value;
}

function storedVersion({ version }: SettingsRecord): number | null {
  // A version such as "2" is a string and counts as none.
  return typeof version === 'number' ? version : null;
}

export function serializeSettingsFile(value: SettingsRecord): string {
  const text = JSON.stringify(value, null, 2) as string | undefined;
  // The limit is in bytes, not characters: "é" takes two.
  if (text === undefined || Buffer.byteLength(text) > MAX_SETTINGS_FILE_BYTES) {
    throw fileError('EFBIG', `Settings file exceeds ${MAX_SETTINGS_FILE_BYTES} bytes`);
  }
  return text;
}
