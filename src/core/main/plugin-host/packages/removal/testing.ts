/*
 * Makes the fixtures of removal tests and reads files back from disk. What `put` writes from an
 * object, `jsonOf` can parse again.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { PLUGIN_DOCUMENT_SCHEMA_VERSION } from '#contracts/plugin-api/views/documents/limits.ts';
import type { PluginDocumentRecoveryRecord } from '#contracts/plugin-api/views/documents/recovery.ts';
import { pluginViewInstallationTag } from '#contracts/plugin-api/views/ids.ts';
import { documentAddress } from '#contracts/plugin-api/views/testing.ts';

/** Of a new tab each time, in the windows without a project. */
export function recoveryRecord(
  installationId: string,
  text: string,
  changes: Partial<PluginDocumentRecoveryRecord> = {},
): PluginDocumentRecoveryRecord {
  // The installation id goes in as its tag, and `bytes` counts the text in UTF-8: 'select 1' gives
  // 8. `changes` is spread last and wins, but another text in it leaves `bytes` as counted from
  // `text`.
  return {
    schemaVersion: PLUGIN_DOCUMENT_SCHEMA_VERSION,
    ...documentAddress(),
    installationId: pluginViewInstallationTag(installationId),
    language: 'sql',
    dirtyMode: 'tracked',
    recovery: 'host-session',
    maxBytes: 4096,
    revision: 2,
    bytes: Buffer.byteLength(text),
    dirty: true,
    text,
    persistable: true,
    ...changes,
  };
}

/** Anything but a text is written as JSON. */
export function put(file: string, content: unknown): string {
  // Missing parent folders have to be made first, since writing a file doesn't make them.
  mkdirSync(path.dirname(file), { recursive: true });
  writeFileSync(file, typeof content === 'string' ? content : JSON.stringify(content));
  return file;
}

export function jsonOf(file: string): Record<string, unknown> {
  return JSON.parse(readFileSync(file, 'utf8')) as Record<string, unknown>;
}
