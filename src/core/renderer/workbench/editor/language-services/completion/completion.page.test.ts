/*
 * Drives completion through a real editor whose host gives prepared answers, then checks the list,
 * the text and the requests that reached the host. A test sets its answers, types or opens the
 * list, and polls, since lists, resolved items and follow-up edits arrive asynchronously. The
 * tables near the end call ranking and snippet insertion directly, and the last test does so with
 * the conversion of server edits.
 */
import {
  acceptCompletion,
  currentCompletions,
  moveCompletionSelection,
  nextSnippetField,
  selectedCompletion,
  startCompletion,
} from '@codemirror/autocomplete';
import { forceParsing, language } from '@codemirror/language';
import { EditorState, StateEffect } from '@codemirror/state';
import { runScopeHandlers } from '@codemirror/view';
import { expect, test, vi } from 'vitest';
import { LSP_REQUEST_CANCELLED, type LspAnswer } from '#contracts/shared/lsp/records.ts';
import { answered, openTestCode, range } from '../../code/testing.ts';
import type { EditorHandle } from '../../contract.ts';
import { openTestEditor, type } from '../../testing.ts';
import { serverEditsToChanges } from '../text-edit-changes.ts';
import { rankItems, type CompletionItem } from './completion-items.ts';
import { insertSnippet } from './snippets.ts';

const labels = ({ view }: EditorHandle): string[] =>
  currentCompletions(view.state).map(({ label, displayLabel }) => displayLabel ?? label);
/**
 * Polled because the editor refuses to accept from a list that has only just opened.
 */
const accept = ({ view }: EditorHandle) => expect.poll(() => acceptCompletion(view)).toBe(true);

async function completing(filePath: string, doc: string, items: readonly CompletionItem[], isIncomplete = false) {
  const code = await openTestCode();
  code.host.answers['textDocument/completion'] = () => answered({ items, isIncomplete });
  const asked = () => code.host.requests.filter(({ method }) => method === 'textDocument/completion');
  return { ...code, asked, editor: code.open(filePath, doc) };
}

// The item is asked for at `co`, with the range 0 to 2. After `l` is typed that range must reach
// to 3, or an `l` would stay behind the snippet. The additional edits are about the text `co` and
// `last` too, so both have to be moved past what was typed and inserted.
test('an item replaces all that was typed since it was asked for, and its additional edits follow their text', async () => {
  const item = {
    label: 'color',
    insertTextFormat: 2,
    textEdit: { range: range(0, 0, 2), newText: 'color: {\n\t$0\n};' },
    additionalTextEdits: [
      { range: range(1, 0, 4), newText: 'LAST' },
      { range: range(0, 0, 0), newText: 'import\n' },
    ],
    command: { command: 'editor.action.triggerSuggest' },
  };
  const { editor, asked, host } = await completing('/w/a.py', '\nlast', [item]);
  editor.view.dispatch({ selection: { anchor: 0 } });
  type(editor, 'co');
  await expect.poll(() => labels(editor)).toContain('color');
  type(editor, 'l');
  await accept(editor);
  await expect.poll(() => editor.getDoc()).toBe(`import\ncolor: {\n${' '.repeat(editor.indent.size)}\n};\nLAST`);
  // The first request came from `co`; `l` only narrows that complete list. The second comes from
  // the item's command, which reopens the list in the editor and is not sent to the server.
  await expect.poll(() => asked().length).toBe(2);
  expect(host.requests.map(({ method }) => method)).not.toContain('workspace/executeCommand');
});

test('the key for a list asks the server without waiting for a timer, and only once', async () => {
  const { editor, asked, rest } = await completing('/w/a.ts', 'hel', [{ label: 'helper' }]);
  await rest();
  // With timers that never fire, a list that waited for one would not ask at all. The real ones
  // return before polling, which needs them.
  const timers = vi.spyOn(window, 'setTimeout').mockReturnValue(0 as never);
  runScopeHandlers(editor.view, new KeyboardEvent('keydown', { key: ' ', ctrlKey: true }), 'editor');
  timers.mockRestore();
  await expect.poll(() => labels(editor)).toContain('helper');
  expect(asked()).toHaveLength(1);
});

test('an import that only the resolved item knows lands, and its command runs', async () => {
  const { editor, host } = await completing('/w/a.ts', '// a\nhel', [{ label: 'helper' }]);
  // The import goes to the very place where the completed word begins and must land before it. Its
  // line break arrives as `\r\n` and ends up as a line feed.
  const additionalTextEdits = [{ range: range(1, 0, 0), newText: 'import;\r\n' }];
  host.answers['completionItem/resolve'] = () =>
    answered({ label: 'helper', additionalTextEdits, command: { command: 'used', arguments: [1] } });
  startCompletion(editor.view);
  await expect.poll(() => labels(editor)).toContain('helper');
  await accept(editor);
  await expect.poll(() => editor.getDoc()).toBe('// a\nimport;\nhelper');
  await expect.poll(() => host.requests.at(-1)?.extra).toEqual({ command: 'used', arguments: [1] });
});

