/*
 * Tests the editor in a real page, since carets, scrolling, pasting and clicks on line numbers
 * depend on layout and browser events. Most tests open an editor with `openTestEditor`, act on its
 * view or its handle, and compare text, selection, scroll position or drawn elements. Where
 * drawing, measuring or loading of a grammar comes later, they wait for frames or for a condition
 * to hold. The window's language is shared by all tests here, so the one that changes it also puts
 * it back.
 */
import { redo, undo } from '@codemirror/commands';
import { LanguageDescription, LanguageSupport, StreamLanguage } from '@codemirror/language';
import { EditorSelection } from '@codemirror/state';
import { EditorView } from '@codemirror/view';
import { describe, expect, it, onTestFinished, vi } from 'vitest';
import { currentLanguage, setLanguage } from '#contracts/shared/i18n/translation.ts';
import { DEFAULT_SETTINGS } from '#core/shared/settings/defaults.ts';
import { EditorLanguageController } from './base/language-controller.ts';
import { scrolledSource } from './preview/scrolled-source.ts';
import { openTestEditor, type } from './testing.ts';

/** Takes the carets, written as `|`, out of a text. */
function withCarets(text: string): { doc: string; carets: number[] } {
  // Each caret stands after the joined parts before it: "a|b|c" gives the text "abc" and the
  // carets 1 and 2.
  const parts = text.split('|');
  return { doc: parts.join(''), carets: parts.slice(1).map((_, index) => parts.slice(0, index + 1).join('').length) };
}

// Offsets count UTF-16 units, and a caret must not end inside a character. In the fourth case the
// skin tone and the accent go away, and the carets at 5 and 9 move to 3 and 6. In the last one the
// text of a caret's line is gone, and the caret stays on the line left empty, moving from 7 to 4.
it.each([
  ['one\ntwo|\nthree', 'new\none\ntwo|\nthree'],
  ['|one\n|two|\n|', 'new\n|one\nnew\n|two|\nnew\n|'],
  ['a😀|b\n|c', 'new\na😀|b\n|c'],
  ['a👍🏽|b e\u0301|', 'a👍|b e|'],
  ['  if (a) {\n    b(c|, d);\n  }|', '\tif (a) {\n\t\tb(c|, d);\n\t}|'],
  ['call(one, |two, thr|ee);', 'call(\n  one,\n  |two,\n  thr|ee,\n);'],
  ['one\ntwo|\nthree|\nfour', 'ONE\n|\nthree|\nFOUR'],
])('carets stay at their text when a program changes the file: %j', (before, after) => {
  const [then, now] = [withCarets(before), withCarets(after)];
  const { view, setDoc } = openTestEditor({ doc: then.doc });
  view.dispatch({ selection: EditorSelection.create(then.carets.map((caret) => EditorSelection.cursor(caret))) });
  setDoc(now.doc, { undoable: false });
  expect(view.state.doc.toString()).toBe(now.doc);
  expect(view.state.selection.ranges.map(({ head }) => head)).toEqual(now.carets);
});

it('carets stay at their text also in a long file that differs in every line', () => {
  // Every line changes at its start, its quotes and its end, so no whole line is left that could
  // show which old line belongs to which new one.
  const lines = Array.from({ length: 5000 }, (_, index) => `  call(${index}, 'a') // end`);
  const { view, setDoc } = openTestEditor({ doc: lines.join('\n') });
  const place = (): string => view.state.sliceDoc(view.state.selection.main.head - 12, view.state.selection.main.head);
  view.dispatch({ selection: { anchor: view.state.doc.line(4000).from + 12 } });
  const before = place();
  setDoc(lines.map((line) => `\t${line.trim().replaceAll("'", '"')};`).join('\n'), { undoable: false });
  // A tab now stands for the two spaces, so the 12 characters before the caret begin with the
  // previous line break. Trimming leaves `call(3999,` on both sides.
  expect(place().trim()).toBe(before.trim());
});

