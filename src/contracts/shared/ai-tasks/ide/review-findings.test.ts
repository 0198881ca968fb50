/*
 * Checks which findings are accepted and how they are taken out of a report. A valid finding is
 * the base, and rows alter it or repeat it.
 */
import { expect, test } from 'vitest';
import { isIdeReviewFindings, splitIdeReviewFindings } from './review-findings.ts';

/**
 * The path has a part that begins with a dot and one with two dots inside. Both pass, because only
 * a whole part of "." or ".." is refused.
 */
const finding = (change: object = {}) => ({
  id: 'a',
  file: 'src/.env/a..ts',
  range: { start: { line: 1, character: 0 }, end: { line: 1, character: 0 } },
  severity: 'info',
  summary: 'Odd',
  sourceIds: ['s'],
  ...change,
});

test.each<[string, object[], boolean]>([
  ['none', [], true],
  ['two', [finding(), finding({ id: 'b' })], true],
  ['two of one id', [finding(), finding()], false],
  ['no source', [finding({ sourceIds: [] })], false],
  ['a member too many', [finding({ more: 1 })], false],
  ...['a\\b', './a', 'a/../b', '/a', 'a//b', 'a/', 'C:a', ''].map((file): [string, object[], boolean] => [
    `the path "${file}"`,
    [finding({ file })],
    false,
  ]),
])('review findings with %s', (_name, findings, fits) => {
  expect(isIdeReviewFindings({ schemaVersion: 1, findings })).toBe(fits);
  expect(isIdeReviewFindings({ schemaVersion: 1, findings, more: 1 })).toBe(false);
});

test('a report is split from its findings, and refused with malformed ones', () => {
  const reviewFindings = { schemaVersion: 1, findings: [finding()] };
  expect(splitIdeReviewFindings({ a: 1, reviewFindings })).toEqual({ value: { a: 1 }, reviewFindings });
  expect(splitIdeReviewFindings({ a: 1 })).toEqual({ value: { a: 1 }, reviewFindings: null });
  // A null member is still present, so it is validated and refused, unlike an absent one.
  expect(splitIdeReviewFindings({ a: 1, reviewFindings: null })).toBeNull();
  // As JSON the two quotes make it 65,537 bytes, one over the budget.
  expect(splitIdeReviewFindings('x'.repeat(65_535))).toBeNull();
});
