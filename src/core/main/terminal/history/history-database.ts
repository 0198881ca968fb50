import { chmodSync, existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { TERMINAL_POLICY } from '#core/shared/terminal/policy.ts';
import { FILE_MODE } from '../integration/private-directory.ts';

export const TERMINAL_HISTORY_SCHEMA_VERSION = 1;

const SCHEMA = `
  CREATE TABLE IF NOT EXISTS terminal_metadata (key TEXT PRIMARY KEY, value TEXT NOT NULL) STRICT;
  CREATE TABLE IF NOT EXISTS terminal_runs (
    id INTEGER PRIMARY KEY,
    command TEXT NOT NULL,
    cwd TEXT NOT NULL,
    exit_code INTEGER,
    at INTEGER NOT NULL,
    occurrences INTEGER NOT NULL DEFAULT 1 CHECK (occurrences > 0),
    source TEXT NOT NULL CHECK (source IN ('runtime', 'legacy-json', 'shell-import'))
  ) STRICT;
  CREATE INDEX IF NOT EXISTS terminal_runs_at ON terminal_runs (at, id);
  CREATE INDEX IF NOT EXISTS terminal_runs_command ON terminal_runs (command, at DESC, id DESC);
  PRAGMA user_version = ${TERMINAL_HISTORY_SCHEMA_VERSION};`;

export function pragma(database: DatabaseSync, name: 'user_version' | 'data_version'): number {
  return Number(database.prepare(`PRAGMA ${name}`).get()?.[name]);
}

/** Takes the lock for writing first, so that what the work reads stays true until its end. */
export function writeTransaction<T>(database: DatabaseSync, work: () => T): T {
  database.exec('BEGIN IMMEDIATE');
  try {
    const result = work();
    database.exec('COMMIT');
    return result;
  } catch (error) {
    // SQLite ends the transaction by itself on some errors; a second rollback would throw and hide
    // the first error.
    if (database.isTransaction) database.exec('ROLLBACK');
    throw error;
  }
}

function makePrivate(file: string): void {
  try {
    chmodSync(file, FILE_MODE);
  } catch {
    // It is not there, or its file system knows no modes.
  }
}

/** Opens the history's file, which only its owner can read. One of a newer version is left as it is. */
export function openHistoryDatabase(file: string): DatabaseSync {
  mkdirSync(dirname(file), { recursive: true });
  // Created with its mode from the start, so it is at no moment open to others. The `a` flag keeps
  // the content if another process creates it in between.
  if (!existsSync(file)) writeFileSync(file, '', { flag: 'a', mode: FILE_MODE });
  makePrivate(file);
  const database = new DatabaseSync(file);
  try {
    // Comes first, so that the statements below wait for another process's lock instead of failing
    // at once.
    database.exec(`PRAGMA busy_timeout = ${TERMINAL_POLICY.history.busyTimeoutMs}`);
    const found = pragma(database, 'user_version');
    if (found > TERMINAL_HISTORY_SCHEMA_VERSION) {
      throw new Error(`Terminal history schema ${found} is newer than supported ${TERMINAL_HISTORY_SCHEMA_VERSION}`);
    }
    database.exec('PRAGMA journal_mode = WAL; PRAGMA synchronous = FULL; PRAGMA secure_delete = ON');
    if (found < TERMINAL_HISTORY_SCHEMA_VERSION) writeTransaction(database, () => database.exec(SCHEMA));
  } catch (error) {
    database.close();
    throw error;
  }
  // SQLite creates these two once the journal is in WAL mode, so they are handled only now.
  for (const companion of ['-wal', '-shm']) makePrivate(file + companion);
  return database;
}
