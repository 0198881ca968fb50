/*
 * Drives navigation through a real editor page in the browser, with a fake host whose answers are
 * set per LSP method and a fake disk. The tests check what the person sees and where the focus is:
 * jumps, lists, notices, menu keys, highlights and peeks. Several hold an answer back with an
 * unresolved promise, act in between and then release it, so the order of rest, action and resolve
 * matters. The last test checks the lookup of a name at a position without an editor.
 */
import { expect, onTestFinished, test } from 'vitest';
import { userEvent } from 'vitest/browser';
import type { LspAnswer } from '#contracts/shared/lsp/records.ts';
import { answered, openTestCode, range } from '../code/testing.ts';
import { type } from '../testing.ts';
import { symbolAt } from './locations.ts';
import { ReferencesView } from './references/references-view.ts';

const FILE = '/w/a.ts';
const DEFINITION = 'textDocument/definition';
/**
 * Makes an LSP location whose lines and characters count from zero; the default 0 to 3 covers the
 * word "one".
 */
const at = (path: string, line: number, from = 0, to = 3) => ({ uri: `file://${path}`, range: range(line, from, to) });
const texts = (selector: string) => [...document.querySelectorAll(selector)].map(({ textContent }) => textContent);

test('one place is opened, several are listed, none is said; a repeated question is asked once', async () => {
  const { hub, host, disk, navigation, notices, open } = await openTestCode();
  disk.set('/w/b.ts', 'class Two {}');
  const { tabId } = open(FILE, 'one');
  // No answer has been set for this method yet, and this call yields the single "Nothing found"
  // that is checked after Escape.
  await navigation.navigate(tabId, DEFINITION, 0);
  host.answers[DEFINITION] = () => answered([at('/w/b.ts', 0), { uri: 'jar://x', range: range(0, 0, 1) }]);
  await navigation.navigate(tabId, DEFINITION, 0);
  expect(texts('.code-navigation-title, .code-navigation-location')).toEqual(['Go to definition · 2', 'b.ts:1:1']);
  await userEvent.keyboard('{Escape}');
  expect([texts('.code-navigation-panel'), notices]).toEqual([[], ['Nothing found']]);

  // A single link instead of an array. In "class Two {}" the target range 0 to 12 is the whole
  // declaration and 6 to 9 is the name, and the name is what must end up selected.
  host.answers[DEFINITION] = () =>
    answered({ targetUri: 'file:///w/b.ts', targetRange: range(0, 0, 12), targetSelectionRange: range(0, 6, 9) });
  // Empties the log of earlier questions, so that the length below counts just the two
  // simultaneous calls, which must share one request.
  host.requests.length = 0;
  await Promise.all([navigation.navigate(tabId, DEFINITION, 0), navigation.navigate(tabId, DEFINITION, 0)]);
  expect(host.requests).toHaveLength(1);
  await expect
    .poll(() => hub.context.editorsForFile('/w/b.ts')[0]?.view.state.selection.main)
    .toMatchObject({ from: 6, to: 9 });
});

test('the menu shows the keys that the person has chosen', async () => {
  const settings = { keybindings: { 'go-to-definition': 'F7', 'peek-definition': '' } };
  const { navigation, open } = await openTestCode({ settings });
  const rows = navigation.menuItems(open(FILE, 'one').tabId, 0);
  // Separators are plain strings and submenu rows have no keybinding property, so both drop out
  // here. Rows without keys do have the property, set to undefined, which the filter below
  // removes. Submenus are not descended into.
  const keys = rows.flatMap((row) => (typeof row === 'object' && 'keybinding' in row ? [row.keybinding] : []));
  expect(keys.filter(Boolean)).toEqual(['F7', 'Shift+F12', 'Alt+Shift+F12', 'Alt+Shift+H']);
});

