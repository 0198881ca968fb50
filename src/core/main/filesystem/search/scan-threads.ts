import { availableParallelism } from 'node:os';
import { Worker } from 'node:worker_threads';
import { MAX_SCAN_THREADS } from './limits.ts';
import type { ScanReport, ScanRequest } from './messages.ts';
import type { ScanResult } from './scan.ts';
import type { DirectoryFiles } from './walk.ts';

/** Threads that scan files side by side for a search thread, and end with it. */
export class ScanThreads {
  readonly count = Math.max(1, Math.min(MAX_SCAN_THREADS, availableParallelism() - 1));
  readonly #workers: readonly Worker[];
  readonly #answers = new Map<number, PromiseWithResolvers<ScanResult>>();
  #nextId = 0;

  /** `address` is the script of the search thread itself. */
  constructor(address: URL) {
    this.#workers = Array.from({ length: this.count }, () => {
      const worker = new Worker(address, { workerData: { role: 'scan' } });
      worker.on('message', (report: ScanReport) => this.#settle(report));
      worker.on('error', (error) => this.#fail(error));
      return worker;
    });
  }

  /** Begins another search. Batches of the one before it are scanned to their end or its stop. */
  begin(request: Omit<Extract<ScanRequest, { readonly kind: 'query' }>, 'kind'>): void {
    for (const worker of this.#workers) worker.postMessage({ kind: 'query', ...request });
  }

  scan(batch: readonly DirectoryFiles[]): Promise<ScanResult> {
    const id = (this.#nextId += 1);
    const answer = Promise.withResolvers<ScanResult>();
    this.#answers.set(id, answer);
    this.#workers[id % this.count]?.postMessage({ kind: 'batch', id, batch });
    return answer.promise;
  }

  #settle(report: ScanReport): void {
    this.#answers.get(report.id)?.resolve(report);
    this.#answers.delete(report.id);
  }

  #fail(error: unknown): void {
    for (const answer of this.#answers.values()) answer.reject(error);
    this.#answers.clear();
  }
}
