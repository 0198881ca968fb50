/*
 * Checks how search answers are merged into one grouped list and how that list maps between rows,
 * numbers and heights. The generator under test is run to its end at once, without the pauses it
 * offers. The row test walks the list and compares each lookup with a running total, so the
 * functions must agree with each other as well as with the expected rows. The last test covers the
 * scale between real and logical scroll positions.
 */
import { describe, expect, it } from 'vitest';
import type { SearchAnswer, SearchHit } from '#contracts/shared/channels/search.ts';
import { finishSteps } from '#core/shared/lifecycle/steps.ts';
import { MAX_SCROLL_PIXELS } from './limits.ts';
import { prepareFindResults } from './result-model.ts';
import { scrollScale } from './scaled-scroll.ts';

const hit = (path: string, line: number): SearchHit => ({ path, line, column: 0, matchLength: 1, text: 'x' });
const answer = (hits: SearchHit[], more: Partial<SearchAnswer> = {}): SearchAnswer => ({
  hits,
  scannedFiles: 2,
  truncated: false,
  ...more,
});

function prepare(answers: SearchAnswer[], collapsed: string[] = []) {
  return finishSteps(prepareFindResults(answers, new Set(collapsed)));
}

describe('grouped results', () => {
  it('merge all folders, one group for each path', () => {
    // Path a occurs in both answers and must end up in one group. The counts of scanned files, 2
    // and 2, add up to 4.
    const { model, merged } = prepare([
      answer([hit('a', 1), hit('b', 1)], { skippedLargeFiles: 1 }),
      answer([hit('a', 2)], { truncated: true, errorCode: 'invalid_pattern', error: 'no' }),
    ]);
    expect(model.groups.map((group) => [group.path, group.hits.length])).toEqual([
      ['a', 2],
      ['b', 1],
    ]);
    expect(merged).toMatchObject({
      scannedFiles: 4,
      truncated: true,
      skippedLargeFiles: 1,
      errorCode: 'invalid_pattern',
    });
  });

  it('find rows by number and by height, whatever is collapsed', () => {
    // The zero gives path 2 no hits and therefore no group, so the groups are 0, 1, 3 and 4.
    const groups = [3, 1, 0, 5, 2];
    const hits = groups.flatMap((count, group) => Array.from({ length: count }, (_, line) => hit(String(group), line)));
    const { model } = prepare([answer(hits)], ['1']);
    // Index 2 is thus path 3, whose five hits disappear. Path 1 was collapsed from the start.
    model.toggle(model.groups[2]!);
    const rows: string[] = [];
    let top = 0;
    for (let ordinal = 0; ordinal < model.length; ordinal++) {
      const row = model.rowAt(ordinal)!;
      rows.push(`${row.group.path}:${row.hitIndex}`);
      expect(model.ordinal(row.group, row.hitIndex)).toBe(ordinal);
      expect(model.offset(ordinal, 30, 20)).toBe(top);
      expect(model.ordinalAt(top, 30, 20)).toBe(ordinal);
      top += row.hitIndex < 0 ? 30 : 20;
      // The last pixel of a row still belongs to it, and the next pixel to the row after.
      expect(model.ordinalAt(top - 1, 30, 20)).toBe(ordinal);
    }
    expect(rows).toEqual(['0:-1', '0:0', '0:1', '0:2', '1:-1', '3:-1', '4:-1', '4:0', '4:1']);
    // Four headers of 30 and five hits of 20 make 220.
    expect(model.height(30, 20)).toBe(top);
    expect([...model.collapsedPaths]).toEqual(['1', '3']);
  });
});

it('scales a scroll range only beyond what browsers hold', () => {
  expect(scrollScale(1000, 400).toLogical(123)).toBe(123);
  const huge = scrollScale(MAX_SCROLL_PIXELS * 4, 400);
  expect(huge.physicalSize).toBe(MAX_SCROLL_PIXELS);
  // The furthest real position must reach the furthest logical one, or the end of the list could
  // not be shown.
  expect(huge.toLogical(MAX_SCROLL_PIXELS - 400)).toBe(MAX_SCROLL_PIXELS * 4 - 400);
  expect(huge.toLogical(huge.toPhysical(12_345_678))).toBeCloseTo(12_345_678, 3);
  // Content shorter than its view cannot scroll.
  expect(scrollScale(100, 400).toPhysical(50)).toBe(0);
});
