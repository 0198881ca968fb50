/*
 * Drives signature help, renaming and the light bulb with real keys in a browser page, against a
 * host whose answers each test scripts by method name. Promises that a test resolves itself put
 * typing before or after an answer, which is where most of the rules checked here matter. Results
 * are read from the page, from the reviews and notices collected, and from what the host received.
 */
import { completionStatus } from '@codemirror/autocomplete';
import { expect, test } from 'vitest';
import { userEvent } from 'vitest/browser';
import { LSP_METHOD_NOT_FOUND, LSP_REQUEST_CANCELLED, type LspAnswer } from '#contracts/shared/lsp/records.ts';
import { answered, openTestCode, range } from '../code/testing.ts';
import { type } from '../testing.ts';

const FILE = '/w/a.ts';
/**
 * The active parameter is the second, given as offsets: 5 to 6 of 'f(a, b)' is 'b', hence the
 * expected 'f(a, b) · b'.
 */
const SIGNATURE = answered({
  signatures: [{ label: 'f(a, b)', parameters: [{ label: 'a' }, { label: [5, 6] }] }],
  activeParameter: 1,
});
const signature = (): string | undefined => document.querySelector('.cm-lsp-signature')?.textContent;

test('a signature shows within a call, until its bracket, Escape or a move before it', async () => {
  const { host, open, rest } = await openTestCode();
  host.answers['textDocument/signatureHelp'] = () => SIGNATURE;
  const editor = open(FILE, 'f');
  const endings: (() => unknown)[] = [
    () => type(editor, ')'),
    () => userEvent.keyboard('{Escape}'),
    () => editor.view.dispatch({ selection: { anchor: 0 } }),
  ];
  for (const end of endings) {
    type(editor, '(');
    await expect.poll(signature).toBe('f(a, b) · b');
    // An open completion list would take the Escape that is meant for the signature.
    await expect.poll(() => completionStatus(editor.view.state)).toBeNull();
    await end();
    // Checked without polling: the tooltip has to be gone as soon as the ending is done.
    expect(signature()).toBeUndefined();
  }
  const late = Promise.withResolvers<LspAnswer>();
  host.answers['textDocument/signatureHelp'] = () => late.promise;
  type(editor, '()');
  // The answer comes only after the call was closed, and must not bring up a tooltip for it.
  late.resolve(SIGNATURE);
  await rest();
  expect(signature()).toBeUndefined();
});

/**
 * Opens two files and presses F2, with `prepared` as the server's word on what can be renamed. The
 * rename answer carries the request's `extra` as its edit, so a test can read the new name back
 * from the review.
 */
async function renaming(prepared: LspAnswer) {
  const code = await openTestCode();
  code.host.answers['textDocument/prepareRename'] = () => prepared;
  code.host.answers['textDocument/rename'] = ({ extra }) => answered({ changes: { [FILE]: [extra] } });
  const other = code.open('/w/b.ts', '');
  code.open(FILE, 'let old');
  await userEvent.keyboard('{F2}');
  return { ...code, other };
}
const offeredName = () => expect.poll(() => document.querySelector<HTMLInputElement>('.inline-rename input')?.value);

// In 'let old' the range 5 to 7 is 'ld', so the server's range counts and not the word around it.
// A placeholder goes before the range's text, and a server that lacks the method leaves the word
// at the cursor, 'old'.
test.each([
  ['a range', answered(range(0, 5, 7)), 'ld'],
  ['a placeholder', answered({ range: range(0, 4, 7), placeholder: 'named' }), 'named'],
  ['no preparation', { ok: false, error: 'unknown', code: LSP_METHOD_NOT_FOUND } as const, 'old'],
])('a rename with %s reaches the review, after every tab’s text reached the server', async (_, prepared, name) => {
  const { host, other, reviews } = await renaming(prepared);
  await offeredName().toBe(name);
  // Typed in the other tab while the name is still being entered; the last line checks that the
  // host had this text too.
  type(other, ';');
  await userEvent.keyboard('fresh{Shift>}{Enter}{/Shift}');
  await expect
    .poll(() => reviews)
    .toMatchObject([{ edit: { changes: { [FILE]: [{ newName: 'fresh' }] } }, options: { forcePreview: true } }]);
  expect(host.texts.get('/w/b.ts')).toBe(';');
});

test('a rename whose preparation a restarting server cancelled is prepared again', async () => {
  const { host, open, rest } = await openTestCode();
  // Only the first question is cancelled. Once the list is used up, the range for 'old' is the
  // answer.
  const answers: LspAnswer[] = [{ ok: false, error: 'cancelled', code: LSP_REQUEST_CANCELLED }];
  host.answers['textDocument/prepareRename'] = () => answers.shift() ?? answered(range(0, 4, 7));
  open(FILE, 'let old');
  await userEvent.keyboard('{F2}');
  await expect
    .poll(() => rest().then(() => document.querySelector<HTMLInputElement>('.inline-rename input')?.value))
    .toBe('old');
});

