/*
 * Runs the search panel in a real editor and reads what a person would see: the count, the pressed
 * buttons, the focus and the selection. Queries come in by two ways, as an effect from outside or
 * as input events in the panel's field, and only the second makes the selection follow. Counting
 * goes on beside other work, so most counts are waited for, while those checked at once prove that
 * no new collection was needed.
 */
import { findNext, SearchQuery, setSearchQuery } from '@codemirror/search';
import { EditorView } from '@codemirror/view';
import { expect, it, onTestFinished, vi } from 'vitest';
import { setLanguage } from '#contracts/shared/i18n/translation.ts';
import { runWorkerJob } from '../jobs/worker-job.ts';
import { openTestEditor, type } from '../testing.ts';
import { mayRunLong } from './held-patterns.ts';
import { MAX_MATCHES } from './limits.ts';
import { openFind, openReplace, searchExtension } from './search-extension.ts';

function openSearch(doc: string) {
  setLanguage('en');
  const editor = openTestEditor({ doc });
  openFind(editor.view);
  const panel = editor.view.dom.querySelector<HTMLElement>('.vorn-search')!;
  const [input] = panel.querySelectorAll('input');
  return {
    editor,
    panel,
    input: input!,
    // Sets the query past the panel's fields, so the panel has to take it over in its `update`,
    // and the selection stays where it is.
    search(query: ConstructorParameters<typeof SearchQuery>[0]) {
      editor.view.dispatch({ effects: setSearchQuery.of(new SearchQuery(query)) });
    },
    count: () => panel.querySelector('.search-count')!.textContent,
    pressed: () => [...panel.querySelectorAll('[aria-pressed=true]')].map((button) => button.textContent),
  };
}

it('shows a query set elsewhere and counts its matches', async () => {
  const { editor, input, search, count, pressed } = openSearch('one One one\none');
  search({ search: 'one', caseSensitive: true, wholeWord: true });
  expect(input.value).toBe('one');
  expect(pressed()).toEqual(['Aa', 'W']);
  // The selection has not moved onto a match, so the panel gives the bare number. With case
  // respected, the matches begin at 0, 8 and 12.
  await vi.waitFor(() => expect(count()).toBe('3 matches'));
  editor.view.dispatch({ selection: { anchor: 8, head: 11 } });
  // Selecting 8 to 11 by any means makes it the second match; the known ranges are compared again
  // without a new search.
  expect(count()).toBe('2 of 3');
  editor.view.dispatch({ selection: { anchor: 0 } });
  type(editor, 'one ');
  await vi.waitFor(() => expect(count()).toBe('4 matches'));
});

it('asks for the text to find before its replacement', () => {
  const { editor, search } = openSearch('one');
  const focused = (): string | null => document.activeElement!.getAttribute('aria-label');
  openReplace(editor.view);
  // With nothing to find yet, the focus goes to the first field even though the row for the
  // replacement is open.
  expect(focused()).toBe('Find');
  search({ search: 'one' });
  openReplace(editor.view);
  expect(focused()).toBe('Replace with');
});

it('tells no number of an earlier query while the matches of the next are collected', async () => {
  const { editor, search, count } = openSearch('one');
  search({ search: 'two' });
  await vi.waitFor(() => expect(count()).toBe('No matches'));
  search({ search: 'one' });
  editor.view.dispatch({ selection: { anchor: 0, head: 3 } });
  // The old result was dropped when the query changed, and this line runs before the new
  // collection can end, so the selection of a real match still gives no text.
  expect(count()).toBe('');
  await vi.waitFor(() => expect(count()).toBe('1 of 1'));
});

it('goes to the first match from the cursor on while one types, and Escape leaves the cursor there', async () => {
  const { editor, panel, input, count } = openSearch('on one two one');
  const look = (text: string): void => {
    input.value = text;
    input.dispatchEvent(new InputEvent('input'));
  };
  // The letter o stands at 0, 3, 9 and 11. From 4 on, the first is the third match. For the next
  // query the search starts from 4 again, not from the match just selected, and finds 11. The last
  // one occurs only at 0, so it wraps round to there.
  editor.view.dispatch({ selection: { anchor: 4 } });
  look('o');
  await vi.waitFor(() => expect(count()).toBe('3 of 4'));
  look('on');
  await vi.waitFor(() => expect(count()).toBe('3 of 3'));
  look('on ');
  await vi.waitFor(() => expect(count()).toBe('1 of 1'));
  // An input event that changes nothing gives an equal query, which must neither collect again nor
  // move the selection.
  panel.querySelectorAll('input')[1]!.dispatchEvent(new InputEvent('input'));
  input.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', keyCode: 27, bubbles: true }));
  expect(editor.view.state.selection.main).toMatchObject({ from: 0, to: 3 });
  expect(editor.view.hasFocus).toBe(true);
});