it.each(['shown', 'hidden'])('lines that come above leave the text where it is in a %s editor', async (how) => {
  const lines = Array.from({ length: 300 }, (_, index) => `line ${index}`);
  const { view, setDoc } = openTestEditor({ doc: lines.join('\n') });
  const pane = view.dom.parentElement!;
  // Looks a few pixels below the upper edge, so that a position right on the border of two lines
  // does not give the line above.
  const firstShown = (): string =>
    view.state.doc.lineAt(view.lineBlockAtHeight(view.scrollDOM.scrollTop + 9).from).text;
  // The timeout runs after the callbacks of the frame, so what the editor measures and corrects in
  // that frame is done when this resolves.
  const frame = (): Promise<unknown> => new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
  view.scrollDOM.scrollTop = view.lineBlockAt(view.state.doc.line(151).from).top;
  await frame();
  expect(firstShown()).toBe('line 150');
  // A pane that is not displayed has no layout to measure, so the place has to be kept until it is
  // shown again.
  if (how === 'hidden') pane.style.display = 'none';
  await frame();
  setDoc(['new', 'new', ...lines, 'new'].join('\n'), { undoable: false });
  pane.style.display = '';
  await vi.waitFor(() => expect(firstShown()).toBe('line 150'));
  // Checked once more a frame later, as a late measurement could still move the text.
  await frame();
  expect(firstShown()).toBe('line 150');
});

it('tells of its scrolling when a preview can read what is in sight', async () => {
  const topLines: number[] = [];
  const { view } = openTestEditor({
    doc: 'line\n'.repeat(500),
    // `view` is assigned only when `openTestEditor` returns, so a call during construction would
    // throw here.
    onScroll: () => void topLines.push(scrolledSource(view).topLine),
  });
  view.scrollDOM.scrollTop = view.lineBlockAt(view.state.doc.line(301).from).top;
  await vi.waitFor(() => expect(topLines.at(-1)).toBeGreaterThan(290));
});

describe('the text of an editor', () => {
  it('keeps a stray carriage return and turns pasted line breaks into line feeds', () => {
    const editor = openTestEditor({ doc: 'a\rb\nc' });
    // The lone carriage return is a character within the first line; only the line feed separates
    // lines.
    expect(editor.view.state.doc.lines).toBe(2);
    const clipboard = new DataTransfer();
    clipboard.setData('text/plain', 'x\r\ny\rz');
    // A browser inserts nothing by itself for an event made by a script, so the text that arrives
    // comes from the editor's own handling.
    editor.view.contentDOM.dispatchEvent(new ClipboardEvent('paste', { clipboardData: clipboard, bubbles: true }));
    expect(editor.getDoc()).toBe('x\ny\nza\rb\nc');
  });

  it('keeps what is selected when a clipboard without text is pasted', () => {
    const editor = openTestEditor({ doc: 'one two' });
    editor.view.dispatch({ selection: { anchor: 0, head: 3 } });
    const clipboard = new DataTransfer();
    // The clipboard holds a file and no text. Pasting its empty text over the selection would
    // delete "one".
    clipboard.items.add(new File(['picture'], 'picture.png', { type: 'image/png' }));
    editor.view.contentDOM.dispatchEvent(new ClipboardEvent('paste', { clipboardData: clipboard, bubbles: true }));
    expect(editor.getDoc()).toBe('one two');
  });

  it('is replaced from outside without losing selection, and undone in two steps', () => {
    const editor = openTestEditor({ doc: 'one two' });
    editor.view.dispatch({ selection: EditorSelection.cursor(7) });
    type(editor, '!');
    editor.setDoc('one two!', { undoable: true });
    // Replacing the text by an equal one is no change, so the typed character is still the only
    // entry.
    expect(editor.changes).toMatchObject([{ external: false }]);
    editor.setDoc('one', { undoable: true });
    expect(editor.changes.at(-1)).toMatchObject({ external: true });
    // The caret stood at 8, behind the exclamation mark, and the new text has only 3 characters.
    expect(editor.view.state.selection.main.head).toBe(3);
    undo(editor.view);
    expect(editor.getDoc()).toBe('one two!');
    undo(editor.view);
    expect(editor.getDoc()).toBe('one two');
    redo(editor.view);
    expect(editor.getDoc()).toBe('one two!');
  });

  it('keeps the steps before a reload that is no undo step', () => {
    const editor = openTestEditor({ doc: 'first\nsecond\n' });
    type(editor, '#');
    editor.setDoc('#first\nsecond\nthird\n', { undoable: false });
    // Takes back the typed "#" and leaves the third line, which came from outside and is no step
    // of its own.
    undo(editor.view);
    expect(editor.getDoc()).toBe('first\nsecond\nthird\n');
  });

  it('is as it was at each step back, though a reload changed what had been typed', () => {
    const editor = openTestEditor({ doc: 'const at = 1;\nat();\n' });
    editor.view.dispatch({ changes: { from: 6, to: 8, insert: 'height' } });
    // The reload overwrites the very word that was typed, so the typing cannot simply be reversed
    // in the present text.
    editor.setDoc('const level = 1;\nat();\n', { undoable: false });
    // The first step back leads to `height`, the text as typed, and not straight to `at`.
    undo(editor.view);
    expect(editor.getDoc()).toBe('const height = 1;\nat();\n');
    editor.setDoc('const depth = 1;\nat();\n', { undoable: false });
    // A reload came after the step back. Redoing must keep its `depth` and not bring back `level`
    // from the earlier one.
    redo(editor.view);
    expect(editor.getDoc()).toBe('const depth = 1;\nat();\n');
    undo(editor.view);
    undo(editor.view);
    expect(editor.getDoc()).toBe('const at = 1;\nat();\n');
  });
});

