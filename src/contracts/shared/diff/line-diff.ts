import { commonItems, NO_PARTNER } from './common-items.ts';
import { LineNumbers } from './line-numbers.ts';
import { isSameText, lineOffsets, trimmedOffsets } from './text-lines.ts';

/** What a row of a comparison shows: both lines alike, both lines unlike, or a line of one side only. */
export type DiffRowKind = 'equal' | 'added' | 'removed' | 'changed';

/** One displayed line pair. Line numbers are one-based; a side without a line has null and an empty text. */
export interface DiffRow {
  readonly kind: DiffRowKind;
  readonly leftLine: number | null;
  readonly rightLine: number | null;
  readonly leftText: string;
  readonly rightText: string;
}

/** How many rows of each kind of difference a comparison has. */
export interface DiffStats {
  readonly added: number;
  readonly removed: number;
  readonly changed: number;
}

/**
 * Compares two texts line by line and answers the rows in display order. Every line of either side
 * occurs exactly once. Works on the calling thread: a window compares through the diff worker.
 */
export function diffLines(leftText: string, rightText: string): DiffRow[] {
  return compareLines(leftText, rightText);
}

/** As `diffLines`, optionally without regard to white space at both ends of a line. */
export function compareLines(leftText: string, rightText: string, ignoreTrimWhitespace = false): DiffRow[] {
  const matched = matchLines(leftText, rightText, ignoreTrimWhitespace);
  const rows: DiffRow[] = [];
  visitRows(matched, (kind, leftLine, rightLine) => {
    rows.push({
      kind,
      leftLine: leftLine || null,
      rightLine: rightLine || null,
      leftText: textOfLine(leftText, matched.left, leftLine),
      rightText: textOfLine(rightText, matched.right, rightLine),
    });
  });
  return rows;
}

/** Counts the differences of a comparison. */
export function diffStats(rows: readonly Pick<DiffRow, 'kind'>[]): DiffStats {
  const stats = { added: 0, removed: 0, changed: 0 };
  for (const { kind } of rows) if (kind !== 'equal') stats[kind]++;
  return stats;
}

/** The lines that two texts have in common. */
export interface MatchedLines {
  /** Start and end offset of every line. */
  readonly left: Int32Array;
  readonly right: Int32Array;
  /** For each left line the index of the right one that equals it, or `NO_PARTNER`. */
  readonly partners: Int32Array;
}

export function matchLines(leftText: string, rightText: string, ignoreTrimWhitespace: boolean): MatchedLines {
  const left = lineOffsets(leftText);
  const right = lineOffsets(rightText);
  const ends = ignoreTrimWhitespace
    ? [trimmedOffsets(leftText, left), trimmedOffsets(rightText, right)]
    : [left, right];
  const [leftEnds, rightEnds] = ends as [Int32Array, Int32Array];
  const partners = commonItems({
    leftLength: left.length / 2,
    rightLength: right.length / 2,
    isEqual: (i, j) =>
      isSameText(leftText, leftEnds[2 * i]!, leftEnds[2 * i + 1]!, rightText, rightEnds[2 * j]!, rightEnds[2 * j + 1]!),
    numbered(leftRange, rightRange) {
      const numbers = new LineNumbers(leftRange.to - leftRange.from + rightRange.to - rightRange.from);
      return {
        left: numbers.of(leftText, leftEnds, leftRange),
        right: numbers.of(rightText, rightEnds, rightRange),
        count: numbers.count,
      };
    },
  });
  return { left, right, partners };
}

/** Told of a row with its line numbers counted from one; 0 stands for a side without a line. */
export type VisitRow = (kind: DiffRowKind, leftLine: number, rightLine: number) => void;

/** Calls for every row of a comparison in display order. */
export function visitRows({ left, right, partners }: MatchedLines, visit: VisitRow): void {
  let leftCursor = 0;
  let rightCursor = 0;
  for (let line = 0; line < partners.length; line++) {
    const partner = partners[line]!;
    if (partner === NO_PARTNER) continue;
    visitBlock(visit, leftCursor, line, rightCursor, partner);
    visit('equal', line + 1, partner + 1);
    leftCursor = line + 1;
    rightCursor = partner + 1;
  }
  visitBlock(visit, leftCursor, left.length / 2, rightCursor, right.length / 2);
}

/** A run of differences: lines paired by position, then what is left of either side. */
function visitBlock(visit: VisitRow, leftFrom: number, leftTo: number, rightFrom: number, rightTo: number): void {
  while (leftFrom < leftTo && rightFrom < rightTo) visit('changed', ++leftFrom, ++rightFrom);
  while (leftFrom < leftTo) visit('removed', ++leftFrom, 0);
  while (rightFrom < rightTo) visit('added', 0, ++rightFrom);
}

function textOfLine(text: string, offsets: Int32Array, line: number): string {
  return line === 0 ? '' : text.slice(offsets[line * 2 - 2], offsets[line * 2 - 1]);
}
