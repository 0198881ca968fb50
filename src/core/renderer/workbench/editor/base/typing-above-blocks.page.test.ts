/*
 * Types real keystrokes into an editor whose second line has a block below it, and compares the
 * whole text afterwards. The rows give a start selection, the keys and the expected text, so a
 * lost or doubled line break shows as a wrong string.
 */
import { EditorSelection } from '@codemirror/state';
import { expect, test } from 'vitest';
import { userEvent } from 'vitest/browser';
import { element } from '../../../ui/kit/element.ts';
import { openTestEditor } from '../testing.ts';
import { showPeekBlock } from './peek-block.ts';

const cursor = (at: number) => EditorSelection.single(at);

test.each([
  ['at its end', cursor(7), 'X', 'one\ntwoX\nthree'],
  ['inside it', cursor(5), 'X', 'one\ntXwo\nthree'],
  ['beside the same letter', cursor(6), 'o', 'one\ntwoo\nthree'],
  ['a bracket', cursor(7), '(', 'one\ntwo()\nthree'],
  ['over a selection', EditorSelection.single(5, 7), 'X', 'one\ntX\nthree'],
  [
    'with several cursors',
    EditorSelection.create([EditorSelection.cursor(3), EditorSelection.cursor(7)], 1),
    'X',
    'oneX\ntwoX\nthree',
  ],
  ['on the line below', cursor(8), 'X', 'one\ntwo\nXthree'],
  ['a line break', cursor(7), '{Enter}', 'one\ntwo\n\nthree'],
  ['away the break', cursor(7), '{Delete}', 'one\ntwothree'],
])('a line with a block under it takes what is typed %s', async (_, selection, keys, text) => {
  // `one` spans 0 to 3, `two` 4 to 7 and `three` starts at 8. Position 5 puts the block at `two`,
  // and cursor 7 is right before the break at stake.
  const { view } = openTestEditor({ doc: 'one\ntwo\nthree' });
  showPeekBlock(view, 5, element('div', {}, 'peek'), 40, () => undefined);
  view.focus();
  view.dispatch({ selection });
  await userEvent.keyboard(keys);
  await expect.poll(() => view.state.doc.toString()).toBe(text);
});
