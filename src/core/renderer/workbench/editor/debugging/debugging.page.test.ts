/*
 * Checks in test editors how breakpoints and the state of a paused program follow the text as it
 * changes. Breakpoints live in a BreakpointStore: gutter presses and edits write to it, and where
 * a test hands store changes to pushBreakpoints, they return to the view with the line at which
 * the program stands. ClosedFileBreakpoints updates the same store from the texts it reads, for a
 * file without an editor. Values and exceptions go to the view through pushDebugPresentation.
 * Results are read from the store or the DOM, by polling where they come late.
 */
import { EditorState, Text } from '@codemirror/state';
import { expect, test, vi } from 'vitest';
import { setLanguage } from '#contracts/shared/i18n/translation.ts';
import { BreakpointStore } from '../../../model/developer/debug/breakpoints/breakpoint-store.ts';
import type { MenuCommand } from '../../../ui/menus/context-menu.ts';
import { openTestEditor } from '../testing.ts';
import { breakpointGutterFor, pushBreakpoints } from './breakpoint-gutter.ts';
import { ClosedFileBreakpoints } from './closed-file-breakpoints.ts';
import { expressionAt } from './debug-hover.ts';
import { debugPresentationExtension, pushDebugPresentation } from './debug-presentation.ts';

test('the gutter toggles by the main button alone, and its menu fits the line', () => {
  setLanguage('en');
  const store = new BreakpointStore(String);
  const showContextMenu = vi.fn<(x: number, y: number, items: readonly MenuCommand[]) => void>();
  const gutter = breakpointGutterFor({ store, filePath: () => '/a.js', showContextMenu, editBreakpoint: vi.fn() });
  const { view } = openTestEditor({ doc: 'a\nb\nc', languageExtensions: [gutter] });
  store.onChange(() => pushBreakpoints(view, store.for('/a.js'), 3));
  const press = (type: string, button: number) =>
    view.dom
      .querySelector('.cm-breakpoint-gutter')
      ?.children[1]?.dispatchEvent(new MouseEvent(type, { button, bubbles: true }));
  press('mousedown', 1);
  expect(store.files()).toEqual([]);
  press('mousedown', 0);
  store.setEnabled('/a.js', 2, false);
  expect(view.dom.querySelectorAll('.cm-breakpoint-off')).toHaveLength(1);
  expect(view.dom.querySelector('.cm-line.cm-debug-line')?.textContent).toBe('c');
  press('contextmenu', 2);
  expect(showContextMenu.mock.lastCall?.[2].map(({ label }) => label)).toEqual([
    'Edit breakpoint…',
    'Enable breakpoint',
    'Remove breakpoint',
  ]);
  // Pushing the same breakpoints and line again must leave the very same state object, which shows
  // that no transaction was dispatched.
  const { state } = view;
  pushBreakpoints(view, store.for('/a.js'), 3);
  expect(view.state).toBe(state);
});

test('a breakpoint goes along with its line, but not with a draft, whose breakpoints were stored with it', () => {
  const store = new BreakpointStore(String);
  const gutter = breakpointGutterFor({ store, filePath: () => '/a.js', showContextMenu: vi.fn() });
  const editor = openTestEditor({ doc: 'a\nb\nc', languageExtensions: [gutter] });
  store.toggle('/a.js', 2);
  editor.view.dispatch({ changes: { from: 0, insert: 'new\n' } });
  expect(store.for('/a.js')).toEqual([{ line: 3, savedLine: 2, enabled: true }]);
  editor.setDoc('a\nb\nc', { undoable: false });
  expect(store.for('/a.js')).toEqual([{ line: 2, enabled: true }]);
  editor.setDoc('new\na\nb\nc', { undoable: true, isDraft: true });
  expect(store.for('/a.js')).toEqual([{ line: 2, enabled: true }]);
});

test('breakpoints of a file that no editor shows go along with its lines on disk', async () => {
  const store = new BreakpointStore(String);
  let [content, isOpen]: [string | null, boolean] = ['a\nb\nc', false];
  const readText = vi.fn(() => Promise.resolve(content));
  const files = new ClosedFileBreakpoints({
    store,
    comparablePath: String,
    isOpen: () => isOpen,
    readText,
    rest: () => Promise.resolve(),
  });
  const change = async (text: string | null) => {
    content = text;
    const reads = readText.mock.calls.length;
    files.look('/a.js');
    await expect.poll(() => readText.mock.calls.length).toBe(reads + 1);
    // The count rises when the read is called, not when its text arrives, so code that awaits the
    // text gets a turn before the store is asked.
    await Promise.resolve();
    return store.for('/a.js').map(({ line }) => line);
  };
  store.toggle('/a.js', 2);
  store.toggle('/a.js', 3);
  expect(await change('a\nb\nc')).toEqual([2, 3]);
  expect(await change('new\na\nb\nc')).toEqual([3, 4]);
  // A null text tells nothing about where lines went, so both breakpoints stay.
  expect(await change(null)).toEqual([3, 4]);
  // Replaces one read alone, so the 'b' of the next call is never delivered.
  readText.mockRejectedValueOnce(new Error('denied'));
  expect(await change('b')).toEqual([3, 4]);
  expect(await change('b\nc')).toEqual([1, 2]);
  expect(store.requestFor('/a.js')).toEqual([{ line: 1 }, { line: 2 }]);
  // It changes once more, and is opened before anybody has looked.
  isOpen = true;
  // Only 'c' is left of the two lines, so its breakpoint goes from 2 to 1 and no second one
  // remains.
  files.opened('/a.js', Text.of(['c']));
  expect(store.for('/a.js')).toEqual([{ line: 1, enabled: true }]);
});

