/*
 * Drives workspace edits from the request through review, writing and undo, against a test disk
 * and a test window, and checks both after each stage. The two are compared apart because an edit
 * of an open file lands in its editor as unsaved text, while a closed file is written on the disk.
 * Reviewed edits go through `open`, which returns while the review still waits, so that a test can
 * type, save or change files before `apply`. Where a dialog comes up, the call that raises it is
 * started without awaiting, then `answer` clicks a button, and only then is the call awaited.
 */
import { undo } from '@codemirror/commands';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { failOnLeaks } from '#core/shared/lifecycle/testing.ts';
import type { TextEdit } from '#core/shared/text/text-edits.ts';
import { closeTestWindows, openTestWindow, TestDisk, type TestWindow } from '../../../application/tabs/testing.ts';
import { markText } from '../contract.ts';
import type { ReviewOptions, ReviewOutcome } from './contract.ts';
import { openTestEdits, type TestEdits } from './testing.ts';

failOnLeaks();

/**
 * Made anew for each test, so nothing carries over. They are variables rather than constants also
 * because the test of a restored session replaces `window` and `edits` halfway, and the cleanup
 * must then reach the new ones.
 */
let disk: TestDisk;
let window: TestWindow;
let edits: TestEdits;

beforeEach(() => {
  disk = new TestDisk();
  window = openTestWindow({ disk });
  edits = openTestEdits(disk, window);
});
afterEach(async () => {
  edits.dispose();
  await closeTestWindows();
  // `answer` searches the whole document, so a dialog left over from one test could be clicked by
  // the next.
  document.querySelectorAll('dialog, .app-dialog').forEach((dialog) => dialog.remove());
});

/**
 * Lines and characters count from 0, and the end is exclusive. With equal `from` and `to` it
 * inserts: `replace(0, 3, 3, '!')` makes "one" into "one!".
 */
const replace = (line: number, from: number, to: number, newText: string): TextEdit => ({
  range: { start: { line, character: from }, end: { line, character: to } },
  newText,
});
/**
 * Holds only what is on the disk. Unsaved text shows up in `window.texts()`, where a star behind
 * the name marks it.
 */
const files = (): Record<string, string> => Object.fromEntries(disk.files);
const put = (texts: Record<string, string>): void => {
  for (const [path, text] of Object.entries(texts)) disk.files.set(path, text);
};
const textEdit = (uri: string, ...changes: readonly TextEdit[]) => ({
  textDocument: { uri, version: null },
  edits: changes,
});

/** Starts a review and waits until the person sees it. */
async function open(
  edit: unknown,
  options: Partial<ReviewOptions> = {},
): Promise<{ readonly outcome: Promise<ReviewOutcome> }> {
  // Not awaited, because the review answers only once it is applied or ended. The promise is
  // returned inside an object for the same reason: an async function that returned it bare would
  // make the caller's `await open(...)` wait for the outcome.
  const outcome = edits.review.review(edit, { label: 'Rename', ...options });
  // While there is no review the value is undefined, not false, so this waits for both the start
  // and the reading of the files. An edit that is applied at once or refused has no review and
  // would time out here. A test of a single text edit therefore passes `forcePreview`.
  await vi.waitFor(() => expect(edits.review.current()?.busy).toBe(false));
  return { outcome };
}

/** Answers the next question of the window by the text of a button. */
async function answer(label: string): Promise<string> {
  // The dialog appears some time after the call that raises it, so the search is repeated until a
  // button has exactly this text.
  const button = await vi.waitFor(() => {
    const found = [...document.querySelectorAll('button')].find((each) => each.textContent === label);
    return found ?? expect.fail(`no button ${label}`);
  });
  // Read before the click, which may remove the dialog. Title, details and button labels run
  // together here without a separator.
  const text = button.closest('[role=dialog], dialog')?.textContent ?? '';
  button.click();
  return text;
}

