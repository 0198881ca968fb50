/*
 * Runs the language server manager against scripted servers in real processes, and checks what
 * reaches those servers, what comes back and which processes survive. Each test builds its own
 * manager through one helper, which collects the published diagnostics and provider states in
 * arrays and disposes of the manager when the test ends. Two kinds of time meet here: the
 * manager's delays follow a test clock that moves when a test advances it, while the processes run
 * in real time, so their effects are polled for or held back by a gate file. A hover request
 * doubles as a probe, since a scripted server answers it with its pid, the text it holds and the
 * messages it has received.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import { setLanguage } from '#contracts/shared/i18n/translation.ts';
import type { LspInstallProgress } from '#contracts/shared/lsp/install-progress.ts';
import type { LspMethod } from '#contracts/shared/lsp/methods.ts';
import type { LspDiagnosticsEvent, LspRequestParams } from '#contracts/shared/lsp/records.ts';
import { createTestClock } from '#core/shared/lifecycle/testing.ts';
import type { LanguageServerConfig } from '#core/shared/lsp/capabilities.ts';
import { bundled } from '#test/bundled.ts';
import { writeFiles } from '#test/driver/fixture.ts';
import { temporaryFolder } from '../filesystem/testing/temporary-folder.ts';
import { posixProcessGroupExists } from '../platform/process/process-group.ts';
import type { LanguageServerManagerOptions } from './contract.ts';
import { START_RETRY_DELAY_MS } from './limits.ts';
import { LanguageServerManager } from './manager.ts';
import { ProtocolJsonPool } from './protocol/json-pool.ts';
import { workspaceRootForLanguageServer } from './routing.ts';
import type { ServerState } from './testing/scripted-server.ts';
import { scriptedServer } from './testing/scripted-setting.ts';

// Expected failures are compared as English text, so the language is fixed before any manager can
// word one.
setLanguage('en');

/**
 * Tests step the clock by exactly this, or by one millisecond less, to stand on either side of the
 * idle shutdown.
 */
const IDLE_MS = 60_000;

/**
 * The options are spread last, so a test can replace any default, the clock included. Disposal is
 * registered with the test runner and therefore also happens after a failed expectation, which
 * would otherwise leave server processes behind.
 */
function setUp(configs: readonly LanguageServerConfig[], options: Partial<LanguageServerManagerOptions> = {}) {
  const root = temporaryFolder();
  const clock = createTestClock();
  const events: LspDiagnosticsEvent[] = [];
  const states: LspInstallProgress[] = [];
  const manager = new LanguageServerManager({
    getConfigs: () => configs,
    runtime: { appPath: root, userDataPath: root, environment: process.env },
    protocolRuntime: new ProtocolJsonPool(bundled(new URL('protocol/protocol-json.worker.ts', import.meta.url))),
    onDiagnostics: (event) => events.push(event),
    onProviderState: (state) => states.push(state),
    idleTimeoutMs: IDLE_MS,
    clock,
    ...options,
  });
  onTestFinished(() => manager.disposeAll());
  // Each call makes a new object, but the same name and folder mean the same document to the
  // manager. The default text has 7 characters, a newline among them, and edits below count their
  // offsets in it.
  const documentOf = (name = 'a.x', text = 'ab\ncdef', folder = root) => ({
    filePath: join(folder, name),
    languageId: 'x',
    text,
    workspaceFolders: [folder],
  });
  // The rest is spread last, so a document given there takes the place of the default one. No open
  // is needed first: a request brings its document into the server and starts that server when
  // necessary.
  const ask = (method: LspMethod, rest: Partial<LspRequestParams> = {}) =>
    manager.request({ method, document: documentOf(), ...rest });
  // The cast holds because a scripted server answers a hover with its own state. The probe has
  // side effects: it opens the document it names, or gives it that document's text.
  const stateOf = (document = documentOf()) => ask('textDocument/hover', { document }) as Promise<ServerState>;
  return { root, clock, manager, events, states, documentOf, ask, stateOf };
}

/**
 * The trim drops the final newline, so a log of two starts gives two lines. An empty file would
 * still count as one line, an empty one.
 */
const linesOf = (file: string) => readFileSync(file, 'utf8').trim().split('\n');

