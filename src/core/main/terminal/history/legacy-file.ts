/** The JSON file in which earlier versions kept the history. */
import { chmodSync, existsSync, renameSync } from 'node:fs';
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import type { TerminalHistoryEntry } from '#contracts/shared/terminal/history.ts';
import { sanitizeHistory } from '#core/shared/terminal/history-list.ts';
import { TERMINAL_POLICY } from '#core/shared/terminal/policy.ts';
import { FILE_MODE } from '../integration/private-directory.ts';
import { readBoundedTextFile } from './history-files.ts';

export const LEGACY_FILE_VERSION = 1;

/**
 * An undefined text, another version and JSON that does not parse all end as an empty list, so the
 * caller cannot tell them from an empty history.
 */
export async function readLegacyHistory(file: string): Promise<TerminalHistoryEntry[]> {
  const text = await readBoundedTextFile(file, TERMINAL_POLICY.history.legacyBytes);
  if (text === undefined) return [];
  try {
    const stored: unknown = JSON.parse(text);
    return isPlainRecord(stored) && stored['version'] === LEGACY_FILE_VERSION ? sanitizeHistory(stored['entries']) : [];
  } catch {
    console.warn('[terminal-history] legacy JSON unreadable; archived without importing');
    return [];
  }
}

/**
 * For history.json, number 1 gives history.json.migrated and number 2 gives
 * history.json.migrated.2.
 */
export function terminalHistoryLegacyBackupFile(file: string, number = 1): string {
  return number === 1 ? `${file}.migrated` : `${file}.migrated.${number}`;
}

/** Puts the file aside under a free name: it may hold what was not imported. */
export function archiveLegacyHistory(file: string): void {
  if (!existsSync(file)) return;
  let number = 1;
  // A rename can replace a file that already has the name, so earlier backups are kept by counting
  // on to the first free number.
  while (existsSync(terminalHistoryLegacyBackupFile(file, number))) number += 1;
  const backup = terminalHistoryLegacyBackupFile(file, number);
  try {
    // The rename comes first: if the chmod fails, the file is already out of the way, and the
    // failure is only logged.
    renameSync(file, backup);
    chmodSync(backup, FILE_MODE);
  } catch (error) {
    console.error('[terminal-history] legacy JSON could not be archived:', error);
  }
}