test('an edit of disk and editors is written after the review, and taken back whole', async () => {
  const before = { '/p/a.ts': 'one\r\ntwo\nthree\r\n', '/p/b.ts': 'one', '/p/c.ts': 'one' };
  put(before);
  await window.editorTabs.openFilePath('/p/b.ts');
  const { outcome } = await open({
    changes: {
      'file:///p/a.ts': [replace(0, 0, 3, 'ONE'), replace(2, 5, 5, '\nfour')],
      '/p/b.ts': [replace(0, 3, 3, '!')],
      '/p/c.ts': [replace(0, 0, 3, 'left out')],
    },
  });
  // The number is the place of the file in the plan, so 2 is `/p/c.ts`. With its only change left
  // out, the file is neither written nor counted in the history.
  edits.review.setChecked({ file: 2 }, false);
  await edits.review.apply();
  expect(await outcome).toBe('applied');
  // The inserted line break takes the form "\r\n" here, while the lone "\n" behind "two" stays as
  // it was. `/p/b.ts` is unchanged on the disk since its edit is still unsaved in the editor.
  expect(files()).toEqual({ ...before, '/p/a.ts': 'ONE\r\ntwo\nthree\r\nfour\r\n' });
  expect(window.texts()).toEqual({ 'b.ts*': 'one!' });
  expect(edits.review.history().map(({ label, files: { length } }) => [label, length])).toEqual([['Rename', 2]]);

  // Whoever saves the edit has changed nothing about it.
  await window.saveTab(window.groups.activeTab!);
  // The undo goes where the edit went: the editor gets "one" back as unsaved text, and the saved
  // "one!" stays on the disk.
  await edits.review.undoLatest();
  expect(files()).toEqual({ ...before, '/p/b.ts': 'one!' });
  expect(window.texts()).toEqual({ 'b.ts*': 'one' });
  expect(edits.review.history()).toEqual([]);
  // Back at what is on the disk.
  undo(window.sessions.getEditor(window.groups.activeTab!.id)!.view);
  // Taking the edit back was itself a step in the editor's own history. Undoing that step gives
  // "one!", which equals the disk, so the star is gone.
  expect(window.texts()).toEqual({ 'b.ts': 'one!' });
});

// The edit replaces "two", at offsets 4 to 7. Text above only shifts it, and text inside it, at 5,
// refuses it. At 7, directly behind it, the typed characters decide: ";;" leaves the word whole,
// but "ss" makes it "twoss", which is no longer the word that the edit was for.
test.each([
  ['above it', 0, 'new\nnew\n', 'applied', 'new\nnew\none\nTWO\n'],
  ['at its place', 5, '!', 'failed', 'one\nt!wo\n'],
  ['behind its word', 7, ';;', 'applied', 'one\nTWO;;\n'],
  ['its word on', 7, 'ss', 'failed', 'one\ntwoss\n'],
])('an edit for an earlier text lands where that is now, after typing %s', async (_, at, typed, outcome, result) => {
  put({ '/p/a.ts': 'one\ntwo\n', '/p/b.ts': 'b' });
  await window.editorTabs.openFilePath('/p/a.ts');
  const { view } = window.sessions.getEditor(window.groups.activeTab!.id)!;
  // Marks the text that the edit's positions refer to, so it must come before anything is typed.
  const text = markText(view);
  const edit = { changes: { '/p/a.ts': [replace(1, 0, 3, 'TWO')] } };
  // One part is typed before the edit comes, the rest while it is on its way.
  const half = typed.length / 2;
  // For "new\nnew\n" each half is one line. For the single "!" half is 0.5, which `slice` cuts to
  // 0: nothing is typed here and the whole of it below.
  view.dispatch({ changes: { from: at, insert: typed.slice(0, half) } });
  // An edit of one file needs no review and is applied at once. It is not awaited yet, so the
  // typing on the next line falls between the request and the reading of the file.
  const atOnce = edits.review.review(edit, { label: 'Fix', source: 'server', madeFor: () => text });
  view.dispatch({ changes: { from: at, insert: typed.slice(half) } });
  expect([await atOnce, view.state.doc.toString()]).toEqual([outcome, result]);
  expect(window.notices).toHaveLength(outcome === 'failed' ? 1 : 0);
});

