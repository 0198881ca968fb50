/*
 * Checks that a language server host ends up with the same text as the editor, and how little is
 * sent to get there. Each test opens files in a test set-up, types or changes their state, lets
 * pending work settle with rest, and then compares the host's log, its texts or the requests it
 * received. Later tests cover servers that start slowly, die, refuse a file, lack a method or
 * cancel a request.
 */
import { undo } from '@codemirror/commands';
import { expect, test } from 'vitest';
import { LSP_DOCUMENT_MAX_CHARS } from '#contracts/shared/lsp/limits.ts';
import { LSP_METHOD_NOT_FOUND, LSP_REQUEST_CANCELLED, type LspAnswer } from '#contracts/shared/lsp/records.ts';
import { answered, openTestCode, range } from '../code/testing.ts';
import { type } from '../testing.ts';

const FILE = '/w/a.ts';
const HOVER = { method: 'textDocument/hover' } as const;

test('a burst of typing is one small edit, one that is taken back is none, and a save sends all', async () => {
  const { hub, host, open, rest } = await openTestCode();
  const editor = open(FILE, 'let a');
  await rest();
  type(editor, 'bc');
  await rest();
  type(editor, 'x');
  // The text is seven characters long before the x, which therefore lies at 7 to 8. Removing it
  // before the next rest leaves nothing to send.
  editor.view.dispatch({ changes: { from: 7, to: 8 } });
  await rest();
  hub.documentSaved(editor.tabId);
  await rest();
  // The save is preceded by a change with the whole text, although the server already had the
  // edit.
  expect(host.log).toEqual([`open ${FILE}`, `edit ${FILE} 5-5 bc`, `change ${FILE}`, `save ${FILE}`]);
});

test('a request within a burst of typing brings the edit along, not the whole text', async () => {
  const { host, languageFeatures, open, rest } = await openTestCode();
  const editor = open(FILE, 'let a');
  await rest();
  // Drops the requests that opening led to, so that the last check sees the hover alone.
  host.requests.length = 0;
  type(editor, 'b');
  // The answer is read from the host's own copy when the request arrives, so it shows whether the
  // edit got there first.
  host.answers[HOVER.method] = () => answered(host.texts.get(FILE));
  expect(await languageFeatures.request(languageFeatures.documentContext(editor.tabId)!, HOVER)).toBe('let ab');
  expect(host.log).toEqual([`open ${FILE}`, `edit ${FILE} 5-5 b`]);
  // An empty text means that the request carried none.
  expect(host.requests.map(({ document }) => document.text)).toEqual(['']);
});

test('while a server starts, edits and requests bring no whole text either', async () => {
  const { host, languageFeatures, open, rest } = await openTestCode();
  const start = Promise.withResolvers<LspAnswer<null>>();
  // The start stays pending until it is resolved below, so both edits and the request fall into
  // the starting time.
  host.started = start.promise;
  const editor = open(FILE, 'let a');
  await rest();
  host.answers[HOVER.method] = () => answered(host.texts.get(FILE));
  type(editor, 'b');
  const asked = languageFeatures.request(languageFeatures.documentContext(editor.tabId)!, HOVER);
  // Typed after the request was made, yet the answer contains it. The request splits the typing
  // into two edits, at 5 and at 6.
  type(editor, 'c');
  await rest();
  start.resolve(answered(null));
  expect(await asked).toBe('let abc');
  expect(host.log).toEqual([`open ${FILE}`, `edit ${FILE} 5-5 b`, `edit ${FILE} 6-6 c`]);
  expect(host.requests.filter(({ document }) => document.text !== '')).toEqual([]);
});

test('files without a server, large ones and those that grow too long send no text', async () => {
  const { host, open, close, rest } = await openTestCode();
  for (const editor of [open('/w/notes.txt', 'a'), open('/w/large.ts', 'a', true)]) {
    type(editor, '(b');
    await rest();
    close(editor);
  }
  // Neither file may lead to an open, an edit or a request.
  expect([host.log, host.requests]).toEqual([[], []]);
  const editor = open(FILE, 'a');
  await rest();
  // Adds as many characters as the limit allows, if that is a multiple of 1024, to the one already
  // there. The text comes in lines of 1024 characters, not as a single huge line.
  editor.view.dispatch({ changes: { from: 1, insert: '\n//'.padEnd(1024).repeat(LSP_DOCUMENT_MAX_CHARS / 1024) } });
  await rest();
  // Growing too long closes the file with the server instead of sending the edit.
  expect(host.log).toEqual([`open ${FILE}`, `close ${FILE}`]);
});

