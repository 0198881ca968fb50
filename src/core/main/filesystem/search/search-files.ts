/*
 * Searches a folder tree for one query and gathers the hits in the order of the walk, whichever
 * thread found them. Directories are cut into batches of files; the first few are scanned right
 * here, later ones go to scan threads. The consuming loop pulls batches through generators, so the
 * walk advances no further than needed, and leaving the loop ends it too. All scanners share the
 * task's control memory, through which one stop reaches them.
 */
import type { SearchAnswer, SearchHit } from '#contracts/shared/channels/search.ts';
import { buildSearchPlan, type SearchPlan } from '#core/shared/files/text-search.ts';
import { PREFERENCE_LIMITS } from '#core/shared/settings/limits.ts';
import { failureText } from '#core/shared/text/failure-text.ts';
import { BATCHES_AHEAD, BATCHES_BEFORE_THREADS, DEFAULT_MAX_HITS, FILES_PER_BATCH } from './limits.ts';
import type { TaskOf } from './messages.ts';
import { FileScanner, type ScanResult } from './scan.ts';
import { ScanThreads } from './scan-threads.ts';
import { TaskControl } from './task-control.ts';
import {
  compileWalkOptions,
  type DirectoryFiles,
  walkCandidatePaths,
  type WalkBudget,
  type WalkOptions,
} from './walk.ts';

interface ScannedBatch {
  readonly files: number;
  readonly result: ScanResult;
}

/** Searches the files below a root, one request after another, with more threads for large trees. */
export class FileSearcher {
  readonly #threadAddress: URL;
  /**
   * Created by the first search that is large enough and kept for later ones, which then need not
   * start threads again.
   */
  #threads: ScanThreads | undefined;

  /** `threadAddress` is the script of the search thread. */
  constructor(threadAddress: URL) {
    this.#threadAddress = threadAddress;
  }

  async searchInFiles(task: TaskOf<'search'>): Promise<SearchAnswer> {
    const { root, query, opts, policy } = task;
    if (query === '') return { hits: [], scannedFiles: 0, truncated: false };
    let plan: SearchPlan;
    let options: WalkOptions;
    try {
      plan = buildSearchPlan(query, opts);
      options = compileWalkOptions(root, opts, policy);
    } catch (error) {
      return { hits: [], scannedFiles: 0, truncated: false, errorCode: 'invalid_pattern', error: failureText(error) };
    }

    const maxHits = hitLimit(opts.maxHits);
    const budget: WalkBudget = { stopped: false };
    const control = new TaskControl(task.control);
    const batches = inBatches(walkCandidatePaths(root, options, budget));
    const hits: SearchHit[] = [];
    let scannedFiles = 0;
    let skippedLargeFiles = 0;
    for await (const { files, result } of this.#scanInOrder(batches, task, new FileScanner(plan, maxHits, control))) {
      // Each batch may bring as many hits as the whole search is allowed, so the surplus is cut
      // here and the comparison with `maxHits` below can be exact.
      hits.push(...result.hits.slice(0, maxHits - hits.length));
      scannedFiles += files;
      skippedLargeFiles += result.tooLarge;
      if (hits.length === maxHits || control.isStopped) break;
    }
    // Batches that are still being scanned ahead are of no use any more.
    control.stop();
    return {
      hits,
      scannedFiles,
      truncated: hits.length === maxHits || budget.stopped,
      ...(skippedLargeFiles > 0 ? { skippedLargeFiles } : {}),
    };
  }

  /** Scans the first batches here and the others in more threads, answering all in their order. */
  async *#scanInOrder(
    batches: Iterable<readonly DirectoryFiles[]>,
    { query, opts, control }: TaskOf<'search'>,
    scanner: FileScanner,
  ): AsyncGenerator<ScannedBatch, void, void> {
    const running: Promise<ScannedBatch>[] = [];
    let count = 0;
    for (const batch of batches) {
      const files = batch.reduce((total, { names }) => total + names.length, 0);
      count += 1;
      // With 4 batches of 128 files, a search of up to 512 files starts no threads.
      if (count <= BATCHES_BEFORE_THREADS) {
        yield { files, result: scanner.scan(batch) };
        continue;
      }
      this.#threads ??= new ScanThreads(this.#threadAddress);
      // True just once per search, as the queue never empties again while batches keep coming. The
      // query has to be posted before the first batch, so that each thread knows what to look for.
      if (running.length === 0) this.#threads.begin({ query, opts, maxHits: hitLimit(opts.maxHits), control });
      const scanned = this.#threads.scan(batch).then((result) => ({ files, result }));
      // Its turn comes later; until then a failure is nobody's yet.
      scanned.catch(() => undefined);
      running.push(scanned);
      // Waits for the oldest batch, even if later ones are done, which keeps the order and bounds
      // the queue. With 7 threads, the 22nd waiting batch makes it yield one and leaves 21.
      if (running.length > this.#threads.count * BATCHES_AHEAD) yield (await running.shift()) as ScannedBatch;
    }
    for (const scanned of running) yield await scanned;
  }
}

function hitLimit(maxHits = DEFAULT_MAX_HITS): number {
  // At least 1, so a request for 0 hits still looks for one. Scan threads are given the same limit
  // as the scanner here.
  return Math.max(1, Math.min(maxHits, PREFERENCE_LIMITS.searchMaxResults.max));
}

function* inBatches(directories: Iterable<DirectoryFiles>): Generator<readonly DirectoryFiles[], void, void> {
  let batch: DirectoryFiles[] = [];
  let files = 0;
  for (const { directory, shownAs, names } of directories) {
    // Splits large directories and joins small ones. Directories of 100 and 300 files give batches
    // of 100 + 28, 128, 128 and a last one of 16.
    for (let start = 0; start < names.length;) {
      const part = names.slice(start, start + FILES_PER_BATCH - files);
      batch.push({ directory, shownAs, names: part });
      start += part.length;
      files += part.length;
      if (files < FILES_PER_BATCH) continue;
      yield batch;
      batch = [];
      files = 0;
    }
  }
  if (batch.length > 0) yield batch;
}