test('a key drops the answer on its way, and a failure is told only while it is still wanted', async () => {
  const { host, navigation, notices, open, rest } = await openTestCode();
  const editor = open(FILE, 'one');
  // One promise serves both definition requests: the first waits for it, and the later one finds
  // it already settled with the same failure.
  const late = Promise.withResolvers<LspAnswer>();
  host.answers[DEFINITION] = () => late.promise;
  const flight = navigation.navigate(editor.tabId, DEFINITION, 0);
  await rest();
  // The edit falls between question and answer, which makes the answer unwanted, so the failure
  // must leave no notice.
  type(editor, 'x');
  late.resolve({
    ok: false,
    error: `${DEFINITION}: Request ${DEFINITION} failed with message: broken\n    at parse (a.js:1)`,
  });
  await flight;
  expect(notices).toEqual([]);
  // Nothing intervenes this time, so the failure is told, cut down to "broken" without the request
  // prefix and the stack line.
  await navigation.navigate(editor.tabId, DEFINITION, 0);
  await navigation.navigate(open('/w/a.txt', '').tabId, DEFINITION, 0);
  expect(notices).toEqual(['The language server could not answer: broken', 'No language server knows this file']);
});

test('a late answer shows, and leaves the keyboard where the person went meanwhile', async () => {
  const { hub, host, navigation, open, rest } = await openTestCode();
  const references = new ReferencesView({
    displayPath: String,
    notify: () => undefined,
    openLocation: () => undefined,
  });
  const terminal = document.createElement('textarea');
  document.body.append(references.el, terminal);
  onTestFinished(() => [references.el, terminal].forEach((each) => each.remove()));
  // The view must be attached before the first references command, since the counter and the focus
  // are checked in it.
  hub.references.attach(references);
  const editor = open(FILE, 'one;\none');
  const { tabId, view } = editor;
  // Asks, lets the request get under way, moves the focus by `leave`, and only then lets the
  // answer arrive. The closing rest gives the page time to settle before the checks.
  const late = async (ask: () => Promise<void>, leave: () => void): Promise<void> => {
    const answer = Promise.withResolvers<LspAnswer>();
    host.answers['textDocument/references'] = host.answers[DEFINITION] = () => answer.promise;
    // Each round must begin in the editor, as the round before may have left the focus in the
    // terminal.
    editor.focus();
    const flight = ask();
    await rest();
    leave();
    answer.resolve(answered([at(FILE, 0)]));
    await flight;
    await rest();
  };
  const toTerminal = (): void => terminal.focus();

  await late(() => navigation.runReferencesCommand(tabId, 'references', 5), toTerminal);
  expect([texts('.reference-counter'), document.activeElement]).toEqual([['1 reference in 1 file'], terminal]);
  await late(() => navigation.navigate(tabId, DEFINITION, 5), toTerminal);
  // The jump goes from offset 5, in the second line, to the range 0 to 3, so the head is 3
  // although the focus stays in the terminal.
  expect([view.state.selection.main.head, document.activeElement]).toEqual([3, terminal]);
  await late(() => navigation.peek(tabId, DEFINITION, 5), toTerminal);
  expect([texts('.peek-kind').length, document.activeElement]).toEqual([1, terminal]);
  // The counterpart: nobody leaves, so the references view does take the focus.
  await late(
    () => navigation.runReferencesCommand(tabId, 'references', 5),
    () => undefined,
  );
  expect(references.el.contains(document.activeElement)).toBe(true);
});