test('a deleted file leaves its servers until it is back, or its last text is changed', async () => {
  const { hub, host, open, publish, rest, setDiskState } = await openTestCode();
  const editor = open(FILE, 'a');
  await rest();
  // Gives the file a problem first, so that the count of zero below shows that its diagnostics
  // leave with it.
  publish(FILE, [{ range: range(0, 0, 1), severity: 1, message: 'wrong' }]);
  await rest();
  setDiskState(editor, 'removed-on-disk');
  await rest();
  expect([host.texts.size, hub.diagnostics.fileCount]).toEqual([0, 0]);
  setDiskState(editor, 'in-sync');
  await rest();
  expect(host.texts.get(FILE)).toBe('a');
  setDiskState(editor, 'removed-on-disk');
  await rest();
  // The file is still gone from disk here; the edit alone brings it back, with its whole text.
  type(editor, 'b');
  await rest();
  expect(host.texts.get(FILE)).toBe('ab');
});

test.each([1, 2, 3, 4, 5, 6])('after random steps the server holds the editor’s text (seed %i)', async (seed) => {
  const { hub, host, clock, languageFeatures, open, rest } = await openTestCode();
  let state = seed * 7919;
  // A seeded generator makes a failing run repeatable. The products stay far below the largest
  // exact integer, and the state cannot become zero, because the modulus is prime and the seeds
  // are small.
  const random = (below: number): number => (state = (state * 48_271) % 2_147_483_647) % below;
  const start = Promise.withResolvers<LspAnswer<null>>();
  host.started = start.promise;
  const finishStart = async (): Promise<void> => {
    start.resolve(answered(null));
    await clock.advance(0);
    host.started = undefined;
  };
  const editor = open(FILE, 'one two three');
  const { view, tabId } = editor;
  // Kept from an earlier step, so that some requests are made for a document that has since
  // changed.
  let earlier = languageFeatures.documentContext(tabId)!;
  const steps: (() => unknown)[] = [
    () => view.dispatch({ changes: { from: random(view.state.doc.length + 1), insert: 'xy'[random(2)]! } }),
    // Keeps the length, so that the host could not tell a wrong base.
    () => view.dispatch({ changes: { from: 2, to: 3, insert: String(random(10)) } }),
    () => undo(view),
    () => hub.documentSaved(tabId),
    () => hub.documentOpened(tabId),
    () => void languageFeatures.request((earlier = languageFeatures.documentContext(tabId)!), HOVER),
    () => void languageFeatures.request(earlier, HOVER),
    () => hub.restart(),
    () => clock.advance(random(300)),
  ];
  // The server starts at step 25, and texts are compared at every sixth step from 30 to 240, which
  // makes 36 comparisons. In between, steps pile up without a rest, so edits, saves, restarts and
  // requests overlap.
  for (let step = 1; step <= 240; step++) {
    await steps[random(steps.length)]!();
    if (step === 25) await finishStart();
    if (step < 25 || step % 6 !== 0) continue;
    await rest();
    expect(host.texts.get(FILE), `step ${step}`).toBe(editor.getDoc());
  }
});

test('a server that died gets the whole text with the next edit or request', async () => {
  const { host, languageFeatures, open, rest } = await openTestCode();
  const editor = open(FILE, 'a');
  await rest();
  // Empties the host's copies, as if the server had lost its documents.
  host.texts.clear();
  type(editor, ' ');
  await rest();
  expect(host.texts.get(FILE)).toBe('a ');
  host.texts.clear();
  await languageFeatures.request(languageFeatures.documentContext(editor.tabId)!, HOVER);
  // The request goes out without text first, and once more with the whole text when the host turns
  // out not to have it.
  expect(host.requests.filter(({ method }) => method === HOVER.method).map(({ document }) => document.text)).toEqual([
    '',
    'a ',
  ]);
});

