import type { SearchAnswer, SearchHit } from '#contracts/shared/channels/search.ts';

/** The hits of one file. */
export interface FindResultGroup {
  readonly path: string;
  /** Its place in the list. */
  readonly index: number;
  readonly hits: readonly SearchHit[];
  readonly collapsed: boolean;
}

/** A row of the list: a file's header, or one of its hits. */
export interface FindResultRow {
  readonly group: FindResultGroup;
  /** -1 for the header. */
  readonly hitIndex: number;
}

interface StoredGroup extends FindResultGroup {
  readonly hits: SearchHit[];
  collapsed: boolean;
}

/**
 * The grouped hits as a list of rows: a header for each file, then its hits unless it is collapsed.
 * Rows are found by number and by height without walking the list.
 */
export class FindResultModel {
  readonly #groups: StoredGroup[] = [];
  /** The row number of each header, and last the number of rows. */
  #starts: number[] = [0];

  get groups(): readonly FindResultGroup[] {
    return this.#groups;
  }

  get paths(): string[] {
    return this.#groups.map((group) => group.path);
  }

  get collapsedPaths(): ReadonlySet<string> {
    return new Set(this.#groups.filter((group) => group.collapsed).map((group) => group.path));
  }

  /** Rows in view order. */
  get length(): number {
    return this.#starts.at(-1)!;
  }

  appendGroup(path: string, hits: SearchHit[], collapsed: boolean): void {
    this.#groups.push({ path, index: this.#groups.length, hits, collapsed });
    this.#starts.push(this.length + 1 + (collapsed ? 0 : hits.length));
  }

  toggle({ index }: FindResultGroup): void {
    const group = this.#groups[index]!;
    group.collapsed = !group.collapsed;
    const change = group.collapsed ? -group.hits.length : group.hits.length;
    this.#starts = this.#starts.map((start, place) => (place > index ? start + change : start));
  }

  ordinal({ index }: FindResultGroup, hitIndex: number): number {
    return this.#starts[index]! + 1 + hitIndex;
  }

  rowAt(ordinal: number): FindResultRow | undefined {
    if (ordinal < 0 || ordinal >= this.length) return undefined;
    const index = lastWhere(this.#groups.length, (place) => this.#starts[place]! <= ordinal);
    return { group: this.#groups[index]!, hitIndex: ordinal - this.#starts[index]! - 1 };
  }

  /** The top of a row, in pixels of the whole list. */
  offset(ordinal: number, headerHeight: number, hitHeight: number): number {
    const row = this.rowAt(ordinal);
    const headers = row ? row.group.index + (row.hitIndex < 0 ? 0 : 1) : this.#groups.length;
    return headers * headerHeight + (Math.min(ordinal, this.length) - headers) * hitHeight;
  }

  height(headerHeight: number, hitHeight: number): number {
    return this.offset(this.length, headerHeight, hitHeight);
  }

  /** The row that covers a height in the list. */
  ordinalAt(top: number, headerHeight: number, hitHeight: number): number {
    return lastWhere(this.length, (ordinal) => this.offset(ordinal, headerHeight, hitHeight) <= top);
  }
}

/** The last index for which a condition holds that holds for all earlier ones; 0 when for none. */
function lastWhere(length: number, holds: (index: number) => boolean): number {
  let low = 0;
  let high = length - 1;
  while (low < high) {
    const middle = (low + high + 1) >> 1;
    if (holds(middle)) low = middle;
    else high = middle - 1;
  }
  return low;
}

/** The answers of all folders as one. */
export type MergedSearchAnswer = SearchAnswer;

/** Merges the answers of all folders and groups their hits by file, one step a hit. */
export function* prepareFindResults(
  answers: readonly SearchAnswer[],
  collapsed: ReadonlySet<string> = new Set(),
): Generator<void, { readonly model: FindResultModel; readonly merged: MergedSearchAnswer }, void> {
  const hits: SearchHit[] = [];
  const hitsByPath = new Map<string, SearchHit[]>();
  for (const answer of answers) {
    for (const hit of answer.hits) {
      hits.push(hit);
      const known = hitsByPath.get(hit.path);
      if (known) known.push(hit);
      else hitsByPath.set(hit.path, [hit]);
      yield;
    }
    yield;
  }
  const model = new FindResultModel();
  for (const [path, found] of hitsByPath) {
    model.appendGroup(path, found, collapsed.has(path));
    yield;
  }
  const skippedLargeFiles = sum(answers.map((answer) => answer.skippedLargeFiles ?? 0));
  const failed = answers.find((answer) => answer.error !== undefined || answer.errorCode !== undefined);
  const merged = {
    hits,
    scannedFiles: sum(answers.map((answer) => answer.scannedFiles)),
    truncated: answers.some((answer) => answer.truncated),
    ...(skippedLargeFiles > 0 && { skippedLargeFiles }),
    ...(failed?.error !== undefined && { error: failed.error }),
    ...(failed?.errorCode !== undefined && { errorCode: failed.errorCode }),
  };
  return { model, merged };
}

function sum(numbers: readonly number[]): number {
  return numbers.reduce((total, number) => total + number, 0);
}
