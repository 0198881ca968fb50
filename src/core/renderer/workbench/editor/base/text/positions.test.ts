/*
 * Checks how remembered lines and places are resolved in a text that may no longer match them.
 */
import { Text } from '@codemirror/state';
import { expect, test } from 'vitest';
import { lineNow, offsetOf } from './positions.ts';

test.each([
  ['where it was', 'a\nhit\nb', 1],
  ['below lines that came', 'new\nnew\na\nhit\nb', 3],
  ['above, after lines went', 'hit\nb', 0],
  ['nearest of several', 'hit\na\nb\nhit', 0],
  ['gone', 'a\nb', 1],
])('the line of a search result is found %s', (_, text, line) => {
  expect(lineNow(Text.of(text.split('\n')), { line: 1, text: 'hit' })).toBe(line);
});

test('no place lies within a character', () => {
  const doc = Text.of(['a😀b']);
  // The emoji takes offsets 1 and 2, so 2 falls back to 1, and 9 stops at the end, 4.
  expect([0, 1, 2, 3, 9].map((character) => offsetOf(doc, { line: 0, character }))).toEqual([0, 1, 1, 3, 4]);
});
