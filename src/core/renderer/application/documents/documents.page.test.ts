/*
 * Drives a whole test window over a test disk and checks what the tabs show, what the files hold
 * and what the person was asked. `openFile` sets up the usual case of one open file, and the tests
 * then type, save or change the file from outside. In the answers of `texts()`, a star after a
 * name marks unsaved text. Answers are queued before the step that asks for them, and a write gate
 * holds a save open while something else happens.
 */
import { redo, undo } from '@codemirror/commands';
import { afterEach, expect, test, vi } from 'vitest';
import { failOnLeaks } from '#core/shared/lifecycle/testing.ts';
import { createTestClock } from '#core/shared/lifecycle/testing/clock.ts';
import {
  closeTestWindows,
  openTestWindow,
  TestDisk,
  type TestWindowOptions,
  type TestWindow,
} from '../tabs/testing.ts';

failOnLeaks();
afterEach(closeTestWindows);

const pause = (): Promise<void> => new Promise((resolve) => setTimeout(resolve, 10));

async function openFile(
  text = 'one\n',
  options: TestWindowOptions = {},
): Promise<{ disk: TestDisk; window: TestWindow; save: () => Promise<boolean> }> {
  const disk = options.disk ?? new TestDisk();
  disk.files.set('/p/a.txt', text);
  const window = openTestWindow({ disk, ...options });
  await window.editorTabs.openFilePath('/p/a.txt');
  // The active tab is looked up at each call, so `save` follows the person to another tab.
  return { disk, window, save: () => window.saveTab(window.groups.activeTab!) };
}

test('a place in a file is a line and a column, whether the file is open or not', async () => {
  const disk = new TestDisk();
  disk.files.set('/p/a.txt', 'one\n  two');
  const window = openTestWindow({ disk });
  for (const column of [3, 4]) {
    const id = await window.editorTabs.openFilePath('/p/a.txt', { line: 2, column });
    expect(window.sessions.getEditor(id)!.view.state.selection.main.head).toBe(3 + column);
  }
});

test('a file opens once, is edited and saved', async () => {
  const { disk, window, save } = await openFile();
  const id = window.groups.activeTab!.id;
  expect(await window.editorTabs.openFilePath('/p/./a.txt', { line: 2 })).toBe(id);
  window.type('two');
  expect(window.texts()).toEqual({ 'a.txt*': 'one\ntwo' });
  expect(await save()).toBe(true);
  expect(window.texts()).toEqual({ 'a.txt': 'one\ntwo' });
  expect(disk.files.get('/p/a.txt')).toBe('one\ntwo');
  expect(window.notices).toEqual([]);
});

test('undoing all edits leaves nothing to save, unless the file holds another text by then', async () => {
  const { disk, window, save } = await openFile();
  const { view } = window.sessions.getEditor(window.groups.activeTab!.id)!;
  // One letter: those of a word are several steps when the machine is busy.
  window.type('2');
  undo(view);
  expect(window.texts()).toEqual({ 'a.txt': 'one\n' });
  window.type('2');
  const gate = Promise.withResolvers<void>();
  disk.writeGate = gate.promise;
  const saved = save();
  // Gives the save time to take its text and reach the gate. An undo before that would leave
  // `one\n` to be written instead of `2one\n`.
  await pause();
  undo(view);
  // The editor is back at the text that was opened, but the file is about to hold `2one\n`. Being
  // clean depends on what was last written, not on an empty undo history.
  expect(window.texts()).toEqual({ 'a.txt*': 'one\n' });
  gate.resolve();
  await saved;
  expect(window.texts()).toEqual({ 'a.txt*': 'one\n' });
  redo(view);
  await save();
  undo(view);
  expect(window.texts()).toEqual({ 'a.txt*': 'one\n' });
  redo(view);
  expect(window.texts()).toEqual({ 'a.txt': '2one\n' });
  expect(disk.files.get('/p/a.txt')).toBe('2one\n');
});