it('steps through matches with Enter and marks a broken pattern', async () => {
  const { editor, panel, input, count } = openSearch('ab (ab) ab');
  input.value = 'ab';
  input.dispatchEvent(new InputEvent('input'));
  await vi.waitFor(() => expect(count()).toBe('1 of 3'));
  input.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true }));
  expect(count()).toBe('2 of 3');
  // From the second match, one step back leads to the first and another wraps round to the last,
  // which begins at 8.
  input.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', shiftKey: true, bubbles: true }));
  input.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', shiftKey: true, bubbles: true }));
  expect(editor.view.state.selection.main.from).toBe(8);
  // The third toggle is the one for regular expressions; without it the open bracket would be
  // plain text and no error.
  panel.querySelectorAll<HTMLElement>('.search-toggle')[2]!.click();
  input.value = '(ab';
  input.dispatchEvent(new InputEvent('input'));
  await vi.waitFor(() => expect(count()).toBe('Invalid pattern'));
  expect(panel.querySelector('.search-wrap.invalid')).not.toBeNull();
  input.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', keyCode: 27, bubbles: true }));
  expect(panel.isConnected).toBe(false);
});

it('looks for a pattern that may run for ever only where it comes to an end', async () => {
  setLanguage('en');
  const createWorker = () => new Worker(new URL('./pattern-trial.worker.ts', import.meta.url), { type: 'module' });
  // The first start of a worker takes long on a busy machine.
  await runWorkerJob(createWorker, { text: '', pattern: 'a' }, AbortSignal.timeout(60_000));
  const view = new EditorView({ doc: 'aaa', parent: document.body, extensions: searchExtension(createWorker) });
  onTestFinished(() => view.destroy());
  openFind(view);
  const count = (): string | null => view.dom.querySelector('.search-count')!.textContent;
  const marks = (): number => view.dom.querySelectorAll('.cm-searchMatch').length;
  // Three letters are few enough for the trial to end in time, so the pattern is both counted and
  // marked.
  view.dispatch({ effects: setSearchQuery.of(new SearchQuery({ search: '(a+)+$', regexp: true })) });
  await vi.waitFor(() => expect([count(), marks()]).toEqual(['1 match', 1]), 20_000);
  // Each further letter doubles the time: these would take days.
  view.dispatch({ changes: { from: 3, insert: `${'a'.repeat(50)}!` } });
  // Count and marks are polled as a pair, since both must give up the pattern, not just the
  // panel's own search.
  await vi.waitFor(() => expect([count(), marks()]).toEqual(['Pattern takes too long', 0]), 20_000);
  // Asked for while the pattern is refused: matching it against the 53 letters here would block
  // the page and the test would never go on.
  findNext(view);
  // Takes away all that was inserted. The refusal belongs to pattern and text together, so the
  // shorter text gets its match back.
  view.dispatch({ changes: { from: 3, to: view.state.doc.length } });
  await vi.waitFor(() => expect([count(), marks()]).toEqual(['1 match', 1]), 20_000);
}, 90_000);

// A repeated group counts as risky when its inside can vary: by a repeat, by alternatives or by an
// optional letter, also through a nested group. A group that is only optional does not, nor do
// brackets that are escaped or stand in a character class.
it.each([
  ['(a+)+$', true],
  ['(?:(a|b))*c', true],
  ['((x?y)z){9}', true],
  ['(foo|bar)?\\s*=\\s*(\\w+)', false],
  ['(ab)+[(a+)+]\\(a+\\)+', false],
])('tells whether the pattern %s may run for ever', (pattern, expected) => expect(mayRunLong(pattern)).toBe(expected));

it('stops counting at its ceiling and finds what spans lines', async () => {
  const { search, count } = openSearch('x\n'.repeat(MAX_MATCHES + 5));
  search({ search: 'x' });
  await vi.waitFor(() => expect(count()).toBe(`${MAX_MATCHES}+ matches`));
  search({ search: 'x\\n', regexp: true });
  await vi.waitFor(() => expect(count()).toBe(`${MAX_MATCHES}+ matches`));
  // Each match uses up three of the 10005 lines, and matches do not overlap, which leaves 3335,
  // below the ceiling.
  search({ search: 'x\nx\nx', literal: true });
  await vi.waitFor(() => expect(count()).toBe('3335 matches'));
});