test('a reviewed edit for an earlier text shows and changes its place of now', async () => {
  put({ '/p/a.ts': 'one\ntwo\n', '/p/b.ts': 'b' });
  await window.editorTabs.openFilePath('/p/a.ts');
  const { view } = window.sessions.getEditor(window.groups.activeTab!.id)!;
  const text = markText(view);
  view.dispatch({ changes: { from: 0, insert: 'new\n' } });
  const changes = { '/p/a.ts': [replace(1, 0, 3, 'TWO')], '/p/b.ts': [replace(0, 0, 1, 'B')] };
  // Only `/p/a.ts` is open and has a marked text. For `/p/b.ts` the function gives undefined,
  // which means no earlier text is named, and the edit is taken as it stands.
  const { outcome } = await open({ changes }, { madeFor: (path) => (path === '/p/a.ts' ? text : undefined) });
  const { files: planned } = edits.review.current()!;
  expect(edits.review.excerpt(0, planned[0]!.changes[0]!)).toMatchObject({ line: 3, removed: 'two', inserted: 'TWO' });
  await edits.review.apply();
  expect([await outcome, view.state.doc.toString()]).toEqual(['applied', 'new\none\nTWO\n']);
});

// Typing happens at three points: before the first edit arrives, during the review, and after the
// new edit is computed but not yet delivered. Each time the places must follow.
test('an edit that is computed anew is for the text that it names, whatever is typed until it comes', async () => {
  put({ '/p/a.ts': 'one\ntwo\n', '/p/b.ts': 'b' });
  await window.editorTabs.openFilePath('/p/a.ts');
  const { view } = window.sessions.getEditor(window.groups.activeTab!.id)!;
  const markTexts = () => window.sessions.editorFiles.markTexts();
  const typeAbove = () => view.dispatch({ changes: { from: 0, insert: 'new\n' } });
  const editAt = (line: number) => ({
    changes: { '/p/a.ts': [replace(line, 0, 3, 'TWO')], '/p/b.ts': [replace(0, 0, 1, 'B')] },
  });
  const madeFor = markTexts();
  typeAbove();
  const recompute = async () => {
    // By now two lines stand above "one", so "two" is at index 3. The text is marked before the
    // third line is typed. Without that mark, index 3 would hit "one" when the edit arrives.
    const computed = { edit: editAt(3), madeFor: markTexts() };
    typeAbove();
    return computed;
  };
  const { outcome } = await open(editAt(1), { madeFor, recompute });
  expect(edits.review.excerpt(0, edits.review.current()!.files[0]!.changes[0]!)).toMatchObject({ removed: 'two' });
  // Makes the reviewed edit outdated. Applying without the new computation would meet a file that
  // differs from what was read for the review.
  typeAbove();
  await edits.review.recompute();
  await edits.review.apply();
  expect([await outcome, view.state.doc.toString()]).toEqual(['applied', 'new\nnew\nnew\none\nTWO\n']);
});

// A mark follows typing only in the editor that it was taken in. Once that editor is closed,
// nobody can tell how the marked text became the present one, whether the new line was typed
// before the closing or in a second editor.
test.each(['stays closed', 'is opened again and typed in'])(
  'an edit is refused for a file that was closed meanwhile and %s',
  async (what) => {
    put({ '/p/a.ts': 'one\ntwo\n' });
    await window.editorTabs.openFilePath('/p/a.ts');
    const madeFor = window.sessions.editorFiles.markTexts();
    const typeAbove = () => window.type('new\n');
    if (what === 'stays closed') typeAbove();
    // Saved first, so that closing the tab finds no unsaved text.
    await window.saveTab(window.groups.activeTab!);
    await window.closing.request(window.groups.activeTab!.id);
    if (what !== 'stays closed') {
      await window.editorTabs.openFilePath('/p/a.ts');
      typeAbove();
    }
    const edit = { changes: { '/p/a.ts': [replace(1, 0, 3, 'TWO')] } };
    expect(await edits.review.review(edit, { label: 'Fix', madeFor })).toBe('failed');
    // Looks at disk and editors together, as the edit must have reached neither, and expects a
    // single notice.
    expect([
      Object.values({ ...files(), ...window.texts() })
        .join()
        .includes('TWO'),
      window.notices.length,
    ]).toEqual([false, 1]);
  },
);

