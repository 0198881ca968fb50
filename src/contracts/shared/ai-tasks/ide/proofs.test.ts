/*
 * Checks the benchmark arithmetic and the two records built on runs of a baseline and a candidate.
 * Expected statistics are small enough to work out by hand. The record tests start from one valid
 * record, spread a change over it and expect the validator to accept or refuse the result.
 */
import { expect, test } from 'vitest';
import { assessIdeBenchmark, measurements, validateIdeBenchmarkVerification } from './benchmark.ts';
import { isIdeDebugRegressionReceipt } from './debug-regression.ts';

const digest = `sha256:${'a'.repeat(64)}`;
/**
 * The id defaults to the subject, so a baseline and a candidate count as two copies unless a test
 * passes both the same id.
 */
const proof = (subject: string, generationId = subject) => ({ generationId, digest, treeDigest: digest, subject });

test('measurements are summed up between their closest ranks', () => {
  expect(measurements([5])).toEqual({ median: 5, min: 5, max: 5, iqr: 0 });
  // Sorted 1, 2, 3, 4, the quartiles lie at positions 0.75 and 2.25, giving 1.75 and 3.25, hence
  // 1.5 between them.
  expect(measurements([4, 1, 3, 2])).toEqual({ median: 2.5, min: 1, max: 4, iqr: 1.5 });
});

// Three against three can reach no p below 1/20, which is not under the limit of 0.05, so even a
// 60 percent gain stays unverified. Four against four reach 1/70.
test.each<[string, number[], number[], object]>([
  ['nothing but ties', [2, 2, 2], [2, 2, 2], { p: 1, u: 4.5, improvementPercent: 0, outcome: 'unverified' }],
  ['too few to tell', [4, 5, 6], [1, 2, 3], { p: 1 / 20, u: 0, improvementPercent: 60, outcome: 'unverified' }],
  ['a faster candidate', [5, 6, 7, 8], [1, 2, 3, 4], { p: 1 / 70, u: 0, outcome: 'improved' }],
  ['a slower candidate', [1, 2, 3, 4], [5, 6, 7, 8], { p: 1, u: 16, outcome: 'unverified' }],
  // Of the 20 choices from the doubled ranks 2, 5, 5, 8, 10, 12, three sum up to at most 15.
  ['some ties', [2, 4, 5], [1, 2, 3], { p: 3 / 20, u: 1.5 }],
])('a benchmark with %s', (_name, before, after, verdict) => {
  expect(assessIdeBenchmark(before, after)).toMatchObject(verdict);
});

// Vitest spreads each row into arguments, hence the extra brackets around a sample.
test.each([[[1, 2]], [[1, 2, 0]], [[1, 2, -1]], [Array(21).fill(1)]])('%j is no sample', (sample) => {
  expect(() => assessIdeBenchmark([1, 2, 3], sample)).toThrow('Benchmark repetition/measurement budget is invalid');
});

test('a benchmark record holds only the verdict that its numbers give', () => {
  const assessment = assessIdeBenchmark([5, 6, 7, 8], [1, 2, 3, 4]);
  const record = {
    assessment,
    beforeRunIds: ['a', 'b', 'c', 'd'],
    afterRunIds: ['e', 'f', 'g', 'h'],
    tests: 'passed',
    generationProofs: [proof('baseline'), proof('candidate')],
  };
  const reordered = Object.fromEntries(Object.entries(assessment).toReversed());
  // The altered p and outcome are well-formed, so only computing the assessment again exposes
  // them.
  const changes: [object, boolean][] = [
    [{}, true],
    [{ assessment: reordered }, true],
    [{ assessment: { ...assessment, p: 0 } }, false],
    [{ assessment: { ...assessment, outcome: 'unverified' } }, false],
    [{ afterRunIds: ['a', 'f', 'g', 'h'] }, false],
    [{ afterRunIds: ['e', 'f', 'g'] }, false],
    [{ tests: 'skipped' }, false],
  ];
  for (const [change, fits] of changes) {
    expect(validateIdeBenchmarkVerification({ ...record, ...change }), JSON.stringify(change)).toBe(fits);
  }
});

// The single copy has its subjects in the right order, so the shared generation id alone refuses
// it.
test.each<[string, object, boolean]>([
  ['two runs on two copies', {}, true],
  ['one run', { afterRunId: '1' }, false],
  ['a test that passed before', { before: 'passed' }, false],
  ['a fix of the test alone', { fixFiles: ['a.test.ts'] }, false],
  ['no fix', { fixFiles: [] }, false],
  ['a file twice', { fixFiles: ['a.ts', 'a.ts'] }, false],
  ["another fix's id", { fixArtifactId: `sha256:${'b'.repeat(64)}` }, false],
  ['the copies in the wrong order', { generationProofs: [proof('candidate'), proof('baseline')] }, false],
  ['one copy', { generationProofs: [proof('baseline', 'g'), proof('candidate', 'g')] }, false],
])('a regression receipt with %s', (_name, change, fits) => {
  const receipt = {
    hypothesisId: 'h',
    testPath: 'a.test.ts',
    beforeRunId: '1',
    afterRunId: '2',
    before: 'failed',
    after: 'passed',
    fixFiles: ['a.ts'],
    changeSetDigest: digest,
    fixArtifactId: digest,
    generationProofs: [proof('baseline'), proof('candidate')],
  };
  expect(isIdeDebugRegressionReceipt({ ...receipt, ...change })).toBe(fits);
});
