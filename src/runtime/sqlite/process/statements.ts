import type { DatabaseSync, SQLInputValue, SQLOutputValue, StatementSync } from 'node:sqlite';
import type { SqliteRequest } from '#contracts/plugin-api/resources/host-requests.ts';

export type SqliteCell = string | number | null | { readonly __binary: string };
export type SqliteParameters = NonNullable<SqliteRequest['params']>;

export class SqliteFailure extends Error {
  readonly code: string;

  constructor(code: `sqlite_${string}`) {
    super(code);
    this.code = code;
  }
}

/** Whitespace, semicolons and comments, one at a time. */
const NOTHING = /[\s;]+|--[^\n]*|\/\*[^]*?(?:\*\/|$)/gy;

/** The engine itself ignores whatever follows the first statement. */
export function prepareSqliteStatement(connection: DatabaseSync, sql: string): StatementSync {
  if (sql.replace(NOTHING, '') === '') throw new SqliteFailure('sqlite_single_statement_required');
  const statement = connection.prepare(sql);
  if (sql.slice(statement.sourceSQL.length).replace(NOTHING, '') !== '') {
    throw new SqliteFailure('sqlite_single_statement_required');
  }
  statement.setReadBigInts(true);
  statement.setReturnArrays(true);
  return statement;
}

/** A number would be bound as a real: 5 would be stored as the text "5.0". */
export function bound(parameters: SqliteParameters): SQLInputValue[] {
  return parameters.map((value) =>
    typeof value === 'boolean' || Number.isSafeInteger(value) ? BigInt(value as boolean | number) : value,
  );
}

/** Integers become their exact decimal text. */
export function encoded(value: SQLOutputValue): SqliteCell {
  if (typeof value === 'bigint') return String(value);
  if (value === Infinity || value === -Infinity) return value > 0 ? 'Inf' : '-Inf';
  return value instanceof Uint8Array ? { __binary: Buffer.from(value).toString('base64') } : value;
}

/** One row at a time, with integers of any size. */
export function rowsOf(statement: StatementSync, parameters: SqliteParameters): Iterable<SQLOutputValue[]> {
  return statement.iterate(...bound(parameters)) as Iterable<unknown> as Iterable<SQLOutputValue[]>;
}

export function ident(name: string): string {
  return `"${name.replaceAll('"', '""')}"`;
}
