/*
 * Passes the host's requests to one `ThreadChildren` and posts its reports back over the same
 * port.
 */
import { parentPort } from 'node:worker_threads';
import { ThreadChildren } from './thread-children.ts';
import type { ThreadReport, ThreadRequest } from './thread-messages.ts';

const port = parentPort;
// `parentPort` is null when this is loaded outside a worker.
if (!port) throw new Error('The execution thread is started by the host');

const children = new ThreadChildren((report: ThreadReport) => {
  // Output moves to the host instead of being copied.
  port.postMessage(report, report.kind === 'output' ? [report.data.buffer as ArrayBuffer] : []);
});
port.on('message', (request: ThreadRequest) => children.receive(request));