describe('processes', () => {
  test('are one for each root, and a restart of one root leaves the other', async () => {
    const { manager, root, documentOf, stateOf } = setUp([scriptedServer('a')]);
    // Two documents share the first root and the third lies in a folder of its own, so two
    // processes are expected for three documents.
    const documents = [documentOf('a.x'), documentOf('b.x'), documentOf('a.x', '', temporaryFolder())];
    // Asking for all documents at once also checks that two requests that arrive during one start
    // share that process instead of starting two.
    const pids = async () => (await Promise.all(documents.map(stateOf))).map(({ pid }) => pid);
    const before = await pids();
    expect(before.map((pid) => pid === before[0])).toEqual([true, true, false]);
    await manager.restartServer('a', root);
    // A server leads its own process group, so its pid is also the id of the group. The check
    // therefore covers the children that a server may have started.
    expect(before.map(posixProcessGroupExists)).toEqual([false, false, true]);
    expect((await pids()).map((pid, index) => pid === before[index])).toEqual([false, false, true]);
    // Without a root the restart reaches the servers of every root, so the process that outlived
    // the first restart goes too.
    await manager.restartServer('a');
    expect(posixProcessGroupExists(before[2]!)).toBe(false);
  });

  test('that failed are tried again only after a delay', async () => {
    const startLog = join(temporaryFolder(), 'starts');
    const { manager, clock, states, documentOf } = setUp([scriptedServer('a', { startLog, exitAtStart: 1 })]);
    const failure = () => manager.openDocument(documentOf()).catch((error: unknown) => error);
    // The comparison is by identity: within the delay the second open fails with the very error of
    // the first, and the log still shows a single start.
    expect(await failure()).toBe(await failure());
    expect(linesOf(startLog)).toHaveLength(1);
    // Once the full delay has passed, the next open may start a process again, which adds the
    // second line to the log.
    await clock.advance(START_RETRY_DELAY_MS);
    await failure();
    expect(linesOf(startLog)).toHaveLength(2);
    // Three failed opens and two starts tell the window of one error, because a repeated failure
    // with the same words adds nothing.
    expect(states).toEqual([{ serverId: 'a', packageId: 'a', state: 'error', detail: 'Language server exited (1)' }]);
  });

  test('end when they have been idle, unless a document comes first', async () => {
    const { manager, clock, documentOf, stateOf } = setUp([scriptedServer('a')]);
    const { pid } = await stateOf();
    manager.closeDocument(documentOf().filePath);
    // One millisecond before the shutdown is due, the probe opens the document again and so
    // cancels the timer. Advancing by a whole idle time afterwards would end the process if the
    // old timer were still set.
    await clock.advance(IDLE_MS - 1);
    await stateOf();
    await clock.advance(IDLE_MS);
    expect(await stateOf()).toMatchObject({ pid });
    manager.closeDocument(documentOf().filePath);
    await clock.advance(IDLE_MS);
    // The clock only triggers the shutdown; the process then ends in real time, so its group is
    // polled for.
    await expect.poll(() => posixProcessGroupExists(pid)).toBe(false);
  });

  test('that a debugger needs stay without documents until it has ended', async () => {
    const config = scriptedServer('a');
    const { manager, clock, root, documentOf, stateOf } = setUp([config]);
    const debugging = new AbortController();
    // The debugger's claim lasts as long as its signal. While it isn't aborted, a server without
    // documents outlives the idle time, as the equal pid below shows.
    await manager.javaDebugPorts().client(config, root, debugging.signal);
    const { pid } = await stateOf();
    manager.closeDocument(documentOf().filePath);
    await clock.advance(IDLE_MS);
    expect(await stateOf()).toMatchObject({ pid });
    manager.closeDocument(documentOf().filePath);
    // With the claim and the last document both gone, the ordinary idle time applies again, and
    // one full wait ends the process.
    debugging.abort();
    await clock.advance(IDLE_MS);
    await expect.poll(() => posixProcessGroupExists(pid)).toBe(false);
  });

  // A delay of 60,000 must leave one pending shutdown timer, and a delay of 0 must leave none.
  test.each([
    [IDLE_MS, 1],
    [0, 0],
  ])('whose document closed during their start are idle (delay %i: %i timers)', async (delay, timers) => {
    // The server waits at its start until this file exists. That makes sure that the close below
    // falls into the start, however fast the machine is.
    const waitFor = join(temporaryFolder(), 'gate');
    // This function is passed beside the fixed idle time of the helper and wins over it: otherwise
    // the case with 0 would leave a timer too.
    const { manager, clock, states, documentOf } = setUp([scriptedServer('a', { waitFor })], {
      idleTimeout: () => delay,
    });
    const opening = manager.openDocument(documentOf());
    // The close removes the document while its open still waits for the process. When the start is
    // through, the open finds its document gone, hands the unused server to the idle shutdown and
    // fails as cancelled.
    manager.closeDocument(documentOf().filePath);
    writeFileSync(waitFor, '');
    await expect(opening).rejects.toThrow('Language server document open was cancelled');
    // A cancelled open is no failure of the server, so the window hears of no state at all.
    expect([clock.pendingTimers, states]).toEqual([timers, []]);
  });

  test('are not waited for by a disposal while their launch is still being found', async () => {
    // The launch never resolves, so a disposal that waited for it would hang until the test times
    // out.
    const { manager, documentOf } = setUp([scriptedServer('a')], { resolveLaunch: () => new Promise(() => {}) });
    // The handler is attached at once, because the open is rejected during the disposal, before
    // anything awaits it.
    const opening = manager.openDocument(documentOf()).catch((error: Error) => error.message);
    await manager.disposeAll();
    expect(await opening).toBe('Language server manager is disposed');
  });

  // A go.work in the project wins and gives the project itself. Without one the go.mod nearest to
  // the file decides, here the one in "module" and not the one above it. With neither, the
  // workspace folder is the root.
  test.each([
    [['go.work', 'module/go.mod'], ''],
    [['go.mod', 'module/go.mod'], 'module'],
    [[], ''],
  ])('of gopls are pooled by %j', (files, expected) => {
    const outer = temporaryFolder();
    const root = join(outer, 'project');
    // The go.work in the outer folder is there in every case and must be ignored, since the search
    // may not leave the workspace folder.
    writeFiles(outer, { 'go.work': '', ...Object.fromEntries(files.map((name) => [`project/${name}`, ''])) });
    const file = join(root, 'module/inner/a.go');
    expect(workspaceRootForLanguageServer('gopls', file, ['/first', root])).toBe(join(root, expected));
    // Of two folders that contain the file the inner one is taken, whatever their order; if none
    // contains it, the first folder is.
    expect(workspaceRootForLanguageServer('other', file, [outer, root])).toBe(root);
    expect(workspaceRootForLanguageServer('other', file, ['/first', '/second'])).toBe('/first');
  });
});

