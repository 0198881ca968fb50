/*
 * Runs inside the worker: it performs the archive tasks it is sent and posts an answer for each,
 * failures included, while an abort message cancels through one shared signal.
 */
import { parentPort } from 'node:worker_threads';
import { errorCode } from '../../../filesystem/file-errors.ts';
import { MAX_WORKER_ERROR_CHARS } from '../limits.ts';
import { type ArchiveAnswer, type ArchiveTask, performArchiveTask } from './work.ts';

const port = parentPort!;
const cancellation = new AbortController();

function failure(error: unknown): ArchiveAnswer {
  const code = errorCode(error);
  // The receiving side refuses a longer message as an invalid reply.
  const message = (error as Error).message.slice(0, MAX_WORKER_ERROR_CHARS);
  return { ok: false, error: { message, ...(code && { code }) } };
}

port.on('message', (message: ArchiveTask | { readonly kind: 'abort' }) => {
  if (message.kind === 'abort') return cancellation.abort();
  void performArchiveTask(message, cancellation.signal)
    .catch(failure)
    .then((answer) => port.postMessage(answer));
});