// Null differs from undefined here: it says that there was an earlier text which is no longer
// known, so the edit can't be placed and is refused.
test('an edit for a text that nobody knows any more is refused, with one notice', async () => {
  put({ '/p/a.ts': 'one' });
  await window.editorTabs.openFilePath('/p/a.ts');
  const edit = { changes: { '/p/a.ts': [replace(0, 0, 3, 'ONE')] } };
  expect(await edits.review.review(edit, { label: 'Fix', source: 'server', madeFor: () => null })).toBe('failed');
  expect([window.texts(), window.notices.length]).toEqual([{ 'a.ts': 'one' }, 1]);
});

test('nothing newer is written over: the person decides about the rest', async () => {
  put({ '/p/a.ts': 'a', '/p/b.ts': 'b' });
  const edit = { changes: { '/p/a.ts': [replace(0, 0, 1, 'A')], '/p/b.ts': [replace(0, 0, 1, 'B')] } };
  const { outcome } = await open(edit);
  // Changed after the review has read the file and before `apply`, which compares each file once
  // more just before it writes.
  disk.files.set('/p/a.ts', 'newer');
  // Can't be awaited yet: it waits for the answer that the next line gives.
  const applying = edits.review.apply();
  expect(await answer('Back to the review')).toContain('/p/a.ts');
  await applying;
  // Going back writes nothing, not even the file that is still fit, and leaves the review open for
  // another `apply`.
  expect([files(), edits.writes]).toEqual([{ '/p/a.ts': 'newer', '/p/b.ts': 'b' }, []]);
  const again = edits.review.apply();
  await answer('Apply to the other file');
  await again;
  // The outcome is "conflict" rather than "applied", because one of the wanted files was skipped.
  expect([await outcome, files()]).toEqual(['conflict', { '/p/a.ts': 'newer', '/p/b.ts': 'B' }]);
});

test('an undo leaves alone what somebody changed since, and keeps it for later', async () => {
  put({ '/p/a.ts': 'a', '/p/b.ts': 'b' });
  await open({ changes: { '/p/a.ts': [replace(0, 0, 1, 'A')], '/p/b.ts': [replace(0, 0, 1, 'B')] } });
  await edits.review.apply();
  disk.files.set('/p/a.ts', 'A and more');
  const undoing = edits.review.undoLatest();
  // The title ends in "meanwhile" and the path follows at once, as `answer` joins the dialog's
  // texts.
  expect(await answer('Take back the other change')).toContain('1 of 2 files changed meanwhile/p/a.ts');
  await undoing;
  expect(files()).toEqual({ '/p/a.ts': 'A and more', '/p/b.ts': 'b' });
  // The file is again as the edit left it, so what remained in the history can be taken back now.
  // The entry goes away only with this second undo.
  disk.files.set('/p/a.ts', 'A');
  await edits.review.undoLatest();
  expect([files(), edits.review.history()]).toEqual([{ '/p/a.ts': 'a', '/p/b.ts': 'b' }, []]);
});

