/*
 * Serves as the body of a worker thread, in one of two roles taken from `workerData`. As `search`
 * it runs each task and reports one `answer` or `failure`, with `progress` reports for the files
 * of a replacement. As `scan` it keeps a scanner between messages: a `query` request sets it up,
 * and the batches after it are run through it.
 */
import { parentPort, workerData } from 'node:worker_threads';
import { buildSearchPlan } from '#core/shared/files/text-search.ts';
import { failureText } from '#core/shared/text/failure-text.ts';
import { listFiles, listSourceFiles } from './list-files.ts';
import type { ScanRequest, SearchReport, SearchTask, TaskResults } from './messages.ts';
import { replaceInFiles } from './replace-files.ts';
import { FileScanner } from './scan.ts';
import { FileSearcher } from './search-files.ts';
import { TaskControl } from './task-control.ts';

/** The host starts this script to search; a search starts it again for threads that scan for it. */
type Start = { readonly role: 'search'; readonly address: string } | { readonly role: 'scan' };

const port = parentPort;
if (!port) throw new Error('The search thread is started by the host');
const start = workerData as Start;

if (start.role === 'scan') {
  let scanner: FileScanner | undefined;
  port.on('message', (request: ScanRequest) => {
    if (request.kind === 'query') {
      const { query, opts, maxHits, control } = request;
      // A later query replaces the scanner with its own plan and hit limit. The control wraps
      // shared memory, so a stop is seen here without a message.
      scanner = new FileScanner(buildSearchPlan(query, opts), maxHits, new TaskControl(control));
    } else if (scanner) {
      // The id goes back with the result to tell which batch it belongs to.
      port.postMessage({ id: request.id, ...scanner.scan(request.batch) });
    }
  });
} else {
  const searcher = new FileSearcher(new URL(start.address));
  const report = (message: SearchReport): void => port.postMessage(message);
  // Being `async`, it turns even a synchronous throw from the listing into a rejection, which
  // becomes a `failure` report.
  const run = async (task: SearchTask): Promise<TaskResults[SearchTask['kind']]> => {
    if (task.kind === 'search') return await searcher.searchInFiles(task);
    if (task.kind === 'replace') return await replaceInFiles(task, (answer) => report({ kind: 'progress', answer }));
    return task.kind === 'list' ? listFiles(task) : listSourceFiles(task);
  };
  port.on('message', (task: SearchTask) => {
    run(task).then(
      (result) => report({ kind: 'answer', result }),
      (error: unknown) => report({ kind: 'failure', error: failureText(error) }),
    );
  });
}