test('what is typed before the server has said what can be renamed belongs to the name, or goes nowhere', async () => {
  const { host, open, notices, reviews } = await renaming(answered(null));
  const editor = open(FILE, 'let old');
  // Each answer waits for its `come`, so that keys can be pressed while the question is still
  // open.
  const prepared = [answered(range(0, 4, 7)), answered(null)].map((answer) => {
    const asked = Promise.withResolvers<void>();
    return { answer: () => asked.promise.then(() => answer), come: asked.resolve };
  });
  host.answers['textDocument/prepareRename'] = () => prepared[0]!.answer();
  // 'fresh' and Enter belong to the name although no input was offered yet; what follows Enter
  // goes into the text again.
  await userEvent.keyboard('{F2}fresh{Enter}; ');
  prepared[0]!.come();
  await expect.poll(() => reviews).toMatchObject([{ edit: { changes: { [FILE]: [{ newName: 'fresh' }] } } }]);
  expect(editor.getDoc()).toBe('let old; ');

  // Drops the notices so far, among them the one from the refused rename that `renaming` began
  // with.
  notices.length = 0;
  host.answers['textDocument/prepareRename'] = () => prepared[1]!.answer();
  await userEvent.keyboard('{F2}fr');
  prepared[1]!.come();
  await expect.poll(() => notices).toEqual(['There is nothing to rename here']);
  // The refusal came in the middle of the name, so 'esh' and Enter are swallowed as well, and only
  // '!' reaches the text.
  await userEvent.keyboard('esh{Enter}!');
  expect([editor.getDoc(), reviews.length]).toEqual(['let old; !', 1]);
});

test('nothing is renamed where the server declines', async () => {
  const declined = await renaming(answered(null));
  await expect.poll(() => declined.notices).toEqual(['There is nothing to rename here']);

  const method = 'textDocument/prepareRename';
  // The server's refusal, wrapped in the method's name twice, ends in the same notice as an answer
  // of null. A failure without a code, as in the next case, is told with its reason instead.
  const error = `${method}: Request ${method} failed with message: You can’t rename this.`;
  const refused = await renaming({ ok: false, error, code: -32603 });
  await expect.poll(() => refused.notices).toEqual(['There is nothing to rename here']);
  const failed = await renaming({ ok: false, error: 'The server is gone' });
  await expect.poll(() => failed.notices).toEqual(['The language server could not answer: The server is gone']);
});

test('a rename is for the texts that the server was asked about, whatever is typed until it answers', async () => {
  const { host, open, other, notices, reviews } = await renaming(answered({ defaultBehavior: true }));
  const editor = open(FILE, 'let old');
  await userEvent.keyboard('{F2}');
  const asked = Promise.withResolvers<LspAnswer>();
  host.answers['textDocument/rename'] = () => asked.promise;
  await offeredName().toBe('old');
  await userEvent.keyboard('fresh{Enter}');
  // The request must have left before the text changes, or it would be made for the new text.
  await expect.poll(() => host.requests.at(-1)?.method).toBe('textDocument/rename');
  editor.view.dispatch({ changes: { from: 0, insert: '// new\n' } });
  asked.resolve(
    answered({
      changes: { [FILE]: [{ range: range(0, 4, 7), newText: 'fresh' }] },
    }),
  );
  await expect.poll(() => reviews.length).toBe(1);
  const { madeFor, recompute } = reviews[0]!.options;
  // The inserted line has 7 characters, so offset 4 of the text asked about is now 11.
  expect(madeFor?.(FILE)?.changesSince().mapPos(4)).toBe(11);
  // The server had this one from disk.
  const late = open('/w/late.ts', 'old');
  expect(madeFor?.('/w/late.ts')).toBeUndefined();
  type(late, ';');
  // Undefined stood for a file that was not open when the server was asked; null says that it was
  // edited since, so the answer can't be placed in it.
  expect(madeFor?.('/w/late.ts')).toBeNull();
  // Another look is for the symbol where it is now, and for the texts of then.
  host.answers['textDocument/rename'] = () => (type(other, ';'), asked.promise);
  const again = await recompute?.();
  // The symbol went down one line with the insert, and the cursor is still at its end, character
  // 7.
  expect([host.requests.at(-1)?.position, notices]).toEqual([{ line: 1, character: 7 }, []]);
  expect(again?.madeFor?.('/w/b.ts')?.changesSince().empty).toBe(false);
});

test('the light bulb shows for a resting cursor with a fix, in the place of the line’s mark', async () => {
  const { host, open, publish, rest } = await openTestCode();
  host.answers['textDocument/codeAction'] = ({ route }) =>
    answered(route === 'code-actions' ? [{ title: 'Fix', kind: 'quickfix' }] : []);
  const editor = open(FILE, '\nbad');
  // The second class name tells the kind of mark.
  const marks = () =>
    [...editor.view.dom.querySelectorAll('.cm-lsp-diagnostic-gutter span')].map(({ classList }) => classList[1]);
  publish(FILE, [{ range: range(1, 0, 3), message: 'bad' }]);
  await expect.poll(() => rest().then(marks)).toEqual(['cm-lsp-lightbulb-fix']);
  // Away from the line, the error's own mark is back without waiting for the server.
  editor.view.dispatch({ selection: { anchor: 0 } });
  expect(marks()).toEqual(['cm-lsp-gutter-error']);
});
