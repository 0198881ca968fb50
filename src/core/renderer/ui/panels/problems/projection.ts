import type { Problem, ProblemFile, ProblemSnapshot } from './contract.ts';
import { ENTRY_HEIGHT_PX, HEADER_HEIGHT_PX } from './limits.ts';

export interface HeaderRow {
  readonly kind: 'header';
  readonly key: string;
  readonly file: ProblemFile;
  /** How many of its problems pass the filter. */
  readonly count: number;
}

export interface ProblemEntry {
  readonly filePath: string;
  readonly diagnostic: Problem;
  /** Its place among all rows. */
  readonly row: number;
  readonly key: string;
}

export interface EntryRow {
  readonly kind: 'entry';
  readonly key: string;
  readonly entry: ProblemEntry;
  /** Its place among the entries. */
  readonly index: number;
}

export type ProblemRow = HeaderRow | EntryRow;

/** The rows of the list for one snapshot and one filter. */
export interface ProblemProjection {
  readonly snapshot: ProblemSnapshot;
  readonly filter: string;
  readonly rows: readonly ProblemRow[];
  readonly entries: readonly ProblemEntry[];
  /** Where each row begins before anything is measured, and at last where the list ends. */
  readonly offsets: readonly number[];
  readonly byKey: ReadonlyMap<string, number>;
}

/**
 * Makes the rows, a step for each problem looked at and each row made. `filter` is in lower case; it is sought in path,
 * message, code and source. A row keeps its key over snapshots as long as its problem stays.
 */
export function* projectProblems(
  snapshot: ProblemSnapshot,
  filter: string,
  identity: (problem: Problem) => string,
): Generator<undefined, ProblemProjection, void> {
  const rows: ProblemRow[] = [];
  const entries: ProblemEntry[] = [];
  const offsets = [0];
  const byKey = new Map<string, number>();
  let end = 0;
  const add = (row: ProblemRow, height: number): void => {
    byKey.set(row.key, rows.length);
    rows.push(row);
    offsets.push((end += height));
  };

  for (const file of snapshot.files) {
    const { filePath } = file;
    const isWholeFile = filter === '' || filePath.toLowerCase().includes(filter);
    const matching: Problem[] = [];
    for (const problem of file.diagnostics) {
      if (isWholeFile || matches(problem, filter)) matching.push(problem);
      yield;
    }
    if (matching.length === 0) continue;
    add({ kind: 'header', key: `header\0${filePath}`, file, count: matching.length }, HEADER_HEIGHT_PX);
    yield;
    const occurrences = new Map<string, number>();
    for (const diagnostic of matching) {
      const name = identity(diagnostic);
      const occurrence = occurrences.get(name) ?? 0;
      occurrences.set(name, occurrence + 1);
      const key = `entry\0${filePath}\0${name}\0${occurrence}`;
      const entry: ProblemEntry = { filePath, diagnostic, row: rows.length, key };
      add({ kind: 'entry', key, entry, index: entries.length }, ENTRY_HEIGHT_PX);
      entries.push(entry);
      yield;
    }
  }
  return { snapshot, filter, rows, entries, offsets, byKey };
}

function matches({ message, code, source }: Problem, filter: string): boolean {
  return (
    message.toLowerCase().includes(filter) ||
    String(code ?? '')
      .toLowerCase()
      .includes(filter) ||
    (source ?? '').toLowerCase().includes(filter)
  );
}

/**
 * What makes two problems of a file the same one. The message is left out: there may be a hundred thousand of these, and
 * problems at one place are told apart by their order.
 */
export function problemIdentity({ range, code, source }: Problem): string {
  const { line, character } = range.start;
  return `${line}:${character}:${source ?? ''}:${code ?? ''}`;
}
