/*
 * Keeps the commands run in terminals in SQLite, and publishes the list, one entry for each
 * command, when it changes. The first call that needs the database opens it, starts the polling
 * for other processes' writes and begins a one-time import in the background. Recording, a new
 * retention and foreign writes go through `#change`, which prunes in the same transaction and then
 * publishes; clearing and importing have transactions of their own. Once disposed, the store can't
 * be opened again.
 */
import { existsSync } from 'node:fs';
import type { DatabaseSync } from 'node:sqlite';
import {
  TERMINAL_HISTORY_RETENTION_OPTIONS,
  type TerminalHistoryEntry,
  type TerminalHistoryRun,
} from '#contracts/shared/terminal/history.ts';
import { DAY_MS, storableRun, trim } from '#core/shared/terminal/history-list.ts';
import { TERMINAL_POLICY } from '#core/shared/terminal/policy.ts';
import type { Environment } from '../../platform/process/environment.ts';
import { openHistoryDatabase, pragma, writeTransaction } from './history-database.ts';
import { readTerminalHistoryTail, shellHistorySources } from './history-files.ts';
import { archiveLegacyHistory, readLegacyHistory } from './legacy-file.ts';
import { importFromShells } from './shell-import.ts';

export interface TerminalHistoryPlaces {
  readonly databaseFile: string;
  readonly legacyFile?: string;
  readonly homeDir: string;
  readonly environment?: Environment;
}

export interface TerminalHistoryStoreOptions extends TerminalHistoryPlaces {
  /** Gets the whole list after every change, whichever process made it. */
  readonly publish: (entries: TerminalHistoryEntry[]) => void;
  readonly now?: () => number;
  readonly discoverSources?: typeof shellHistorySources;
  readonly readTail?: typeof readTerminalHistoryTail;
  /** 0 for no look at what other processes do. */
  readonly externalPollMs?: number;
}

type RunSource = 'runtime' | 'legacy-json' | 'shell-import';

/** There once the history was seeded or cleared: nothing is imported after that. */
const MIGRATION_MARKER = 'seeded-at';

const limits = TERMINAL_POLICY.history;

/**
 * The count sums all runs of a command, while folder, exit code and time come from its newest run,
 * with the higher id winning a tie. Runs at 5 in /a and at 9 in /b give one row: count 2, /b, 9.
 * Rows come oldest first.
 */
const NEWEST_OF_EACH_COMMAND = `
  SELECT command, cwd, exit_code AS exitCode, at, count FROM (
    SELECT SUM(occurrences) AS count,
      (SELECT id FROM terminal_runs WHERE command = runs.command ORDER BY at DESC, id DESC LIMIT 1) AS newest
    FROM terminal_runs AS runs GROUP BY command
  ) JOIN terminal_runs ON id = newest ORDER BY at, id`;

/**
 * The stored commands, in a database that several processes may share. Every call blocks, on another's lock for
 * seconds: the host reaches it through `TerminalHistoryThread` only.
 */
export class TerminalHistoryStore {
  readonly #options: TerminalHistoryStoreOptions;
  readonly #environment: Environment;
  readonly #now: () => number;
  #database: DatabaseSync | undefined;
  #disposed = false;
  /**
   * At 0, age deletes nothing and only the cap on stored runs applies.
   */
  #retentionDays = 0;
  #dataVersion = 0;
  #poll: NodeJS.Timeout | undefined;
  #seeding: Promise<void> | undefined;

  constructor(options: TerminalHistoryStoreOptions) {
    this.#options = options;
    // A copy, so later changes to the process's environment don't affect the import.
    this.#environment = { ...(options.environment ?? process.env) };
    this.#now = options.now ?? Date.now;
  }

  list(): TerminalHistoryEntry[] {
    return this.#project(this.#ensureDatabase());
  }

  record(run: TerminalHistoryRun): void {
    const kept = storableRun(run);
    // Leaves before the database is opened, so a run that isn't kept costs no lock and no
    // publishing.
    if (!kept) return;
    const database = this.#ensureDatabase();
    this.#change(database, () => insert(database, [{ ...kept, at: this.#now(), count: 1 }], 'runtime'));
  }

