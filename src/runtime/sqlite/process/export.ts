import { closeSync, openSync, writeFileSync } from 'node:fs';
import type { DatabaseSync, SQLOutputValue } from 'node:sqlite';
import { SQLITE_LIMITS } from '#contracts/plugin-api/resources/host-requests.ts';
import {
  encoded,
  ident as quoted,
  prepareSqliteStatement,
  rowsOf,
  SqliteFailure,
  type SqliteParameters,
} from './statements.ts';

/** Rows are gathered to about this length before they are written. */
const PIECE_CHARS = 65_536;

/** Nothing at all stands for NULL, and two quotes for an empty text. */
function csvLine(cells: readonly SQLOutputValue[]): string {
  const texts = cells.map(encoded).map((cell) => {
    if (cell === null) return '';
    return quoted(typeof cell === 'object' ? JSON.stringify(cell) : String(cell));
  });
  return `${texts.join(',')}\r\n`;
}

/** An integer keeps all of its digits, and is a number. */
function jsonLine(cells: readonly SQLOutputValue[]): string {
  const texts = cells.map((cell) => (typeof cell === 'bigint' ? String(cell) : JSON.stringify(encoded(cell))));
  return `[${texts.join(',')}]`;
}

/** This process may not flush: the host does, when it publishes the file. It also removes what a failure leaves. */
export function exportSqlite(
  connection: DatabaseSync,
  sql: string,
  destination: string,
  format: 'csv' | 'json',
  parameters: SqliteParameters = [],
): { rows: number; bytes: number; format: string; fields: string[] } {
  const statement = prepareSqliteStatement(connection, sql);
  const fields = statement.columns().map(({ name }) => name);
  if (fields.length === 0) throw new SqliteFailure('sqlite_export_requires_rows');
  const file = openSync(destination, 'wx', 0o600);
  let [rows, bytes] = [0, 0];
  let piece = format === 'json' ? `${JSON.stringify({ fields }).slice(0, -1)},"rows":[` : csvLine(fields);
  const write = (): void => {
    bytes += Buffer.byteLength(piece);
    if (bytes > SQLITE_LIMITS.exportBytes) throw new SqliteFailure('sqlite_export_byte_limit');
    writeFileSync(file, piece);
    piece = '';
  };
  try {
    for (const row of rowsOf(statement, parameters)) {
      if (++rows > SQLITE_LIMITS.exportRows) throw new SqliteFailure('sqlite_export_row_limit');
      piece += format === 'json' ? `${rows > 1 ? ',' : ''}\n${jsonLine(row)}` : csvLine(row);
      if (piece.length >= PIECE_CHARS) write();
    }
    if (format === 'json') piece += '\n]}\n';
    write();
    return { rows, bytes, format, fields };
  } finally {
    closeSync(file);
  }
}