it('types at all cursors and in place of what is selected, as one step', () => {
  const { view, ...editor } = openTestEditor({ doc: 'one two three' });
  // Three kinds of selection at once: a range, a bare cursor, and a range chosen backwards from 13
  // to 8. The cursor in the middle is the main one.
  const selection = [EditorSelection.range(0, 3), EditorSelection.cursor(7), EditorSelection.range(13, 8)];
  view.dispatch({ selection: EditorSelection.create(selection, 1) });
  // Input handlers are given a function for the default insertion. It throws, which proves that
  // the editor inserts the text itself at every selection.
  const unused = (): never => {
    throw new Error('Typed by the component');
  };
  // Asks the handlers in turn until one takes the input, with the main cursor's place as the range
  // typed into.
  expect(view.state.facet(EditorView.inputHandler).some((handle) => handle(view, 7, 7, 'é', unused))).toBe(true);
  expect(editor.getDoc()).toBe('é twoé é');
  expect(view.state.selection.ranges.map(({ anchor, head }) => [anchor, head])).toEqual([
    [1, 1],
    [6, 6],
    [8, 8],
  ]);
  expect(view.state.selection.mainIndex).toBe(1);
  // One undo brings back all three places, so the insertions form a single step.
  undo(view);
  expect(editor.getDoc()).toBe('one two three');
});

describe('settings', () => {
  it('leave the detected indentation in force', () => {
    const editor = openTestEditor({ doc: 'x' });
    editor.setDetectedIndent({ useTabs: true, size: 8 });
    editor.applySettings({ ...DEFAULT_SETTINGS, tabSize: 2, wordWrap: true }, { type: 'light' });
    expect(editor.view.state.tabSize).toBe(8);
    expect(editor.view.contentDOM.classList).toContain('cm-lineWrapping');
    // Without a size of its own, the detected indentation takes the width from the settings, now
    // 2, and still uses tabs.
    editor.setDetectedIndent({ useTabs: true });
    expect(editor.indent).toEqual({ useTabs: true, size: 2 });
    editor.setDetectedIndent(null);
    expect(editor.indent).toEqual({ useTabs: false, size: 2 });
    expect(editor.view.state.tabSize).toBe(2);
  });
});

it.each([
  ['shown', ''],
  ['hidden', 'none'],
])('keeps the place of reading of a %s editor when the language of the window changes', async (_, display) => {
  const { view, applySettings } = openTestEditor({ doc: 'line\n'.repeat(1000) });
  const frame = (): Promise<unknown> => new Promise((resolve) => requestAnimationFrame(resolve));
  const first = currentLanguage();
  // Registered before the first change, so that the language is put back even when an expectation
  // fails; a later test expects a Russian label.
  onTestFinished(() => setLanguage(first));
  await frame();
  view.scrollDOM.scrollTop = 500;
  await frame();
  // With two languages, at least one differs from the current one, whichever that is, so a real
  // change takes place.
  for (const language of ['en', 'ru'] as const) {
    view.dom.parentElement!.style.display = display;
    await frame();
    setLanguage(language);
    applySettings(DEFAULT_SETTINGS, { type: 'dark' });
    await frame();
    view.dom.parentElement!.style.display = '';
    await frame();
    // A second frame, so that a shift following the first measurement would be seen too.
    await frame();
    expect(view.scrollDOM.scrollTop).toBe(500);
  }
});

it('chooses whole lines by their numbers', () => {
  const { view } = openTestEditor({ doc: 'a\nb\nc' });
  const press = (at: number, shiftKey = false): void => {
    const { top } = view.coordsAtPos(at)!;
    // The event goes to the whole gutter, so the line can only be found from the height of the
    // pointer, just below the top of that line.
    const press = new MouseEvent('mousedown', { bubbles: true, clientY: top + 2, shiftKey });
    view.dom.querySelector('.cm-lineNumbers')!.dispatchEvent(press);
    // Ends the press; otherwise the next one would begin while a drag still goes on.
    window.dispatchEvent(new MouseEvent('mouseup'));
  };
  const chosen = (): string => view.state.sliceDoc(view.state.selection.main.from, view.state.selection.main.to);
  press(2);
  expect(chosen()).toBe('b\n');
  press(4, true);
  expect(chosen()).toBe('b\nc');
  // Extending upwards keeps line "b", where the choice began, and gives up "c". Pressing again at
  // the same place must change nothing.
  press(0, true);
  expect(chosen()).toBe('a\nb\n');
  press(0, true);
  expect(chosen()).toBe('a\nb\n');
});