test('a refused file is left alone until its server is installed; a passing failure heals by itself', async () => {
  const { host, sync, open, rest } = await openTestCode();
  const failure = { ok: false, error: 'no such command', code: 'ENOENT' } as const;
  host.started = Promise.resolve(failure);
  const editor = open(FILE, 'a');
  await rest();
  type(editor, ' ');
  await rest();
  // The log holds the one open: the edit after the refusal was not sent, and the failure can be
  // looked up by file.
  expect([host.log, sync.unavailable(FILE)]).toEqual([[`open ${FILE}`], failure]);

  host.started = undefined;
  // Reports an installation from start to end, after which the file is opened again with the text
  // typed in the meantime.
  for (const state of ['installing', 'ready'] as const) {
    host.progress({ serverId: 'typescript-language-server', packageId: 'any', state });
  }
  await rest();
  expect(host.texts.get(FILE)).toBe('a ');

  host.texts.clear();
  // Unlike the first failure this one has no code. It is not remembered, so the next edit tries
  // again and brings both semicolons.
  host.started = Promise.resolve({ ok: false, error: 'Language server exited (1)' });
  type(editor, ';');
  await rest();
  host.started = undefined;
  type(editor, ';');
  await rest();
  expect([host.texts.get(FILE), sync.unavailable(FILE)]).toEqual(['a ;;', undefined]);
});

test('the answer to an open counts for nothing once the file is closed', async () => {
  const { host, sync, open, close, rest } = await openTestCode();
  const start = Promise.withResolvers<LspAnswer<null>>();
  host.started = start.promise;
  // Two editors on one file share a single open and a single close.
  const editors = [open(FILE, 'a'), open(FILE, 'a')];
  for (const editor of editors) close(editor);
  // This failure would make the file unavailable if it still counted.
  start.resolve({ ok: false, error: 'late', code: 'ENOENT' });
  await rest();
  expect([host.log, sync.unavailable(FILE)]).toEqual([[`open ${FILE}`, `close ${FILE}`], undefined]);
});

test('what a server lacks is asked once for each route, and only a person’s own requests fail aloud', async () => {
  const { hub, host, languageFeatures, notices, open, rest } = await openTestCode();
  const { tabId, view } = open(FILE, 'a');
  view.contentDOM.blur();
  await rest();
  host.requests.length = 0;
  const document = languageFeatures.documentContext(tabId)!;
  const ask = (route: 'refactor' | 'code-actions') =>
    languageFeatures.request(document, { method: 'textDocument/codeAction', route });
  host.answers['textDocument/codeAction'] = () => ({ ok: false, error: 'unknown', code: LSP_METHOD_NOT_FOUND });
  // The second refactor request does not reach the host, while the other route is still tried.
  // After the restart below, the same method is asked for again.
  for (const route of ['refactor', 'refactor', 'code-actions'] as const) await ask(route);
  hub.restart();
  await rest();
  await ask('refactor');
  expect(host.requests.map(({ route }) => route)).toEqual(['refactor', 'code-actions', 'refactor']);

  const formatting = { method: 'textDocument/formatting' } as const;
  host.answers[formatting.method] = host.answers[HOVER.method] = () => ({ ok: false, error: 'broken' });
  await languageFeatures.request(document, HOVER);
  await languageFeatures.request(document, formatting, { quiet: true });
  await expect(languageFeatures.request(document, formatting, { throwOnFailure: true })).rejects.toThrow('broken');
  // Neither the failed hover, nor the quiet request, nor the one that throws has left a notice.
  // The plain formatting request that follows leaves exactly one.
  expect(notices).toEqual([]);
  await languageFeatures.request(document, formatting);
  expect(notices).toEqual([expect.stringContaining('broken')]);
});

test('a cancelled request is no failure, and is asked again while it is wanted', async () => {
  const { host, languageFeatures, notices, open, rest } = await openTestCode();
  const document = languageFeatures.documentContext(open(FILE, 'a').tabId)!;
  const params = { method: 'textDocument/formatting' } as const;
  const cancelled = { ok: false, error: 'cancelled', code: LSP_REQUEST_CANCELLED } as const;
  // The first request takes one cancellation and ends with null. The second says that it is still
  // wanted, so it meets the other cancellation, is repeated and gets the edits.
  const answers: LspAnswer[] = [cancelled, cancelled, answered('edits')];
  host.answers[params.method] = () => answers.shift()!;
  expect(await languageFeatures.request(document, params)).toBeNull();
  const wanted = languageFeatures.request(document, params, { isCurrent: () => true });
  await rest();
  expect([await wanted, notices]).toEqual(['edits', []]);
});