  /** Answers how many runs were deleted. None of them stays in any of the database's files. */
  clear(): number {
    if (this.#disposed) return 0;
    const database = this.#ensureDatabase();
    const removed = writeTransaction(database, () => {
      // Marked in the same transaction as the deletion: an import still reading its files then
      // finds the marker and can't bring old commands back.
      this.#markSeeded(database);
      return Number(database.prepare('DELETE FROM terminal_runs').run().changes);
    });
    // Published before the checkpoint, because the runs are gone from the list even if the next
    // step throws.
    this.#options.publish([]);
    // Deleted text can linger in the write-ahead log until this empties it. Another connection in
    // use can prevent that; a repeated call then deletes 0 runs but tries the checkpoint again.
    if (database.prepare('PRAGMA wal_checkpoint(TRUNCATE)').get()?.['busy'] !== 0) {
      throw new Error('Terminal history is cleared, but another process still holds its log; clear it again');
    }
    return removed;
  }

  setRetentionDays(days: number): void {
    if (!TERMINAL_HISTORY_RETENTION_OPTIONS.includes(days)) {
      throw new RangeError(`Unsupported terminal history retention: ${days}`);
    }
    if (days === this.#retentionDays) return;
    // Stored before the database is opened or changed, so the pruning that follows already uses
    // the new span.
    this.#retentionDays = days;
    if (!this.#disposed) this.#change(this.#ensureDatabase());
  }

  /** Lets a seeding finish; all else is on disk when its call returns. */
  async flush(): Promise<void> {
    // Undefined if the database was never opened. It doesn't reject, since a failed import is
    // caught and logged.
    await this.#seeding;
  }

  dispose(): void {
    // Set first, so that an import still waiting for its files stops before it touches the closed
    // database.
    this.#disposed = true;
    clearInterval(this.#poll);
    this.#database?.close();
    this.#database = undefined;
  }

  #ensureDatabase(): DatabaseSync {
    if (this.#disposed) throw new Error('Terminal history is closed');
    if (this.#database) return this.#database;
    const { databaseFile, externalPollMs = limits.externalPollMs } = this.#options;
    const database = openHistoryDatabase(databaseFile);
    this.#database = database;
    this.#dataVersion = pragma(database, 'data_version');
    // Without `unref` the polling would keep the process alive.
    if (externalPollMs > 0) this.#poll = setInterval(() => this.#followOthers(database), externalPollMs).unref();
    // Not awaited: the caller gets the database at once, and imported commands follow with a later
    // publishing.
    this.#seeding = this.#migrateOnce(database).catch((error: unknown) =>
      console.error('[terminal-history] initial import failed:', error),
    );
    return database;
  }

  async #migrateOnce(database: DatabaseSync): Promise<void> {
    // Spares later openings the reading of the source files. The marker is tested again under the
    // write lock, as this check holds for the moment only.
    if (database.prepare('SELECT 1 FROM terminal_metadata WHERE key = ?').get(MIGRATION_MARKER)) return;
    const { legacyFile } = this.#options;
    const legacy = legacyFile !== undefined && existsSync(legacyFile) ? legacyFile : undefined;
    const seed = await this.#migrationSeed(legacy);
    if (this.#disposed) return;
    const isSeeded = writeTransaction(database, () => {
      // Another process, or a clearing, may have come first.
      if (!this.#markSeeded(database)) return false;
      insert(database, seed, legacy === undefined ? 'shell-import' : 'legacy-json');
      this.#prune(database);
      return true;
    });
    // Comes after the commit, so a failed transaction leaves the file for another try. It also
    // runs when another process was first to seed.
    if (legacy !== undefined) archiveLegacyHistory(legacy);
    if (isSeeded && seed.length > 0) this.#options.publish(this.#project(database));
  }

  #migrationSeed(legacyFile: string | undefined): Promise<TerminalHistoryEntry[]> {
    if (legacyFile !== undefined) return readLegacyHistory(legacyFile);
    const { homeDir, discoverSources = shellHistorySources, readTail = readTerminalHistoryTail } = this.#options;
    return importFromShells(discoverSources(this.#environment, homeDir), readTail);
  }

  /** False when the marker was there already. */
  #markSeeded(database: DatabaseSync): boolean {
    const marking = database.prepare('INSERT OR IGNORE INTO terminal_metadata (key, value) VALUES (?, ?)');
    return marking.run(MIGRATION_MARKER, String(this.#now())).changes > 0;
  }

  #followOthers(database: DatabaseSync): void {
    try {
      // SQLite changes this number for commits of other connections, not for those of this one, so
      // the store's own writes cause no refresh.
      const version = pragma(database, 'data_version');
      if (version === this.#dataVersion) return;
      this.#change(database);
      // Kept only after success, so a refresh that failed on a lock is tried again at the next
      // poll. A foreign write after the reading above shows up as yet another version.
      this.#dataVersion = version;
    } catch (error) {
      console.error('[terminal-history] external update refresh failed:', error);
    }
  }

  /**
   * Without `work` it still prunes and publishes, which is what a new retention or a foreign write
   * needs.
   */
  #change(database: DatabaseSync, work?: () => void): void {
    writeTransaction(database, () => {
      work?.();
      this.#prune(database);
    });
    this.#options.publish(this.#project(database));
  }

  #prune(database: DatabaseSync): void {
    if (this.#retentionDays > 0) {
      // With 30 days kept and the clock at day 31, runs before day 1 go, and one exactly at day 1
      // stays.
      database.prepare('DELETE FROM terminal_runs WHERE at < ?').run(this.#now() - this.#retentionDays * DAY_MS);
    }
    // SQLite takes an OFFSET only after a LIMIT, and -1 means no limit. The newest rows up to the
    // cap are skipped, and the rest are deleted.
    const beyondCap = 'SELECT id FROM terminal_runs ORDER BY at DESC, id DESC LIMIT -1 OFFSET ?';
    database.prepare(`DELETE FROM terminal_runs WHERE id IN (${beyondCap})`).run(limits.storedRuns);
  }

  #project(database: DatabaseSync): TerminalHistoryEntry[] {
    const rows = database.prepare(NEWEST_OF_EACH_COMMAND).all() as unknown as TerminalHistoryEntry[];
    // Rows have no prototype.
    return trim(rows, this.#now()).map((row) => ({ ...row }));
  }
}

function insert(database: DatabaseSync, entries: readonly TerminalHistoryEntry[], source: RunSource): void {
  const statement = database.prepare(
    'INSERT INTO terminal_runs (command, cwd, exit_code, at, occurrences, source) VALUES (?, ?, ?, ?, ?, ?)',
  );
  for (const { command, cwd, exitCode, at, count } of entries) {
    const time = Math.trunc(at);
    // A time that is no number, infinite or beyond the safe integers is stored as 0, which makes
    // it the oldest; 5.7 is stored as 5.
    statement.run(command, cwd, exitCode, Number.isSafeInteger(time) ? time : 0, count, source);
  }
}