/**
 * Takes line and character of the start, then of the end, all counted from zero: range(1, 0, 1, 2)
 * covers the first two characters of the second line.
 */
const range = (...[line, character, endLine, endCharacter]: number[]) => ({
  start: { line, character },
  end: { line: endLine, character: endCharacter },
});

// The number 2 asks for changes by range, and brings no didSave. In the object form each part must
// be asked for: "yes" is not true, so neither open nor close is told; change 1 sends whole texts;
// an empty "save" sends no text, and "includeText" adds it. Missing parts are not sent. The lists
// are compared at their full length, so an extra message fails as well.
test.each([
  [
    2,
    [
      ['didOpen', { textDocument: { version: 1, text: 'ab\ncdef' } }],
      ['didChange', { contentChanges: [{ range: range(1, 0, 1, 2), rangeLength: 2, text: 'b\r' }] }],
      ['didChange', { textDocument: { version: 3 }, contentChanges: [{ range: range(0, 0, 1, 4), text: 'saved' }] }],
      ['didClose', {}],
    ],
  ],
  [
    { openClose: 'yes', change: 1, save: {} },
    [
      ['didChange', { contentChanges: [{ text: 'ab\nb\ref' }] }],
      ['didChange', { contentChanges: [{ text: 'saved' }] }],
      ['didSave', expect.not.objectContaining({ text: 'saved' })],
    ],
  ],
  [{ save: { includeText: true } }, [['didSave', { text: 'saved' }]]],
])('a server that syncs by %j is told exactly that', async (textDocumentSync, expected) => {
  const capabilities = { textDocumentSync, workspaceSymbolProvider: true };
  const { manager, documentOf, stateOf } = setUp([scriptedServer('a', { capabilities })]);
  const document = documentOf();
  await manager.openDocument(document);
  // The text is the one that the server already has, so no didChange may follow: the first
  // expected one belongs to the edit.
  await manager.changeDocument(document);
  const edit = { ...document, baseLength: 7, start: 3, end: 5, text: 'b\r' };
  // A base length of 8 doesn't fit the 7 characters held, so the window is asked for the whole
  // text. The valid edit comes second to show that the refused one changed nothing.
  expect(manager.changeDocumentEdit({ ...edit, baseLength: 8 })).toEqual({ resync: true });
  expect(manager.changeDocumentEdit(edit)).toEqual({ resync: false });
  // The saved text differs from the edited one, so a server that takes changes must get a
  // didChange first, or its copy would stay behind the file.
  manager.saveDocument(document.filePath, 'saved');
  manager.closeDocument(document.filePath);
  // The probe travels behind the earlier messages on the same connection, so its answer includes
  // them. It uses another document, whose own messages the filter then removes.
  const { received } = await stateOf(documentOf('b.x'));
  const told = received.filter(({ params }) => params?.textDocument?.uri.endsWith('a.x'));
  expect(told.map(({ method, params }) => [method.split('/')[1], params])).toMatchObject(expected);
});