test('a file that is still empty takes the line ending of new files, any other keeps its own', async () => {
  // The second file has no line break of its own, yet the setting does not apply to it: only an
  // empty file takes `\r\n`.
  for (const [before, after] of [
    ['', 'a\r\nb'],
    ['one', 'a\nbone'],
  ] as const) {
    const { disk, window, save } = await openFile(before, { settings: { defaultEol: 'crlf' } });
    window.type('a\nb');
    await save();
    expect(disk.files.get('/p/a.txt')).toBe(after);
  }
});

test('a file opens beside the keyboard, until the person turns to it', async () => {
  const disk = new TestDisk();
  disk.files.set('/p/a', 'a');
  const window = openTestWindow({ disk });
  const elsewhere = document.body.appendChild(document.createElement('button'));
  elsewhere.focus();
  const id = await window.editorTabs.openFilePath('/p/a', { focus: false });
  expect(window.groups.activeTab?.id).toBe(id);
  // The second call takes the other route, through a tab that is open already, and there the line
  // to reveal must not pull the focus either.
  await window.editorTabs.openFilePath('/p/a', { focus: false, line: 1 });
  expect(document.activeElement).toBe(elsewhere);
  elsewhere.remove();
  window.groups.activateTab(id);
  expect(window.groups.activeTab?.pane.contains(document.activeElement)).toBe(true);
});

test('a file with mixed line endings keeps those that nobody touched', async () => {
  const { disk, window, save } = await openFile('one\r\ntwo\nthree\r\n');
  window.type('new\n');
  await save();
  // The typed break is written as `\n`, though two of the three in the file are `\r\n`. The old
  // ones keep their form although they moved down a line.
  expect(disk.files.get('/p/a.txt')).toBe('new\none\r\ntwo\nthree\r\n');
  // Only the line breaks differ from what the editor shows. They must be taken over all the same,
  // or the next save would write the old ones back.
  disk.change('/p/a.txt', 'new\none\ntwo\r\nthree\n');
  await pause();
  window.type('!');
  await save();
  expect(disk.files.get('/p/a.txt')).toBe('new\n!one\ntwo\r\nthree\n');
});

test('a file that is not there says so, and opens once it is', async () => {
  const disk = new TestDisk();
  const window = openTestWindow({ disk });
  await window.editorTabs.openFilePath('/p/new.txt');
  // Taken before the second opening, so the last check also shows that the same tab recovered and
  // dropped its message.
  const { pane } = window.groups.activeTab!;
  expect(pane.querySelector('[role=alert]')?.textContent).toContain('/p/new.txt');
  disk.files.set('/p/new.txt', 'here');
  await window.editorTabs.openFilePath('/p/new.txt');
  expect(window.texts()).toEqual({ 'new.txt': 'here' });
  expect(pane.querySelector('[role=alert]')).toBeNull();
});

test('what changes on disk is shown, unless unsaved text would go', async () => {
  const { disk, window } = await openFile();
  disk.change('/p/a.txt', 'fresh');
  await vi.waitFor(() => expect(window.texts()).toEqual({ 'a.txt': 'fresh' }));
  window.type('mine ');
  disk.change('/p/a.txt', 'theirs');
  await vi.waitFor(() => expect(window.groups.activeTab!.diskState).toBe('changed-on-disk'));
  expect(window.texts()).toEqual({ 'a.txt*': 'mine fresh' });
  expect(window.notices).toEqual(['“a.txt” changed on disk. Your unsaved text stays.']);

  // The file now holds exactly the unsaved text, so nothing is left to save and the star goes
  // without a save.
  disk.change('/p/a.txt', 'mine fresh');
  await vi.waitFor(() => expect(window.texts()).toEqual({ 'a.txt': 'mine fresh' }));
  expect(window.groups.activeTab!.diskState).toBe('in-sync');
  disk.change('/p/a.txt', null);
  await vi.waitFor(() => expect(window.groups.activeTab!.diskState).toBe('removed-on-disk'));
});