it('marks occurrences by their kind and drops those outside the text', () => {
  const editor = openTestEditor({ doc: 'a b c' });
  // Given out of order on purpose, since the marks must be drawn in the order of the text. Of the
  // last two, one ends at 9 in a text of 5 characters and the other is empty; both are dropped.
  editor.setDocumentHighlights([
    { from: 4, to: 5, kind: 3 },
    { from: 0, to: 1, kind: 1 },
    { from: 2, to: 3, kind: 2 },
    { from: 4, to: 9, kind: 1 },
    { from: 2, to: 2, kind: 1 },
  ]);
  const marked = editor.view.contentDOM.querySelectorAll('[class^=cm-lsp-highlight]');
  expect([...marked].map((mark) => `${mark.textContent} ${mark.className}`)).toEqual([
    'a cm-lsp-highlight',
    'b cm-lsp-highlight-read',
    'c cm-lsp-highlight-write',
  ]);
});

it('colours code far down in a text like the same code alone', async () => {
  const code = 'const name = call("text", 1); // note';
  const colours = async (doc: string): Promise<string> => {
    const settings = { ...DEFAULT_SETTINGS, bracketPairColorization: false };
    const { view } = openTestEditor({ doc, fileName: 'a.ts', settings });
    // Only lines near the visible part are drawn, so the last line must be scrolled into view
    // before its markup can be read.
    view.dispatch({ selection: { anchor: doc.length }, scrollIntoView: true });
    const last = (): Element => [...view.contentDOM.querySelectorAll('.cm-line')].at(-1)!;
    // The grammar loads and parses in the background; the keyword's mark shows that colouring has
    // reached this line.
    await vi.waitFor(() => expect(last().querySelector('.tok-keyword')?.textContent).toBe('const'));
    return last().innerHTML;
  };
  // The code follows 3000 lines of 27 characters, 81,000 in all, and must still get the same
  // markup as when it stands alone.
  expect(await colours(`function f() { return 1; }\n`.repeat(3000) + code)).toBe(await colours(code));
});

describe('the language of an editor', () => {
  it.each([
    [undefined, 'Markdown', false],
    ['src/server.ts', 'TypeScript', false],
    ['C:\\work\\Dockerfile', 'Dockerfile', false],
    ['home/.zshrc', 'Shell', false],
    ['tsconfig.jsonc', 'JSON', false],
    ['notes.unknown', 'Простой текст', true],
  ])('of %s is %s', async (fileName, name, plain) => {
    const onLanguage = vi.fn();
    const editor = openTestEditor({ fileName, onLanguage });
    await vi.waitFor(() => expect(onLanguage).toHaveBeenCalledWith(name, plain));
    expect(editor.languageName).toBe(name);
  });

  it('is that of the latest request, whatever loads first', async () => {
    const loads: Array<() => void> = [];
    const language = (name: string, extension: string) =>
      LanguageDescription.of({
        name,
        extensions: [extension],
        // Each load stays open until the test calls its entry in `loads`, so the test decides when
        // a grammar arrives.
        load: () =>
          new Promise((resolve) => {
            // The tokenizer has to move forward on each call; what it answers does not matter, as
            // only the language's name is compared.
            const support = new LanguageSupport(
              StreamLanguage.define({ name, token: (stream) => stream.next() ?? null }),
            );
            loads.push(() => resolve(support));
          }),
      });
    const publish = vi.fn();
    const controller = new EditorLanguageController(
      { services: { declaredLanguage: () => undefined }, largeFile: false, current: () => true, label() {}, publish },
      () => Promise.resolve({ languages: [language('Old', 'old'), language('New', 'new')] }),
    );
    // Both are made before the promised list of languages can arrive, so the first is already
    // outdated when its language would be looked up.
    const requests = [controller.request('a.old'), controller.request('a.new')];
    // One load and not two: the outdated request never starts to load its grammar.
    await vi.waitFor(() => expect(loads.length).toBe(1));
    for (const load of loads) load();
    await Promise.all(requests);
    expect(publish.mock.calls.map(([support]) => (support as LanguageSupport).language.name)).toEqual(['New']);
  });
});
