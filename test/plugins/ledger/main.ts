/** Keeps amounts in a database, and has a Python cell sum them. It reports in a file. */
import { plugin } from '../client.ts';

/**
 * The audit expects till.db, with its amounts table, to be in the first workspace root already,
 * since nothing here creates it. Its steps are awaited one by one.
 */
export const activate = plugin(({ command }) => {
  command('ledger.audit', async ({ call }) => {
    const [root] = await call('workspace.roots');
    // The request is spread last, so its fields win over the defaults: an export replaces the
    // operation "query" and keeps the connection "audit".
    const database = (request: object) =>
      call('workspace.sqliteIn', root, 'till.db', {
        connId: 'audit',
        operation: 'query',
        readOnly: false,
        ...request,
      });
    await database({ sql: 'INSERT INTO amounts VALUES (?)', params: [22] });
    await database({ operation: 'export', sql: 'SELECT * FROM amounts', backupPath: 'till.csv' });
    await database({ operation: 'backup', backupPath: 'copy.db' });
    // The recursion has no end condition, so the count can never finish by itself. The audit
    // records the message with which the query is broken off.
    const sql = 'WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n) SELECT count(*) FROM n';
    const endless = await database({ sql, readOnly: true }).catch((error: Error) => error.message);
    // This runs on the same connId as the endless query, so its rows also show that the connection
    // still answers afterwards.
    const { rows } = await database({ sql: 'SELECT sum(amount) FROM amounts' });
    await call('fs.writeTextIn', root, 'audit.json', JSON.stringify({ endless, rows }));
  });

  command('ledger.sum', async ({ call }) => {
    const [root] = await call('workspace.roots');
    const database = (request: object, location = 'ledger.db') =>
      call('workspace.sqliteIn', root, location, { connId: 'ledger', operation: 'query', readOnly: false, ...request });
    const notebook = (operation: string, more = {}) =>
      call('workspace.notebookIn', root, { id: 'sum', operation, ...more });
    // Turns a rejection into its message, so that a refused call becomes a value in the report.
    const refusal = (work: Promise<unknown>) => work.catch((error: Error) => error.message);

    async function work() {
      await database({ operation: 'create' });
      await database({ sql: 'CREATE TABLE amounts AS SELECT 20 AS amount UNION SELECT 22' });
      await database({ operation: 'export', sql: 'SELECT * FROM amounts', backupPath: 'amounts.csv' });
      await notebook('start');
      // The cell skips the CSV header with [1:] and strips quotes and line ends before int(), so
      // 20 and 22 give 42.
      await notebook('execute', { source: `sum(int(line.strip('"\\n')) for line in list(open('amounts.csv'))[1:])` });
      let outputs = [];
      // A poll can come back with no outputs while the cell still runs, so it is repeated until
      // there is one.
      while (outputs.length === 0) ({ outputs } = await notebook('poll'));
      return {
        sum: outputs[0].data['text/plain'],
        outside: await refusal(database({ connId: 'other', operation: 'create' }, 'outside/a.db')),
        remote: await refusal(notebook('start', { id: 'far', server: { url: 'http://127.0.0.1:9' } })),
      };
    }
    // The whole work goes through refusal too, so a failure in any step still leaves a report,
    // holding just the message.
    await call('fs.writeTextIn', root, 'report.json', JSON.stringify(await refusal(work())));
  });
});
