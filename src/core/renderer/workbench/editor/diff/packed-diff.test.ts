/*
 * Tests the packed form of a diff from both ends. Real texts go through the computation and are
 * read back through the projection, in two columns and in one; then damaged copies of a valid
 * result go to the check that guards a worker's answer. The size tests take their numbers from the
 * limits themselves, so they follow when a limit changes.
 */
import { describe, expect, it } from 'vitest';
import { lineOffsets } from '#contracts/shared/diff/text-lines.ts';
import { computePackedDiff } from './compute.ts';
import { DIFF_COMPUTE_LIMITS } from './limits.ts';
import { diffReservation, isPackedDiff, type PackedDiff } from './packed-diff.ts';
import { DiffProjection } from './projection.ts';

/**
 * The projection gets the same input that was packed, because rows hold only offsets into those
 * texts.
 */
const compare = (leftText: string, rightText: string, ignoreTrimWhitespace = false) => {
  const input = { leftText, rightText, ignoreTrimWhitespace };
  return new DiffProjection(computePackedDiff(input), input);
};

/**
 * Writes each row as "kind left:right leftText|rightText", with "-" for a side that has no line.
 */
function sketch(projection: DiffProjection, inline: boolean): string[] {
  return Array.from({ length: projection.count(inline) }, (_, index) => {
    const { kind, leftLine, rightLine, leftText, rightText } = projection.row(index, inline);
    return `${kind} ${leftLine ?? '-'}:${rightLine ?? '-'} ${leftText}|${rightText}`;
  });
}

describe('a packed diff', () => {
  it('reads back as rows of either layout, with its blocks', () => {
    const projection = compare('a\r\nb\nc\nd', 'a\nx\nc\ny\nz');
    expect(sketch(projection, false)).toEqual([
      'equal 1:1 a|a',
      'changed 2:2 b|x',
      'equal 3:3 c|c',
      'changed 4:4 d|y',
      'added -:5 |z',
    ]);
    expect(sketch(projection, true)).toEqual([
      'equal 1:1 a|a',
      'removed 2:- b|',
      'added -:2 |x',
      'equal 3:3 c|c',
      'removed 4:- d|',
      'added -:4 |y',
      'added -:5 |z',
    ]);
    // The changed row 1 takes two rows in one column, so the second block moves from index 3 to 4.
    expect([...projection.blocks(false)]).toEqual([1, 3]);
    expect([...projection.blocks(true)]).toEqual([1, 4]);
  });

  it('of like texts has no blocks, and keeps ignored white space', () => {
    const projection = compare(' a', 'a ', true);
    expect(sketch(projection, false)).toEqual(['equal 1:1  a|a ']);
    expect(projection.blocks(false).length).toBe(0);
    expect(projection.packed.stats).toEqual({ added: 0, removed: 0, changed: 0 });
  });

  it('finds lines before their breaks', () => {
    // Start and end of each line in turn: "a" is 0 to 1, and "b" begins at 3, after both
    // characters of the break. A lone "\r" is no break and stays in its line.
    expect([...lineOffsets('a\r\nb')]).toEqual([0, 1, 3, 4]);
    expect([...lineOffsets('a\r')]).toEqual([0, 2]);
    expect([...lineOffsets('\r\n')]).toEqual([0, 0, 2, 2]);
  });

  it('keeps to its limits', () => {
    // One break fewer than the limit makes exactly as many lines as allowed, since the text after
    // the last break counts as a line.
    const lines = '\n'.repeat(DIFF_COMPUTE_LIMITS.rows - 1);
    expect(compare(lines, lines).count(false)).toBe(DIFF_COMPUTE_LIMITS.rows);
    expect(() => compare(`${lines}\n`, '')).toThrow('diff_compute_row-limit');
    const half = 'x'.repeat(DIFF_COMPUTE_LIMITS.inputCodeUnits / 2);
    const input = { leftText: half, rightText: half, ignoreTrimWhitespace: false };
    // 16,777,216 units take 33,554,432 bytes, the cells of 250,000 rows 11,000,000 more, and the
    // base 256: 44,554,688 in all.
    expect(diffReservation(input).total).toBeLessThan(DIFF_COMPUTE_LIMITS.reservedBytes);
    expect(() => diffReservation({ ...input, leftText: `${half}x` })).toThrow('diff_compute_input-limit');
  });
});

it('refuses whatever is no packed diff', () => {
  const valid = compare('a\nb', 'a\nc').packed;
  const changed = (part: Partial<Record<keyof PackedDiff, unknown>>) => ({ ...valid, ...part });
  expect(isPackedDiff(valid, 1000)).toBe(true);
  // The valid diff has two rows, hence 14 cells, three inline tokens and one entry in each list of
  // blocks. Each change breaks one rule: 13 cells are no whole rows, five tokens exceed two per
  // row, and stats that add up to three exceed the rows.
  const refused = [
    null,
    changed({ inline: valid.rows }),
    changed({ blocks: new Int32Array(new ArrayBuffer(8), 4) }),
    changed({ blocks: new Int32Array(new SharedArrayBuffer(4)) }),
    changed({ rows: new Int32Array(13) }),
    changed({ rows: new Int32Array(0) }),
    changed({ inline: new Int32Array(5) }),
    changed({ inlineBlocks: new Int32Array(3) }),
    changed({ stats: { added: 1, removed: 1, changed: 1 } }),
    changed({ stats: { added: -1, removed: 1, changed: 1 } }),
    changed({ stats: undefined }),
  ];
  expect(refused.map((value) => isPackedDiff(value, 1000))).toEqual(refused.map(() => false));
  // Its 19 cells take 76 bytes, more than this budget.
  expect(isPackedDiff(valid, 60)).toBe(false);
});
