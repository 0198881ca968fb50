/** The part of a dedicated worker that a job uses. */
export type JobWorker = Pick<Worker, 'postMessage' | 'terminate' | 'addEventListener' | 'removeEventListener'>;

export type CreateWorker = () => JobWorker;

/**
 * Runs one job in a worker of its own and answers the worker's reply, unchecked. The worker is gone
 * when the promise settles. Rejects with the signal's reason when it aborts.
 */
export async function runWorkerJob(createWorker: CreateWorker, input: unknown, signal: AbortSignal): Promise<unknown> {
  signal.throwIfAborted();
  const worker = createWorker();
  const settled = new AbortController();
  const own = { signal: settled.signal };
  try {
    return await new Promise<unknown>((resolve, reject) => {
      signal.addEventListener('abort', () => reject(signal.reason), own);
      worker.addEventListener('message', (event) => resolve((event as MessageEvent).data), own);
      worker.addEventListener('messageerror', () => reject(new Error("The worker's reply could not be read")), own);
      worker.addEventListener(
        'error',
        (event) => reject(new Error((event as ErrorEvent).message || 'The worker failed')),
        own,
      );
      worker.postMessage(input);
    });
  } finally {
    settled.abort();
    worker.terminate();
  }
}