test('a server that starts late gets the newest text, and a request needs none of its own', async () => {
  const waitFor = join(temporaryFolder(), 'gate');
  const { manager, documentOf, stateOf } = setUp([scriptedServer('a', { waitFor })]);
  const opening = manager.openDocument(documentOf('a.x', 'a'));
  // Inserts "b" behind the "a". No server holds the document yet, but one is starting and will be
  // given the newest text, so no resync is needed.
  const edit = { ...documentOf('a.x', 'b'), baseLength: 1, start: 1, end: 1 };
  expect(manager.changeDocumentEdit(edit)).toEqual({ resync: false });
  // The empty text must not be taken for the document's own, because the request says that the
  // document is unchanged.
  const hover = { method: 'textDocument/hover', document: documentOf('a.x', ''), documentUnchanged: true } as const;
  const asked = manager.request(hover);
  writeFileSync(waitFor, '');
  await opening;
  expect([await asked, await stateOf(documentOf('a.x', 'ab'))]).toMatchObject([{ text: 'ab' }, { text: 'ab' }]);
});

// A server may support less than a method needs, or claim more than it does. Each expectation
// below covers one such gap.
test('methods are sent as the server can take them', async () => {
  const legend = { tokenTypes: ['type'], tokenModifiers: [] };
  const capabilities = {
    definitionProvider: true,
    declarationProvider: true,
    documentFormattingProvider: {},
    referencesProvider: true,
    renameProvider: true,
    documentOnTypeFormattingProvider: { firstTriggerCharacter: ';' },
    semanticTokensProvider: { full: true, legend },
  };
  const answers = {
    'textDocument/declaration': -32601,
    'textDocument/definition': 'defined',
    'textDocument/formatting': 'formatted',
    'textDocument/references': 'echo',
    'textDocument/semanticTokens/full': { data: [] },
  };
  const { ask, stateOf } = setUp([scriptedServer('a', { capabilities, answers })]);
  // The server claims declarations but answers that it doesn't know the method, so the definition
  // is asked for instead. The second request goes straight there, which the last expectation of
  // this test proves.
  expect([await ask('textDocument/declaration'), await ask('textDocument/declaration')]).toEqual([
    'defined',
    'defined',
  ]);
  // The server formats only whole documents, so a request for a range falls back to that.
  expect(await ask('textDocument/rangeFormatting')).toBe('formatted');
  // The server's one trigger character is ";", so "}" is answered with null and nothing is sent.
  expect(await ask('textDocument/onTypeFormatting', { extra: { ch: '}' } })).toBeNull();
  // The scripted answer has no legend; it is added from the server's capabilities, as the token
  // numbers mean nothing without it.
  expect(await ask('textDocument/semanticTokens/full')).toEqual({ data: [], legend });
  expect(await ask('textDocument/references', { extra: { includeDeclaration: false } })).toMatchObject({
    context: { includeDeclaration: false },
  });
  // "full: true" offers no delta and "renameProvider: true" no prepare step, so both are refused
  // in the server's name.
  for (const method of ['textDocument/semanticTokens/full/delta', 'textDocument/prepareRename'] as const)
    await expect(ask(method)).rejects.toMatchObject({ code: -32601, message: `a does not support ${method}` });
  const methods = (await stateOf()).received.map(({ method }) => method);
  expect(methods.filter((method) => /declaration|onType/.test(method))).toEqual(['textDocument/declaration']);
});

