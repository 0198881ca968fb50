/*
 * Turns two texts into typed arrays that describe their comparison row by row. The matched lines
 * are walked twice: the first walk counts the kinds so that the arrays get their exact size, the
 * second fills them. Too many lines in a text, or too many rows in the result, end the work with
 * `row-limit` before the arrays are allocated.
 */
import { matchLines, visitRows } from '#contracts/shared/diff/line-diff.ts';
import { DIFF_COMPUTE_LIMITS } from './limits.ts';
import {
  DIFF_KINDS,
  DIFF_ROW_STRIDE,
  DiffComputeError,
  diffReservation,
  type DiffInput,
  type PackedDiff,
} from './packed-diff.ts';

/** Compares two texts into packed columns. Runs in the diff worker, never in a window's page. */
export function computePackedDiff(input: DiffInput): PackedDiff {
  diffReservation(input);
  checkLineCount(input.leftText);
  checkLineCount(input.rightText);
  const matched = matchLines(input.leftText, input.rightText, input.ignoreTrimWhitespace);
  const counts = { equal: 0, added: 0, removed: 0, changed: 0 };
  visitRows(matched, (kind) => counts[kind]++);
  const { equal, ...stats } = counts;
  const count = equal + stats.added + stats.removed + stats.changed;
  // Removed and added rows add up, so there can be more rows than either text has lines.
  if (count > DIFF_COMPUTE_LIMITS.rows) throw new DiffComputeError('row-limit');
  const rows = new Int32Array(count * DIFF_ROW_STRIDE);
  // A changed row takes two inline entries, one for each side: 3 rows with 1 changed need 4.
  const inline = new Int32Array(count + stats.changed);
  const blocks: number[] = [];
  const inlineBlocks: number[] = [];
  let row = 0;
  let tokens = 0;
  let insideBlock = false;
  visitRows(matched, (kind, leftLine, rightLine) => {
    const cell = row * DIFF_ROW_STRIDE;
    rows[cell] = DIFF_KINDS.indexOf(kind);
    writeSide(rows, cell + 1, cell + 3, matched.left, leftLine);
    writeSide(rows, cell + 2, cell + 5, matched.right, rightLine);
    // A block starts where a difference follows an equal row or opens the texts. Its start is
    // noted in both countings, as each changed row puts the inline one a step further ahead.
    if (kind !== 'equal' && !insideBlock) {
      blocks.push(row);
      inlineBlocks.push(tokens);
    }
    insideBlock = kind !== 'equal';
    inline[tokens++] = 2 * row;
    if (kind === 'changed') inline[tokens++] = 2 * row + 1;
    row++;
  });
  return {
    rows,
    inline,
    blocks: Int32Array.from(blocks),
    inlineBlocks: Int32Array.from(inlineBlocks),
    stats,
  };
}

function checkLineCount(text: string): void {
  let count = 1;
  for (let at = text.indexOf('\n'); at >= 0; at = text.indexOf('\n', at + 1)) {
    if (++count > DIFF_COMPUTE_LIMITS.rows) throw new DiffComputeError('row-limit');
  }
}

function writeSide(rows: Int32Array, numberCell: number, offsetCell: number, offsets: Int32Array, line: number): void {
  // Lines count from 1; 0 means that this side has none, and its cells keep their zeros.
  if (line === 0) return;
  rows[numberCell] = line;
  rows[offsetCell] = offsets[(line - 1) * 2]!;
  rows[offsetCell + 1] = offsets[(line - 1) * 2 + 1]!;
}
