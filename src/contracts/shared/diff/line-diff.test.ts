import { describe, expect, it } from 'vitest';
import { compareLines, diffLines, diffStats, type DiffRow } from './line-diff.ts';

/** "=1:1 a" is an equal pair, "~" a changed one, "-" a removed and "+" an added line. */
function sketch(rows: readonly DiffRow[]): string[] {
  const signs = { equal: '=', changed: '~', removed: '-', added: '+' };
  return rows.map(
    ({ kind, leftLine, rightLine, leftText, rightText }) =>
      `${signs[kind]}${leftLine ?? ''}:${rightLine ?? ''} ${leftText}|${rightText}`,
  );
}

describe('line diff', () => {
  it.each([
    ['two empty texts', '', '', ['=1:1 |']],
    ['empty against one line', '', 'x', ['~1:1 |x']],
    ['a final line feed is a line', 'a', 'a\n', ['=1:1 a|a', '+:2 |']],
    ['CR LF equals LF', 'a\r\nb', 'a\nb', ['=1:1 a|a', '=2:2 b|b']],
    ['a lone CR belongs to its line', 'a\r', 'a', ['~1:1 a\r|a']],
    ['swapped lines: removal first', 'a\nb', 'b\na', ['-1: a|', '=2:1 b|b', '+:2 |a']],
    ['a change between equals', 'a\nb\nc', 'a\nx\nc', ['=1:1 a|a', '~2:2 b|x', '=3:3 c|c']],
    ['an uneven block', 'a\nb\nc', 'x', ['~1:1 a|x', '-2: b|', '-3: c|']],
  ])('%s', (_name, left, right, expected) => {
    expect(sketch(diffLines(left, right))).toEqual(expected);
  });

  it('pairs by position once the table would grow too large', () => {
    const lines = (count: number, first: string) =>
      [first, ...Array.from({ length: count - 2 }, (_, i) => `same ${i}`), `${first}!`].join('\n');
    expect(diffStats(diffLines(lines(1999, 'l'), lines(1999, 'r')))).toEqual({
      added: 0,
      removed: 0,
      changed: 2,
    });
    expect(diffStats(diffLines(lines(2000, 'l'), lines(1999, 'r')))).toEqual({
      added: 0,
      removed: 1,
      changed: 1999,
    });
  });

  it('ignores outer white space on request and still shows the lines as they are', () => {
    expect(sketch(compareLines('  a\n   \nb', 'a  \n\nc', true))).toEqual(['=1:1   a|a  ', '=2:2    |', '~3:3 b|c']);
  });

  it('keeps every line of random texts once and in order, with a longest common part', () => {
    let seed = 7;
    const random = (below: number) => (seed = (seed * 1_103_515_245 + 12_345) % 2_147_483_648) % below;
    for (let round = 0; round < 300; round++) {
      const text = () => Array.from({ length: 1 + random(9) }, () => 'abc'[random(3)]!);
      const left = text();
      const right = text();
      const rows = diffLines(left.join('\n'), right.join('\n'));
      expect(rows.filter((row) => row.leftLine).map((row) => row.leftText)).toEqual(left);
      expect(rows.filter((row) => row.rightLine).map((row) => row.rightText)).toEqual(right);
      const kept = rows.filter((row) => row.kind === 'equal');
      expect(kept.every((row) => row.leftText === row.rightText)).toBe(true);
      expect(kept.length).toBe(longestCommon(left, right));
    }
  });
});

function longestCommon(left: readonly string[], right: readonly string[]): number {
  if (!left.length || !right.length) return 0;
  if (left[0] === right[0]) return 1 + longestCommon(left.slice(1), right.slice(1));
  return Math.max(longestCommon(left.slice(1), right), longestCommon(left, right.slice(1)));
}