describe('diagnostics', () => {
  const capabilities = { diagnosticProvider: {} };

  // The first server in the list owns the capability, so neither the pulls nor the pushes of the
  // second count, and the third is configured for hovers alone. The plugin's server has no
  // capability to own, hence "undefined", and its language "X" matches "x" regardless of case.
  test('come only from the owner of their capability, and from a plugin’s server under its own id', async () => {
    const { manager, events, documentOf } = setUp([
      scriptedServer('owner', { capabilities }),
      scriptedServer('second', { capabilities, pushes: true }),
      scriptedServer('silent', { capabilities }, { capabilities: ['hover'] }),
      { ...scriptedServer('plugin', { capabilities }), extensions: [], languages: ['X'] },
    ]);
    await manager.openDocument(documentOf());
    const providers = events.map(({ serverId, capability }) => `${serverId} ${capability}`);
    // The order in which two processes answer isn't fixed, so the names are sorted first.
    expect(providers.toSorted()).toEqual(['owner diagnostics', 'plugin undefined']);
  });

  test('of a text that has changed or closed since are dropped', async () => {
    const { manager, events, documentOf, stateOf } = setUp([scriptedServer('a', { capabilities })]);
    await manager.openDocument(documentOf('a.x', 'first'));
    // Both changes are made before either answer is in, so the findings for "second" are out of
    // date when they arrive.
    await Promise.all(['second', 'third'].map((text) => manager.changeDocument(documentOf('a.x', text))));
    // The base length is that of "third". The edit makes it "xthird", and the close follows at
    // once, so findings for that text must not appear in the list below.
    manager.changeDocumentEdit({ ...documentOf('a.x', 'x'), baseLength: 5, start: 0, end: 0 });
    manager.closeDocument(documentOf().filePath);
    await stateOf(documentOf('b.x', 'other'));
    await expect
      .poll(() => events.map(({ diagnostics }) => diagnostics[0]?.message))
      .toEqual(['first', 'third', 'other']);
  });

  test('are cleaned', async () => {
    const place = range(0, 0, 0, 1);
    const items = [
      { message: 'no range' },
      { range: range(0.5, 0, 1, 0) },
      { range: place, message: 7, severity: '2', code: {}, source: 1, tags: 1, more: 1 },
      { range: place, message: 'kept', severity: 2, code: 0, data: null },
    ];
    const answers = { 'textDocument/diagnostic': { items } };
    const { manager, events, documentOf } = setUp([scriptedServer('a', { capabilities, answers })]);
    await manager.openDocument(documentOf());
    // The entries without a range or with a fractional line are dropped. The third keeps its
    // range, gets an empty message for the number and loses its malformed fields. The last stays
    // whole, including the code 0 and the null data, which a test for truthiness would lose.
    expect(events[0]?.diagnostics).toEqual([{ range: place, message: '' }, items[3]]);
  });

  test('that can’t be pulled degrade their server until its restart', async () => {
    const answers = { 'textDocument/diagnostic': -32603 };
    const { manager, states, documentOf } = setUp([scriptedServer('a', { capabilities, answers })]);
    await manager.openDocument(documentOf('a.x'));
    // The server is already marked as degraded, so the same failure for a second document adds no
    // state. Only after the restart does the pair of states come again.
    await manager.openDocument(documentOf('b.x'));
    await manager.restartServer('a');
    await manager.openDocument(documentOf('a.x'));
    expect(states.map(({ state }) => state)).toEqual(['ready', 'degraded', 'ready', 'degraded']);
    expect(states[1]?.detail).toBe('textDocument/diagnostic: scripted');
  });
});

