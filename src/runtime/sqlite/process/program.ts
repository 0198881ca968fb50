/*
 * Serves the requests for one database file in order of arrival and answers each under its own id.
 * The connection opens with the first request that is not a close, and later requests share it
 * until a close drops it. Before any work, a request is checked against the open transaction and
 * judged on whether it may write; the work then runs under the connection's guard. Errors leave
 * only as short codes.
 */
import { statSync } from 'node:fs';
import { backup } from 'node:sqlite';
import type { SqliteAnswer, SqliteInit, SqliteWorkerRequest } from '#contracts/plugin-api/resources/host-requests.ts';
import { SqliteConnection } from './connection.ts';
import { exportSqlite } from './export.ts';
import { ident, SqliteFailure } from './statements.ts';

const ENGINE_CODES = new Map([
  [5, 'sqlite_busy'],
  [6, 'sqlite_busy'],
  [8, 'sqlite_read_only'],
  [18, 'sqlite_result_limit'],
  [19, 'sqlite_constraint'],
  [23, 'sqlite_operation_denied'],
]);
const MAY_WRITE = new Set(['create', 'query', 'transaction', 'transactionControl']);
const STATISTICS = ['page_count', 'page_size', 'freelist_count', 'journal_mode', 'encoding', 'user_version'];

/** The engine's own text may name the file. */
function codeOf(error: unknown): string {
  if (error instanceof SqliteFailure) return error.code;
  // The low byte of an extended code is its primary code: 2067 & 0xff is 19, so it becomes
  // sqlite_constraint. An error without a number gives NaN, which the mask turns into 0, and so
  // the general code.
  return ENGINE_CODES.get(Number((error as { errcode?: unknown } | null)?.errcode) & 0xff) ?? 'sqlite_query_failed';
}

/**
 * Only undefined counts as missing. An empty text passes and is left to the engine.
 */
function required<Value>(value: Value | undefined): Value {
  if (value === undefined) throw new SqliteFailure('sqlite_request_incomplete');
  return value;
}

function objectOf(connection: SqliteConnection, name: string | undefined) {
  const [found] = connection.records('SELECT type, name, sql FROM sqlite_schema WHERE name = ?', [required(name)]);
  if (!found) throw new SqliteFailure('sqlite_object_unknown');
  return found;
}

function describe(connection: SqliteConnection, name: string | undefined): object {
  const { type } = objectOf(connection, name);
  const inspect = (pragma: string) => connection.records(`PRAGMA ${pragma}(${ident(name!)})`);
  return {
    name,
    type,
    columns: inspect('table_xinfo'),
    indexes: inspect('index_list'),
    foreignKeys: inspect('foreign_key_list'),
  };
}

/** All of the statements or none, also inside an open transaction. */
function transact(connection: SqliteConnection, statements: NonNullable<SqliteWorkerRequest['statements']>): object {
  // SQLite refuses a BEGIN inside a transaction, so a batch there uses a savepoint and can fail
  // without undoing the earlier work.
  const isNested = connection.database.isTransaction;
  connection.internal(isNested ? 'SAVEPOINT batch' : 'BEGIN');
  try {
    const rowCounts = statements.map(({ text, values, expectRows }) => {
      const { rowCount, truncated } = connection.query(text, values);
      // A truncated result counts only the rows that were kept, so it can't prove the expected
      // number, even when the two are equal.
      if (expectRows !== undefined && (truncated || rowCount !== expectRows))
        throw new SqliteFailure('sqlite_row_count_mismatch');
      return rowCount;
    });
    connection.internal(isNested ? 'RELEASE batch' : 'COMMIT');
    return { rowCounts };
  } catch (error) {
    // Some failures make the engine roll back by itself. A second ROLLBACK would then throw and
    // hide the first error. ROLLBACK TO keeps its savepoint, hence the RELEASE after it.
    if (connection.database.isTransaction)
      connection.internal(isNested ? 'ROLLBACK TO batch; RELEASE batch' : 'ROLLBACK');
    throw error;
  }
}