test('highlights that failed are not asked for again until a person asks', async () => {
  const { host, navigation, open, rest } = await openTestCode();
  host.answers['textDocument/documentHighlight'] = () => ({ ok: false, error: 'broken' });
  const asked = () => host.requests.filter(({ method }) => method === 'textDocument/documentHighlight').length;
  const { tabId, view } = open(FILE, 'one one');
  await rest();
  view.dispatch({ selection: { anchor: 1 } });
  await rest();
  // Opening the file and moving the cursor come to one question in total, as the first one failed.
  expect(asked()).toBe(1);
  host.answers['textDocument/documentHighlight'] = () => answered([{ range: range(0, 0, 3), kind: 3 }]);
  // The explicit question is the second, and its success lets the next cursor move ask a third.
  // Kind 3 is a write in LSP, hence the class checked below.
  await navigation.navigate(tabId, 'textDocument/documentHighlight', 0);
  view.dispatch({ selection: { anchor: 2 } });
  await rest();
  expect([asked(), texts('.cm-lsp-highlight-write')]).toEqual([3, ['one']]);
});

test('a peek starts at the cursor’s use, goes round with F4, and says what it can’t read', async () => {
  const { host, navigation, open } = await openTestCode();
  host.answers['textDocument/references'] = () => answered([at(FILE, 1), at('/w/gone.ts', 0), at(FILE, 0)]);
  const editor = open(FILE, 'one;\none();');
  // Offset 6 lies in the second "one", so index 1 of 3 is selected first. F4 moves to 2, ArrowDown
  // stays at that end, and the next F4 wraps to 0.
  await navigation.peek(editor.tabId, 'textDocument/references', 6);
  await expect.poll(() => texts('.peek-row[aria-selected=true]')).toEqual(['2:1one();']);
  await userEvent.keyboard('{F4}{ArrowDown}');
  await expect.poll(() => texts('.peek-preview')).toEqual(['Could not read /w/gone.ts']);
  await userEvent.keyboard('{F4}');
  await expect.poll(() => texts('.cm-peek-target-line')).toEqual(['one;']);
  await userEvent.keyboard('{Escape}');
  expect([navigation.peekView.current, editor.view.hasFocus, editor.getDoc()]).toEqual([null, true, 'one;\none();']);
});

test('what is typed in a peek joins what the file has become meanwhile, is saved, and is undone in its tab', async () => {
  const { hub, host, disk, navigation, open } = await openTestCode();
  disk.set('/w/b.ts', 'one\ntwo\n');
  host.answers[DEFINITION] = () => answered(at('/w/b.ts', 1));
  await navigation.peek(open(FILE, 'two').tabId, DEFINITION, 0);
  await expect.poll(() => texts('.cm-peek-target')).toEqual(['two']);
  const preview = navigation.peekView.current!.preview!;
  // The file changes on disk after the peek has read it, so the typing below starts from an
  // outdated text.
  disk.set('/w/b.ts', 'new\none\ntwo; more\n');
  // Offset 4 is the start of "two" in the peeked text, and 5 is just behind the first plus sign,
  // which gives "++two".
  for (const from of [4, 5]) preview.view.dispatch({ changes: { from, insert: '+' }, userEvent: 'input.type' });
  await expect.poll(() => preview.isLinked).toBe(true);
  const tab = hub.context.editorsForFile('/w/b.ts')[0]!;
  const both = () => [tab.getDoc(), preview.view.state.doc.toString()];
  expect(both()).toEqual(Array(2).fill('new\none\n++two; more\n'));
  preview.focus();
  // Control+S comes before Control+Z: the disk keeps the plus signs, while one undo takes both out
  // of tab and preview alike.
  await userEvent.keyboard('{Control>}sz{/Control}');
  expect([disk.get('/w/b.ts'), ...both()]).toEqual([
    'new\none\n++two; more\n',
    ...Array(2).fill('new\none\ntwo; more\n'),
  ]);
});

// Character 3 is the dot, which touches the end of "foo". Character 99 lies past the end and falls
// back to the last name, without the line break. A line that does not exist gives an empty name.
test.each([
  [0, 3, 'foo'],
  [0, 4, 'bär'],
  [0, 99, 'bär'],
  [5, 0, ''],
])('the name at %i:%i', (line, character, name) => expect(symbolAt('foo.bär\r\n', { line, character })).toBe(name));