describe('all running servers', () => {
  test('fill the symbol limit in their order, without those that fail', async () => {
    const location = { uri: 'file:///a', range: range(0, 0, 0, 0) };
    const answering = (id: string, answer: unknown) =>
      scriptedServer(id, { capabilities: { workspaceSymbolProvider: true }, answers: { 'workspace/symbol': answer } });
    const symbols = (...names: string[]) => names.map((name) => ({ name, kind: 1, location }));
    const { manager, documentOf } = setUp([
      answering('a', [{ name: 'no range', kind: 1, location: { uri: 'file:///a' } }, ...symbols('a1', 'a2')]),
      answering('failing', -32603),
      answering('b', symbols('b1', 'b2')),
    ]);
    await manager.openDocument(documentOf());
    // The symbol without a range is dropped before the limit is counted. Then "a1" and "a2" leave
    // one place of three for the next server that answers.
    expect(await manager.workspaceSymbols('', 3)).toEqual(symbols('a1', 'a2', 'b1'));
    expect(await manager.workspaceSymbols('', 0)).toEqual([]);
  });

  test('hear of a rename inside their root, and only owners of "refactor" are asked before it', async () => {
    const filters = { filters: [{ pattern: { glob: '**/*.x' } }] };
    const capabilities = { workspace: { fileOperations: { willRename: filters, didRename: filters } } };
    const edit = (uri: string) => ({ changes: { [uri]: [{ range: range(0, 0, 0, 0), newText: 'x' }] } });
    // The edit carries the name of its server as the URI, so the result shows whose answer was
    // used.
    const editing = (uri: string) => ({ capabilities, answers: { 'workspace/willRenameFiles': edit(uri) } });
    const { manager, root, documentOf, ask, stateOf } = setUp([
      scriptedServer('listener', editing('listener'), { capabilities: ['hover'] }),
      scriptedServer('failing', { capabilities, answers: { 'workspace/willRenameFiles': -32603 } }),
      scriptedServer('owner', editing('owner')),
    ]);
    await manager.openDocument(documentOf());
    const inside = { oldPath: join(root, 'a.x'), newPath: join(root, 'b.x') };
    const outside = { oldPath: '/elsewhere/a.x', newPath: '/elsewhere/b.x' };
    // No file lies inside a server's root, so there is nobody to ask, and the answer is null
    // instead of an error.
    expect(await ask('workspace/willRenameFiles', { extra: { files: [outside] } })).toBeNull();
    // The failure of one server is passed over because another one answered. The listener has an
    // edit ready too, but its configuration leaves it out of refactorings.
    expect(await ask('workspace/willRenameFiles', { extra: { files: [inside] } })).toEqual(edit('owner'));
    await ask('workspace/didRenameFiles', { extra: { files: [inside, outside] } });
    const files = [{ oldUri: pathToFileURL(inside.oldPath).href, newUri: pathToFileURL(inside.newPath).href }];
    // The last message received is the probe itself, so the notification stands right before it.
    // It names the inside file alone.
    expect((await stateOf()).received.at(-2)).toEqual({ method: 'workspace/didRenameFiles', params: { files } });
    // Without its neighbour, the failure of the only one that was asked is told.
    await manager.restartServer('owner');
    await expect(ask('workspace/willRenameFiles', { extra: { files: [inside] } })).rejects.toThrow('scripted');
  });
});

test('Python refactorings go to their service, with the text that the host holds', async () => {
  const pythonRefactor = { request: async ({ document }: LspRequestParams) => [document.text], dispose: vi.fn() };
  const { manager, documentOf, ask } = setUp([scriptedServer('a')], { pythonRefactor });
  const document = { ...documentOf(), languageId: 'python' };
  const unchanged = { route: 'refactor', document: { ...document, text: '' }, documentUnchanged: true } as const;
  // The request carries no text of its own and the host holds none yet, so it is refused before an
  // empty text could be refactored.
  await expect(ask('textDocument/codeAction', unchanged)).rejects.toThrow('does not hold this document');
  await manager.openDocument(document);
  expect(await ask('textDocument/codeAction', unchanged)).toEqual([document.text]);
  await manager.disposeAll();
  // Checked before the helper's own disposal runs at the end of the test.
  expect(pythonRefactor.dispose).toHaveBeenCalledOnce();
});

