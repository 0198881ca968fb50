/*
 * Checks `builtFrom` with the tab size as its value and a counter of the builds.
 */
import { EditorState } from '@codemirror/state';
import { expect, test } from 'vitest';
import { builtFrom } from './built-from.ts';

test('an extension is built anew with the next transaction after its value changed, and only then', () => {
  let size = 2;
  let built = 0;
  const extension = builtFrom(
    () => size,
    (value) => {
      built += 1;
      return EditorState.tabSize.of(value);
    },
  );
  let { state } = EditorState.create({ doc: 'a', extensions: extension }).update({});
  expect([state.tabSize, built]).toEqual([2, 1]);
  size = 8;
  // The first turn finds 8 in place of 2 and builds again; the second finds 8 unchanged, which
  // makes two builds.
  for (let turn = 0; turn < 2; turn++) ({ state } = state.update({ changes: { from: 0, insert: 'b' } }));
  expect([state.tabSize, built, state.doc.toString()]).toEqual([8, 2, 'bba']);
});
