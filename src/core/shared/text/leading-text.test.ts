/*
 * Checks how much of the text before a match stays in view.
 */
import { expect, it } from 'vitest';
import { leadingText } from './leading-text.ts';

// With 7 units for a second word, 12 - 7 leaves five; with 99 the minimum of four holds.
it.each([
  ['    const a = ', 'const a = '],
  ['  return value.station.', '…lue.station.'],
  ['a long line 😀 = stations', '… = stations'],
  ['', ''],
  ['  return value.station.', '…tion.', 7],
  ['  return value.station.', '…ion.', 99],
])('shows of %j before a match %j', (before, expected, secondUnits = 0) =>
  expect(leadingText(before, secondUnits)).toBe(expected),
);
