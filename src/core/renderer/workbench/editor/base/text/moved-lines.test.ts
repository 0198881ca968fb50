/*
 * Applies edits to a text of four lines and checks which line `lineAfterEdit` gives for each old
 * line number.
 */
import { EditorState, type ChangeSpec } from '@codemirror/state';
import { expect, test } from 'vitest';
import { lineAfterEdit } from './moved-lines.ts';

/**
 * The lines start at 0, 4, 8 and 14, and the text ends at 18; the edits below rely on these
 * offsets.
 */
const TEXT = 'one\ntwo\nthree\nfour';

test.for<[string, ChangeSpec, (number | undefined)[]]>([
  ['a line above the first', { from: 0, insert: 'zero\n' }, [2, 3, 4, 5]],
  ['a line break before a line', { from: 4, insert: '\n' }, [1, 3, 4, 5]],
  ['a line break behind a line', { from: 7, insert: '\n' }, [1, 2, 4, 5]],
  ['a deleted line', { from: 4, to: 8 }, [1, undefined, 2, 3]],
  ['the deleted last line', { from: 13, to: 18 }, [1, 2, 3, undefined]],
  ['an emptied line', { from: 4, to: 7 }, [1, 2, 3, 4]],
  ['a line that joins the one above', { from: 3, to: 4 }, [1, 1, 2, 3]],
  ['another text for everything', { from: 0, to: 18, insert: '1\n2\n3\n4' }, [1, 2, 3, 4]],
  [
    'two edits',
    [
      { from: 0, insert: 'a\n' },
      { from: 8, to: 14 },
    ],
    [2, 3, undefined, 4],
  ],
])('%s', ([, changes, lines]) => {
  // Edits of one row all count in the old text: 8 to 14 is still `three` and its break despite the
  // insertion at 0.
  const transaction = EditorState.create({ doc: TEXT }).update({ changes });
  const { startState, newDoc } = transaction;
  expect([1, 2, 3, 4].map((line) => lineAfterEdit(line, transaction.changes, startState.doc, newDoc))).toEqual(lines);
});