/** Answers the function that takes each request. They are served strictly one after another. */
export function startSqliteProgram(
  init: SqliteInit,
  answer: (message: SqliteAnswer) => void,
): (id: number, request: SqliteWorkerRequest) => void {
  let held: SqliteConnection | undefined;
  let transactionId: string | undefined;
  let chain = Promise.resolve();

  function control(connection: SqliteConnection, request: SqliteWorkerRequest): null {
    const [id, action] = [required(request.transactionId), required(request.action)];
    // The id changes only once the engine has accepted the action. If a commit throws, the
    // transaction keeps its id and can still be named.
    connection.internal(action.toUpperCase());
    transactionId = action === 'begin' ? id : undefined;
    return null;
  }

  async function operate(connection: SqliteConnection, request: SqliteWorkerRequest): Promise<unknown> {
    const { sql, params, object, destination } = request;
    switch (request.operation) {
      case 'create':
        // An empty file is no database yet to other programs.
        if (statSync(init.file).size === 0) connection.internal('PRAGMA user_version = 0');
        return operate(connection, { ...request, operation: 'open' });
      case 'open':
        return connection.records('SELECT sqlite_version() AS version, count(*) AS objects FROM sqlite_schema')[0];
      case 'query':
        return connection.query(required(sql), params, request.maxRows);
      case 'objects':
        return connection.records(`SELECT type, name, tbl_name AS "table" FROM sqlite_schema ORDER BY type, name`);
      case 'describe':
        return describe(connection, object);
      case 'source':
        return objectOf(connection, object);
      case 'stats': {
        const facts = STATISTICS.map((name) => [name, connection.query(`PRAGMA ${name}`).rows[0]?.[0] ?? null]);
        const rows =
          object === undefined ? null : connection.query(`SELECT count(*) FROM ${ident(object)}`).rows[0]![0];
        return { ...Object.fromEntries(facts), rows };
      }
      case 'explain':
        // The first check only prepares the statement, and the second runs its plan, so the
        // statement itself is never executed.
        return {
          readOnly: connection.isReading(required(sql)),
          ...connection.query(`EXPLAIN QUERY PLAN ${sql}`, params),
        };
      case 'transaction':
        return transact(connection, required(request.statements));
      case 'transactionControl':
        return control(connection, request);
      case 'export':
        return exportSqlite(connection.database, required(sql), required(destination), request.format ?? 'csv', params);
      case 'backup':
        // The size is read after the awaited copy has ended. The guard waits for it too, so the
        // connection stays read-only until then.
        return { pages: await backup(connection.database, required(destination)), bytes: statSync(destination!).size };
      // A close is handled before it gets here. A cancel stops nothing: it is answered when its
      // turn comes.
      case 'close':
      case 'cancel':
        return null;
    }
  }

  async function serve(request: SqliteWorkerRequest): Promise<unknown> {
    const { operation, action, readOnly, forceReadOnly = false } = request;
    if (operation === 'close') {
      held?.database.close();
      held = undefined;
      return null;
    }
    const connection = (held ??= new SqliteConnection(init));
    // The engine ends a transaction by itself after some failures: later statements must not run outside it.
    if (!connection.database.isTransaction) transactionId = undefined;
    // A begin brings a new id, which can't match yet, so it counts as naming none.
    const named = operation === 'transactionControl' && action === 'begin' ? undefined : request.transactionId;
    if (named !== undefined && named !== transactionId) throw new SqliteFailure('sqlite_transaction_unknown');
    const isForced = readOnly || forceReadOnly || !MAY_WRITE.has(operation);
    // While a transaction is open, a request without its id may still read: "objects" is served,
    // but a "query" that isn't marked read-only gets sqlite_transaction_open. A backup is refused
    // as well, though it is forced to read.
    const wouldInterfere = !isForced || operation === 'transactionControl' || operation === 'backup';
    if (transactionId !== undefined && named === undefined && wouldInterfere)
      throw new SqliteFailure('sqlite_transaction_open');
    return connection.guarded(isForced, () => operate(connection, request));
  }

  return (id, request) => {
    // Each request waits for the one before it, including its asynchronous work. A failure becomes
    // an answer here, so the next request still runs.
    chain = chain
      .then(() => serve(request))
      .then(
        (value) => answer({ id, ok: true, value }),
        (error: unknown) => answer({ id, ok: false, code: codeOf(error) }),
      );
  };
}
