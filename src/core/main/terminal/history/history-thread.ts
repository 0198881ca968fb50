/*
 * Passes calls from the main thread to a worker as numbered messages and settles each promise when
 * the report with the same number comes back. The worker starts with the first call, hears the
 * retention before that call, and is forgotten when it exits, so a later call can start another.
 * Published entries arrive over the same channel without a number and go to the publish port until
 * disposal. After disposal, new calls are refused.
 */
import { Worker } from 'node:worker_threads';
import type { TerminalHistoryEntry } from '#contracts/shared/terminal/history.ts';
import type { TerminalHistoryPlaces, TerminalHistoryStore } from './history-store.ts';

type Method = 'list' | 'record' | 'clear' | 'setRetentionDays' | 'flush';

export type HistoryRequest =
  | { readonly id: number; readonly method: Method; readonly args: readonly unknown[] }
  | { readonly closed: Int32Array };

export type HistoryReport =
  | { readonly id: number; readonly answer: unknown }
  | { readonly id: number; readonly error: string }
  | { readonly published: TerminalHistoryEntry[] };

export interface HistoryThreadPorts {
  readonly script: URL;
  readonly places: TerminalHistoryPlaces;
  readonly retentionDays: () => number;
  readonly publish: (entries: TerminalHistoryEntry[]) => void;
}

/** The quit waits so long for the database to close. Nothing is lost without that: the next start reads its log. */
const CLOSE_WAIT_MS = 500;

/** The history's store on a thread of its own, which starts with the first call, and again after its loss. */
export class TerminalHistoryThread {
  readonly #ports: HistoryThreadPorts;
  readonly #waiting = new Map<number, PromiseWithResolvers<unknown>>();
  #worker: Worker | undefined;
  #nextId = 0;
  #disposed = false;

  constructor(ports: HistoryThreadPorts) {
    this.#ports = ports;
  }

  /** Calls are served in their order. */
  async call<Name extends Method>(
    method: Name,
    ...args: Parameters<TerminalHistoryStore[Name]>
  ): Promise<Awaited<ReturnType<TerminalHistoryStore[Name]>>> {
    if (this.#disposed) throw new Error('Terminal history is closed');
    const worker = this.#worker ?? this.#start();
    const id = (this.#nextId += 1);
    const answer = Promise.withResolvers<unknown>();
    this.#waiting.set(id, answer);
    // Pairs with the unref in #receive: the process stays alive while an answer is due, and an
    // idle worker does not hold it open.
    worker.ref();
    worker.postMessage({ id, method, args } satisfies HistoryRequest);
    return (await answer.promise) as Awaited<ReturnType<TerminalHistoryStore[Name]>>;
  }

  followRetention(): void {
    // Without a worker there is nothing to tell: #start reads the current days itself.
    if (!this.#worker) return;
    this.call('setRetentionDays', this.#ports.retentionDays()).catch((error: unknown) =>
      console.error('[terminal-history] the retention could not be applied:', error),
    );
  }

  async flush(): Promise<void> {
    if (this.#worker) await this.call('flush');
  }

  dispose(): void {
    const worker = this.#worker;
    this.#disposed = true;
    this.#worker = undefined;
    if (!worker) return;
    const closed = new Int32Array(new SharedArrayBuffer(Int32Array.BYTES_PER_ELEMENT));
    worker.postMessage({ closed } satisfies HistoryRequest);
    // This blocks the thread's event loop, so the signal has to come through shared memory and not
    // as a message. If the worker has already stored 1, the wait returns at once.
    Atomics.wait(closed, 0, 0, CLOSE_WAIT_MS);
    worker.unref();
  }

  #start(): Worker {
    const worker = new Worker(this.#ports.script, { workerData: this.#ports.places });
    worker.on('message', (report: HistoryReport) => this.#receive(report));
    worker.on('error', (error) => console.error('[terminal-history] the thread failed:', error));
    worker.on('exit', () => {
      this.#worker = undefined;
      // No answer can come from a thread that has ended, so without this the callers would wait
      // forever.
      for (const { reject } of this.#waiting.values()) reject(new Error('Terminal history is closed'));
      this.#waiting.clear();
    });
    this.#worker = worker;
    // Must follow the assignment above: call() then finds this worker and does not start a second
    // one. Its message goes out before that of the call which caused the start.
    this.followRetention();
    return worker;
  }

  #receive(report: HistoryReport): void {
    if ('published' in report) {
      if (!this.#disposed) this.#ports.publish(report.published);
      return;
    }
    const waiting = this.#waiting.get(report.id);
    this.#waiting.delete(report.id);
    if (this.#waiting.size === 0) this.#worker?.unref();
    if ('error' in report) waiting?.reject(new Error(report.error));
    else waiting?.resolve(report.answer);
  }
}
