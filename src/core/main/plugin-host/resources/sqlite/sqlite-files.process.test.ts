/*
 * Runs the plugin SQLite service against real database files, with the engine bundled once and
 * started in real child processes. Each test gets its own folder, staging folder, test clock and
 * service, and sends requests through a helper that fills in a default connection and operation.
 * Results are cross-checked from outside with the sqlite3 program, with directory listings and
 * with raw file bytes. Together the tests cover value encoding, refusals, transactions, exports,
 * write-ahead logs, deadlines and read-only requests.
 */
import { execFileSync } from 'node:child_process';
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { build } from 'esbuild';
import { beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { SQLITE_LIMITS, type SqliteRequest } from '#contracts/plugin-api/resources/host-requests.ts';
import { createTestClock } from '#core/shared/lifecycle/testing.ts';
import { FakeShell } from '#shell/fake/fake-shell.ts';
import { makeFolder, makeProject } from '#test/driver/fixture.ts';
import { program } from '#test/program.ts';
import { refusalOf } from '../testing.ts';
import { PluginSqliteFiles } from './sqlite-files.ts';

// Real processes and real files are slow compared with unit tests, hence the generous limit.
vi.setConfig({ testTimeout: 60_000 });
const script = join(makeFolder(), 'sqlite.mjs');
/**
 * The recursion has no end condition, so the count never returns and the engine stays busy until
 * its process is killed.
 */
const ENDLESS = 'WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n) SELECT count(*) FROM n';
const actor = {
  pluginId: 'p',
  installationId: 'i',
  ownerId: 'w',
  signal: new AbortController().signal,
  assertCurrent() {},
};

// The child process needs a script file to run, so the TypeScript entry is bundled before the
// first test.
beforeAll(async () => {
  await build({
    entryPoints: ['src/runtime/sqlite/process/main.ts'],
    outfile: script,
    bundle: true,
    platform: 'node',
    format: 'esm',
  });
});

function setUp() {
  const [folder, stagingRoot, clock, shell] = [makeProject(), makeProject(), createTestClock(), new FakeShell()];
  // Opens the file in a separate program, so it sees only what has really been committed to disk.
  const sqlite3 = (name: string, sql: string): string =>
    execFileSync(program('sqlite3'), [join(folder, name), sql], { encoding: 'utf8' }).trim();
  // Three rows that the later expectations rely on: a name with a quote in it, a NULL, and `c`,
  // which the UNIQUE column lets in only once.
  sqlite3(
    'a.db',
    `CREATE TABLE t (id INTEGER PRIMARY KEY, name TEXT UNIQUE); INSERT INTO t VALUES (1, 'a"b'), (2, NULL), (3, 'c')`,
  );
  const databases = new PluginSqliteFiles(
    {
      resourceLocation: (_actor, _root, name) => ({
        path: join(folder, name),
        // Every path is accepted as it is, so a refusal in these tests doesn't come from this
        // authorization.
        authorize: (path) => path,
        control: actor,
        beforeMutation() {},
      }),
    },
    { fork: (...values) => shell.fork(...values), script, stagingRoot, clock },
  );
  // Ends all processes that a test leaves running, also when the test failed.
  onTestFinished(() => databases.forget(() => true));
  // The request is spread last, so a test can override any default, including the connection.
  const ask = (request: Partial<SqliteRequest>, name = 'a.db'): Promise<any> =>
    databases.call(actor, { handle: 'h', revision: 'r' }, name, {
      connId: 'c',
      operation: 'query',
      readOnly: false,
      ...request,
    });
  return {
    folder,
    stagingRoot,
    clock,
    databases,
    sqlite3,
    ask,
    // group_concat leaves out NULL, so the untouched table reads `a"b,c` although it has three
    // rows.
    names: () => sqlite3('a.db', 'SELECT group_concat(name) FROM t'),
  };
}

test('values cross exactly, and results keep to their caps', async () => {
  const { ask } = setUp();
  // The first number is 2^53 + 1, which a JavaScript number can't hold, so it must come back as
  // text. 7 / 2 gives 3 only if the parameter is bound as an integer; as a real it would give 3.5.
  // Likewise the cast gives `5` and not `5.0`.
  const sql = `SELECT 9007199254740993, 1.5, x'00ff', 1e999, 7 / ?, CAST(? AS TEXT), ? ; -- 'é'`;
  expect((await ask({ sql, params: [2, 5, true] })).rows).toEqual([
    ['9007199254740993', 1.5, { __binary: 'AP8=' }, 'Inf', '3', '5', '1'],
  ]);
  expect(await ask({ sql: 'SELECT id FROM t', maxRows: 2 })).toMatchObject({
    fields: [{ name: 'id', declaredType: 'INTEGER' }],
    rowCount: 2,
    truncated: true,
  });
  // The table has exactly three rows, so reaching the cap without going past it doesn't count as
  // truncated.
  expect(await ask({ sql: 'SELECT id FROM t', maxRows: 3 })).toMatchObject({ truncated: false });
  expect(await ask({ sql: 'UPDATE t SET name = name' })).toMatchObject({ command: 'EXECUTE', rowCount: 3 });
  // SQLite keeps its change count from the last INSERT, UPDATE or DELETE. The 0 shows that the 3
  // of the update before isn't reported again.
  expect(await ask({ sql: 'CREATE TABLE u (a)' })).toMatchObject({ rowCount: 0 });
  expect(await ask({ sql: `SELECT value FROM json_each('[1]')`, readOnly: true })).toMatchObject({ rows: [['1']] });
  expect(await ask({ sql: 'VACUUM' })).toMatchObject({ command: 'EXECUTE' });
  expect(await ask({ operation: 'describe', object: 't' })).toMatchObject({
    columns: [{ name: 'id' }, { name: 'name' }],
    indexes: [{ unique: '1' }],
  });
  expect(await ask({ operation: 'stats', object: 't' })).toMatchObject({ rows: '3', journal_mode: 'delete' });
  expect(await ask({ operation: 'explain', sql: 'DELETE FROM t WHERE id = 1' })).toMatchObject({
    readOnly: false,
    rowCount: 1,
  });
});

test('SQL reaches no other file, and what may only read changes nothing', async () => {
  const { ask, folder, names } = setUp();
  const other = join(folder, 'other.db');
  await ask({ operation: 'open' });
  const refusals: (readonly [Partial<SqliteRequest>, string])[] = [
    [{ sql: 'SELECT 1; DELETE FROM t' }, 'sqlite_single_statement_required'],
    [{ sql: `ATTACH '${other}' AS other` }, 'sqlite_operation_denied'],
    [{ sql: 'ATTACH ? AS other', params: [other] }, 'sqlite_operation_denied'],
    [{ sql: `VACUUM INTO '${other}'` }, 'sqlite_operation_denied'],
    [{ sql: 'PRAGMA Writable_Schema = 1' }, 'sqlite_operation_denied'],
    ...[
      'PRAGMA database_list',
      'PRAGMA main.Database_List',
      'PRAGMA temp_store_directory',
      'PRAGMA lock_proxy_file',
    ].map((sql) => [{ sql }, 'sqlite_operation_denied'] as const),
    [{ sql: 'SELECT file FROM pragma_database_list' }, 'sqlite_operation_denied'],
    [
      { operation: 'export', sql: 'SELECT * FROM pragma_database_list', backupPath: 'a.csv' },
      'sqlite_operation_denied',
    ],
    [{ operation: 'explain', sql: 'PRAGMA database_list' }, 'sqlite_operation_denied'],
    [{ sql: 'BEGIN' }, 'sqlite_operation_denied'],
    [{ sql: 'DELETE FROM t', readOnly: true }, 'sqlite_read_only'],
    [{ sql: 'PRAGMA query_only = 0', forceReadOnly: true }, 'sqlite_operation_denied'],
    [{ sql: 'PRAGMA journal_mode = wal', forceReadOnly: true }, 'sqlite_operation_denied'],
    [{ operation: 'export', sql: 'DELETE FROM t RETURNING id', backupPath: 'other.db' }, 'sqlite_read_only'],
    [{ sql: `INSERT INTO t VALUES (4, 'c')` }, 'sqlite_constraint'],
    [{ sql: 'SELECT randomblob(600000000)' }, 'sqlite_result_limit'],
    [{ sql: 'SELECT hex(randomblob(1000000)) FROM t' }, 'sqlite_result_limit'],
    [{ operation: 'transaction', statements: [{ text: 'DELETE FROM t', expectRows: 1 }] }, 'sqlite_row_count_mismatch'],
    [{ sql: 'DELETE FROM t', transactionId: 'gone' }, 'sqlite_transaction_unknown'],
  ];
  // The request is passed as the message, so a failure names the entry it came from.
  for (const [request, code] of refusals)
    expect(await refusalOf(() => ask(request)), JSON.stringify(request)).toBe(code);
  // The connection `c` already belongs to a.db, so using it with another file is refused.
  expect(await refusalOf(() => ask({ sql: 'SELECT 1' }, 'b.db'))).toBe('sqlite_connection_mismatch');
  expect(await refusalOf(() => ask({ connId: 'd', operation: 'create' }, '*'))).toBe('sqlite_path_refused');
  // Looks at the total effect of all the refusals: the rows are as before, and neither other.db
  // nor any export was created.
  expect([names(), readdirSync(folder)]).toEqual(['a"b,c', ['a.db']]);
});

test('a transaction is seen only once it is committed, and ends with its holder', async () => {
  const { ask, names, databases, folder, stagingRoot } = setUp();
  const control = (action: 'begin' | 'commit') => ask({ operation: 'transactionControl', transactionId: 'x', action });
  await control('begin');
  await ask({ sql: 'DELETE FROM t WHERE id = 1', transactionId: 'x' });
  // While the transaction is open, the other program still sees the old rows, and a statement
  // without the transaction's id is refused rather than slipped into it.
  expect([names(), await refusalOf(() => ask({ sql: 'DELETE FROM t' }))]).toEqual(['a"b,c', 'sqlite_transaction_open']);
  await control('commit');
  await control('begin');
  await ask({ sql: 'DELETE FROM t', transactionId: 'x' });
  await databases.forget(({ ownerId }) => ownerId === 'w');
  // The second transaction was never committed, so `c` survives its DELETE. The empty staging root
  // shows that the process cleaned up after itself.
  expect([names(), readdirSync(stagingRoot)]).toEqual(['c', []]);
  using other = new DatabaseSync(join(folder, 'a.db'));
  // Another connection holds the lock, so the service has to report a busy file.
  other.exec('BEGIN EXCLUSIVE');
  expect(await refusalOf(() => ask({ sql: 'DELETE FROM t' }))).toBe('sqlite_busy');
});

test('exports, backups and new files are read by the real program, and replace nothing', async () => {
  const { ask, folder, sqlite3 } = setUp();
  const read = (name: string): string => readFileSync(join(folder, name), 'utf8');
  await ask({ operation: 'export', sql: 'SELECT * FROM t LIMIT 2', backupPath: 'out/t.csv' });
  // Separates cases that are easily confused: an integer beyond 2^53, a NULL and an empty text. In
  // the CSV a NULL is nothing between the commas and an empty text is a pair of quotes; the JSON
  // keeps every digit of the integer.
  const sql = `SELECT 9007199254740993 AS big, 1.5 AS real, NULL AS none, '' AS empty`;
  await ask({ operation: 'export', sql, backupPath: 't.json', format: 'json' });
  await ask({ operation: 'export', sql, backupPath: 'u.csv' });
  await ask({ operation: 'backup', backupPath: 'copy.db' });
  await ask({ connId: 'new', operation: 'create' }, 'new.db');
  expect([read('out/t.csv'), read('u.csv'), read('t.json')]).toEqual([
    '"id","name"\r\n"1","a""b"\r\n"2",\r\n',
    '"big","real","none","empty"\r\n"9007199254740993","1.5",,""\r\n',
    '{"fields":["big","real","none","empty"],"rows":[\n[9007199254740993,1.5,null,""]\n]}\n',
  ]);
  // The header shows that `create` wrote a real database and not just an empty file.
  expect([sqlite3('copy.db', 'SELECT count(*) FROM t'), read('new.db').slice(0, 6)]).toEqual(['3', 'SQLite']);
  writeFileSync(join(folder, 'taken'), 'mine');
  expect([await refusalOf(() => ask({ operation: 'backup', backupPath: 'taken' })), read('taken')]).toEqual([
    'resource_exists',
    'mine',
  ]);
  // Opening, unlike `create`, must not bring a missing file into being.
  expect(await refusalOf(() => ask({ connId: 'e', operation: 'open' }, 'none.db'))).toBe('sqlite_not_found');
  expect(existsSync(join(folder, 'none.db'))).toBe(false);
});

test.each([
  ['read', true, 'close'],
  ['read', true, 'forget'],
  ['written', false, 'forget'],
] as const)('a database with a log that is only %s leaves nothing beside it (%s, %s)', async (_how, readOnly, end) => {
  const { ask, folder, sqlite3, databases } = setUp();
  // The journal mode is stored in the database file, so the service meets a write-ahead log when
  // it opens it.
  sqlite3('a.db', 'PRAGMA journal_mode = wal');
  const before = readFileSync(join(folder, 'a.db'));
  expect((await ask({ sql: 'SELECT count(*) FROM t', readOnly })).rows).toEqual([['3']]);
  // The connection was opened by a read-only request and stays that way, even for a later request
  // that doesn't ask for it.
  if (readOnly) expect(await refusalOf(() => ask({ sql: 'DELETE FROM t' }))).toBe('sqlite_read_only');
  else await ask({ sql: 'DELETE FROM t' });
  if (end === 'close') await ask({ operation: 'close' });
  else await databases.forget(() => true);
  // No `-wal` or `-shm` file is left next to the database.
  expect(readdirSync(folder)).toEqual(['a.db']);
  // Reading must leave the file identical byte for byte. After the DELETE it must differ, which
  // shows that the log was merged into it.
  expect(readFileSync(join(folder, 'a.db')).equals(before)).toBe(readOnly);
});

test('a deadline ends the database, says what is uncertain, and the next request opens it again', async () => {
  const { ask, clock } = setUp();
  await ask({ operation: 'open' });
  // Both requests are under way before the clock moves. The endless query occupies the engine, so
  // the DELETE is still unanswered when the deadline strikes.
  const cut = Promise.all([
    refusalOf(() => ask({ sql: ENDLESS, readOnly: true })),
    refusalOf(() => ask({ sql: 'DELETE FROM t' })),
  ]);
  await clock.advance(SQLITE_LIMITS.timeoutMs);
  // A read-only query can't have changed anything and reports the deadline itself. The DELETE
  // might have been committed, so its outcome is called unknown.
  expect(await cut).toEqual(['sqlite_deadline', 'sqlite_commit_outcome_unknown']);
  // Three rows show that the DELETE never took effect, and the answer itself that a new process
  // was started.
  expect((await ask({ sql: 'SELECT count(*) FROM t' })).rows).toEqual([['3']]);
});

test('a read-only request neither commits what others wrote nor creates a file', async () => {
  const { ask, folder, names } = setUp();
  const transactionId = 'one';
  const control = (action: 'begin' | 'commit', more = {}) =>
    ask({ operation: 'transactionControl', transactionId, action, ...more });
  await control('begin');
  await ask({ transactionId, sql: 'DELETE FROM t WHERE id = 1' });
  // The refused commits leave the transaction open with its change intact, which is why the plain
  // commit further down still succeeds.
  await expect(control('commit', { readOnly: true })).rejects.toThrow('sqlite_read_only');
  await expect(control('commit', { forceReadOnly: true })).rejects.toThrow('sqlite_read_only');
  expect(names()).toBe('a"b,c');
  await control('commit');
  expect(names()).toBe('c');

  // A transaction that was read-only from the start has nothing to write, so its commit is
  // allowed.
  await control('begin', { readOnly: true });
  await ask({ transactionId, sql: 'SELECT * FROM t', readOnly: true });
  await control('commit', { readOnly: true });

  const creation = ask({ connId: 'new', operation: 'create', forceReadOnly: true }, 'new.db');
  await expect(creation).rejects.toThrow('sqlite_read_only');
  expect(existsSync(join(folder, 'new.db'))).toBe(false);
});
