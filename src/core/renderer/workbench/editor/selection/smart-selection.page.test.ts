/*
 * Checks growing and shrinking selections in a real editor with a JavaScript text, by keys and by
 * direct calls. Most cases start from a cursor inside the word `second`. Without a provider a
 * selection grows at once by the grammar; with one the answer comes later, so those tests wait
 * before they compare.
 */
import { language } from '@codemirror/language';
import { EditorSelection } from '@codemirror/state';
import type { EditorView } from '@codemirror/view';
import { expect, test } from 'vitest';
import { userEvent } from 'vitest/browser';
import { openTestEditor } from '../testing.ts';
import {
  expandSelection,
  selectionRangeProvider,
  shrinkSelection,
  smartSelectionSteps,
  type SelectionRangeProvider,
} from './smart-selection.ts';

const doc = '  call(first, second + 1);\nnext();';

async function open(provider?: SelectionRangeProvider): Promise<EditorView> {
  const languageExtensions = provider ? [selectionRangeProvider.of(provider)] : [];
  const { view } = openTestEditor({ doc, fileName: 'a.js', languageExtensions });
  // The language arrives after the editor is open; until then there is no grammar to grow by.
  await expect.poll(() => view.state.facet(language)).not.toBeNull();
  view.dispatch({ selection: { anchor: doc.indexOf('cond') } });
  return view;
}

function selected({ state }: EditorView): string {
  return state.selection.ranges.map(({ from, to }) => state.sliceDoc(from, to)).join('|');
}

test('the keys grow a selection to the whole text and take it back step by step', async () => {
  const view = await open();
  view.focus();
  const seen: string[] = [];
  for (let press = 0; press < 8; press++) {
    await userEvent.keyboard('{Shift>}{Alt>}{ArrowRight}{/Alt}{/Shift}');
    seen.push(selected(view));
  }
  const call = 'call(first, second + 1)';
  expect(seen).toEqual(['second', 'second + 1', '(first, second + 1)', call, `${call};`, `  ${call};`, doc, doc]);
  // Eight presses leave seven steps: the last found the whole text selected already, and a
  // selection that does not grow is not recorded.
  expect(smartSelectionSteps(view.state)).toHaveLength(7);
  await userEvent.keyboard('{Shift>}{Alt>}{ArrowLeft>7/}{/Alt}{/Shift}');
  expect(view.state.selection.main).toMatchObject({ empty: true, head: doc.indexOf('cond') });
});

test('each cursor grows by itself, and an edit ends the way back', async () => {
  const view = await open();
  view.dispatch({ selection: EditorSelection.create([EditorSelection.cursor(3), EditorSelection.range(10, 8)], 1) });
  expandSelection(view);
  expect(selected(view)).toBe('call|first');
  // The range was made backwards, from 10 to 8, but a grown one always runs forwards. It is still
  // the main one.
  expect(view.state.selection.main).toMatchObject({ anchor: 7, head: 12 });
  view.dispatch({ changes: { from: doc.length, insert: ' ' } });
  // The inserted space emptied the history, so there is nothing to go back to.
  shrinkSelection(view);
  expect(selected(view)).toBe('call|first');
});

// In the first case the empty span is no larger than the cursor and the one up to 999 leaves the
// text, so 7 to 20 is taken. In the second, 0 to 2 does not hold the cursor at 16.
test.each<[string, SelectionRangeProvider, string]>([
  [
    'its first larger span',
    async () => [
      [
        { from: 16, to: 16 },
        { from: 0, to: 999 },
        { from: 7, to: 20 },
      ],
    ],
    'first, second',
  ],
  ['the grammar when no span fits', async () => [[{ from: 0, to: 2 }]], 'second'],
  ['the grammar when it fails', () => Promise.reject(new Error('gone')), 'second'],
])('with a provider a selection takes %s', async (_name, provider, expected) => {
  const view = await open(provider);
  expandSelection(view);
  await expect.poll(() => selected(view)).toBe(expected);
});

test('an answer that comes after the cursor moved is dropped', async () => {
  const view = await open(async () => [[{ from: 0, to: 20 }]]);
  expandSelection(view);
  view.dispatch({ selection: { anchor: 3 } });
  // Lets the provider's promise settle first; otherwise the check would pass before the answer
  // came.
  await new Promise((resolve) => setTimeout(resolve));
  expect(selected(view)).toBe('');
});
