import type { SearchHit } from '#contracts/shared/channels/search.ts';
import { findHits, type SearchPlan } from '#core/shared/files/text-search.ts';
import type { TaskControl } from './task-control.ts';
import { TextFileReader } from './text-files.ts';
import type { DirectoryFiles } from './walk.ts';

/** What a part of the files held. */
export interface ScanResult {
  readonly hits: readonly SearchHit[];
  readonly tooLarge: number;
}

/** Searches batches of files for one query. */
export class FileScanner {
  readonly #plan: SearchPlan;
  readonly #maxHits: number;
  readonly #control: TaskControl;
  readonly #reader = new TextFileReader();

  constructor(plan: SearchPlan, maxHits: number, control: TaskControl) {
    this.#plan = plan;
    this.#maxHits = maxHits;
    this.#control = control;
  }

  /** Ends early at as many hits as the whole search may have, and when the task is stopped. */
  scan(batch: readonly DirectoryFiles[]): ScanResult {
    const hits: SearchHit[] = [];
    const tooLargeBefore = this.#reader.tooLarge;
    for (const file of batch.values().flatMap((directory) => this.#reader.read(directory))) {
      if (this.#control.isStopped) break;
      hits.push(...findHits(file, this.#plan, this.#maxHits - hits.length));
      if (hits.length >= this.#maxHits) break;
    }
    return { hits, tooLarge: this.#reader.tooLarge - tooLargeBefore };
  }
}
