import { closeSync, existsSync, openSync, readSync } from 'node:fs';
import { constants, DatabaseSync } from 'node:sqlite';
import { SQLITE_LIMITS, type SqliteInit, sqliteLogOf } from '#contracts/plugin-api/resources/host-requests.ts';
import {
  bound,
  encoded,
  prepareSqliteStatement,
  rowsOf,
  type SqliteCell,
  SqliteFailure,
  type SqliteParameters,
} from './statements.ts';

export interface SqliteQueryResult {
  readonly fields: readonly { readonly name: string; readonly declaredType: string }[];
  readonly rows: readonly SqliteCell[][];
  readonly rowCount: number;
  readonly command: 'SELECT' | 'EXECUTE';
  readonly truncated: boolean;
}

const { SQLITE_OK, SQLITE_DENY, SQLITE_ATTACH, SQLITE_PRAGMA, SQLITE_TRANSACTION, SQLITE_SAVEPOINT } = constants;
const READS = new Set([
  constants.SQLITE_SELECT,
  constants.SQLITE_READ,
  constants.SQLITE_FUNCTION,
  constants.SQLITE_RECURSIVE,
]);
/** Their argument names what to look at. */
const INSPECTING_PRAGMAS =
  /^(?:table_(?:x?info|list)|index_(?:x?info|list)|foreign_key_(?:list|check)|(?:integrity|quick)_check)$/;
/** They do something also without an argument. */
const ACTING_PRAGMAS = /^(?:wal_checkpoint|optimize|incremental_vacuum)$/;
/** They would lift our own guard, damage the file, or put files elsewhere. */
const GUARDED_PRAGMAS = /^(?:query_only|writable_schema|temp_store)$/;
/** They tell where files lie, or say where to put them. */
const LOCATING_PRAGMAS = /^(?:database_list|lock_proxy_file|\w+_directory)$/;

/**
 * Whether the database keeps a log beside it that nobody has begun. A connection that may only read would make the log's
 * files and leave them; one that may write takes them away as it closes.
 */
function hasTidyLog(file: string): boolean {
  const header = Buffer.alloc(20);
  const descriptor = openSync(file, 'r');
  try {
    readSync(descriptor, header, 0, header.length, 0);
  } finally {
    closeSync(descriptor);
  }
  return header[18] === 2 && !existsSync(sqliteLogOf(file));
}

/** One connection to one file, which no statement can get past. */
export class SqliteConnection {
  readonly database: DatabaseSync;
  readonly #readOnly: boolean;
  #administrative = false;
  #forceReadOnly = false;
  #preparing = false;
  #sawWrite = false;

  constructor({ file, readOnly, create }: SqliteInit) {
    if (!create && !existsSync(file)) throw new SqliteFailure('sqlite_not_found');
    this.#readOnly = readOnly;
    this.database = new DatabaseSync(file, {
      readOnly: readOnly && !hasTidyLog(file),
      timeout: SQLITE_LIMITS.busyMs,
      // The engine's memory is not the heap's: one call of a function could take all of the machine's.
      limits: { length: SQLITE_LIMITS.valueBytes },
    });
    if (readOnly) this.database.exec('PRAGMA query_only = 1');
    this.database.setAuthorizer((action, first, second) => this.#authorize(action, first ?? '', second));
  }

  /** Runs work that must change nothing, if `isForced`. */
  async guarded<Value>(isForced: boolean, work: () => Value | Promise<Value>): Promise<Value> {
    if (!isForced) return work();
    this.internal('PRAGMA query_only = 1');
    this.#forceReadOnly = true;
    try {
      return await work();
    } finally {
      this.#forceReadOnly = false;
      if (!this.#readOnly) this.internal('PRAGMA query_only = 0');
    }
  }

  /** A script of our own, which may do anything. */
  internal(sql: string): void {
    this.#administrative = true;
    try {
      this.database.exec(sql);
    } finally {
      this.#administrative = false;
    }
  }

  /** Whether a statement would change nothing. It is not run. */
  isReading(sql: string): boolean {
    this.#prepare(sql);
    return !this.#sawWrite;
  }

  query(sql: string, parameters: SqliteParameters = [], maxRows: number = SQLITE_LIMITS.rows): SqliteQueryResult {
    const statement = this.#prepare(sql);
    const fields = statement.columns().map(({ name, type }) => ({ name, declaredType: type ?? '' }));
    const rows: SqliteCell[][] = [];
    if (fields.length === 0) {
      const before = this.totalChanges();
      const { changes } = statement.run(...bound(parameters));
      // After a statement that changes no row, the engine still tells the count of the one before it.
      const rowCount = this.totalChanges() === before ? 0 : Number(changes);
      return { fields, rows, rowCount, command: 'EXECUTE', truncated: false };
    }
    let [bytes, truncated] = [0, false];
    for (const cells of rowsOf(statement, parameters)) {
      const row = cells.map(encoded);
      truncated = rows.length === maxRows;
      if (truncated) break;
      bytes += Buffer.byteLength(JSON.stringify(row));
      if (bytes > SQLITE_LIMITS.bytes) throw new SqliteFailure('sqlite_result_limit');
      rows.push(row);
    }
    return { fields, rows, rowCount: rows.length, command: 'SELECT', truncated };
  }

  records(sql: string, parameters?: SqliteParameters): Record<string, SqliteCell>[] {
    const { fields, rows } = this.query(sql, parameters);
    return rows.map((row) => Object.fromEntries(fields.map(({ name }, index) => [name, row[index]!])));
  }

  totalChanges(): unknown {
    return this.database.prepare('SELECT total_changes() AS total').get()?.['total'];
  }

  #prepare(sql: string) {
    this.#preparing = true;
    this.#sawWrite = false;
    try {
      return prepareSqliteStatement(this.database, sql);
    } finally {
      this.#preparing = false;
    }
  }

  /** Also asked while a statement runs: only then does VACUUM attach its file. */
  #authorize(action: number, first: string, second: string | null): number {
    if (this.#administrative || READS.has(action)) return SQLITE_OK;
    const pragma = action === SQLITE_PRAGMA ? first.toLowerCase() : undefined;
    if (pragma !== undefined) {
      if (LOCATING_PRAGMAS.test(pragma)) return SQLITE_DENY;
      const isReading = second === null ? !ACTING_PRAGMAS.test(pragma) : INSPECTING_PRAGMAS.test(pragma);
      if (isReading) return SQLITE_OK;
      if (GUARDED_PRAGMAS.test(pragma)) return SQLITE_DENY;
    }
    if (this.#preparing) this.#sawWrite = true;
    // A transaction has an id, and is begun and ended by request. VACUUM, as it runs, has one of its own.
    if (action === SQLITE_TRANSACTION || action === SQLITE_SAVEPOINT) return this.#preparing ? SQLITE_DENY : SQLITE_OK;
    if (action === SQLITE_ATTACH && (first !== '' || this.#preparing)) return SQLITE_DENY;
    // What writes rows or the schema is left to the engine, which answers that it is read-only.
    const isPastTheEngine = pragma !== undefined || action === SQLITE_ATTACH;
    return isPastTheEngine && (this.#readOnly || this.#forceReadOnly) ? SQLITE_DENY : SQLITE_OK;
  }
}