test('an accepted item gets its import although the next list asks for documentation meanwhile', async () => {
  const { editor, host } = await completing('/w/a.ts', 'hel', [{ label: 'helper' }, { label: 'other' }]);
  const additionalTextEdits = [{ range: range(0, 0, 0), newText: 'import;\n' }];
  // Holds back the answer for `helper` until the next list is open and has had time to ask for
  // documentation.
  const isImportKnown = Promise.withResolvers<void>();
  let giveUp: ((answer: LspAnswer) => void) | undefined;
  // As the host does, a newer request ends the one before it.
  host.answers['completionItem/resolve'] = ({ extra }) => {
    const { label } = extra!['item'] as CompletionItem;
    // Ending a request that was answered already does nothing, as a promise settles only once.
    giveUp?.({ ok: false, error: 'replaced', code: LSP_REQUEST_CANCELLED });
    const { promise, resolve } = Promise.withResolvers<LspAnswer>();
    giveUp = resolve;
    if (label === 'helper') void isImportKnown.promise.then(() => resolve(answered({ label, additionalTextEdits })));
    else resolve(answered({ label, documentation: 'About it' }));
    return promise;
  };
  startCompletion(editor.view);
  await expect.poll(() => labels(editor)).toContain('helper');
  await accept(editor);
  type(editor, ' ot');
  await expect.poll(() => labels(editor)).toContain('other');
  // Longer than the pause of 100 ms before documentation is asked for. A request that did not wait
  // for the accepted item would go out now and end the one for the import.
  await new Promise((resolve) => setTimeout(resolve, 300));
  isImportKnown.resolve();
  await expect.poll(() => editor.getDoc()).toBe('import;\nhelper ot');
});

test('items are matched by their filter text, from where their own range begins', async () => {
  // The cursor stands at 4, after `bg-c`, and the word there is only `c`. The range begins at 0,
  // so `bg-` counts as typed: `bg-color` is matched by `color`, while the item `color` does not go
  // on from `bg-` and is left out. Of the two ranges `replace` is applied, which takes `XY` away
  // as well.
  const edit = (newText: string) => ({ insert: range(0, 0, 4), replace: range(0, 0, 6), newText });
  const { editor } = await completing('/w/a.ts', 'bg-cXY', [
    { label: ' bg-color', filterText: 'bg-color', textEdit: edit('bg-color') },
    { label: 'color', textEdit: edit('color') },
  ]);
  editor.view.dispatch({ selection: { anchor: 4 } });
  startCompletion(editor.view);
  await expect.poll(() => labels(editor)[0]).toBe('bg-color');
  expect(labels(editor)).not.toContain('color');
  await accept(editor);
  expect(editor.getDoc()).toBe('bg-color');
});

test('a name that the grammar knows too is listed once; an incomplete list is asked for again', async () => {
  const { editor, asked } = await completing('/w/a.ts', 'let zebra, zebu;\n', [{ label: 'zebra' }], true);
  await expect.poll(() => editor.view.state.facet(language)).not.toBeNull();
  type(editor, 'ze');
  // On a busy machine the grammar gives up after a few milliseconds and reads on later than the list is made.
  forceParsing(editor.view, editor.view.state.doc.length, 60_000);
  await expect.poll(() => labels(editor).toSorted()).toEqual(['zebra', 'zebu']);
  type(editor, 'b');
  // An incomplete answer gets no `validFor`, so another letter asks the server instead of
  // filtering the old list.
  await expect.poll(() => asked().length).toBe(2);
});