test('unsaved text that the edit was not made for refuses the file', async () => {
  put({ '/p/a.ts': 'a' });
  await window.editorTabs.openFilePath('/p/a.ts');
  // An edit of a single open file would be applied at once, so the review has to be forced.
  const { outcome } = await open({ changes: { '/p/a.ts': [replace(0, 0, 1, 'A')] } }, { forcePreview: true });
  window.type('mine ');
  const applying = edits.review.apply();
  // The only file is refused, which leaves 1 - 1 = 0 others, and the dialog offers no button for
  // applying the rest.
  await answer('Back to the review');
  await applying;
  expect(window.texts()).toEqual({ 'a.ts*': 'mine a' });
  // Going back kept the review open. Its outcome would stay pending without this.
  edits.review.discard();
  expect(await outcome).toBe('cancelled');
});

test('unsaved text in a tab that nobody looked at yet takes the edit', async () => {
  put({ '/p/a.ts': 'a' });
  await window.workspace.openFolder('/p');
  await window.editorTabs.openFilePath('/p/a.ts');
  window.type('mine ');
  // Puts another tab in front, so that `/p/a.ts` comes back in the background, where its text is
  // not loaded yet.
  window.editorTabs.newFile();
  window.type('in front');
  // The unsaved text has to be stored before the window closes, since the second window knows it
  // only from the session.
  await window.session.flush();
  edits.dispose();
  await closeTestWindows();
  disk.startup = { folder: '/p', isAlone: false };
  // Same disk, new window. The shared variables are replaced so that the cleanup disposes of
  // these.
  window = openTestWindow({ disk });
  edits = openTestEdits(disk, window);
  await window.session.restore(async () => undefined);
  expect(window.texts()).toMatchObject({ 'a.ts*': '(unread)' });

  const replacement = edits.startReplacement();
  // Gives the unsaved text, not the "a" of the disk. The positions below rely on it: in "mine a"
  // the letter is at 5 to 6, a place that the text on the disk doesn't have.
  expect(await replacement.readText('/p/a.ts')).toBe('mine a');
  const edit = { changes: { '/p/a.ts': [replace(0, 5, 6, 'A')] } };
  expect(await edits.review.review(edit, { label: 'x' })).toBe('applied');
  expect([files(), window.texts()]).toMatchObject([{ '/p/a.ts': 'a' }, { 'a.ts*': 'mine A' }]);
});

test('files are created, renamed over others and deleted, and everything comes back', async () => {
  const before = { '/p/old.ts': 'old', '/p/taken.ts': 'taken', '/p/gone.ts': 'gone' };
  put(before);
  await window.editorTabs.openFilePath('/p/old.ts');
  // The steps build on each other: the rename frees `/p/old.ts` for the new file, and the first
  // text edit names the renamed file by its new path.
  await open({
    documentChanges: [
      { kind: 'rename', oldUri: '/p/old.ts', newUri: '/p/taken.ts', options: { overwrite: true } },
      textEdit('/p/taken.ts', replace(0, 0, 3, 'new')),
      { kind: 'create', uri: '/p/old.ts' },
      textEdit('/p/old.ts', replace(0, 0, 0, 'export')),
      { kind: 'delete', uri: '/p/gone.ts' },
    ],
  });
  // Counts the rename, the creation and the deletion, but not the two text edits.
  expect(edits.preview.el.textContent).toContain('3 files or folders will be created, renamed or deleted');
  await edits.review.apply();
  // The open file moves with its tab, so its "new" is still unsaved and the disk holds the moved
  // "old". The created file has no editor and gets its text on the disk.
  expect(files()).toEqual({ '/p/taken.ts': 'old', '/p/old.ts': 'export' });
  expect(window.texts()).toEqual({ 'taken.ts*': 'new' });
  await edits.review.undoLatest();
  expect(window.notices.at(-1)).toBe('Taken back: Rename');
  // This includes the content of the file that was renamed over and of the deleted one.
  expect(files()).toEqual(before);
  expect(window.texts()).toEqual({ 'old.ts': 'old' });
});

