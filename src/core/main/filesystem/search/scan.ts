import type { SearchHit } from '#contracts/shared/channels/search.ts';
import type { SearchPlan } from '#core/shared/files/text-search.ts';
import { MAX_LINE_LENGTH } from './limits.ts';
import type { TaskControl } from './task-control.ts';
import { type TextFile, TextFileReader } from './text-files.ts';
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
      if (this.#plan.matchesText(file.text)) this.#addHits(hits, file);
      if (hits.length >= this.#maxHits) break;
    }
    return { hits, tooLarge: this.#reader.tooLarge - tooLargeBefore };
  }

  #addHits(hits: SearchHit[], { path, text }: TextFile): void {
    let start = 0;
    for (let line = 0; start <= text.length && hits.length < this.#maxHits; line += 1) {
      const feed = text.indexOf('\n', start);
      const end = feed < 0 ? text.length : feed;
      const content = text.slice(start, end);
      for (const match of this.#plan.matchesIn(content, this.#maxHits - hits.length)) {
        hits.push({
          path,
          line,
          column: match.offset,
          matchLength: match.length,
          text: content.slice(0, MAX_LINE_LENGTH),
        });
      }
      start = end + 1;
    }
  }
}
