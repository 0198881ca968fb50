import { compareLines, diffStats } from '#contracts/shared/diff/line-diff.ts';
import { DIFF_COMPUTE_LIMITS } from './limits.ts';
import {
  DIFF_KINDS,
  DIFF_ROW_STRIDE,
  DiffComputeError,
  diffReservation,
  type DiffInput,
  type PackedDiff,
} from './packed-diff.ts';

const CARRIAGE_RETURN = 13;

/** Start and end offset of every line; a line ends before its LF and a CR directly before that. */
export function lineOffsets(text: string): Int32Array {
  let count = 1;
  for (let at = text.indexOf('\n'); at >= 0; at = text.indexOf('\n', at + 1)) {
    if (++count > DIFF_COMPUTE_LIMITS.rows) throw new DiffComputeError('row-limit');
  }
  const offsets = new Int32Array(count * 2);
  let start = 0;
  for (let line = 0; line < count; line++) {
    const feed = text.indexOf('\n', start);
    let end = feed < 0 ? text.length : feed;
    if (feed > start && text.charCodeAt(feed - 1) === CARRIAGE_RETURN) end--;
    offsets[line * 2] = start;
    offsets[line * 2 + 1] = end;
    start = feed + 1;
  }
  return offsets;
}

/** Compares two texts into packed columns. Runs in the diff worker, never in a window's page. */
export function computePackedDiff(input: DiffInput): PackedDiff {
  diffReservation(input);
  const left = lineOffsets(input.leftText);
  const right = lineOffsets(input.rightText);
  const found = compareLines(input.leftText, input.rightText, input.ignoreTrimWhitespace);
  if (found.length > DIFF_COMPUTE_LIMITS.rows) throw new DiffComputeError('row-limit');
  const stats = diffStats(found);
  const rows = new Int32Array(found.length * DIFF_ROW_STRIDE);
  const inline = new Int32Array(found.length + stats.changed);
  const blocks: number[] = [];
  const inlineBlocks: number[] = [];
  let tokens = 0;
  let insideBlock = false;
  for (const [row, { kind, leftLine, rightLine }] of found.entries()) {
    const cell = row * DIFF_ROW_STRIDE;
    rows[cell] = DIFF_KINDS.indexOf(kind);
    writeSide(rows, cell + 1, cell + 3, left, leftLine);
    writeSide(rows, cell + 2, cell + 5, right, rightLine);
    if (kind !== 'equal' && !insideBlock) {
      blocks.push(row);
      inlineBlocks.push(tokens);
    }
    insideBlock = kind !== 'equal';
    inline[tokens++] = 2 * row;
    if (kind === 'changed') inline[tokens++] = 2 * row + 1;
  }
  return {
    rows,
    inline,
    blocks: Int32Array.from(blocks),
    inlineBlocks: Int32Array.from(inlineBlocks),
    stats,
  };
}

function writeSide(
  rows: Int32Array,
  numberCell: number,
  offsetCell: number,
  offsets: Int32Array,
  line: number | null,
): void {
  if (line === null) return;
  rows[numberCell] = line;
  rows[offsetCell] = offsets[(line - 1) * 2]!;
  rows[offsetCell + 1] = offsets[(line - 1) * 2 + 1]!;
}