test('a folder is renamed and another deleted, with edits of what is in them, and everything comes back', async () => {
  const before = { '/p/old/a.ts': 'a', '/p/old/deep/b.ts': 'b', '/p/gone/c.ts': 'c', '/p/gone/logo.png': '\ufffd' };
  put(before);
  await window.editorTabs.openFilePath('/p/old/a.ts');
  // One file in the folder is edited by its old path before the rename, the other by its new path
  // after it. Both ways of naming must lead to the right file.
  await open({
    documentChanges: [
      textEdit('/p/old/deep/b.ts', replace(0, 0, 1, 'B')),
      { kind: 'rename', oldUri: 'file:///p/old', newUri: 'file:///p/new' },
      textEdit('/p/new/a.ts', replace(0, 0, 1, 'A')),
      { kind: 'delete', uri: 'file:///p/gone', options: { recursive: true } },
    ],
  });
  expect(edits.preview.el.textContent).toContain('Delete the folder with everything in it');
  await edits.review.apply();
  expect(files()).toEqual({ '/p/new/a.ts': 'a', '/p/new/deep/b.ts': 'B' });
  expect(window.texts()).toEqual({ 'a.ts*': 'A' });

  disk.files.set('/p/new/deep/b.ts', 'newer');
  const undoing = edits.review.undoLatest();
  await answer('Take back the other change');
  await undoing;
  // One changed file holds back the rename of its whole folder, so `/p/new/a.ts` stays there too.
  // The deleted folder doesn't depend on it and comes back.
  expect(files()).toEqual({
    '/p/new/a.ts': 'a',
    '/p/new/deep/b.ts': 'newer',
    '/p/gone/c.ts': 'c',
    '/p/gone/logo.png': '\ufffd',
  });
  disk.files.set('/p/new/deep/b.ts', 'B');
  await edits.review.undoLatest();
  expect([files(), edits.review.history()]).toEqual([before, []]);
  expect(window.texts()).toEqual({ 'a.ts': 'a' });
});

/**
 * Each entry holds the path by which the edit names the moved file, or null for no edit of its
 * own, and whether that edit stands before the rename.
 */
const MOVES = {
  'edited before its move': ['/p/a/util.ts', true],
  'edited after its move': ['/p/b/util.ts', false],
  'not edited': [null, true],
} as const;

test.each(Object.entries(MOVES))('a moved file, %s, comes back also after everything was saved', async (_, moved) => {
  const [editedAt, isFirst] = moved;
  put({ '/p/a/util.ts': './x', '/p/main.ts': './a/util' });
  // Both files are open, so their edits stay unsaved until `saveAll`.
  for (const path of ['/p/main.ts', '/p/a/util.ts']) await window.editorTabs.openFilePath(path);
  const own = editedAt === null ? [] : [textEdit(editedAt, replace(0, 0, 3, '../a/x'))];
  const rename = { kind: 'rename', oldUri: '/p/a/util.ts', newUri: '/p/b/util.ts' };
  // Character 2 of "./a/util" is the folder's letter, so the import becomes "./b/util".
  const main = textEdit('/p/main.ts', replace(0, 2, 3, 'b'));
  const { outcome } = await open({ documentChanges: [...(isFirst ? own : []), main, rename, ...(isFirst ? [] : own)] });
  await edits.review.apply();
  await window.saves.saveAll();
  expect(await outcome).toBe('applied');
  const text = editedAt === null ? './x' : '../a/x';
  expect(files()).toEqual({ '/p/b/util.ts': text, '/p/main.ts': './b/util' });

  await edits.review.undoLatest();
  await window.saves.saveAll();
  expect(files()).toEqual({ '/p/a/util.ts': './x', '/p/main.ts': './a/util' });
  // No dialog is left waiting: saving the edit's own text doesn't count as a change by somebody
  // else, so the undo has nothing to ask.
  expect([edits.review.history(), document.querySelector('[role=dialog]')]).toEqual([[], null]);
});

