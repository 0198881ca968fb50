/*
 * Runs a language host against scripted servers in processes of their own and checks what a window
 * gets back from its calls. The scripted servers report the text they hold through hovers, symbols
 * and diagnostics, so comparing those with the window's document shows whether the copies agree.
 * Other cases kill, stall or misconfigure servers, or dispose of the host, and look at errors,
 * states and process groups. Much of this arrives on its own time, so such results are polled
 * rather than read once.
 */
import { globSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { describe, expect, test } from 'vitest';
import { LSP_NEEDS_DOCUMENT, LSP_REQUEST_CANCELLED, type LspDocument } from '#contracts/shared/lsp/records.ts';
import { DEFAULT_LANGUAGE_SERVERS } from '#core/shared/lsp/default-servers.ts';
import { documentEdit } from '#core/shared/lsp/document-edit.ts';
import { runRandomSteps } from '#core/shared/testing/random-steps.ts';
import { temporaryFolder } from '../filesystem/testing/temporary-folder.ts';
import { posixProcessGroupExists } from '../platform/process/process-group.ts';
import { startLanguageHost, type LanguageHost } from './testing/language-host.ts';
import type { ServerScript, ServerState } from './testing/scripted-server.ts';
import { scriptedServer } from './testing/scripted-setting.ts';

const HOVER = 'textDocument/hover';
const SYMBOLS = 'textDocument/documentSymbol';
const PULLED = { capabilities: { diagnosticProvider: {} } };

/** The first answers hovers and pushes; the second answers symbols, takes whole texts, and is pulled as a linter. */
function twoServers(first: ServerScript = {}, second: ServerScript = {}) {
  // Sync kind 1 is the protocol's full sync, so `second` is sent whole documents while `first`
  // keeps its script's default. One edit thus has to reach both in different forms.
  const whole = { capabilities: { textDocumentSync: 1, diagnosticProvider: {} } };
  return [
    scriptedServer('first', { pushes: true, ...first }, { capabilities: ['hover', 'diagnostics'] }),
    scriptedServer('second', { ...whole, ...second }, { capabilities: ['symbols', 'lint'] }),
  ];
}

/**
 * `baseLength` is the length of the text that the edit starts from: 3 when `one` becomes `ones`.
 * The edit's fields are spread last, so a `text` among them replaces the document's whole text.
 */
const editOf = (document: LspDocument, text: string) => ({
  ...document,
  baseLength: document.text.length,
  ...documentEdit(document.text, text),
});

/**
 * Yields a poll to be awaited with a matcher, over a pair: the first message in `diagnostics`,
 * from `first`, and the first in `lint`, from `second`. A slot without problems gives undefined.
 */
function shown(window: LanguageHost, document: LspDocument) {
  return expect.poll(() => ['diagnostics', 'lint'].map((slot) => window.problems(document, slot)?.[0]?.message));
}

describe('the servers of a file', () => {
  test('hold the editor’s text after random edits, undos, saves, requests, restarts and slow starts', async () => {
    const window = await startLanguageHost(twoServers({}, { startDelayMs: 150 }));
    const { api } = window;
    let runs = 0;
    const start = () => {
      // Every run gets a file name of its own, as all runs share one host. `earlier` begins with
      // an empty text, so an undo before any edit still has something to send.
      const world = { document: window.documentOf(`${++runs}.x`, 'one\ntwo\n'), earlier: [''], calls: [] as unknown[] };
      // Not awaited, so the steps that follow can arrive while `second` is still starting.
      world.calls.push(api.lspOpen(world.document));
      return world;
    };
    type World = ReturnType<typeof start>;
    // Records the text being left and puts a new document object in place, so documents already
    // handed to a call keep their old text.
    const become = (world: World, text: string): LspDocument => {
      world.earlier.push(world.document.text);
      return (world.document = { ...world.document, text });
    };
    // Like a window, it waits for no answer, and sends its present text when an edit did not fit.
    const sendEdit = (world: World, text: string): void => {
      // Must be computed before `become`, because the edit is measured against the text that the
      // window is about to leave.
      const answer = api.lspChangeEdit(editOf(world.document, text));
      become(world, text);
      world.calls.push(
        answer.then(async (told) => told.ok && told.value.resync && (await api.lspChange(world.document))),
      );
    };
    await runRandomSteps<World>({
      seeds: [1, 2, 3],
      stepsPerRun: 50,
      start,
      steps: {
        type(world, random) {
          const characters = Array.from(world.document.text);
          // Works on code points, so no emoji is cut in half here. The two emoji share their first
          // UTF-16 unit, so swapping one for the other differs only in the middle of a character.
          // The `+ 1` makes the end of the text a possible place too.
          characters.splice(random.below(characters.length + 1), random.below(3), random.pick(['a', '\n', '😀', '😁']));
          sendEdit(world, characters.join(''));
        },
        // Undoing pushes the present text in its turn, so two undos in a row go back and forth
        // between the same two texts.
        undo: (world) => sendEdit(world, world.earlier.at(-1)!),
        save: (world) => void world.calls.push(api.lspSave(world.document.filePath, world.document.text)),
        request(world, random) {
          // The added `r` is sent by no edit: the request alone has to bring the new text to the
          // servers.
          const document = become(world, `${world.document.text}r`);
          world.calls.push(api.lspRequest({ method: random.pick([HOVER, SYMBOLS]), document }));
        },
        restart(world, random) {
          if (random.chance(0.3))
            world.calls.push(api.lspRestartServer(random.pick(['first', 'second']), window.folder));
        },
        async look(world, random) {
          if (random.chance(0.5)) return;
          // Changes the text once more, so diagnostics left from the text just before can't
          // satisfy the comparison below.
          sendEdit(world, `${world.document.text}l`);
          // Empties the list while waiting for it, so every call made so far has been answered,
          // resyncs included, before the copies are compared.
          await Promise.all(world.calls.splice(0));
          // `first` answers hovers and `second` answers symbols, so the two methods together read
          // both copies.
          for (const method of [HOVER, SYMBOLS] as const)
            await expect.poll(() => window.ask(world.document, method)).toMatchObject({ text: world.document.text });
          await shown(window, world.document).toEqual([world.document.text, world.document.text]);
        },
      },
      check: () => {},
      // Waits for the calls that no `look` has collected, so that a rejection among them fails the
      // run.
      end: (world) => Promise.all(world.calls),
    });
  }, 180_000);

  test('get the newest text when they start late, and a request for an older one is given up', async () => {
    // This file doesn't exist yet; `second` stays held back until it is written below.
    const gate = join(temporaryFolder(), 'gate');
    const window = await startLanguageHost(twoServers({}, { waitFor: gate }));
    const opened = await window.open('a.x', 'old');
    // Symbols belong to `second`, so this request for the text `old` has to wait, and awaiting it
    // here would block the test.
    const early = window.api.lspRequest({ method: SYMBOLS, document: opened });
    // No resync is asked for although one server hasn't started: the host takes the edit into its
    // own copy.
    expect(await window.api.lspChangeEdit(editOf(opened, 'new'))).toEqual({ ok: true, value: { resync: false } });
    writeFileSync(gate, '');
    // By the time `second` can answer, the document says `new`, so the request ends as cancelled
    // instead of being answered for another text.
    expect(await early).toMatchObject({ ok: false, code: LSP_REQUEST_CANCELLED });
    await shown(window, opened).toEqual(['new', 'new']);
  });

  test.skipIf(process.platform === 'win32')('are written down, so that the start after a kill ends them', async () => {
    const { host, open } = await startLanguageHost(twoServers());
    await open('a.x', 'text');
    const written = (): unknown[] => {
      // Before the file exists the name falls back to an empty string and the list is empty, which
      // keeps the poll going.
      const [file = ''] = globSync(join(host.userDataDirectory, 'programs/*'));
      return file ? (JSON.parse(readFileSync(file, 'utf8')) as unknown[]) : [];
    };
    // One record for each of the two servers.
    await expect.poll(written).toHaveLength(2);
  });

  test('all get the text that one request brings', async () => {
    const window = await startLanguageHost(twoServers());
    const opened = await window.open('a.x', 'old');
    // Only `first` answers hovers, yet `second` must show the new text as well.
    await window.api.lspRequest({ method: HOVER, document: { ...opened, text: 'new' } });
    await shown(window, opened).toEqual(['new', 'new']);
  });

  test.each([
    ['its own file', false],
    ['another file first', true],
  ])('come back after a kill with the next edit of %s', async (_name, viaOther) => {
    const window = await startLanguageHost(twoServers());
    const [opened, other] = await Promise.all([window.open('a.x', 'old'), window.open('b.x', '')]);
    const { pid } = await window.ask<ServerState>(opened, HOVER);
    process.kill(pid, 'SIGKILL');
    // The kill is noticed some time after the signal, so the question is repeated. The catch turns
    // the rejection into its code, which the poll can compare.
    await expect.poll(() => window.ask(opened, HOVER).catch(({ code }) => code)).toBe(LSP_NEEDS_DOCUMENT);
    if (viaOther) await window.api.lspChange(other);
    const answer = await window.api.lspChangeEdit(editOf(opened, 'new'));
    // Once the dead server has been noticed, the host needs no text from the window to bring it back.
    if (viaOther) expect(answer).toEqual({ ok: true, value: { resync: false } });
    else if (answer.ok && answer.value.resync) await window.api.lspChange({ ...opened, text: 'new' });
    await shown(window, opened).toEqual(['new', 'new']);
  });
});

describe('paths', () => {
  test('keep the window’s spelling, in events and answers, and for a close', async () => {
    const capabilities = { definitionProvider: true };
    const window = await startLanguageHost([scriptedServer('a', { capabilities, pushes: true })]);
    const [opened, other] = [await window.open('a.x', 'a'), await window.open('b.x', 'b')];
    // The same file under two spellings: `uri` as the window names it, `real` as it lies in the
    // resolved folder.
    const uri = pathToFileURL(opened.filePath).href;
    const real = pathToFileURL(join(window.realFolder, 'a.x')).href;
    await expect.poll(() => window.problems(opened)).toMatchObject([{ relatedInformation: [{ location: { uri } }] }]);
    // The location's own `uri` comes back in the window's spelling, while the one inside `data`
    // stays as the server wrote it.
    expect(await window.ask(opened, 'textDocument/definition')).toEqual([{ uri, data: { uri: real } }]);
    await window.api.lspClose(opened.filePath);

    const { received, root } = await window.ask<ServerState>(other, HOVER);
    expect(root).toBe(window.realFolder);
    // The hover just asked is the last message received, so the close of the other file is the one
    // before it.
    expect(received.at(-2)).toMatchObject({ method: 'textDocument/didClose' });
    await expect(window.ask(opened, HOVER)).rejects.toMatchObject({ code: LSP_NEEDS_DOCUMENT });
  });

  test('two names of one file share a copy, which takes no edit made for the other’s text', async () => {
    const window = await startLanguageHost([scriptedServer('a', PULLED)]);
    const first = await window.open('a.x', 'one');
    symlinkSync(first.filePath, join(window.folder, 'alias.x'));
    const second = await window.open('alias.x', 'two');
    // The later open replaced the shared text, so the first name shows `two` as well.
    expect([first, second].map((document) => window.problems(document)?.[0]?.message)).toEqual(['two', 'two']);
    // Both texts are three characters long, so a `baseLength` of 3 would fit the copy. The resync
    // shows that length alone doesn't decide.
    expect(await window.api.lspChangeEdit(editOf(first, 'ones'))).toEqual({ ok: true, value: { resync: true } });
    // The copy has to outlive the close of one name while the other is still open.
    await window.api.lspClose(first.filePath);
    expect(await window.ask(second, HOVER)).toMatchObject({ text: 'two' });
  });

  test('that the window may not read reach no server', async () => {
    const window = await startLanguageHost([scriptedServer('a')]);
    const { api } = window;
    const opened = await window.open('a.x', 'a');
    const forbidden = '/etc/secret.x';
    const refused = { ok: false, code: 'EACCES' };
    expect(await api.lspOpen({ ...opened, filePath: forbidden })).toMatchObject(refused);
    expect(await api.lspOpen({ ...opened, workspaceFolders: ['/etc'] })).toMatchObject(refused);
    await expect(api.lspSave(forbidden, '')).rejects.toMatchObject({ code: 'EACCES' });
    // The document itself is allowed; only the rename's target, deep in the extra parameters, is
    // not.
    const extra = { files: [{ oldPath: opened.filePath, newPath: forbidden }] };
    expect(await api.lspRequest({ method: 'workspace/willRenameFiles', document: opened, extra })).toMatchObject(
      refused,
    );
    // Here the call succeeds, and the text `a` shows that the extra `textDocument` didn't displace
    // the request's own document.
    const smuggled = { extra: { textDocument: { uri: pathToFileURL(forbidden).href } } };
    expect(await window.ask(opened, HOVER, smuggled)).toMatchObject({ text: 'a' });
  });
});

test('a request is replaced only by one of its file, method and route, and ends with a cancel or a close', async () => {
  const method = 'textDocument/references';
  // The server leaves this method unanswered, so a request can end only through the host.
  const script = { capabilities: { referencesProvider: true }, answers: { [method]: 'never' } };
  const window = await startLanguageHost([scriptedServer('a', script)]);
  const opened = await window.open('a.x', 'a');
  const ended: string[] = [];
  const ask = (name: string, rest = {}) =>
    window.ask(opened, method, rest).catch(({ code, message }) => ended.push(`${name} ${code} ${message}`));
  const cancelled = (name: string) => `${name} -32800 Language server request cancelled: ${method}`;
  // `second` has the file, method and route of `first` and so replaces it. `count` differs in its
  // route and stays open.
  const [first, count, second] = [ask('first'), ask('count', { route: 'code-lens' }), ask('second')];
  await first;
  // Names no route, and ends `second` but not `count`.
  window.api.lspCancel(opened.filePath, method);
  await second;
  // A full round trip to the server, which leaves time for a wrongly cancelled `count` to turn up
  // in `ended`.
  await window.ask(opened, HOVER);
  expect(ended).toEqual([cancelled('first'), cancelled('second')]);
  await window.api.lspClose(opened.filePath);
  await count;
  expect(ended.at(-1)).toBe(cancelled('count'));
});

test('a server’s edit waits for the window’s answer', async () => {
  const window = await startLanguageHost([scriptedServer('a', { capabilities: { executeCommandProvider: {} } })]);
  const opened = await window.open('a.x', 'a');
  const edit = { changes: { [pathToFileURL(opened.filePath).href]: [] } };
  const real = { changes: { [pathToFileURL(join(window.realFolder, 'a.x')).href]: [] } };
  const texts = [{ uri: pathToFileURL(opened.filePath).href, text: 'a' }];
  window.api.onLspApplyEdit(({ requestId, ...request }) => {
    // An answer under an unknown id must not settle the waiting edit; if it did, the command would
    // report false.
    window.api.lspApplyEditResult('another', false);
    // Compares serialized text, so the order of the properties counts too. The answer is true only
    // if the server's `real` path reached the window in the window's own spelling.
    window.api.lspApplyEditResult(requestId, JSON.stringify(request) === JSON.stringify({ edit, texts, label: 'Fix' }));
  });
  const extra = { command: 'workspace/applyEdit', arguments: [{ edit: real, label: 'Fix' }] };
  expect(await window.ask(opened, 'workspace/executeCommand', { extra })).toEqual({ applied: true });
});

test('a server’s edit comes with the text that it was made for', async () => {
  const window = await startLanguageHost([scriptedServer('a', { capabilities: { executeCommandProvider: {} } })]);
  const opened = await window.open('a.x', 'one');
  const { filePath, languageId, workspaceFolders } = opened;
  // Takes raw offsets, so that each step's base length can be followed by hand.
  const change = (baseLength: number, start: number, end: number, text: string) =>
    window.api.lspChangeEdit({ filePath, languageId, workspaceFolders, baseLength, start, end, text });
  // Inserts at 0 of the 3 characters of `one`, giving `new one` with 7. The next edit replaces 4
  // to 7 and gives `new ONE!`.
  await change(3, 0, 0, 'new ');
  await change(7, 4, 7, 'ONE!');
  await window.api.lspChange({ ...opened, text: 'whole' });
  const uri = pathToFileURL(join(window.realFolder, 'a.x')).href;
  const seen: unknown[] = [];
  window.api.onLspApplyEdit(({ requestId, texts }) => {
    seen.push(texts[0]?.text);
    window.api.lspApplyEditResult(requestId, true);
  });
  // The open made version 1, the two edits 2 and 3, and the whole text 4. An edit without a
  // version is given the newest text.
  for (const version of [1, 2, 3, 4, null]) {
    const edit = { documentChanges: [{ textDocument: { uri, version }, edits: [] }] };
    await window.ask(opened, 'workspace/executeCommand', {
      extra: { command: 'workspace/applyEdit', arguments: [{ edit }] },
    });
  }
  expect(seen).toEqual(['one', 'new one', 'new ONE!', 'whole', 'whole']);
});

test('an edit is for the text of its own command, whatever another one has waited for since', async () => {
  const window = await startLanguageHost([scriptedServer('a', { capabilities: { executeCommandProvider: {} } })]);
  const opened = await window.open('a.x', 'one');
  const uri = pathToFileURL(join(window.realFolder, 'a.x')).href;
  const seen: { readonly requestId: string; readonly text: unknown }[] = [];
  window.api.onLspApplyEdit(({ requestId, texts }) => seen.push({ requestId, text: texts[0]?.text }));
  const command = { command: 'workspace/applyEdit', arguments: [{ edit: { changes: { [uri]: [] } } }] };
  // Left open, because nobody answers its edit yet. Its own route keeps the second command from
  // replacing it.
  const reviewed = window.ask(opened, 'workspace/executeCommand', { extra: command, route: 'refactor' });
  await expect.poll(() => seen.length).toBe(1);
  await window.api.lspChange({ ...opened, text: 'two' });
  const next = window.ask({ ...opened, text: 'two' }, 'workspace/executeCommand', { extra: command });
  // The edits carry no version, so each text can only come from the command that led to the edit.
  await expect.poll(() => seen.map(({ text }) => text)).toEqual(['one', 'two']);
  // Answers both only now, so that the two commands were really waiting at the same time.
  for (const { requestId } of seen) window.api.lspApplyEditResult(requestId, true);
  expect(await Promise.all([reviewed, next])).toEqual([{ applied: true }, { applied: true }]);
});

test('a server that can’t start is told of once, by name, and the others go on', async () => {
  const wrong = { ...scriptedServer('wrong'), command: 'no-such-command' };
  // An empty search path makes the program impossible to find, even on a machine that has it
  // installed.
  const java = DEFAULT_LANGUAGE_SERVERS.filter(({ id }) => id === 'jdtls').map((one) => ({
    ...one,
    env: { PATH: '' },
  }));
  const window = await startLanguageHost([
    wrong,
    scriptedServer('dying', { exitAtStart: 3 }),
    scriptedServer('good'),
    ...java,
  ]);
  await window.open('a.x', 'a');
  // A second file gives the broken servers another chance to be reported. The expected list has
  // exactly three entries, so a repeated state would fail it.
  await window.open('b.x', 'b');
  // Sorted by name, since the order in which the servers settle isn't fixed.
  await expect
    .poll(() => window.states.toSorted((a, b) => a.serverId.localeCompare(b.serverId)))
    .toMatchObject([
      { serverId: 'dying', state: 'error', detail: 'Language server exited (3)' },
      { serverId: 'good', state: 'ready' },
      { serverId: 'wrong', state: 'error', detail: expect.stringContaining('no-such-command') },
    ]);
  // The first Java file is what brings this server into play, which is why the states above don't
  // mention it.
  expect(await window.api.lspOpen(window.documentOf('A.java', ''))).toMatchObject({
    code: 'VORN_LSP_SERVER_UNKNOWN',
    error: expect.stringContaining('“jdtls” of the language server jdtls was not found'),
  });
  expect(await window.api.lspOpen(window.documentOf('a.y', ''))).toEqual({
    ok: false,
    error: 'No language server is set up for .y files',
  });
});

test.each(['garbage', 'flood', 'deaf'] as const)('a server that turns to %s fails alone', async (misbehaves) => {
  const window = await startLanguageHost(twoServers({ misbehaves }));
  let document = await window.open('a.x', '');
  // A very long text and then a short one, so the healthy server has to keep up while the other
  // fails.
  for (const text of ['a'.repeat(1_000_000), 'b']) {
    document = { ...document, text };
    expect(await window.api.lspChange(document)).toMatchObject({ ok: true });
    // Compares inside the poll, so a failure reports a boolean and not a million characters.
    await expect.poll(() => window.problems(document, 'lint')?.[0]?.message === text).toBe(true);
  }
  // Has to settle even with the misbehaving server among those to be ended.
  await window.api.lspDispose();
});

test('after a disposal nothing is served until a restart', async () => {
  const window = await startLanguageHost([scriptedServer('a')]);
  const { api } = window;
  const opened = await window.open('a.x', 'a');
  const { pid } = await window.ask<ServerState>(opened, HOVER);
  await api.lspDispose();
  // Checked once, without polling: the server's process group must be gone by the time the
  // disposal resolves.
  expect(posixProcessGroupExists(pid)).toBe(false);
  // The three calls are refused in different forms: a request gets null, an open an error, and an
  // edit is told to resync.
  expect(await api.lspRequest({ method: HOVER, document: opened })).toEqual({ ok: true, value: null });
  expect(await api.lspOpen(opened)).toEqual({ ok: false, error: 'Language server manager is disposed' });
  expect(await api.lspChangeEdit(editOf(opened, 'b'))).toEqual({ ok: true, value: { resync: true } });
  // The open is sent right behind the restart without waiting for it, and must still succeed.
  const [, reopened] = await Promise.all([api.lspRestart(), api.lspOpen(opened)]);
  expect(reopened.ok).toBe(true);
});

test('no server, child of one or unfinished start outlives its window', async () => {
  const startLog = join(temporaryFolder(), 'starts');
  const window = await startLanguageHost([
    scriptedServer('running', { startLog, withChild: true }),
    scriptedServer('starting', { startLog, withChild: true, answers: { initialize: 'never', shutdown: 'never' } }),
  ]);
  await window.open('a.x', 'a');
  // Each line of the log is read as a number and looked up below as a process group.
  const started = () => readFileSync(startLog, 'utf8').trim().split('\n').map(Number);
  await expect.poll(started).toHaveLength(2);
  await window.quit();
  // A group exists as long as one member lives, so a child left behind by its server would show up
  // here.
  await expect.poll(() => started().filter(posixProcessGroupExists)).toEqual([]);
  // The server that was still starting reports no state at all, not even an error when the window
  // quits.
  expect(window.states.map(({ state }) => state)).toEqual(['ready']);
});
