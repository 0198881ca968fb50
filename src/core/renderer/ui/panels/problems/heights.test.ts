/*
 * Checks the tree of heights against plain sums over an array: after each random measurement, a
 * random row must begin where the sum says, and its first and last pixel must lead back to it.
 */
import { expect, test } from 'vitest';
import { ProblemHeights } from './heights.ts';

test('positions follow whatever rows were measured', () => {
  const expected = Array.from({ length: 200 }, (_, row) => (row % 7 === 0 ? 24 : 32));
  let end = 0;
  // One number more than there are rows: 0, 24, 56, 88 and so on to the end of the list.
  const heights = new ProblemHeights([0, ...expected.map((height) => (end += height))]);
  const actual: number[] = [...expected];
  const topOf = (row: number) => actual.slice(0, row).reduce((sum, height) => sum + height, 0);
  for (let step = 0; step < 500; step += 1) {
    const row = Math.floor(Math.random() * 200);
    const height = 10 + Math.floor(Math.random() * 60);
    expect(heights.measure(row, height)).toBe(actual[row] !== height);
    actual[row] = height;
    const asked = Math.floor(Math.random() * 200);
    expect(heights.offset(asked)).toBe(topOf(asked));
    expect(heights.at(topOf(asked))).toBe(asked);
    expect(heights.at(topOf(asked + 1) - 1)).toBe(asked);
  }
  expect([heights.at(-5), heights.at(1e9), heights.offset(200)]).toEqual([0, 199, topOf(200)]);
});

test('what is no height changes nothing', () => {
  const heights = new ProblemHeights([0, 32]);
  // The first four are refused as heights; 32.4 is within half a pixel of the expected 32.
  const answers = [Number.NaN, Infinity, 0, -4, 32.4].map((height) => heights.measure(0, height));
  expect([answers.includes(true), heights.measure(1, 50), heights.offset(1)]).toEqual([false, false, 32]);
  expect(new ProblemHeights([0]).at(10)).toBe(0);
});
