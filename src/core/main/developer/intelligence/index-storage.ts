import { Worker } from 'node:worker_threads';
import type { IndexPlace, IndexRows } from './index-document.ts';

export interface IndexTask {
  readonly place: IndexPlace;
  /** What to write; without it the index is read. */
  readonly rows?: IndexRows;
}

/** Reads and writes the documents of semantic indexes, each on a thread of its own that ends with it. */
export interface IndexStorage {
  /** Null where there is none that can be used. */
  read(place: IndexPlace, signal: AbortSignal): Promise<IndexRows | null>;
  write(place: IndexPlace, rows: IndexRows, signal: AbortSignal): Promise<void>;
}

/** `script` is what `index-document.worker.ts` is bundled into. */
export function createIndexStorage(script: URL): IndexStorage {
  async function run<Result>(task: IndexTask, signal: AbortSignal): Promise<Result> {
    signal.throwIfAborted();
    const worker = new Worker(script, { workerData: task });
    const answer = Promise.withResolvers<Result>();
    const stop = (): void => answer.reject(signal.reason as Error);
    signal.addEventListener('abort', stop, { once: true });
    worker.on('message', answer.resolve);
    worker.on('error', answer.reject);
    worker.on('exit', () => answer.reject(new Error('The thread of the semantic index has ended')));
    try {
      return await answer.promise;
    } finally {
      signal.removeEventListener('abort', stop);
      await worker.terminate();
    }
  }
  return {
    read: (place, signal) => run({ place }, signal),
    write: (place, rows, signal) => run({ place, rows }, signal),
  };
}