test('carets stay at their text while a program writes the file anew, piece by piece', async () => {
  const lines = Array.from({ length: 1000 }, (_, line) => `line ${line}\n`).join('');
  const { disk, window } = await openFile(lines);
  const editor = window.sessions.getEditor(window.groups.activeTab!.id)!;
  // This is offset 6190, beyond the 4096 characters of the second piece. The caret's line is thus
  // missing from two of the three states, and the caret must still end at 6194, behind the four
  // characters of `new\n`.
  const at = lines.indexOf('line 700');
  editor.view.dispatch({ selection: { anchor: at } });
  for (const text of ['', `new\n${lines.slice(0, 4096)}`, `new\n${lines}`]) {
    disk.change('/p/a.txt', text);
    // Leaves each state on disk for a while, so that the window can notice it before the next one
    // comes.
    await new Promise((resolve) => setTimeout(resolve, 100));
  }
  await vi.waitFor(() => expect(editor.view.state.selection.main.head).toBe(at + 4), { timeout: 5000 });
  // One that stays empty is shown so.
  disk.change('/p/a.txt', '');
  await vi.waitFor(() => expect(window.texts()).toEqual({ 'a.txt': '' }), { timeout: 10_000 });
});

// Each row gives the end of the title, the queued answers, what the file holds afterwards and what
// the tabs show. The second answer of the last row is the new path.
test.each([
  ['nothing without an answer', [], 'theirs', { 'a.txt*': 'mine one' }],
  ['the file on request', ['overwrite'], 'mine one', { 'a.txt': 'mine one' }],
  ['the text on request', ['reload'], 'theirs', { 'a.txt': 'theirs' }],
  ['nothing when the text gets another name', ['save-as', '/p/b.txt'], 'theirs', { 'b.txt': 'mine one' }],
])('saving over a changed file replaces %s', async (_what, answers, onDisk, texts) => {
  const { disk, window, save } = await openFile('one');
  window.type('mine ');
  // The change is not noticed until the save.
  disk.files.set('/p/a.txt', 'theirs');
  window.answers.push(...answers);
  await save();
  expect(window.questions).toEqual(['“a.txt” changed on disk since you opened it']);
  expect(disk.files.get('/p/a.txt')).toBe(onDisk);
  expect(window.texts()).toEqual(texts);
});

test('a save that takes long shows so until it is over', async () => {
  const clock = createTestClock();
  const { disk, window, save } = await openFile('one', { clock });
  const isShown = (): boolean => window.groups.activeTab!.pane.querySelector('[role=progressbar]') !== null;
  window.type('1');
  const { promise, resolve } = Promise.withResolvers<void>();
  disk.writeGate = promise;
  const saved = save();
  // Each try moves the clock another 100 ms, so the test does not depend on the exact delay before
  // the bar appears.
  await vi.waitFor(async () => {
    await clock.advance(100);
    expect(isShown()).toBe(true);
  });
  resolve();
  await saved;
  expect(isShown()).toBe(false);
});

test('a file that is not wholly text is never written, neither anew nor elsewhere', async () => {
  // U+FFFD is the character that decoders put in place of bytes they cannot read. Writing it back
  // would replace those bytes for good.
  const { disk, window, save } = await openFile('one\ufffd');
  window.answers.push('/p/copy.txt');
  expect(await window.saves.saveAs(window.groups.activeTab!)).toBe(false);
  disk.change('/p/a.txt', null);
  await vi.waitFor(() => expect(window.groups.activeTab!.diskState).toBe('removed-on-disk'));
  expect(await save()).toBe(false);
  // The original was deleted, so an entry here could only come from one of the two refused saves.
  expect(disk.files.size).toBe(0);
});