// Starts the save 0 to 23 microtasks after the move, so that it falls into different stages of it.
// Each round uses its own paths and can't disturb the next.
test('a save and a move of the same file wait for each other', async () => {
  for (const ticks of Array.from({ length: 24 }, (_, index) => index)) {
    const [from, to] = [`/p/a/${ticks}.ts`, `/p/b/${ticks}.ts`];
    put({ [from]: 'a' });
    const tabId = await window.editorTabs.openFilePath(from);
    window.sessions.getEditor(tabId)!.view.dispatch({ changes: { from: 1, insert: '!' } });
    const { outcome } = await open({ documentChanges: [{ kind: 'rename', oldUri: from, newUri: to }] });
    const applying = edits.review.apply();
    for (let tick = 0; tick < ticks; tick++) await Promise.resolve();
    await Promise.all([applying, window.saves.saveAll()]);
    // `ticks` is part of the comparison so that a failure names its timing. The typed "a!" must be
    // at the new path, and a late save must not bring the old path back.
    expect([ticks, await outcome, disk.files.get(to), disk.files.has(from)]).toEqual([ticks, 'applied', 'a!', false]);
  }
  expect(window.notices).toEqual([]);
});

test('a file that saves itself while its edit is reviewed has not changed', async () => {
  put({ '/p/a.ts': 'a', '/p/b.ts': 'b' });
  await window.editorTabs.openFilePath('/p/a.ts');
  window.sessions.getEditor(window.groups.activeTab!.id)!.view.dispatch({ changes: { from: 1, insert: '!' } });
  const { outcome } = await open({
    changes: { '/p/a.ts': [replace(0, 0, 1, 'A')], '/p/b.ts': [replace(0, 0, 1, 'B')] },
  });
  // The save gives the file another revision but the same text as in the review. `apply` then
  // takes the present state as its new baseline instead of asking.
  await window.saves.autoSave(window.groups.activeTab!.id);
  await edits.review.apply();
  expect([await outcome, files(), window.texts()]).toEqual([
    'applied',
    { '/p/a.ts': 'a!', '/p/b.ts': 'B' },
    { 'a.ts*': 'A!' },
  ]);
});

test('a folder moves, a file takes its place, and everything comes back', async () => {
  const before = { '/p/old/a.ts': 'a', '/p/gone/b.ts': 'b' };
  put(before);
  // Later steps reuse the paths that earlier ones freed. The undo has to clear them first: while
  // `index.ts` stands in `/p/old`, the moved folder can't return to its place.
  await open({
    documentChanges: [
      { kind: 'rename', oldUri: '/p/old', newUri: '/p/new' },
      { kind: 'create', uri: '/p/old/index.ts' },
      { kind: 'delete', uri: '/p/gone', options: { recursive: true } },
      { kind: 'create', uri: '/p/gone/deep/index.ts' },
    ],
  });
  await edits.review.apply();
  expect(files()).toEqual({ '/p/new/a.ts': 'a', '/p/old/index.ts': '', '/p/gone/deep/index.ts': '' });
  await edits.review.undoLatest();
  expect([files(), edits.review.history()]).toEqual([before, []]);
});

test('an undo removes the folders that the edit made, unless something else came into them', async () => {
  const before = { '/p/a.ts': 'a', '/p/old/b.ts': 'b' };
  put(before);
  const edit = {
    documentChanges: [
      { kind: 'create', uri: '/p/new/deep/c.ts' },
      { kind: 'rename', oldUri: '/p/a.ts', newUri: '/p/new/a.ts' },
      { kind: 'rename', oldUri: 'file:///p/old', newUri: 'file:///p/other/old' },
    ],
  };
  // The folders that don't exist before the edit. `/p/new/deep` comes with the created file, and
  // `/p/other` is needed as the parent of the renamed folder.
  const made = ['/p/new', '/p/new/deep', '/p/other'];
  const standing = (): string[] => made.filter((folder) => edits.folders.has(folder));
  await open(edit);
  await edits.review.apply();
  expect(standing()).toEqual(made);
  await edits.review.undoLatest();
  expect([files(), standing()]).toEqual([before, []]);

  await open(edit);
  await edits.review.apply();
  disk.files.set('/p/new/mine.ts', 'mine');
  await edits.review.undoLatest();
  // The foreign file keeps only the folder that it is in. `/p/new/deep` and `/p/other` are empty
  // after the undo and go.
  expect([files(), standing()]).toEqual([{ ...before, '/p/new/mine.ts': 'mine' }, ['/p/new']]);
});

