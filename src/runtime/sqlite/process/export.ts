import { closeSync, openSync, writeFileSync } from 'node:fs';
import type { DatabaseSync } from 'node:sqlite';
import { SQLITE_LIMITS } from '#contracts/plugin-api/resources/host-requests.ts';
import {
  ident as quoted,
  prepareSqliteStatement,
  rowsOf,
  type SqliteCell,
  SqliteFailure,
  type SqliteParameters,
} from './statements.ts';

/** Rows are gathered to about this length before they are written. */
const PIECE_CHARS = 65_536;

function csvLine(cells: readonly SqliteCell[]): string {
  const texts = cells.map((cell) => (typeof cell === 'object' ? cell && JSON.stringify(cell) : String(cell)));
  return `${texts.map((text) => quoted(text ?? '')).join(',')}\r\n`;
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
      piece += format === 'json' ? `${rows > 1 ? ',' : ''}\n${JSON.stringify(row)}` : csvLine(row);
      if (piece.length >= PIECE_CHARS) write();
    }
    if (format === 'json') piece += '\n]}\n';
    write();
    return { rows, bytes, format, fields };
  } finally {
    closeSync(file);
  }
}