test('the line at which the program stands and its exception go along with their text', () => {
  const store = new BreakpointStore(String);
  const gutter = breakpointGutterFor({ store, filePath: () => '/a.js', showContextMenu: vi.fn() });
  const { view } = openTestEditor({ doc: 'a\nb\nc', languageExtensions: [gutter, debugPresentationExtension()] });
  const push = () => pushBreakpoints(view, store.for('/a.js'), 2);
  store.onChange(push);
  store.toggle('/a.js', 2);
  const exception = { filePath: '/a.js', line: 2, title: 'Error', description: 'no', details: '{}' };
  pushDebugPresentation(view, { line: 2, values: [], exception });
  // The class of the next sibling shows that the exception's row stands directly below the marked
  // line.
  const shown = () => {
    const line = view.dom.querySelector('.cm-line.cm-debug-line');
    return [line?.textContent, line?.nextElementSibling?.className];
  };
  view.dispatch({ changes: { from: 0, insert: 'new\nnew\n' } });
  expect(shown()).toEqual(['b', 'cm-debug-exception-row']);
  // The next stop is told anew.
  pushBreakpoints(view, store.for('/a.js'), 1);
  expect(shown()[0]).toBe('new');
});

test.each([
  [2, ['n = 1', 'n = 1']],
  [6, ['n = 1']],
  [8, ['n = 1']],
])('while the program stands in line %i, values stand in that function alone', async (line, shown) => {
  const doc = 'function a(n) {\n  return n;\n}\nfunction b() {\n  const n = 2;\n  [3].map((n) => n);\n}\nlet n = 0;\n';
  const { view } = openTestEditor({ doc, fileName: 'a.js', languageExtensions: [debugPresentationExtension()] });
  pushDebugPresentation(view, { line, values: [{ name: 'n', value: '1', changed: false }], exception: undefined });
  await expect
    .poll(() => Array.from(view.dom.querySelectorAll('.cm-debug-values'), ({ textContent }) => textContent))
    .toEqual(shown);
});

test('values stand once behind the lines that name them, also when the grammar comes late', async () => {
  const doc = 'let b = a + a;\n// a\nthrow b;';
  const { view } = openTestEditor({ doc, fileName: 'a.js', languageExtensions: [debugPresentationExtension()] });
  const texts = (selector: string) => [...view.dom.querySelectorAll(selector)].map(({ textContent }) => textContent);
  const values = [
    { name: 'a', value: '1', changed: false },
    { name: 'b', value: '2', changed: true },
  ];
  const exception = { filePath: 'a.js', line: 3, title: 'Error', description: 'no', details: '{"stackTrace":"at f"}' };
  pushDebugPresentation(view, { line: 3, values, exception });
  await expect.poll(() => texts('.cm-debug-values')).toEqual(['b = 2a = 1', 'b = 2']);
  expect(texts('.cm-debug-exception > *')).toEqual(['Error', 'no', 'at f']);
  view.dispatch({ changes: { from: 14, to: doc.length } });
  expect(texts('.cm-debug-exception')).toEqual([]);
  pushDebugPresentation(view, undefined);
  expect(texts('.cm-debug-values')).toEqual([]);
});

test('a long value can be scrolled to, and leaves the text as wide as it was', async () => {
  const options = { doc: 'let b = 1;', fileName: 'a.js', languageExtensions: [debugPresentationExtension()] };
  const { view } = openTestEditor(options);
  view.dom.style.width = '400px';
  // How many pixels the text can be scrolled sideways; zero when everything fits.
  const overhang = () => view.scrollDOM.scrollWidth - view.scrollDOM.clientWidth;
  pushDebugPresentation(view, {
    line: 1,
    values: [{ name: 'b', value: 'long '.repeat(200), changed: false }],
    exception: undefined,
  });
  await expect.poll(overhang).toBeGreaterThan(1000);
  // The editor measures its lines in the frames after their number has changed.
  view.dispatch({ changes: { from: view.state.doc.length, insert: '\n\n' } });
  // The value is still shown in these frames, so a measured width that wrongly included it would
  // remain as overhang after it is cleared.
  for (let frame = 0; frame < 3; frame++) await new Promise(requestAnimationFrame);
  pushDebugPresentation(view, undefined);
  await expect.poll(overhang).toBe(0);
});

test.each([
  ['f(this.sta|tion.id)', 'this.station'],
  ['p->ne|xt', 'p->next'],
  ['a?.|b', 'a?.b'],
  ['pop().len|gth', undefined],
  ['1|2', undefined],
])('a hover at %s evaluates %s', (marked, expression) => {
  // The bar marks the pointer and is taken out of the text. Its index stays valid as an offset,
  // since only characters after it shift.
  const state = EditorState.create({ doc: marked.replace('|', '') });
  const span = expressionAt(state, marked.indexOf('|'));
  expect(span && state.sliceDoc(span.from, span.to)).toBe(expression);
});