test('nothing below a folder is changed when the folder could not be renamed', async () => {
  const before = { '/p/old/a.ts': 'a', '/p/new/b.ts': 'b' };
  put(before);
  // `/p/new` exists already and the rename has no `overwrite`, so it fails. The text edit names a
  // file that would be there only after the rename, and must not be tried.
  const { outcome } = await open({
    documentChanges: [
      { kind: 'rename', oldUri: '/p/old', newUri: '/p/new' },
      textEdit('/p/new/a.ts', replace(0, 0, 1, 'A')),
    ],
  });
  await edits.review.apply();
  expect([await outcome, files()]).toEqual(['failed', before]);
});

test('a failure after the write takes the edit back', async () => {
  put({ '/p/a.ts': 'a' });
  // Rejects after the file is written, which makes the whole edit fail: the text comes back and no
  // history entry stays.
  const afterApply = vi.fn(() => Promise.reject(new Error('The import could not be updated')));
  const edit = { changes: { '/p/a.ts': [replace(0, 0, 1, 'A')] } };
  expect(await edits.review.review(edit, { label: 'Move', afterApply })).toBe('failed');
  // `complete` because no change was left out, and not `verified` because the edit came without a
  // verification.
  expect(afterApply).toHaveBeenCalledWith({ complete: true, verified: false });
  expect([files(), edits.review.history()]).toEqual([{ '/p/a.ts': 'a' }, []]);
  expect(window.notices).toContain('The import could not be updated');
});

// No files are put on the disk, as these edits are refused while they are planned, before anything
// is read. In the first row the ranges 0 to 2 and 1 to 3 share a character. An empty list of
// changes doesn't save an edit: the second and fourth rows are refused for what they name.
test.each([
  ['overlaps', { changes: { '/p/a.ts': [replace(0, 0, 2, ''), replace(0, 1, 3, '')] } }],
  ['no file', { changes: { 'untitled:1': [] } }],
  ['no text', { documentChanges: [{ textDocument: { uri: '/p/a.ts' }, edits: [{ range: {}, snippet: 'x' }] }] }],
  [
    'two texts of one file',
    {
      documentChanges: [
        textEdit('/p/a.ts'),
        { kind: 'rename', oldUri: '/p/a.ts', newUri: '/p/b.ts' },
        textEdit('/p/b.ts'),
      ],
    },
  ],
  [
    'a new file in place of one that it changed',
    {
      documentChanges: [
        textEdit('/p/a.ts', replace(0, 0, 1, 'A')),
        { kind: 'delete', uri: '/p/a.ts' },
        { kind: 'create', uri: '/p/a.ts' },
      ],
    },
  ],
])('an edit with %s is refused whole', async (_what, edit) => {
  expect(await edits.review.review(edit, { label: 'x' })).toBe('failed');
  expect(window.notices).toEqual(['The edit is invalid. Nothing was changed.']);
});

test('a newer edit takes the place of the one under review', async () => {
  put({ '/p/a.ts': 'a' });
  const edit = { changes: { '/p/a.ts': [replace(0, 0, 1, 'A')] } };
  const { outcome: first } = await open(edit, { forcePreview: true });
  // `open` won't do here: the first review is still current and not busy, so its wait could end
  // before the second one is shown.
  const second = edits.review.review(edit, { label: 'Second', forcePreview: true });
  expect(await first).toBe('cancelled');
  // Escape must reach the second review, so its label has to be in the preview first.
  await vi.waitFor(() => expect(edits.preview.el.textContent).toContain('Second'));
  edits.preview.el.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape' }));
  expect(await second).toBe('cancelled');
});