describe('a tool of the host', () => {
  const hover = { method: 'textDocument/hover' } as const;

  test("reads the window's own text, and leaves it open", async () => {
    const { manager, documentOf, stateOf } = setUp([scriptedServer('a')]);
    await manager.openDocument(documentOf('a.x', 'unsaved'));
    const loan = manager.lend();
    // The window's copy wins over the text that the tool brings, or unsaved typing would be lost
    // in the server.
    await loan.open(documentOf('a.x', 'on the disk'));
    expect(await loan.request({ ...hover, document: documentOf() })).toMatchObject({ text: 'unsaved' });
    loan.close();
    await expect(loan.request({ ...hover, document: documentOf() })).rejects.toThrow('ended');
    expect(await stateOf(documentOf('a.x', 'unsaved'))).toMatchObject({ text: 'unsaved' });
  });

  test('closes what it opened, and shares it with others until then', async () => {
    const { manager, documentOf, ask } = setUp([scriptedServer('a')]);
    const [first, second] = [manager.lend(), manager.lend()];
    const lent = documentOf('b.x', 'lent');
    await Promise.all([first.open(lent), second.open(lent)]);
    // The second loan still uses the document, so this close must not reach the server.
    first.close();
    expect(await second.request({ ...hover, document: lent })).toMatchObject({ text: 'lent' });
    // The window takes the document over, and gives it back.
    await manager.openDocument({ ...lent, text: 'typed' });
    expect(await second.request({ ...hover, document: lent })).toMatchObject({ text: 'typed' });
    // The window's close ends its own use. The loan is still open, so the server's copy goes back
    // to the lent text.
    manager.closeDocument(lent.filePath);
    expect(await second.request({ ...hover, document: lent })).toMatchObject({ text: 'lent' });
    second.close();
    const { received } = (await ask('textDocument/hover')) as ServerState;
    // One didClose in all shows that handing the document over and back changed its text in place,
    // and that just the last user closed it.
    expect(received.filter(({ method }) => method === 'textDocument/didClose')).toHaveLength(1);
  });

  test("replaces no request of the window's", async () => {
    const capabilities = { referencesProvider: true };
    const script = { capabilities, answers: { 'textDocument/references': 'never' } };
    const { manager, documentOf, ask } = setUp([scriptedServer('a', script)]);
    const loan = manager.lend();
    await loan.open(documentOf());
    // The server leaves this method unanswered, so the request stays pending unless something
    // cancels it.
    const own = ask('textDocument/references').catch((error: Error) => error.message);
    const lent = loan.request({ method: 'textDocument/references', document: documentOf() });
    // The expectation is attached before the loan is closed, so the rejection finds a handler.
    const refused = expect(lent).rejects.toThrow();
    // Had the lent request replaced the window's, that one would have settled first with its error
    // message. The hover's answer shows that the server has worked on past both.
    const still = await Promise.race([own, ask('textDocument/hover').then(() => 'still asked')]);
    expect(still).toBe('still asked');
    loan.close();
    await refused;
  });

  test('learns what a server finds, which the window is not told', async () => {
    const { manager, clock, events, documentOf } = setUp([scriptedServer('a', { pushes: true })]);
    const loan = manager.lend();
    const { signal } = new AbortController();
    await loan.open(documentOf('b.x', 'bad'));
    // The findings depend on two clocks: the process needs real time to send them, and the
    // manager's waits follow the test clock. The loop feeds both in small steps until the promise
    // settles, also when it is rejected.
    const findings = async () => {
      const found = loan.findings(documentOf('b.x').filePath, signal);
      let isDone = false;
      const ended = found.finally(() => (isDone = true));
      while (!isDone) {
        await new Promise((resolve) => setTimeout(resolve, 20));
        await clock.advance(200);
      }
      return (await ended).map(({ message }) => message);
    };
    expect(await findings()).toEqual(['bad']);
    await loan.change(documentOf('b.x', 'better'));
    // The findings for "bad" must not be returned again for the new text.
    expect(await findings()).toEqual(['better']);
    expect(events).toEqual([]);
  });

  // The text stays the same, so the server has no cause to push again. What it said during the
  // loan must be kept and handed to the window at each open.
  test('leaves no document without its problems when the window opens it too, once or again', async () => {
    const { manager, events, documentOf } = setUp([scriptedServer('a', { pushes: true })]);
    const document = documentOf('b.x', 'bad');
    const loan = manager.lend();
    await loan.open(document);
    const told = () => events.map(({ diagnostics }) => diagnostics[0]?.message);
    // The server has said all that it will before it answers.
    await loan.request({ ...hover, document });
    // The list grows by one with each opening, so after the second it holds "bad" twice. An empty
    // list sent on closing would show up between the two.
    for (const times of [1, 2]) {
      await manager.openDocument(document);
      await expect.poll(told).toEqual(Array.from({ length: times }, () => 'bad'));
      manager.closeDocument(document.filePath);
    }
  });
});