test('text whose folder was deleted is saved in another place', async () => {
  const disk = new TestDisk();
  disk.files.set('/p/a.txt', 'one');
  const host = disk.host();
  // Fails as a missing folder does for paths under `/p/` and passes others on, so that only a save
  // elsewhere can succeed.
  const writeFile: typeof host.writeFile = async (path, ...text) => {
    if (path.startsWith('/p/')) throw Object.assign(new Error('no folder'), { code: 'ENOENT' });
    return host.writeFile(path, ...text);
  };
  const window = openTestWindow({ disk, ports: { host: { ...host, writeFile } } });
  await window.editorTabs.openFilePath('/p/a.txt');
  window.type('mine ');
  disk.files.delete('/p/a.txt');
  // No answer is queued, so the first attempt must fail and keep the text unsaved. The second
  // attempt asks the same question again, hence two in the end.
  expect(await window.saveTab(window.groups.activeTab!)).toBe(false);
  expect(window.texts()).toEqual({ 'a.txt*': 'mine one' });
  window.answers.push('save-as', '/q/b.txt');
  expect(await window.saveTab(window.groups.activeTab!)).toBe(true);
  expect(window.texts()).toEqual({ 'b.txt': 'mine one' });
  expect([...disk.files]).toEqual([['/q/b.txt', 'mine one']]);
  expect(window.questions).toEqual(Array(2).fill('The folder of “a.txt” is not there any more'));
});

test('a deleted file is written again', async () => {
  const { disk, window, save } = await openFile('one');
  window.type('1');
  disk.change('/p/a.txt', null);
  await vi.waitFor(() => expect(window.groups.activeTab!.diskState).toBe('removed-on-disk'));
  expect(await save()).toBe(true);
  expect(disk.files.get('/p/a.txt')).toBe('1one');
  expect(window.groups.activeTab!.diskState).toBe('in-sync');
});

test('typing during a save leaves the tab unsaved, and its own write is no foreign change', async () => {
  const { disk, window, save } = await openFile('');
  const gate = Promise.withResolvers<void>();
  window.type('a');
  disk.writeGate = gate.promise;
  const first = save();
  // The pauses fix the order: the first save waits at the gate with `a`, the second is asked for
  // at `ab`, and `c` comes after both. The file therefore ends as `ab` while the editor holds
  // `abc`.
  await pause();
  window.type('b');
  const second = save();
  await pause();
  window.type('c');
  gate.resolve();
  await Promise.all([first, second]);
  expect(disk.files.get('/p/a.txt')).toBe('ab');
  expect(window.texts()).toEqual({ 'a.txt*': 'abc' });
  // Time for a late notice of the window's own writes, which would show as a foreign change.
  await pause();
  expect(window.groups.activeTab!.diskState ?? 'in-sync').toBe('in-sync');
  expect(window.notices).toEqual([]);
});

test('saving tidies the text in the editor too', async () => {
  const settings = { trimTrailingWhitespace: true, insertFinalNewline: true };
  const { disk, window, save } = await openFile('a  \n\tb \t', { settings });
  window.type('x');
  await save();
  // The spaces behind `xa` and the space and tab behind `b` go, and a final break is added. The
  // tab that indents the line stays.
  expect(disk.files.get('/p/a.txt')).toBe('xa\n\tb\n');
  expect(window.texts()).toEqual({ 'a.txt': 'xa\n\tb\n' });
});

test('an untitled document gets its name when it is saved', async () => {
  const disk = new TestDisk();
  disk.files.set('/p/b.md', 'old');
  const window = openTestWindow({ disk });
  await window.editorTabs.openFilePath('/p/b.md');
  window.editorTabs.newFile();
  window.editorTabs.newFile();
  expect(Object.keys(window.texts())).toEqual(['b.md', 'Untitled 1', 'Untitled 2']);
  window.type('hello');
  expect(await window.saveTab(window.groups.activeTab!)).toBe(false);
  // This file is open in another tab. After the save one `b.md` is left, with the new text, and
  // the later save needs no further answer.
  window.answers.push('/p/b.md');
  expect(await window.saveTab(window.groups.activeTab!)).toBe(true);
  expect(disk.files.get('/p/b.md')).toBe('hello');
  expect(window.texts()).toEqual({ 'Untitled 1': '', 'b.md': 'hello' });
  window.type('!');
  await window.saveTab(window.groups.activeTab!);
  expect(disk.files.get('/p/b.md')).toBe('hello!');
});

