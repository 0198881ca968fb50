/*
 * Replays a chain of texts as edits and checks that a finding made on the first one ends at the
 * same words in the last. Brackets in the samples mark where the finding should be. For each pair
 * of texts the loop derives one edit, records it both forwards and backwards, and raises the
 * version by one.
 */
import { expect, test } from 'vitest';
import { documentEdit } from '#core/shared/lsp/document-edit.ts';
import { PositionReader } from '#core/shared/text/text-edits.ts';
import { EarlierTexts } from './earlier-texts.ts';

/** A text, and the range that its brackets mark. */
function marked(text: string) {
  // The closing bracket's index also counts the opening bracket, which the plain text lacks. In "a
  // [two] b" the brackets are at 2 and 6, so the range is 2 to 5.
  const [from, to] = [text.indexOf('['), text.indexOf(']') - 1];
  const plain = text.replace(/[[\]]/g, '');
  const positions = new PositionReader(plain);
  return { text: plain, range: { start: positions.at(from), end: positions.at(to) } };
}

test.each([
  ['typing above it', ['one\n[two]', 'new\none\n[two]', 'new\nnewer\none\n[two]']],
  ['typing before it in its line', ['a [two] b', 'a, [two] b', 'a,\n  [two] b']],
  ['typing right before and behind it', ['[two]', '([two]', '([two])']],
  ['typing in it', ['a [two] b', 'a [t\nwo] b']],
  ['lines that go above it', ['one\ntwo\n  [three]\nfour', '  [three]\nfour', '[three]\nfour']],
  ['another word in its place', ['a [two] b', 'a [three] b']],
])('a finding stays at its text after %s', (_, steps) => {
  const earlier = new EarlierTexts();
  const [first, ...later] = steps.map(marked);
  let now = { version: 1, text: first!.text };
  for (const { text } of later) {
    const edit = documentEdit(now.text, text);
    const positions = new PositionReader(now.text);
    const range = { start: positions.at(edit.start), end: positions.at(edit.end) };
    // Offsets here are in the newer text: the start is shared, and the end follows from the length
    // of what was put in.
    const back = { start: edit.start, end: edit.start + edit.text.length, text: now.text.slice(edit.start, edit.end) };
    earlier.add({ version: now.version, change: { range, newText: edit.text }, back });
    now = { version: now.version + 1, text };
  }
  expect(earlier.textOf(1, now)).toBe(first!.text);
  expect(earlier.carried(1, [{ range: first!.range }])).toEqual([{ range: later.at(-1)!.range }]);
  // No step has version 99, so its text is unknown and its findings come back untouched, even one
  // that is no object.
  expect([earlier.textOf(99, now), earlier.carried(99, ['as it is'])]).toEqual([null, ['as it is']]);
});
