/*
 * Checks that collecting matches in steps loses none at the seam between two steps and reports
 * none twice. `search` drives the generator by hand until it is done, counts the yields and writes
 * each range as `from-to`, so that a case can compare the places and the number of steps at once.
 */
import { SearchQuery } from '@codemirror/search';
import { EditorState } from '@codemirror/state';
import { expect, test } from 'vitest';
import { SEARCH_STEP_UNITS } from './limits.ts';
import { collectMatches } from './matches.ts';

function search(doc: string, query: ConstructorParameters<typeof SearchQuery>[0]) {
  const steps = collectMatches(new SearchQuery(query), EditorState.create({ doc }));
  let count = 0;
  for (;;) {
    const { done, value } = steps.next();
    if (done) return { steps: count, found: value.ranges.map(({ from, to }) => `${from}-${to}`) };
    count++;
  }
}

const edge = SEARCH_STEP_UNITS;
test.each([
  ['over the edge of a step', `${'.'.repeat(edge - 2)}word`, 'word', [`${edge - 2}-${edge + 2}`]],
  [
    'once where it overlaps itself',
    `${'.'.repeat(edge - 1)}aaaa`,
    'aa',
    [`${edge - 1}-${edge + 1}`, `${edge + 1}-${edge + 3}`],
  ],
  [
    'a letter of two halves',
    `${'.'.repeat(edge - 1)}😀😀`,
    '😀',
    [`${edge - 1}-${edge + 1}`, `${edge + 1}-${edge + 3}`],
  ],
  ['at the end', `${'.'.repeat(edge)}\n`, '\n', [`${edge}-${edge + 1}`]],
])('a word is found in a line without an end: %s', (_, doc, word, found) => {
  // The added dots bring each text to a little over three steps, 3 * 65536 + 2 units in the first
  // case, so a fourth is needed.
  expect(search(doc + '.'.repeat(2 * edge), { search: word, literal: true })).toEqual({ steps: 4, found });
});

test.each([
  ['w.rd', 1],
  ['w[^x]rd', 2],
])('a pattern %s is found line by line unless it may match a line break', (pattern, count) => {
  const doc = `${'.'.repeat(edge)}word\n${'.'.repeat(edge)}\nw\nrd`;
  expect(search(doc, { search: pattern, regexp: true }).found).toHaveLength(count);
});
