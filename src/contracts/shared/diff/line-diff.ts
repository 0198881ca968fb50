import { distantPairs, type IndexPair } from './distant-pairs.ts';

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

/** The largest table of all line pairs: 16 MB, about 30 ms. Longer texts are divided where they surely agree. */
export const MAX_MATRIX_CELLS = 4_000_000;

/**
 * Compares two texts line by line and answers the rows in display order. Every line of either side
 * occurs exactly once. Works on the calling thread: a window compares through the diff worker.
 */
export function diffLines(leftText: string, rightText: string): DiffRow[] {
  return diffLineLists(splitLines(leftText), splitLines(rightText));
}

/** As `diffLines`, optionally without regard to white space at both ends of a line. */
export function compareLines(leftText: string, rightText: string, ignoreTrimWhitespace = false): DiffRow[] {
  if (!ignoreTrimWhitespace) return diffLines(leftText, rightText);
  const leftLines = splitLines(leftText);
  const rightLines = splitLines(rightText);
  const rows = diffLineLists(
    leftLines.map((line) => line.trim()),
    rightLines.map((line) => line.trim()),
  );
  return rows.map((row) => ({
    ...row,
    leftText: row.leftLine === null ? '' : leftLines[row.leftLine - 1]!,
    rightText: row.rightLine === null ? '' : rightLines[row.rightLine - 1]!,
  }));
}

/** Counts the differences of a comparison. */
export function diffStats(rows: readonly DiffRow[]): DiffStats {
  const stats = { added: 0, removed: 0, changed: 0 };
  for (const { kind } of rows) if (kind !== 'equal') stats[kind]++;
  return stats;
}

function splitLines(text: string): string[] {
  return (text.includes('\r\n') ? text.replaceAll('\r\n', '\n') : text).split('\n');
}

function diffLineLists(left: readonly string[], right: readonly string[]): DiffRow[] {
  const rows: DiffRow[] = [];
  const shorter = Math.min(left.length, right.length);
  let prefix = 0;
  while (prefix < shorter && left[prefix] === right[prefix]) {
    rows.push(equalRow(left, right, prefix, prefix));
    prefix++;
  }
  let suffix = 0;
  while (suffix < shorter - prefix && left[left.length - 1 - suffix] === right[right.length - 1 - suffix]) {
    suffix++;
  }
  emitMiddle(rows, left, right, prefix, suffix);
  for (let rest = suffix; rest > 0; rest--) {
    rows.push(equalRow(left, right, left.length - rest, right.length - rest));
  }
  return rows;
}

function emitMiddle(
  rows: DiffRow[],
  left: readonly string[],
  right: readonly string[],
  prefix: number,
  suffix: number,
): void {
  const leftEnd = left.length - suffix;
  const rightEnd = right.length - suffix;
  const numbers = new Map<string, number>();
  const leftNumbers = numberLines(numbers, left, prefix, leftEnd);
  const rightNumbers = numberLines(numbers, right, prefix, rightEnd);
  const isSmall = (leftNumbers.length + 1) * (rightNumbers.length + 1) <= MAX_MATRIX_CELLS;
  const pairs = isSmall ? lcsPairs(leftNumbers, rightNumbers) : distantPairs(leftNumbers, rightNumbers);
  let leftCursor = prefix;
  let rightCursor = prefix;
  for (const [leftIndex, rightIndex] of pairs) {
    emitBlock(rows, left, right, leftCursor, prefix + leftIndex, rightCursor, prefix + rightIndex);
    rows.push(equalRow(left, right, prefix + leftIndex, prefix + rightIndex));
    leftCursor = prefix + leftIndex + 1;
    rightCursor = prefix + rightIndex + 1;
  }
  emitBlock(rows, left, right, leftCursor, leftEnd, rightCursor, rightEnd);
}

/** Gives equal lines one number, so that the table compares integers in place of texts. */
function numberLines(numbers: Map<string, number>, lines: readonly string[], from: number, to: number): Int32Array {
  const result = new Int32Array(to - from);
  for (let index = from; index < to; index++) {
    const line = lines[index]!;
    let number = numbers.get(line);
    if (number === undefined) numbers.set(line, (number = numbers.size));
    result[index - from] = number;
  }
  return result;
}

/**
 * The index pairs of a longest common subsequence. Equal items are paired at once; where dropping
 * either side keeps the length, the left item drops out first, so removals come before additions.
 */
export function lcsPairs(left: Int32Array, right: Int32Array): IndexPair[] {
  const width = right.length + 1;
  const lengths = new Uint32Array((left.length + 1) * width);
  for (let i = left.length - 1; i >= 0; i--) {
    const item = left[i];
    for (let j = right.length - 1, cell = i * width + j; j >= 0; j--, cell--) {
      lengths[cell] =
        item === right[j] ? lengths[cell + width + 1]! + 1 : Math.max(lengths[cell + width]!, lengths[cell + 1]!);
    }
  }
  const pairs: IndexPair[] = [];
  let i = 0;
  let j = 0;
  while (i < left.length && j < right.length) {
    const cell = i * width + j;
    if (left[i] === right[j]) pairs.push([i++, j++]);
    else if (lengths[cell + width]! >= lengths[cell + 1]!) i++;
    else j++;
  }
  return pairs;
}

/** Appends a run of differences: lines paired by position, then what is left of either side. */
export function emitBlock(
  rows: DiffRow[],
  leftLines: readonly string[],
  rightLines: readonly string[],
  leftFrom: number,
  leftTo: number,
  rightFrom: number,
  rightTo: number,
): void {
  const paired = Math.min(leftTo - leftFrom, rightTo - rightFrom);
  for (let k = 0; k < paired; k++) {
    rows.push({
      kind: 'changed',
      leftLine: leftFrom + k + 1,
      rightLine: rightFrom + k + 1,
      leftText: leftLines[leftFrom + k]!,
      rightText: rightLines[rightFrom + k]!,
    });
  }
  for (let index = leftFrom + paired; index < leftTo; index++) {
    rows.push({
      kind: 'removed',
      leftLine: index + 1,
      rightLine: null,
      leftText: leftLines[index]!,
      rightText: '',
    });
  }
  for (let index = rightFrom + paired; index < rightTo; index++) {
    rows.push({
      kind: 'added',
      leftLine: null,
      rightLine: index + 1,
      leftText: '',
      rightText: rightLines[index]!,
    });
  }
}

function equalRow(left: readonly string[], right: readonly string[], leftIndex: number, rightIndex: number): DiffRow {
  return {
    kind: 'equal',
    leftLine: leftIndex + 1,
    rightLine: rightIndex + 1,
    leftText: left[leftIndex]!,
    rightText: right[rightIndex]!,
  };
}
