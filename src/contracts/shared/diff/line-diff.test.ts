/*
 * Checks the line diff in two ways: small texts against their exact rows, and generated texts
 * against properties that must hold whatever rows come out. For the latter, both texts are rebuilt
 * from the rows before differences or equal lines are counted. The generator is seeded, so a
 * failing run repeats with the same texts.
 */
import { describe, expect, it } from 'vitest';
import { fewestLeftOut } from './fewest-left-out.ts';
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
  // An empty text still counts as one line, so two of them give one equal row, not none.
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

  it('finds the edits of texts that are too long for a table of all line pairs', () => {
    const random = randomNumbers(5);
    const texts = {
      'lines of their own': (line: number) => `line ${line}`,
      'every line twice': (line: number) => `line ${line % 4000}`,
      'few different lines': () => `line ${random(40)}`,
    };
    for (const [name, lineAt] of Object.entries(texts)) {
      const left = Array.from({ length: 8000 }, (_, line) => lineAt(line));
      let edits = 0;
      const right = left.flatMap((line) => {
        if (random(8) > 0) return [line];
        edits++;
        // The whole list is built before one entry is picked, so the inserted line draws random
        // numbers even when it goes unused.
        return [[`${line}!`], [line, lineAt(random(8000))], []][random(3)]!;
      });
      const rows = diffLines(left.join('\n'), right.join('\n'));
      expectWhole(rows, left, right);
      const { added, removed, changed } = diffStats(rows);
      expect(added + removed + changed, name).toBeLessThanOrEqual(edits * 1.05);
    }
  });

  it('shows a long part that moved as removed and added', () => {
    const lines = Array.from({ length: 9000 }, (_, line) => `line ${line}`);
    const right = [
      ...lines.slice(0, 1000),
      ...lines.slice(4000, 8000),
      ...lines.slice(1000, 4000),
      ...lines.slice(8000),
    ];
    const rows = diffLines(lines.join('\n'), right.join('\n'));
    // The longer run of 4000 lines stays paired, which leaves out the 3000 before it on either
    // side. Its equal rows stand between the removal and the addition, so the two don't merge into
    // changed rows.
    expect(diffStats(rows)).toEqual({ added: 3000, removed: 3000, changed: 0 });
  });

  it('ignores outer white space on request and still shows the lines as they are', () => {
    expect(sketch(compareLines('  a\n   \nb', 'a  \n\nc', true))).toEqual(['=1:1   a|a  ', '=2:2    |', '~3:3 b|c']);
  });

  it('keeps every line of random texts once and in order, with a longest common part', () => {
    const random = randomNumbers(7);
    for (let round = 0; round < 300; round++) {
      // One to nine lines of three letters: repeats are frequent, and the exponential recursion of
      // longestCommon stays affordable.
      const text = () => Array.from({ length: 1 + random(9) }, () => 'abc'[random(3)]!);
      const left = text();
      const right = text();
      const rows = diffLines(left.join('\n'), right.join('\n'));
      expectWhole(rows, left, right);
      const common = longestCommon(left, right);
      expect(rows.filter((row) => row.kind === 'equal').length).toBe(common);
      let found = 0;
      const isEqual = (i: number, j: number) => left[i] === right[j];
      // At most 18 items can be left out here, far below the limit of the search, so it reaches
      // both ends.
      fewestLeftOut(left.length, right.length, isEqual).pairs((i, j) => (found += Number(isEqual(i, j))));
      expect(found).toBe(common);
    }
  });
});

/** Whoever follows the rows gets either text. */
function expectWhole(rows: readonly DiffRow[], left: readonly string[], right: readonly string[]): void {
  // Line numbers start at one, so this filter drops only null sides and keeps empty lines.
  expect(rows.filter((row) => row.leftLine).map((row) => row.leftText)).toEqual(left);
  expect(rows.filter((row) => row.rightLine).map((row) => row.rightText)).toEqual(right);
  expect(rows.every((row) => row.kind !== 'equal' || row.leftText === row.rightText)).toBe(true);
}

/**
 * Each call advances the captured seed: from 5 it becomes 241355, and random(8) gives 3. A seed of
 * 0 would stay 0.
 */
function randomNumbers(seed: number): (below: number) => number {
  return (below) => (seed = (seed * 48_271) % 2_147_483_647) % below;
}

/**
 * Equal heads can be paired without loss; otherwise one of them must go, so both ways are tried.
 */
function longestCommon(left: readonly string[], right: readonly string[]): number {
  if (!left.length || !right.length) return 0;
  if (left[0] === right[0]) return 1 + longestCommon(left.slice(1), right.slice(1));
  return Math.max(longestCommon(left.slice(1), right), longestCommon(left, right.slice(1)));
}
