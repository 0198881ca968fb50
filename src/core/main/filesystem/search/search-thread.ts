/*
 * Turns a worker's messages into one promise per task. `run` stores its promise as the current run
 * and posts the task; reports from the worker then feed progress to that run or settle it. An
 * error or exit rejects the current run and is remembered, so later calls fail at once. There is a
 * single slot, so a caller must let one run settle before starting the next.
 */
import { Worker } from 'node:worker_threads';
import type { ReplaceAnswer } from '#contracts/shared/channels/search.ts';
import type { SearchReport, SearchTask, TaskResults } from './messages.ts';

interface Run {
  readonly end: PromiseWithResolvers<TaskResults[SearchTask['kind']]>;
  readonly progress: ((file: ReplaceAnswer) => void) | undefined;
}

/** The host's side of one search thread, which works on one task at a time. */
export class SearchThread {
  readonly #worker: Worker;
  #run: Run | undefined;
  #failure: Error | undefined;

  constructor(address: URL) {
    this.#worker = new Worker(address, { workerData: { role: 'search', address: address.href } });
    this.#worker.on('message', (report: SearchReport) => this.#receive(report));
    this.#worker.on('error', (error) => this.#fail(error as Error));
    this.#worker.on('exit', (code) => this.#fail(new Error(`search worker exited with code ${code}`)));
  }

  /** Gives the thread its next task. Settles when the thread is done with it, or gone. */
  async run<Task extends SearchTask>(
    task: Task,
    progress?: (file: ReplaceAnswer) => void,
  ): Promise<TaskResults[Task['kind']]> {
    if (this.#failure) throw this.#failure;
    const end = Promise.withResolvers<TaskResults[SearchTask['kind']]>();
    this.#run = { end, progress };
    // A thread that waited was unreferenced after its last task; without this the process could
    // exit before the answer comes.
    this.#worker.ref();
    this.#worker.postMessage(task);
    try {
      return (await end.promise) as TaskResults[Task['kind']];
    } finally {
      this.#run = undefined;
      this.#worker.unref();
    }
  }

  async end(): Promise<void> {
    await this.#worker.terminate();
  }

  #receive(report: SearchReport): void {
    if (report.kind === 'progress') this.#run?.progress?.(report.answer);
    else if (report.kind === 'answer') this.#run?.end.resolve(report.result);
    else this.#run?.end.reject(new Error(report.error || 'search failed'));
  }

  #fail(error: Error): void {
    // The first failure stays, so the exit that follows an error doesn't replace its cause.
    this.#failure ??= error;
    this.#run?.end.reject(error);
  }
}
