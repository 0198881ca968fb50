/*
 * Tests code actions in a browser page, from the request to the menu, the applied edit and the
 * notices, with a real editor but a faked server and presentation. `setUp` wires the fakes and
 * records what a person would see in `seen`; tests replace the faked request where timing or
 * answers matter. Many of them type between a call and its await, since what counts is which text
 * an answer was made for. Tables at the end cover title matching, finding the extracted name and
 * the rename box.
 */
import { beforeAll, expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { setLanguage } from '#contracts/shared/i18n/translation.ts';
import type { MenuCommand, MenuEntry, MenuSubmenu } from '../../../../ui/menus/context-menu.ts';
import { markText } from '../../base/text/text-marks.ts';
import { openTestEditor, type } from '../../testing.ts';
import type { ReviewOutcome } from '../contract.ts';
import type { CodeAction, RefactorCodeActionPorts } from './contract.ts';
import { extractedNameSpan } from './extracted-name.ts';
import { inlineRenameInput } from './inline-rename.ts';
import { RefactorCodeActions } from './refactor-code-actions.ts';
import { matchesRefactoring } from './refactorings.ts';

beforeAll(() => setLanguage('en'));

/** A server that offers the same actions whatever it is asked for; an edit is the whole new text. */
function setUp(offered: readonly unknown[], outcome: ReviewOutcome = 'applied', hasLinterFixes = false) {
  const editor = openTestEditor({ doc: 'run(1 + 2);\nconst later = 3;\n' });
  const seen = { notices: [] as string[], menu: [] as readonly MenuEntry[], renamed: '', typed: [] as boolean[] };
  // Resolving adds an edit to the item that was sent. A command other than "fails" succeeds, as
  // its answer is not looked at.
  const request = vi.fn<RefactorCodeActionPorts['request']>(async (_document, { method, extra }) => {
    if (method === 'workspace/executeCommand' && extra?.['command'] === 'fails') throw new Error('no such command');
    return method === 'codeAction/resolve' ? { ...(extra!['item'] as CodeAction), edit: 'resolved' } : offered;
  });
  const diagnosticsAt = vi.fn(async () => []);
  const actions = new RefactorCodeActions({
    presentation: {
      resolve: () => ({ filePath: '/p/a.ts', editor }),
      notify: (message) => void seen.notices.push(message),
      showContextMenu: (_x, _y, items) => (seen.menu = items),
      // The mark is made at the call, and the returned function gives that same mark for whatever
      // path, so it can tell later what was typed since.
      markTexts() {
        const text = markText(editor.view);
        return () => text;
      },
      async applyWorkspaceEdit(edit, _title, madeFor) {
        // This has to be noted before `setDoc`, whose own change would otherwise count as typing.
        seen.typed.push(!madeFor('/p/a.ts')!.changesSince().empty);
        if (outcome === 'applied') editor.setDoc(edit as string, { undoable: true });
        return outcome;
      },
    },
    // The text is read anew at each call, so a request made after an edit carries the edited text.
    documentContext: () => ({ filePath: '/p/a.ts', languageId: 'ts', text: editor.getDoc(), workspaceFolders: [] }),
    hasLinterFixes: () => hasLinterFixes,
    request,
    diagnosticsAt,
    lightbulb: () => [],
    async renameInline() {
      // Instead of opening a box, this keeps the selected text, which shows where the rename would
      // have started.
      const { from, to } = editor.view.state.selection.main;
      seen.renamed = editor.view.state.sliceDoc(from, to);
    },
  });
  return { editor, actions, request, diagnosticsAt, seen };
}

test('refactorings stand in groups; what was not asked for is left out, and what is off says why', async () => {
  // The last entry has no title and so is no action at all. "Fix" and the one without a kind miss
  // the refactoring menu, where a kind has to begin with "refactor.", but both appear among the
  // quick fixes.
  const { actions, editor, seen } = setUp([
    { title: 'Arrow', kind: 'refactor.rewrite.arrow', disabled: { reason: 'No function here' } },
    { title: 'Function', kind: 'refactor.extract.function' },
    { title: 'Fix', kind: 'quickfix' },
    { title: 'Without a kind', command: 'bare' },
    { kind: 'refactor.inline' },
  ]);
  await actions.show('tab', 'refactor');
  expect(seen.menu).toMatchObject([
    { label: 'Extract', submenu: [{ label: '◇ Function', disabled: false }] },
    { label: 'Rewrite', submenu: [{ label: '◇ Arrow', disabled: true, title: 'No function here' }] },
  ]);
  await actions.show('tab', 'quickfix');
  expect((seen.menu as MenuSubmenu[]).map(({ label }) => label)).toEqual(['💡 Fix', '💡 Without a kind']);
  // With three characters selected, the refactoring groups follow the two fixes, hence the slice
  // from 2.
  editor.view.dispatch({ selection: { anchor: 0, head: 3 } });
  await actions.show('tab', 'quickfix');
  expect(seen.menu.slice(2)).toMatchObject([{ label: 'Extract' }, { label: 'Rewrite' }]);
});

test("a linter's fixes stand beside the others, and are carried out by the linter", async () => {
  const { actions, request, diagnosticsAt, seen } = setUp([], 'applied', true);
  // The title repeats the route, so the menu itself tells which of the two requests an entry came
  // from.
  request.mockImplementation(async (_document, { method, route }) =>
    method === 'textDocument/codeAction' ? [{ title: `From ${route}`, command: 'fix' }] : null,
  );
  await actions.show('tab', 'quickfix');
  expect(seen.menu).toMatchObject([{ label: '💡 From code-actions' }, { label: '💡 From lint' }]);
  // Both requests share one place, so the diagnostics are gathered once.
  expect(diagnosticsAt).toHaveBeenCalledOnce();
  // The command is a bare string, so the action itself is executed as the command, on the route
  // that offered it.
  (seen.menu[1] as MenuCommand).action();
  await vi.waitFor(() =>
    expect(request.mock.lastCall![1]).toMatchObject({ method: 'workspace/executeCommand', route: 'lint' }),
  );
});

test('typing drops a menu that is on its way, and takes the effect from one that is open', async () => {
  const { actions, editor, seen } = setUp([{ title: 'Fix', edit: 'fixed' }]);
  // It isn't awaited yet: the letter has to arrive while the place is being prepared, which makes
  // that place outdated before the server is asked.
  const showing = actions.show('tab', 'quickfix');
  type(editor, 'a');
  await showing;
  expect(seen).toMatchObject({ menu: [], notices: [] });
  await actions.show('tab', 'quickfix');
  type(editor, 'b');
  (seen.menu[0] as MenuCommand).action();
  // Gives the action a turn in which it could still apply. The edit would leave just "fixed",
  // while "abrun" holds both typed letters and the old text.
  await new Promise((resolve) => setTimeout(resolve));
  expect(editor.getDoc()).toContain('abrun');
});

test('the light bulb asks only once the request of a menu is answered, which it would end', async () => {
  const { actions, request, seen } = setUp([]);
  const slow = Promise.withResolvers<unknown>();
  // Only the first request, the menu's, hangs on this promise; the next one gets the usual empty
  // answer.
  request.mockReturnValueOnce(slow.promise);
  const asked = [
    actions.show('tab', 'quickfix'),
    actions.actions('tab', 'code-actions', ['quickfix'], { from: 0, to: 0 }, true),
  ];
  await new Promise((resolve) => setTimeout(resolve));
  // The quiet request is held back while one that a person waits for is open. After the answer
  // there are two calls, and one menu entry.
  expect(request).toHaveBeenCalledOnce();
  slow.resolve([{ title: 'Fix' }]);
  await Promise.all(asked);
  expect([request.mock.calls.length, seen.menu.length]).toEqual([2, 1]);
});

test('an action is resolved, applied, and its command gets the new text', async () => {
  const command = { title: 'After', command: 'after', arguments: [1] };
  // Data without an edit forces a resolve request first. Then the edit is applied, and the command
  // runs last.
  const { actions, request, seen } = setUp([{ title: 'Sort', kind: 'source.organizeImports', data: 1, command }]);
  await actions.organizeImports('tab');
  expect(request.mock.calls[0]![1].range).toMatchObject({ start: { line: 0 }, end: { line: 2 } });
  expect(request.mock.lastCall!.slice(0, 2)).toMatchObject([
    { text: 'resolved' },
    { route: 'organize-imports', extra: { command: 'after', arguments: [1] } },
  ]);
  expect(seen.notices).toEqual(['Imports organized']);
});

// A cancelled preview stays silent. A failed edit and a failing command each bring one notice, the
// latter with the error's message, and a disabled action is answered with its reason.
test.each<[object, ReviewOutcome, string[]]>([
  [{ edit: 'new' }, 'cancelled', []],
  [{ edit: 'new' }, 'failed', ['Could not apply “Inline”']],
  [{ command: 'fails' }, 'applied', ['Could not apply “Inline” — no such command']],
  [{ disabled: { reason: 'Used twice' } }, 'applied', [expect.stringMatching(/\(ts\) — Used twice /)]],
])('%j with the outcome %s tells %j', async (action, outcome, notices) => {
  const { actions, seen } = setUp([{ title: 'Inline', kind: 'refactor.inline', ...action }], outcome);
  await actions.dedicated('tab', 'inline');
  expect(seen.notices).toEqual(notices);
});

test('a refactoring is asked for anew where its place went while somebody typed, and not made for a changed one', async () => {
  const { actions, editor, request, seen } = setUp([{ title: 'Inline', kind: 'refactor.inline', edit: 'inlined' }]);
  // Offsets 4 to 9 are `1 + 2`.
  editor.view.dispatch({ selection: { anchor: 4, head: 9 } });
  const asking = actions.dedicated('tab', 'inline');
  editor.view.dispatch({ changes: { from: 0, insert: '// above\n' }, selection: { anchor: 2 } });
  await asking;
  const lines = request.mock.calls.map(([, { range }]) => [range!.start.line, range!.end.character]);
  expect([lines, editor.getDoc(), seen.notices]).toEqual([[[1, 9]], 'inlined', []]);

  // Here the letter lands at the place itself, so the refactoring is dropped with a notice and the
  // "x" stays.
  const late = actions.dedicated('tab', 'inline');
  type(editor, 'x');
  await late;
  expect([editor.getDoc(), seen.notices]).toEqual(['xinlined', [expect.stringContaining('was not applied')]]);
});

test.each([{ edit: 'sorted' }, { data: 1 }])('typing while the server works moves the edit of %j', async (action) => {
  const { actions, editor, request, seen } = setUp([{ title: 'Sort', kind: 'source.organizeImports', ...action }]);
  const answer = request.getMockImplementation()!;
  // An edit that came with the offer was made for the text at the first request, a resolved one
  // for the text just before resolving. Typing therefore has to fall into a different request for
  // each.
  const typesAt = 'data' in action ? 'codeAction/resolve' : 'textDocument/codeAction';
  request.mockImplementation((document, params) => {
    // This timer runs out well before the 20 milliseconds of the answer, so the letter comes
    // between question and answer.
    if (params.method === typesAt) setTimeout(() => type(editor, 'x'));
    return new Promise((resolve) => setTimeout(() => resolve(answer(document, params)), 20));
  });
  await actions.organizeImports('tab');
  expect(seen).toMatchObject({ typed: [true], notices: ['Imports organized'] });
});

test('an extraction is found by its title, and its new name is offered for renaming', async () => {
  const edit = 'run(newFunction());\nconst later = 3;\nfunction newFunction() {}\n';
  // Both share a kind, so the title has to decide; the disabled inner function must not be taken
  // for the wanted one.
  const { actions, seen } = setUp([
    { title: 'Extract to inner function', kind: 'refactor.extract', disabled: { reason: 'No scope' } },
    { title: 'Extract to function', kind: 'refactor.extract', edit },
  ]);
  await actions.dedicated('tab', 'extract-method');
  expect(seen).toMatchObject({ renamed: 'newFunction', notices: [] });
});

// Where a kind is shared, as with `refactor.move`, the title decides. A kind that merely begins
// with the same letters, like `refactor.inlined`, is no match for `inline`.
test.each([
  ['extract-variable', 'refactor.extract.constant', 'Extract to Constant', true],
  ['extract-constant', 'refactor.extract', 'Extract variable', false],
  ['move-to-file', 'refactor.move', 'Move to a new file', false],
  ['move-to-file', 'refactor.move', 'Move to file', true],
  ['inline', 'refactor.inlined', 'Inline', false],
] as const)('%s is %s "%s": %s', (command, kind, title, expected) => {
  expect(matchesRefactoring({ kind, title }, command)).toBe(expected);
});

// The first text gains the name `value` at 0 to 5. The second changes a number but gains no name,
// which gives null.
test.each([
  ['print(1 + 2)\n', 'value = 1 + 2\nprint(value)\n', { from: 0, to: 5 }],
  ['const a = 1;', 'const a = 2;', null],
])('the name that %j gained', (before, after, expected) => {
  expect(extractedNameSpan(before, after)).toEqual(expected);
});

// Blanks around a name are cut off, and a name of blanks alone counts as none, like Escape. Shift
// with Enter asks for a preview.
test.each([
  [' total {Enter}', { name: 'total', preview: false }],
  ['total{Shift>}{Enter}{/Shift}', { name: 'total', preview: true }],
  [' {Enter}', null],
  ['total{Escape}', null],
])('the rename box answers %j with %j', async (keys, expected) => {
  const editor = openTestEditor({ doc: 'sum' });
  const answer = inlineRenameInput(editor.view, 'sum', () => true);
  // The keys go to whatever has the focus, so the box has to take it by itself.
  await userEvent.keyboard(keys);
  expect([await answer, editor.getDoc(), document.querySelector('.inline-rename')]).toEqual([expected, 'sum', null]);
});

test('the rename box answers nothing once the text changed, or the editor left the page', async () => {
  const editor = openTestEditor({ doc: 'sum' });
  const stale = inlineRenameInput(editor.view, 'sum', () => true);
  type(editor, 'a');
  await userEvent.keyboard('{Enter}');
  const orphan = inlineRenameInput(editor.view, 'sum', () => true);
  await new Promise(requestAnimationFrame);
  // Removing the editor has to settle the open promise too, or the await below would never end.
  editor.view.dom.remove();
  expect([await stale, await orphan]).toEqual([null, null]);
});