test('documents save themselves after a pause, but never over a changed file', async () => {
  const clock = createTestClock();
  const { disk, window } = await openFile('', { clock, settings: { autoSave: true, autoSaveDelayMs: 500 } });
  window.type('a');
  await clock.advance(400);
  window.type('b');
  // 800 ms after the first letter but only 400 after the second: typing starts the delay of 500
  // anew. The next 200 ms pass it.
  await clock.advance(400);
  expect(disk.files.get('/p/a.txt')).toBe('');
  await clock.advance(200);
  expect(disk.files.get('/p/a.txt')).toBe('ab');

  window.type('c');
  // Set without a notice, so the automatic save itself has to find the change. It then marks the
  // tab and asks nothing.
  disk.files.set('/p/a.txt', 'theirs');
  await clock.advance(600);
  expect(disk.files.get('/p/a.txt')).toBe('theirs');
  expect(window.groups.activeTab!.diskState).toBe('changed-on-disk');
  expect(window.questions).toEqual([]);
});

test('or when the focus leaves them', async () => {
  const settings = { autoSave: true, autoSaveMode: 'onFocusChange' } as const;
  const { disk, window } = await openFile('', { settings });
  window.type('a');
  // The new document becomes the active tab, and that takes the focus from the file.
  window.editorTabs.newFile();
  await vi.waitFor(() => expect(disk.files.get('/p/a.txt')).toBe('a'));
});

test('closing asks about unsaved text, until nothing would be lost', async () => {
  const { disk, window } = await openFile('');
  const { id } = window.groups.activeTab!;
  window.type('a');
  // Two requests for one tab share a single question. It gets no answer, so the tab stays open.
  await Promise.all([window.closing.request(id), window.closing.request(id)]);
  expect(window.questions).toHaveLength(1);
  expect(window.texts()).toEqual({ 'a.txt*': 'a' });

  const gate = Promise.withResolvers<void>();
  disk.writeGate = gate.promise;
  // One answer for each round: `b` is typed while the first save is held, so that save does not
  // cover it and closing has to ask again.
  window.answers.push('save', 'save');
  const closing = window.closing.request(id);
  await vi.waitFor(() => expect(window.questions).toHaveLength(2));
  window.type('b');
  gate.resolve();
  await closing;
  expect(window.questions).toHaveLength(3);
  expect(disk.files.get('/p/a.txt')).toBe('ab');
  expect(window.texts()).toEqual({});
});

test('a renamed folder takes its open files along', async () => {
  const { disk, window } = await openFile('one');
  // This path begins with the renamed one but does not lie in it, so a plain comparison of
  // prefixes would wrongly move it too.
  disk.files.set('/p/a.txt.bak', '');
  await window.editorTabs.openFilePath('/p/a.txt.bak', { activate: false });
  window.type('1');
  // The move is done on the disk by hand, with the same content. `retargetTabsForRename` then has
  // only the tabs to adjust.
  disk.files.set('/q/a.txt', 'one');
  disk.files.delete('/p/a.txt');
  window.workspace.retargetTabsForRename('/p/a.txt', '/q/a.txt');
  expect(window.groups.allTabs().map(({ tab }) => tab.filePath)).toEqual(['/q/a.txt', '/p/a.txt.bak']);
  expect(await window.saveTab(window.groups.activeTab!)).toBe(true);
  expect(disk.files.get('/q/a.txt')).toBe('1one');
  expect(disk.files.has('/p/a.txt')).toBe(false);
});
