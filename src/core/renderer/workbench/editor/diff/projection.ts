/*
 * Turns packed cells back into displayable rows on demand, cutting line texts out of the input by
 * offset. Both layouts read the same cells: an index leads to a token, whose upper bits name the
 * packed row and whose lowest bit names the half.
 */
import type { DiffRow } from '#contracts/shared/diff/line-diff.ts';
import { DIFF_KINDS, DIFF_ROW_STRIDE, type DiffInput, type PackedDiff } from './packed-diff.ts';

/** Reads single rows out of a packed diff, in the layout of either view. */
export class DiffProjection {
  readonly packed: PackedDiff;
  private readonly input: DiffInput;

  constructor(packed: PackedDiff, input: DiffInput) {
    this.packed = packed;
    this.input = input;
  }

  count(inline: boolean): number {
    return inline ? this.packed.inline.length : this.packed.rows.length / DIFF_ROW_STRIDE;
  }

  blocks(inline: boolean): Int32Array {
    return inline ? this.packed.inlineBlocks : this.packed.blocks;
  }

  /** The row after the block of differences that begins at one. */
  blockEnd(start: number, inline: boolean): number {
    const { rows, inline: tokens } = this.packed;
    const isEqual = (index: number): boolean => {
      // Both halves of a changed row share its kind, so a block runs on through them.
      const row = inline ? tokens[index]! >> 1 : index;
      return DIFF_KINDS[rows[row * DIFF_ROW_STRIDE]!] === 'equal';
    };
    // A start on an equal row comes back unchanged.
    let end = start;
    while (end < this.count(inline) && !isEqual(end)) end++;
    return end;
  }

  /** The row in two columns to which a row of either layout belongs. */
  wholeRow(index: number, inline: boolean): DiffRow {
    return this.row(inline ? this.packed.inline[index]! >> 1 : index, false);
  }

  row(index: number, inline: boolean): DiffRow {
    // Doubling the index gives two columns the same token form. In one column, token 7 means the
    // added half of row 3.
    const token = inline ? this.packed.inline[index]! : index * 2;
    const start = (token >> 1) * DIFF_ROW_STRIDE;
    const cells = this.packed.rows.subarray(start, start + DIFF_ROW_STRIDE);
    let kind = DIFF_KINDS[cells[0]!]!;
    // Lines count from 1, so 0 can stand for a missing one.
    let leftLine = cells[1]! || null;
    let rightLine = cells[2]! || null;
    if (inline && kind === 'changed') {
      if (token % 2) [kind, leftLine] = ['added', null];
      else [kind, rightLine] = ['removed', null];
    }
    return {
      kind,
      leftLine,
      rightLine,
      leftText: leftLine === null ? '' : this.input.leftText.slice(cells[3]!, cells[4]!),
      rightText: rightLine === null ? '' : this.input.rightText.slice(cells[5]!, cells[6]!),
    };
  }
}
