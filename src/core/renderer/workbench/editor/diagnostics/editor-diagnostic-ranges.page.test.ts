/*
 * Holds the diagnostic index against a plain list that is mapped, filtered and sorted anew. Random
 * edits are applied to both, and after each the answers at sampled offsets must agree. A second
 * test covers the order by position.
 */
import { ChangeSet } from '@codemirror/state';
import { expect, test } from 'vitest';
import { finishSteps } from '#core/shared/lifecycle/steps.ts';
import { SEVERITY_NAMES, SEVERITY_RANK } from '../../../model/diagnostics/severity.ts';
import { range } from '../code/testing.ts';
import type { DiagnosticEntry } from './diagnostic-metadata.ts';
import { prepareDiagnosticRanges } from './editor-diagnostic-ranges.ts';

test.each([1, 2, 3, 4])('through random edits the index answers as a plain list does (seed %i)', (seed) => {
  // A seeded generator, so that a failing run can be repeated. Seed 1 starts at 7919; the first
  // call makes 382258049, which below 280 gives 89 as the first start.
  let state = seed * 7919;
  const random = (below: number): number => (state = (state * 48_271) % 2_147_483_647) % below;
  let length = 300;
  const initial = Array.from({ length: 50 }, (_, order): DiagnosticEntry => {
    const from = random(280);
    const to = from + 1 + random(20);
    return {
      from,
      to,
      order,
      severity: SEVERITY_NAMES[random(4)]!,
      diagnostic: { range: range(0, from, to), message: '' },
    };
  });
  // Drops entries whose text is gone. The sort is stable, so equal severities keep their order in
  // the list, as the index does by `order`.
  const mapped = (entries: readonly DiagnosticEntry[], edit: ChangeSet): DiagnosticEntry[] =>
    entries
      .map((each) => ({ ...each, from: edit.mapPos(each.from, 1), to: edit.mapPos(each.to, -1) }))
      .filter(({ from, to }) => from < to)
      .sort((first, second) => SEVERITY_RANK[first.severity] - SEVERITY_RANK[second.severity]);
  let all = ChangeSet.empty(length);
  // Marks move edit by edit and entries by all edits at once, which differs where edits touch.
  let marks = mapped(initial, all);
  let ranges = finishSteps(prepareDiagnosticRanges(initial));
  for (let step = 0; step < 40; step++) {
    const entries = mapped(initial, all);
    for (let offset = random(5); offset <= length; offset += 5) {
      const covers = ({ from, to }: DiagnosticEntry): boolean => from <= offset && offset <= to;
      expect(ranges.at(offset)).toEqual(entries.filter(covers));
      expect(ranges.severity(offset, offset)).toBe(marks.find(covers)?.severity ?? null);
      // The strict question asks for the character after the offset: a finding that ends at the
      // offset touches it but shares no text.
      const sharing = marks.find((each) => covers(each) && each.to > offset);
      expect(ranges.severity(offset, offset + 1, true)).toBe(sharing?.severity ?? null);
    }
    expect(ranges.length).toBe(entries.length);
    // Leaves room for the longest deletion, eight characters, before the end of the text.
    const from = random(length - 8);
    const edit = ChangeSet.of(random(2) ? { from, insert: 'xy' } : { from, to: from + 1 + random(8) }, length);
    length = edit.newLength;
    ranges = ranges.map(edit.desc);
    marks = mapped(marks, edit);
    all = all.compose(edit);
  }
  expect(ranges.map(ChangeSet.empty(length).desc)).toBe(ranges);
});

test('by position, the finding that starts first comes first', () => {
  // The hint starts at 0 and the error at 1, but the error is worse and has the lower order, so
  // only sorting by position puts the hint first.
  const entries = (['hint', 'error'] as const).map((severity, from) => ({
    from,
    to: 5,
    order: 1 - from,
    severity,
    diagnostic: { range: range(0, from, 5), message: '' },
  }));
  expect(
    finishSteps(prepareDiagnosticRanges(entries, true))
      .at(5)
      .map(({ severity }) => severity),
  ).toEqual(['hint', 'error']);
});
