/*
 * Plays the language servers by hand against a whole code workbench and checks what comes out:
 * marks in editors, texts the host holds, requests, notices, offers and reviews. `openTestCode`
 * gives the hub and a fake host; findings come in through `publish`, while install progress,
 * server edits and answers go through `host`. Much of the work ends in promises, so results are
 * polled, or `rest` is awaited before the host is looked at.
 */
import { expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import type { LspInstallProgress } from '#contracts/shared/lsp/install-progress.ts';
import { LSP_METHOD_NOT_FOUND, type LspDiagnostic } from '#contracts/shared/lsp/records.ts';
import { guardKeyboard } from '../../../ui/kit/keyboard.ts';
import type { MenuCommand } from '../../../ui/menus/context-menu.ts';
import { diagnosticRanges, type EditorHandle, type TextMark } from '../contract.ts';
import { readLspDiagnosticsAt } from '../diagnostics/diagnostic-query.ts';
import { editorDiagnosticsField } from '../diagnostics/editor-diagnostics.ts';
import { CodeWorkbenchController } from './code-workbench.ts';
import type { CodeDebugging } from './contract.ts';
import { answered, openTestCode, range } from './testing.ts';

const FILE = '/w/a.ts';
const problem = (from: number, to: number, severity = 1): LspDiagnostic => ({
  range: range(0, from, to),
  message: 'm',
  severity,
});
/**
 * Reads the marked text itself rather than offsets, so an expectation holds wherever typing has
 * moved a mark.
 */
const marked = ({ view: { state } }: EditorHandle): string[] =>
  [...state.field(editorDiagnosticsField)].map(({ from, to }) => state.sliceDoc(from, to));

test('problems show in every editor of their file, and those of servers stay until the last one closes', async () => {
  const { hub, host, open, close, publish, rest } = await openTestCode();
  const first = open(FILE, 'one two');
  // The finding from 3 to 3 is empty. It is shown on the character after it, the space, which is
  // why ' ' is expected beside 'two'.
  publish(FILE, [problem(4, 7, 2), problem(3, 3)]);
  await expect.poll(() => marked(first)).toEqual([' ', 'two']);
  expect(first.view.dom.querySelector('.cm-lsp-diagnostic-warning')?.textContent).toBe('two');
  expect(first.view.dom.querySelector('.cm-lsp-gutter-error')?.textContent).toBe('●');

  const second = open(FILE, 'one two');
  await expect.poll(() => marked(second)).toEqual([' ', 'two']);
  // Only the second editor gets this text. Once that editor is closed, the server's document has
  // to be back at what the first one shows.
  second.view.dispatch({ changes: { from: 0, insert: 'discarded ' } });
  await rest();
  close(second);
  await rest();
  expect([host.texts.get(FILE), hub.diagnostics.fileCount]).toEqual(['one two', 1]);
  // A receipt that is not the one of the current editor session must not close anything.
  hub.documentClosed(first.tabId, FILE, Symbol('of an earlier editor'));
  expect(host.texts.has(FILE)).toBe(true);
  hub.diagnostics.replaceSource('build', [{ filePath: FILE, diagnostics: [problem(0, 3, 2)] }]);
  publish(FILE, [problem(3, 3)], 'lint');
  hub.diagnosticPublications.publish({ filePath: FILE, serverId: 'plugin:notes', diagnostics: [problem(0, 3, 3)] });
  close(first);
  expect(host.texts.has(FILE)).toBe(false);
  // Of the four sources only the task's warning and the plugin's info are left; both server
  // publications, the default one and 'lint', went with the last editor.
  await expect.poll(() => hub.diagnostics.counts()).toMatchObject({ errors: 0, warnings: 1, infos: 1 });
});

test('findings land where their text is now, also when another provider publishes later', async () => {
  const { open, publish } = await openTestCode();
  const editor = open(FILE, 'one two');
  // So many that they are taken in over several slices, with typing between.
  publish(
    FILE,
    Array.from({ length: 600 }, () => problem(4, 7)),
  );
  // Typed while the findings are still being taken in: they were made for 'one two', so 4 to 7 has
  // to become 7 to 10.
  editor.view.dispatch({ changes: { from: 0, insert: '>> ' } });
  await expect.poll(() => new Set(marked(editor))).toEqual(new Set(['two']));
  editor.view.dispatch({ changes: { from: 0, insert: '!' } });
  const [shown] = editor.view.state.field(editorDiagnosticsField);
  // 'two' started at 4 and moved by 3 for '>> ' and by 1 for '!', which makes 8.
  expect(editor.view.state.facet(diagnosticRanges)?.placeOf(shown!.diagnostic)).toBe('!>> one '.length);
  // This one is published after the typing, so 4 to 7 counts in '!>> one two' and means 'one'. The
  // earlier findings must stay at 'two' all the same.
  publish(FILE, [problem(4, 7)], 'lint');
  await expect.poll(() => new Set(marked(editor))).toEqual(new Set(['one', 'two']));
  const [forServer] = await readLspDiagnosticsAt(editor.view, 9, () => true);
  // What is handed back to a server is in today's positions, 8 to 11, not in the 4 to 7 that it
  // once sent.
  expect(forServer?.range).toEqual(range(0, 8, 11));
});

test('a restart drops what servers found and opens the tabs again; another project drops tasks’ findings too', async () => {
  const { hub, host, open, publish, rest } = await openTestCode();
  const editor = open(FILE, 'one two');
  hub.diagnostics.replaceSource('build', [{ filePath: FILE, diagnostics: [problem(0, 3)] }]);
  publish(FILE, [problem(4, 7)]);
  await expect.poll(() => marked(editor)).toEqual(['one', 'two']);
  hub.restart();
  // The task's finding at 'one' outlives a plain restart; only `restart(true)` below takes it too.
  await expect.poll(() => marked(editor)).toEqual(['one']);
  await rest();
  expect(host.texts.get(FILE)).toBe('one two');
  hub.restart(true);
  await expect.poll(() => marked(editor)).toEqual([]);
});

test('a Python refresh renews the Python files of its own folder alone', async () => {
  const { hub, host, languageFeatures, open, publish, rest } = await openTestCode({ folders: ['/w', '/w/inner'] });
  // Only the first two are to be renewed: `c.py` belongs to the nested folder `/w/inner`, and the
  // last is no Python file. The upper-case `.PYI` checks that the extension is compared without
  // regard to case.
  const paths = ['/w/a.py', '/w/B.PYI', '/w/inner/c.py', FILE];
  const documents = paths.map((path) => languageFeatures.documentContext(open(path, 'x').tabId)!);
  const askAll = () =>
    Promise.all(documents.map((each) => languageFeatures.request(each, { method: 'textDocument/hover' })));
  // After this answer a server is not asked for hovers again. The second `askAll` thus tells which
  // documents were renewed: only those send a request.
  host.answers['textDocument/hover'] = () => ({ ok: false, error: 'unknown', code: LSP_METHOD_NOT_FOUND });
  await askAll();
  for (const path of paths) publish(path, [problem(0, 1)]);
  await expect.poll(() => hub.diagnostics.fileCount).toBe(4);
  await rest();
  // Forgets the opening and the first round, so that the expectations below see the refresh alone.
  host.log.length = host.requests.length = 0;

  // The root is given with a slash at its end although the folder was opened without one.
  hub.refreshPythonLanguageServers('/w/', 'linux');
  const renewed = ['/w/a.py', '/w/B.PYI'];
  // Both documents are closed before the first is opened again.
  await expect
    .poll(() => host.log)
    .toEqual(['close', 'open'].flatMap((act) => renewed.map((path) => `${act} ${path}`)));
  await askAll();
  expect(host.requests.map(({ document }) => document.filePath)).toEqual(paths.slice(0, 2));
  expect([...hub.diagnostics.fileMetadata()].map(({ filePath }) => filePath)).toEqual(paths.slice(2));
});

test('real installs and trouble get a notice, each once; an ordinary start gets none', async () => {
  const { hub, host, notices } = await openTestCode();
  const tell = (state: LspInstallProgress['state'], more: Partial<LspInstallProgress> = {}): void =>
    host.progress({ serverId: 'ruff', packageId: 'ruff', state, ...more });
  tell('checking');
  // Checking is not yet an install, so nothing is pending.
  expect(hub.installs.pendingFor(['ruff'])).toBeNull();
  // Neither this, a server that was there already, nor the two reports that follow may lead to a
  // notice.
  tell('ready', { detail: 'cached' });
  tell('degraded', { detail: 'VORN_LSP_ESLINT_CONFIG_MISSING: none' });
  tell('downloading', { admissionId: 'plugin' });
  tell('downloading', { bytes: 199, total: 200 });
  // 199 of 200 is 99.5 percent and shows as 99: the share is rounded down, so 100 does not appear
  // before the end.
  expect(hub.installs.pendingFor(['other', 'ruff'])).toEqual({ serverId: 'ruff', state: 'downloading', percent: 99 });
  tell('ready');
  tell('error', { detail: 'no rfuf' });
  // The same failure twice in a row is told once.
  tell('error', { detail: 'no rfuf' });
  const told = ['Downloading ruff: 99%', 'ruff is ready', 'ruff is not available: no rfuf'];
  expect(notices).toEqual(told);
  // No notice for this one, as no download came before it. It does end the earlier failure, so the
  // same error is told again.
  tell('ready');
  tell('error', { detail: 'no rfuf' });
  expect(notices).toEqual([...told, told.at(-1)]);
});

test('a server that would run the project’s code offers to be allowed, until servers start anew', async () => {
  const { hub, host, offers } = await openTestCode();
  const withheld = (serverId: string): void => host.progress({ serverId, packageId: serverId, state: 'withheld' });
  withheld('jdtls');
  withheld('clangd');
  // A second report for the same server adds no second offer.
  withheld('jdtls');
  expect([...offers.keys()]).toEqual(['jdtls', 'clangd'].map((id) => `${id} waits: it would run code of this project`));
  [...offers.values()][0]!.run();
  expect(host.log).toEqual(['allow project code']);
  // A restart takes back open offers, including the one for `clangd` that nobody answered.
  hub.restart();
  expect(offers.size).toBe(0);
});

test.each([
  ['applied', true],
  ['conflict', false],
  ['cancelled', false],
] as const)('a server hears of its edit that is %s: %s', async (outcome, isApplied) => {
  const { host, review, reviews } = await openTestCode();
  review.outcome = outcome;
  host.askForEdit({ requestId: '7', edit: { changes: {} }, label: 'Fix', texts: [] });
  // The server gets an answer in all three cases; only 'applied' counts as a yes.
  await expect.poll(() => host.log).toEqual([`applied 7 ${isApplied}`]);
  expect(reviews[0]?.options).toMatchObject({ label: 'Fix', source: 'server' });
});

test('a server’s edit means the text that the server had, which the editor finds again', async () => {
  const { host, open, reviews, rest } = await openTestCode();
  const { view } = open(FILE, 'one\ntwo');
  await rest();
  view.dispatch({ changes: { from: 0, insert: 'new\n' } });
  await rest();
  // Not sent yet when the server asks. The editor now holds '#new\none\ntwo', while the host has
  // seen the two texts before it.
  view.dispatch({ changes: { from: 0, insert: '#' } });
  const uri = `file://${FILE}`;
  const madeFor = async (text: string | null): Promise<TextMark | null | undefined> => {
    host.askForEdit({ requestId: '1', edit: {}, texts: [{ uri, text }] });
    // Read without waiting, so the request has to reach the review in the same turn.
    const { options } = reviews.at(-1)!;
    return options.madeFor!(FILE);
  };
  // The 't' of 'two' is at 4 in the first text sent and at 8 in the second. Four characters for
  // 'new\n' and one for '#' put it at 9 now, from either start.
  expect((await madeFor('one\ntwo'))?.changesSince().mapPos(4)).toBe(9);
  expect((await madeFor('new\none\ntwo'))?.changesSince().mapPos(8)).toBe(9);
  // Null means that the server named the file but its text cannot be found among those sent;
  // undefined, below, that the server did not name the file at all.
  expect([await madeFor(null), await madeFor('never sent')]).toEqual([null, null]);
  expect(reviews.at(-1)?.options.madeFor?.('/w/other.ts')).toBeUndefined();
});

test('a move goes through the review with the servers’ edit, and without it when they are silent', async () => {
  const { hub, host, clock, notices, review, reviews } = await openTestCode();
  const moves = [{ oldPath: FILE, newPath: '/w/b.ts', isFolder: false }];
  const edits = [{ range: range(0, 0, 1), newText: 'b' }];
  host.answers['workspace/willRenameFiles'] = () => answered({ changes: { 'file:///w/c.ts': edits } });
  review.outcome = 'cancelled';
  expect(await hub.movePaths(moves)).toBe(false);
  // The servers' import edit and the rename form one reviewed edit, with the text edit first.
  expect(reviews[0]?.edit).toEqual({
    documentChanges: [
      { textDocument: { uri: 'file:///w/c.ts' }, edits },
      { kind: 'rename', oldUri: FILE, newUri: '/w/b.ts' },
    ],
  });
  // Cancelling the review leaves the disk alone.
  expect(host.log).toEqual([]);

  // A server that does not answer: the move has to go on by the test's clock, not by this promise.
  host.answers['workspace/willRenameFiles'] = () => new Promise(() => undefined);
  const moving = hub.movePaths(moves);
  await expect.poll(() => host.requests.length).toBe(2);
  await clock.advance(60_000);
  // The files still move, now without a review of imports, and the servers are told afterwards.
  expect([await moving, host.log]).toEqual([true, [`rename ${FILE} /w/b.ts`]]);
  expect(host.requests.at(-1)?.method).toBe('workspace/didRenameFiles');
  expect(notices).toEqual(['Imports were not updated: the language servers did not answer in time']);
});

test('a command given before the code is loaded is for the place where its text is by then', async () => {
  const { hub, host, open } = await openTestCode();
  const { view, tabId } = open(FILE, 'one two');
  // A second controller on the same ports, whose services are not loaded yet. That makes
  // `navigate` wait for the import, while the dispatch below happens at once.
  const early = new CodeWorkbenchController(hub.context);
  early.navigate(tabId, 'textDocument/definition', 4);
  view.dispatch({ changes: { from: 0, insert: '>> ' } });
  // The offset 4 was given before '>> ' was inserted, so the request must name character 7.
  await expect.poll(() => host.requests.at(-1)?.position).toEqual({ line: 0, character: 7 });
  await early.dispose();
});

test('a debugger that joins later gets its gutter, the cursor’s line and its rows in the menu', async () => {
  const { hub, notices, open } = await openTestCode();
  // Holds the listener that the hub registers, so that the fake `toggleBreakpoint` can report a
  // change as a real debugger would.
  let changed = (_path: string): void => undefined;
  const pushBreakpoints = vi.fn<CodeDebugging['pushBreakpoints']>();
  hub.connect({
    debugging: {
      toggleBreakpoint: (path, line) => (notices.push(`${path}:${line}`), changed(path)),
      onBreakpointsChanged: (listener) => ((changed = listener), () => undefined),
      breakpointGutterFor: () => [],
      debugPresentationExtension: () => [],
      pushBreakpoints,
      pushDebugPresentation: () => undefined,
      activeDebugLine: (path) => (path === FILE ? 1 : 0),
      runToCursor: (_path, line) => Promise.reject(new Error(`not to ${line}`)),
      canJumpToCursor: () => false,
      jumpToCursor: async () => undefined,
    },
  });
  // With no editor open, this gives only the notice 'Open a file first'.
  hub.toggleBreakpointAtCursor();
  open('/w/other.ts', '');
  const { view } = open(FILE, 'a\nb');
  // Drops the calls made while the editors opened. What is left comes from the toggle and must
  // concern the changed file's editor alone, not that of `other.ts`.
  pushBreakpoints.mockClear();
  hub.toggleBreakpointAtCursor();
  expect(pushBreakpoints.mock.calls.map(([shown, ...rest]) => [shown === view, ...rest])).toEqual([[true, FILE, 1]]);
  expect(hub.context.testMenuItems('/w/other.ts', 0)).toEqual([]);
  const items = hub.context.testMenuItems(FILE, 1) as MenuCommand[];
  expect(items.map(({ label }) => label)).toEqual(['Run to cursor']);
  // The rejected run must end as the notice 'not to 2' and not as an unhandled rejection.
  items[0]!.action();
  await expect.poll(() => notices).toEqual(['Open a file first', `${FILE}:2`, 'not to 2']);
});

test('a place that comes late leaves the caret to the person who types on', async () => {
  guardKeyboard();
  const { hub, open } = await openTestCode();
  const { view } = open(FILE, 'one\ntwo');
  view.focus();
  const show = () => hub.context.openLocation(FILE, range(1, 0, 3));
  await userEvent.keyboard('{F12}');
  // A command key alone does not count as typing on, so the place is selected.
  await show();
  expect(view.state.selection.main).toMatchObject({ from: 4, to: 7 });
  // The arrow collapses the selection to 4 and 't' is typed there. If the next `show` selected its
  // three characters again, 'here' would replace 'ttw' and leave 'one\nhereo'.
  await userEvent.keyboard('{ArrowLeft}t');
  await show();
  await userEvent.keyboard('here');
  expect(view.state.doc.toString()).toBe('one\ntheretwo');
});