test('a slow server’s names take the place of the grammar’s, but for the one that a person went to', async () => {
  const { editor, host, rest } = await completing('/w/a.ts', '', []);
  const { view } = editor;
  const names = ['zebra', 'zebu', 'zero'].map((label) => ({ label }));
  // Those of a real grammar depend on how far it has read the text.
  const grammar = EditorState.languageData.of(() => [{ autocomplete: names }]);
  view.dispatch({ effects: StateEffect.appendConfig.of(grammar) });
  const isServed = Promise.withResolvers<void>();
  host.answers['textDocument/completion'] = async () => {
    await isServed.promise;
    return answered(names.map((name) => ({ ...name, detail: 'served' })));
  };
  type(editor, 'ze');
  await expect.poll(() => rest().then(() => labels(editor))).toHaveLength(3);
  // Moving is what makes it a choice: the first item, selected when the list opens, is not
  // protected from being replaced.
  await expect.poll(() => moveCompletionSelection(true)(view)).toBe(true);
  const chosen = selectedCompletion(view.state)!;
  isServed.resolve();
  // Only the server's items carry a detail, which tells them from the grammar's of the same name.
  await expect.poll(() => currentCompletions(view.state).filter(({ detail }) => detail)).toHaveLength(3);
  expect(currentCompletions(view.state).filter(({ detail }) => !detail)).toEqual([chosen]);
  expect(selectedCompletion(view.state)).toBe(chosen);
});

test('a dot asks by itself; a blank, a colon and a number don’t', async () => {
  const { editor, asked } = await completing('/w/a.py', 'a', []);
  // The text grows to `a:`, `a: `, `a: 16` and `a: 16 b.`. Python has no trigger character besides
  // the dot, and a word that begins with a digit does not ask. The pause gives each step time to
  // send a request that it should not.
  for (const text of [':', ' ', '16', ' b.']) {
    type(editor, text);
    await new Promise((resolve) => setTimeout(resolve, 150));
  }
  await expect
    .poll(() => asked().map(({ extra }) => extra))
    .toEqual([{ context: { triggerKind: 2, triggerCharacter: '.' } }]);
});

// Boosts fall evenly from 99 to -99. Among five items the second gets 99 - 198 / 4 = 49.5, rounded
// to 50, and the fourth -49.5, rounded up to -49. A single item gets 0, which avoids dividing by
// zero. `Z` sorts last and would get -99, but preselection lifts it to 99.
test.each([
  ['bac', ['a 99', 'b 0', 'c -99']],
  ['abcde', ['a 99', 'b 50', 'c 0', 'd -49', 'e -99']],
  ['a', ['a 0']],
  ['aZb', ['a 99', 'b 0', 'Z 99']],
])('the items %s get the boosts %j', (names, boosts) => {
  const items = names.split('').map((label) => ({ label, preselect: label === 'Z' }));
  expect(rankItems(items).map(({ item, boost }) => `${item.label} ${boost}`)).toEqual(boosts);
});

// Each row gives the template, the inserted text and the selections in the order of visiting. `$0`
// comes last even where it stands first, as in `${0:done} $2`. A choice inserts its first option,
// a variable its default or nothing, and a repeated number selects both places at once. An
// unclosed placeholder stays plain text with the cursor after it.
test.each([
  ['for ${1:i} in ${2|a,b|}: $0!', 'for i in a: !', ['4-5', '9-10', '12-12']],
  ['${0:done} $2', 'done ', ['5-5', '0-4']],
  ['"${1:\\${workspaceFolder\\}/a}"', '"${workspaceFolder}/a"', ['1-21']],
  ['\\$1 \\\\ #{x} \\n $HOME', '$1 \\ #{x} \\n $HOME', ['18-18']],
  ['${TM_FILENAME:file}${TM_FILENAME}${1:a\\\\}', 'filea\\', ['4-6']],
  ['${1:a ${2:b}\nc} $1', 'a b\nc a b\nc', ['0-5 6-11']],
  ['${1:open', '${1:open', ['8-8']],
])('the snippet %j inserts %j', (template, text, stops) => {
  const editor = openTestEditor();
  const { view } = editor;
  insertSnippet(view, template, { label: '' }, 0, 0);
  const visited: string[] = [];
  // The insertion selects the first stop itself, so that one is recorded before moving on.
  do visited.push(view.state.selection.ranges.map(({ from, to }) => `${from}-${to}`).join(' '));
  while (nextSnippetField(view));
  expect([editor.getDoc(), visited]).toEqual([text, stops]);
});

test('of a server’s edits the reversed and the overlapping are dropped, and insertions keep their order', () => {
  const { doc } = openTestEditor({ doc: '0123456789' }).view.state;
  const edits = (
    [
      [9, 9, 'x'],
      [3, 8, 'b'],
      [0, 5, 'a'],
      [7, 6, 'r'],
      [9, 9, 'y'],
    ] as const
  ).map(([from, to, newText]) => ({ range: range(0, from, to), newText }));
  // `a` covers 0 to 5, so `b` from 3 is dropped although it came earlier in the list. `r` runs
  // backwards from 7 to 6. `x` and `y` share the offset 9 and stay in the order they were sent.
  expect(serverEditsToChanges(doc, edits).map(({ insert }) => insert)).toEqual(['a', 'x', 'y']);
});
