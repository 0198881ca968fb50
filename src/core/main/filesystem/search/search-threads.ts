import type { ReplaceAnswer } from '#contracts/shared/channels/search.ts';
import { IDLE_THREAD_MS, LAST_WRITE_MS, MAX_IDLE_THREADS, STOP_MS } from './limits.ts';
import type { SearchTask, TaskResults } from './messages.ts';
import { SearchThread } from './search-thread.ts';
import { TaskControl } from './task-control.ts';

export const SEARCH_CANCELLED = 'SEARCH_CANCELLED';
export const SEARCH_TIMED_OUT = 'SEARCH_TIMED_OUT';

export interface RunOptions {
  readonly deadlineMs: number;
  readonly signal?: AbortSignal | undefined;
  /** Takes what became of each file of a replacement. */
  readonly progress?: (file: ReplaceAnswer) => void;
}

/**
 * Runs each task on a thread that does nothing else meanwhile. A thread that is done, or stops when
 * it is told to, waits a while for the next task: starting one takes longer than most searches. A
 * thread that an expensive pattern holds is ended.
 */
export class SearchThreads {
  readonly #address: URL;
  readonly #idle = new Map<SearchThread, NodeJS.Timeout>();

  constructor(address: URL) {
    this.#address = address;
  }

  /** Fails with `SEARCH_CANCELLED`, `SEARCH_TIMED_OUT` or what went wrong in the thread. */
  async runInWorker<Task extends SearchTask>(
    task: Task,
    { deadlineMs, signal, progress }: RunOptions,
  ): Promise<TaskResults[Task['kind']]> {
    if (signal?.aborted) throw new Error(SEARCH_CANCELLED);
    const thread = this.#take();
    const outcome = Promise.withResolvers<TaskResults[Task['kind']]>();
    let stopReason: Error | undefined;
    let endTimer: NodeJS.Timeout | undefined;
    const stop = (message: string): void => {
      if (stopReason) return;
      stopReason = new Error(message);
      const isWriting = new TaskControl(task.control).stop();
      endTimer = setTimeout(() => void thread.end(), isWriting ? LAST_WRITE_MS : STOP_MS);
      // Whoever replaces wants to know all that was written; nobody waits for a search given up.
      if (task.kind !== 'replace') outcome.reject(stopReason);
    };
    const cancel = (): void => stop(SEARCH_CANCELLED);
    const deadline = setTimeout(() => stop(SEARCH_TIMED_OUT), deadlineMs);
    signal?.addEventListener('abort', cancel, { once: true });
    const settled = (): void => {
      clearTimeout(endTimer);
      clearTimeout(deadline);
      signal?.removeEventListener('abort', cancel);
    };
    thread.run(task, progress).then(
      (result) => {
        settled();
        this.#giveBack(thread);
        if (stopReason) outcome.reject(stopReason);
        else outcome.resolve(result);
      },
      (error: unknown) => {
        settled();
        void thread.end();
        outcome.reject(stopReason ?? error);
      },
    );
    return await outcome.promise;
  }

  /** Ends the threads that wait. Those that work end with their tasks. */
  async dispose(): Promise<void> {
    const threads = [...this.#idle.keys()];
    for (const timer of this.#idle.values()) clearTimeout(timer);
    this.#idle.clear();
    await Promise.all(threads.map((thread) => thread.end()));
  }

  #take(): SearchThread {
    const [waiting] = this.#idle;
    if (!waiting) return new SearchThread(this.#address);
    const [thread, timer] = waiting;
    clearTimeout(timer);
    this.#idle.delete(thread);
    return thread;
  }

  #giveBack(thread: SearchThread): void {
    if (this.#idle.size >= MAX_IDLE_THREADS) {
      void thread.end();
      return;
    }
    const end = (): void => {
      this.#idle.delete(thread);
      void thread.end();
    };
    this.#idle.set(thread, setTimeout(end, IDLE_THREAD_MS).unref());
  }
}
