/*
 * Turns two texts into a short line diff for a review. The rows of diffLines pass through two
 * generators: keptRows picks the indexes near a difference, and shownLines turns them into
 * prefixed lines with a mark where rows were skipped. renderLineDiff pulls those lines one at a
 * time, so stopping at the ceiling leaves the rest unrendered.
 */
import { diffLines, diffStats, type DiffRow, type DiffStats } from '#contracts/shared/diff/line-diff.ts';
import { utf8Length } from '#contracts/shared/json/utf8.ts';
import { CONTEXT_LINES } from './limits.ts';

export interface RenderedLineDiff {
  readonly diff: string;
  readonly truncated: boolean;
  readonly stats: DiffStats;
}

const GAP = '…';

/** The differing lines with some around them. It ends before the line that would pass the ceiling. */
export function renderLineDiff(before: string, after: string, maxBytes: number): RenderedLineDiff {
  const rows = diffLines(before, after);
  const lines: string[] = [];
  let bytes = 0;
  let truncated = false;
  for (const line of shownLines(rows)) {
    // The extra byte is for the line break, and the last line is charged for one too. Lines of 3,
    // 4 and 2 bytes cost 12.
    bytes += utf8Length(line) + 1;
    truncated = bytes > maxBytes;
    if (truncated) break;
    lines.push(line);
  }
  // The counts come from all rows, so they stay complete when the text is cut.
  return { diff: lines.join('\n'), truncated, stats: diffStats(rows) };
}

function* shownLines(rows: readonly DiffRow[]): Generator<string, void, void> {
  let previous = -1;
  for (const index of keptRows(rows)) {
    // No mark stands before the first group, even when it starts past row 0.
    if (previous >= 0 && index > previous + 1) yield GAP;
    previous = index;
    const { kind, leftText, rightText } = rows[index]!;
    if (kind === 'equal') yield ` ${leftText}`;
    if (kind === 'removed' || kind === 'changed') yield `-${leftText}`;
    if (kind === 'added' || kind === 'changed') yield `+${rightText}`;
  }
}

function* keptRows(rows: readonly DiffRow[]): Generator<number, void, void> {
  let next = 0;
  for (const [index, { kind }] of rows.entries()) {
    if (kind === 'equal') continue;
    const end = Math.min(rows.length - 1, index + CONTEXT_LINES);
    // The position carries over from one difference to the next, so overlapping surroundings come
    // out once. Differences at rows 5 and 7 yield 2 to 8, then only 9 and 10.
    for (next = Math.max(next, index - CONTEXT_LINES); next <= end; next += 1) yield next;
  }
}
