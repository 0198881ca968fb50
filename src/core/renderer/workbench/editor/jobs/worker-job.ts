import { sendJob, type JobInput } from './job-messages.ts';

/** The part of a dedicated worker that a job uses. */
export type JobWorker = Pick<Worker, 'postMessage' | 'terminate' | 'addEventListener'>;

export type CreateWorker = () => JobWorker;

/**
 * Runs one job in a worker of its own and answers the worker's reply, unchecked. The worker is gone
 * when the promise settles. Rejects with the signal's reason when it aborts.
 */
export async function runWorkerJob(createWorker: CreateWorker, input: JobInput, signal: AbortSignal): Promise<unknown> {
  signal.throwIfAborted();
  const worker = createWorker();
  const settled = new AbortController();
  const own = { signal: settled.signal };
  try {
    return await new Promise<unknown>((resolve, reject) => {
      signal.addEventListener('abort', () => reject(signal.reason as Error), own);
      worker.addEventListener('message', (event) => resolve((event as MessageEvent).data), own);
      worker.addEventListener('messageerror', () => reject(new Error("The worker's reply could not be read")), own);
      worker.addEventListener(
        'error',
        (event) => reject(new Error((event as ErrorEvent).message || 'The worker failed')),
        own,
      );
      sendJob((message) => worker.postMessage(message), input, settled.signal).catch(reject);
    });
  } finally {
    settled.abort();
    worker.terminate();
  }
}
