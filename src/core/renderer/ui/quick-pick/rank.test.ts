/*
 * Checks the letter scoring by exact numbers, and the ranking by the ids that come out. The
 * ranking is a generator, so finishSteps runs it to its end in one go. Together the cases fix the
 * order of rows: pinned first, then label matches, then descriptions, with ties in source order.
 */
import { describe, expect, test } from 'vitest';
import { finishSteps } from '#core/shared/lifecycle/steps.ts';
import type { QuickPickItem, QuickPickList } from './contract.ts';
import { fuzzyScore } from './fuzzy-score.ts';
import { MAX_QUICK_PICK_ITEMS } from './limits.ts';
import { rankQuickPickSteps } from './rank.ts';

test.each([
  ['op', 'openFile', 27, [0, 1]],
  ['of', 'openFile', 25, [0, 4]],
  ['o f', 'openFile', 25, [0, 4]],
  ['rf', 'src/readFile.ts', 16.125, [1, 8]],
  ['x', 'openFile', undefined, undefined],
  ['', 'openFile', 0, []],
  ['a', 'a'.repeat(96), 9, [0]],
])('%j against %s scores %s', (query, candidate, score, matches) => {
  // 'of' in 'openFile': o at the start gives 1 + 8, the capital F gives 1 + 4, and a length of 8
  // adds 12 - 1, in all 25.
  const match = fuzzyScore(query, candidate);
  expect([match?.score, match?.matches]).toEqual([score, matches]);
});

const item = (label: string, more: Partial<QuickPickItem> = {}): QuickPickItem => ({ id: label, label, ...more });

describe('ranked items', () => {
  const ranked = (items: QuickPickList<QuickPickItem>, query: string, preFiltered?: boolean) =>
    finishSteps(rankQuickPickSteps(items, query, preFiltered)).map((row) => row.item.id);

  test('come label matches first, then by description, equal ones in their order', () => {
    const items = [
      item('third', { description: 'open' }),
      item('open b'),
      item('open a', { disabled: true }),
      item('open c'),
      item('other'),
    ];
    expect(ranked(items, ' OPEN ')).toEqual(['open b', 'open c', 'third']);
    // A blank query counts as none, so the source order stays and only the disabled item goes.
    expect(ranked(items, ' ')).toEqual(['third', 'open b', 'open c', 'other']);
    expect(ranked(items, 'open', true)).toEqual(['third', 'open b', 'open c', 'other']);
  });

  test('leave pinned ones on top, notices too', () => {
    const items = [item('x'), item('hint', { pinned: true, disabled: true }), item('mode', { pinned: true })];
    expect(ranked(items, 'x')).toEqual(['hint', 'mode', 'x']);
    expect(ranked(items, 'zz')).toEqual(['hint', 'mode']);
  });

  test('are the best of any number', () => {
    const count = 20_000;
    // Lengths run from 1 to 90. A single 'a' scores 21 less an eighth of the length, so shorter
    // labels win.
    const lengthOf = (index: number) => 1 + ((index * 7919) % 90);
    const items = { length: count, itemAt: (index: number) => item('a'.repeat(lengthOf(index)), { id: `${index}` }) };
    const expected = Array.from({ length: count }, (_, index) => index)
      .toSorted((one, other) => lengthOf(one) - lengthOf(other))
      .slice(0, MAX_QUICK_PICK_ITEMS);
    // Each length occurs about 222 times, so 500 rows end among equals of length 3; lengths are
    // compared, not ids.
    const lengths = (ids: readonly (string | number)[]) => ids.map((id) => lengthOf(Number(id)));
    expect(lengths(ranked(items, 'a'))).toEqual(lengths(expected));
    expect(ranked(items, '')).toHaveLength(MAX_QUICK_PICK_ITEMS);
  });
});
