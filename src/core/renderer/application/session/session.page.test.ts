/*
 * Plays what a window leaves behind and what the next one makes of it, against a disk that exists
 * only in the test. Typically a test opens a window, types, lets the session be stored by a flush
 * or by the clock, and then reads the stored data or restarts on the same disk. Results are
 * compared through `texts()`, where a star marks unsaved text and “(unread)” a document that has
 * not been loaded. The tests about changing projects hold a step open with a promise, so that
 * typing, storing and closing fall into the middle of the move.
 */
import { undo } from '@codemirror/commands';
import { afterEach, expect, test, vi } from 'vitest';
import type { SettingsSnapshot } from '#contracts/shared/settings/snapshot.ts';
import type { SessionPanels, SessionSnapshot } from '#contracts/shared/workspace/session.ts';
import { failOnLeaks } from '#core/shared/lifecycle/testing.ts';
import { createTestClock, type TestClock } from '#core/shared/lifecycle/testing/clock.ts';
import { DEFAULT_SETTINGS } from '#core/shared/settings/defaults.ts';
import { closeTestWindows, openTestWindow, TestDisk, type TestWindow } from '../tabs/testing.ts';
import type { RootsSnapshot } from '../workspace/roots.ts';

failOnLeaks();
afterEach(closeTestWindows);

/**
 * Stands in for the preparation that `restore` waits for, where a test has none.
 */
const none = async (): Promise<void> => undefined;

/** Opens a window as a start does, with what the last one left behind. */
async function restart(disk: TestDisk, folder: string | null = null, isAlone = false): Promise<TestWindow> {
  // The old window has to be gone before the new one opens, and `startup` has to be set before
  // that too, because the new window starts from it.
  await closeTestWindows();
  disk.startup = { folder, isAlone };
  const window = openTestWindow({ disk });
  await window.session.restore(none);
  // Restored tabs are read only when somebody looks at them. Loading the active tab of each group
  // here gives the tests a fixed state: fronts are read, all others are still “(unread)”.
  for (const { active } of window.groups.groups) if (active) await window.editorTabs.openings.load(active.id);
  return window;
}

test('a window comes back as it was: groups, tabs, carets and unsaved text', async () => {
  const disk = new TestDisk();
  for (const name of ['a', 'b', 'c']) disk.files.set(`/p/${name}`, `${name}\n\nlast`);
  const window = openTestWindow({ disk });
  await window.workspace.openFolder('/p');
  await window.editorTabs.openFilePath('/p/a');
  await window.editorTabs.openFilePath('/p/b', { line: 3 });
  window.groups.openSplit('right');
  await window.editorTabs.openFilePath('/p/c');
  window.type('unsaved ');
  window.editorTabs.newFile();
  window.editorTabs.newFile();
  window.type('😀 note');
  // A flush answers the titles of the documents that could not be kept, so an empty list means
  // that everything was stored.
  expect(await window.session.flush()).toEqual([]);

  const next = await restart(disk, '/p');
  // “Untitled 1” was never typed into and is missing here, while the other note keeps its number
  // 2.
  expect(next.groups.groups.map(({ tabManager }) => tabManager.all().map(({ title }) => title))).toEqual([
    ['a', 'b'],
    ['c', 'Untitled 2'],
  ]);
  expect(next.groups.active).toBe(next.groups.groups[1]);
  // Only b and the note are in front in their groups; a and c wait unread, and c is already marked
  // as unsaved without having been loaded.
  expect(next.texts()).toEqual({ a: '(unread)', b: 'b\n\nlast', 'c*': '(unread)', 'Untitled 2*': '😀 note' });
  expect(next.editorTabs.statusOf(next.groups.groups[0]!.active)?.cursor?.line).toBe(3);
  // The count takes in a, b, c and the one note that came back.
  expect(next.notices).toEqual(['4 tabs restored']);
  next.groups.activateTab(next.groups.findFileTab('/p/c')!.tab.id);
  await vi.waitFor(() => expect(next.texts()['c*']).toBe('unsaved c\n\nlast'));
  // What the person types next goes on where the last words ended.
  next.type('text ');
  expect(next.texts()['c*']).toBe('unsaved text c\n\nlast');
  next.groups.activateTab(next.groups.groups[1]!.tabManager.all()[1]!.id);
  await vi.waitFor(() => expect(next.texts()['Untitled 2*']).toBe('😀 note'));
  // The note is 7 UTF-16 units long but only 6 code points. A caret stored in one unit and
  // restored in the other would put the s before the last e.
  next.type('s');
  expect(next.texts()['Untitled 2*']).toBe('😀 notes');
});

// Text and caret are stored separately, so one can be newer than the other. With newer text the
// caret must go behind “two”, although the list still has it behind “one”. With older text the
// list points into a second line that did not come back, and the caret belongs behind “one”.
test.each([
  ['text is newer', 'sessionsFull', 'one\nand two!last'],
  ['text is older', 'draftsFull', 'one!last'],
] as const)(
  'after a crash the caret stands behind the last words that came back, where the %s than the list',
  async (_, full, text) => {
    const disk = new TestDisk();
    disk.files.set('/p/a', 'last');
    const window = openTestWindow({ disk });
    await window.editorTabs.openFilePath('/p/a');
    window.type('one');
    await window.session.flush();
    // The first flush stored both parts. From here on one of them is refused, so the second flush
    // leaves them at different ages.
    disk[full] = true;
    window.type('\nand two');
    await window.session.flush();

    const next = await restart(disk);
    next.type('!');
    expect(next.texts()['a*']).toBe(text);
  },
);

test('a caret that only moved is stored too', async () => {
  const disk = new TestDisk();
  disk.files.set('/p/a', 'one\ntwo');
  const window = openTestWindow({ disk });
  await window.editorTabs.openFilePath('/p/a');
  await window.session.flush();
  window.sessions.getEditor(window.groups.activeTab!.id)!.view.dispatch({ selection: { anchor: 6 } });
  const stored = (): unknown => disk.sessions.get(null)?.tabs[0];
  await vi.waitFor(() => expect(stored()).toMatchObject({ cursorLine: 2, cursorColumn: 3 }));
});

test('a group without tabs comes back, but not one whose tabs no session keeps', async () => {
  const disk = new TestDisk();
  disk.files.set('/p/a', 'a');
  const window = openTestWindow({ disk });
  await window.editorTabs.openFilePath('/p/a');
  window.groups.openSplit('right');
  // This note stays empty and is not kept. Its group does hold a tab, though, so it does not count
  // as an empty group and is closed on the way back.
  window.editorTabs.newFile();
  window.groups.openSplit('down');
  await window.session.flush();

  const next = await restart(disk);
  const tabsOf = ({ groups }: TestWindow): number[] => groups.groups.map(({ tabManager }) => tabManager.all().length);
  // Of three groups the first returns with its file and the third, which was empty, returns empty.
  // The third was active, and it is now the second one.
  expect(tabsOf(next)).toEqual([1, 0]);
  expect(next.groups.active).toBe(next.groups.groups[1]);

  // Without any tab the list of empty groups is ignored, so a divided window comes back as a
  // single group.
  disk.sessions.set(null, { ...disk.sessions.get(null)!, tabs: [] });
  expect(tabsOf(await restart(disk))).toEqual([0]);
  // No group has the index 7. The lookup finds nothing for it, and no group is brought to the
  // front on its account.
  disk.sessions.set(null, { ...disk.sessions.get(null)!, emptyGroups: [0, 7], activeGroup: 7 });
  expect(tabsOf(await restart(disk))).toEqual([0]);
});

test('notes of two windows come back with a number each', async () => {
  const disk = new TestDisk();
  const window = openTestWindow({ disk });
  window.editorTabs.newFile();
  window.type('note');
  await window.session.flush();
  const stored = disk.sessions.get(null)!;
  // Doubling the list gives two entries with the title “Untitled 1”, as two windows would. The
  // second has to take the next number, which leaves 3 for a new note.
  disk.sessions.set(null, { ...stored, tabs: [...stored.tabs, ...stored.tabs] });
  const next = await restart(disk);
  next.editorTabs.newFile();
  expect(Object.keys(next.texts())).toEqual(['Untitled 1*', 'Untitled 2*', 'Untitled 3']);
});

test('a file that one window had unsaved and another only open comes back once', async () => {
  const disk = new TestDisk();
  disk.files.set('/p/a', 'a');
  const window = openTestWindow({ disk });
  await window.editorTabs.openFilePath('/p/a');
  await window.session.flush();
  const [saved] = disk.sessions.get(null)!.tabs;
  window.type('unsaved ');
  await window.session.flush();
  const stored = disk.sessions.get(null)!;
  // The entry without unsaved text is put first on purpose. Looking only at the tabs opened so far
  // would let it in; the paths with unsaved text are collected before the loop, so it is skipped
  // and the later entry wins.
  disk.sessions.set(null, { ...stored, tabs: [saved!, ...stored.tabs] });
  const next = await restart(disk);
  await vi.waitFor(() => expect(next.texts()).toEqual({ 'a*': 'unsaved a' }));
});

test('unsaved text that comes back behind another tab tells what became of its file', async () => {
  const disk = new TestDisk();
  const window = openTestWindow({ disk });
  for (const name of ['changed', 'removed', 'same', 'later', 'untouched', 'front']) {
    disk.files.set(`/p/${name}`, 'one');
    await window.editorTabs.openFilePath(`/p/${name}`);
    window.type('mine ');
  }
  await window.session.flush();
  await closeTestWindows();
  disk.change('/p/changed', 'theirs');
  disk.change('/p/removed', null);
  // The file now has exactly the text that was unsaved, so nothing is left to save and the tab
  // comes back without a mark.
  disk.change('/p/same', 'mine one');

  const next = await restart(disk);
  // Turns each tab into one word, in tab order: “saved” where nothing is unsaved, otherwise the
  // state of its file, or “in-sync” where the tab has none.
  const marks = (): string[] =>
    next.groups.allTabs().map(({ tab }) => (tab.dirty ? (tab.diskState ?? 'in-sync') : 'saved'));
  await vi.waitFor(() =>
    expect(marks()).toEqual(['changed-on-disk', 'removed-on-disk', 'saved', 'in-sync', 'in-sync', 'in-sync']),
  );
  // This change comes after the restart, to a tab that nobody has looked at. Its file has to be
  // followed all the same.
  disk.change('/p/later', 'theirs');
  await vi.waitFor(() => expect(marks()[3]).toBe('changed-on-disk'));
  // The two files that differ had their documents loaded, while “untouched” is known to be in sync
  // and is still unread.
  expect(next.texts()).toMatchObject({ 'changed*': 'mine one', 'later*': 'mine one', 'untouched*': '(unread)' });
  expect(next.groups.activeTab?.title).toBe('front');
});

test('line endings that were chosen and not saved yet come back', async () => {
  const disk = new TestDisk();
  disk.files.set('/p/a', 'one\ntwo\n');
  const window = openTestWindow({ disk });
  await window.workspace.openFolder('/p');
  // Not a letter is typed: the choice of line endings alone makes the tab unsaved, and it has to
  // be kept like text.
  window.editorTabs.setForm(await window.editorTabs.openFilePath('/p/a'), { eol: 'crlf' });
  await window.session.flush();

  const next = await restart(disk, '/p');
  // The text shows plain line feeds whatever was chosen; the pairs appear only in the file that is
  // written below.
  expect(next.texts()).toEqual({ 'a*': 'one\ntwo\n' });
  await next.saveTab(next.groups.activeTab!);
  expect(disk.files.get('/p/a')).toBe('one\r\ntwo\r\n');
});

test('unsaved text can be saved although its file is no text any more', async () => {
  const disk = new TestDisk();
  disk.files.set('/p/a', 'one');
  const window = openTestWindow({ disk });
  await window.workspace.openFolder('/p');
  await window.editorTabs.openFilePath('/p/a');
  window.type('mine ');
  await window.session.flush();
  disk.files.set('/p/a', '\ufffd');

  const next = await restart(disk, '/p');
  next.type('and more ');
  // Undo takes back what was typed after the restart and stops at the restored text. It must not
  // go on to what the file holds now.
  undo(next.sessions.getEditor(next.groups.activeTab!.id)!.view);
  expect(next.texts()).toEqual({ 'a*': 'mine one' });
  // The file is no longer the one that the text was based on, so the save asks first and needs
  // this answer.
  next.answers.push('overwrite');
  expect(await next.saveTab(next.groups.activeTab!)).toBe(true);
  expect(disk.files.get('/p/a')).toBe('mine one');
});

test('the folders that were open beside the project come back with it, unless one folder alone was asked for', async () => {
  const disk = new TestDisk();
  disk.files.set('/p/a', 'one');
  const window = openTestWindow({ disk });
  await window.workspace.openFolder('/p');
  // One answer for each further folder: both join the project instead of taking its place.
  window.answers.push('attach', 'attach');
  for (const further of ['/q', '/r']) await window.workspace.openFolder(further);
  await window.editorTabs.openFilePath('/p/a');
  window.type('mine ');
  await window.session.flush();

  // The window with one folder alone must not wipe out the stored neighbours, because the next
  // start expects all three again.
  expect((await restart(disk, '/p', true)).workspace.folders).toEqual(['/p']);
  expect((await restart(disk, '/p')).workspace.folders).toEqual(['/p', '/q', '/r']);
  // One folder that refuses costs neither the other folder nor the unsaved text. It leads to a
  // notice, and the start goes on.
  disk.closedFolders.add('/q');
  const next = await restart(disk, '/p');
  expect([next.workspace.folders, next.texts()]).toEqual([['/p', '/r'], { 'a*': 'mine one' }]);
  expect(next.notices).toContain('The folders could not be changed: EACCES');
});

test('unsaved text comes back although the project’s settings could not be read', async () => {
  const disk = new TestDisk();
  const window = openTestWindow({ disk });
  window.editorTabs.newFile();
  window.type('a note');
  await window.session.flush();
  await closeTestWindows();
  const next = openTestWindow({ disk });
  // The failure reaches the caller of `restore`. The flush that follows runs in a window whose
  // start has failed, and it must not replace the stored note with an empty session.
  await expect(next.session.restore(() => Promise.reject(new Error('no settings')))).rejects.toThrow('no settings');
  await next.session.flush();
  expect((await restart(disk)).texts()).toEqual({ 'Untitled 1*': 'a note' });
});

test('unsaved text of a file with mixed line endings comes back with them', async () => {
  const disk = new TestDisk();
  // The endings differ from line to line. Edits to the first and the last line must leave each
  // ending where it was, so one common ending for the whole file would not do.
  disk.files.set('/p/a', 'one\r\ntwo\nthree\r\nfour');
  const window = openTestWindow({ disk });
  await window.workspace.openFolder('/p');
  await window.editorTabs.openFilePath('/p/a');
  window.type('1 ');
  await window.editorTabs.openFilePath('/p/a', { line: 4 });
  window.type('4 ');
  await window.session.flush();

  const next = await restart(disk, '/p');
  await next.saveTab(next.groups.activeTab!);
  expect(disk.files.get('/p/a')).toBe('1 one\r\ntwo\nthree\r\n4 four');
});

test('the panels around the tabs come back with their project', async () => {
  const disk = new TestDisk();
  const panelsOf = (folder: string | null): SessionPanels => ({ openFolders: [`${folder}/src`], bottom: 'output' });
  const restored: SessionPanels[] = [];
  // The type has to be written out because `window` is used inside its own initializer. The
  // function that uses it may run only after the assignment.
  const window: TestWindow = openTestWindow({
    disk,
    ports: {
      panels: { capture: () => panelsOf(window.workspace.primary), restore: (panels) => void restored.push(panels) },
    },
  });
  // The first folder opens into an empty window without a question; only the two changes after it
  // need an answer.
  window.answers.push('replace', 'replace');
  for (const folder of ['/p', '/q', '/p']) await window.workspace.openFolder(folder);
  expect(disk.sessions.get('/q')?.panels).toEqual(panelsOf('/q'));
  // Neither folder has stored panels on its first visit, so only the return to /p restores
  // something.
  expect(restored).toEqual([panelsOf('/p')]);
});

test('is stored at the latest half a second after the first change, however long the typing goes on', async () => {
  const disk = new TestDisk();
  const clock = createTestClock();
  const window = openTestWindow({ disk, clock });
  window.editorTabs.newFile();
  // Lets the storing that the new note may have set off run out, so that the first key starts a
  // fresh half second.
  await clock.advance(1000);
  // The 25 keys are 100 ms apart, so there is never a longer pause. A delay that began again with
  // each key would store nothing before the end; one counted from the first change stores every
  // 500 ms, which makes 5 times in 2.5 seconds.
  for (let key = 0; key < 25; key++) {
    window.type('x');
    await clock.advance(100);
  }
  expect([...disk.drafts.values()].map(({ length }) => length)).toEqual([25]);
  expect(disk.draftPieces).toHaveLength(5);
});

test('sends a long text in pieces, and only when it changed', async () => {
  const disk = new TestDisk();
  const window = openTestWindow({ disk });
  window.editorTabs.newFile();
  window.type('x');
  const { view } = window.sessions.getEditor(window.groups.activeTab!.id)!;
  // The x and 100,000 emoji make 200,001 UTF-16 units, which needs four pieces of at most 65,536.
  // Because of the x each pair begins at an odd offset, so a cut at exactly 65,536 would split
  // one; the first piece has to end one unit earlier.
  view.dispatch({ changes: { from: 1, insert: '😀'.repeat(100_000) }, userEvent: 'input.paste' });
  await window.session.flush();
  expect([...disk.drafts.values()]).toEqual([`x${'😀'.repeat(100_000)}`]);
  expect(disk.draftPieces.every((piece) => piece.isWellFormed() && piece.length <= 65_536)).toBe(true);
  const sent = disk.draftPieces.length;
  expect(sent).toBe(4);
  // Nothing has changed since the last flush, so the number of pieces must stay the same.
  await window.session.flush();
  expect(disk.draftPieces).toHaveLength(sent);
});

test.each([
  ['draftsFull', 'The unsaved text of “Untitled 1” can not be kept safe: ENOSPC'],
  ['sessionsFull', 'What is open can not be kept for the next start: ENOSPC'],
] as const)('%s: tells once what could not be kept, and keeps it as soon as there is room', async (full, notice) => {
  const disk = new TestDisk();
  const clock = createTestClock();
  disk[full] = true;
  const window = openTestWindow({ disk, clock });
  window.editorTabs.newFile();
  window.type('x');
  // Both flushes name the note as not kept, even where only the session list was refused, but the
  // notice appears a single time.
  for (let attempt = 0; attempt < 2; attempt++) expect(await window.session.flush()).toEqual(['Untitled 1']);
  expect(window.notices).toEqual([notice]);
  disk[full] = false;
  // Nobody types or flushes any more. Only a new attempt on the clock can store the note within
  // these six seconds.
  await clock.advance(6_000);
  expect([...disk.drafts.values()]).toEqual(['x']);
  expect(disk.sessions.get(null)?.tabs).toHaveLength(1);
});

test('who types on while the session is stored is not told that the text can not be kept', async () => {
  const disk = new TestDisk();
  const host = disk.host();
  const typing: TestWindow = openTestWindow({
    disk,
    ports: {
      host: {
        ...host,
        // Each write is followed by another letter, so the text is ahead of its stored copy
        // whenever a write ends. The flush has to finish nevertheless and must not take this for a
        // failure.
        async writeDraft(...draft) {
          await host.writeDraft(...draft);
          typing.type('x');
        },
      },
    },
  });
  typing.editorTabs.newFile();
  typing.type('x');
  expect(await typing.session.flush()).toEqual([]);
  expect(disk.sessions.get(null)?.tabs).toHaveLength(1);
});

test('a document that could not be kept safe is forgotten once it is saved', async () => {
  const disk = new TestDisk();
  const clock = createTestClock();
  disk.files.set('/p/a', 'a');
  disk.draftsFull = true;
  const window = openTestWindow({ disk, clock });
  await window.editorTabs.openFilePath('/p/a');
  window.type('x');
  await window.session.flush();
  await window.saveTab(window.groups.activeTab!);
  await clock.advance(6_000);
  // With the list emptied by hand, any later attempt for the saved document would show up as a new
  // entry. None may come in the 20 seconds that follow.
  disk.sessions.clear();
  await clock.advance(20_000);
  expect(disk.sessions.size).toBe(0);
});

test.each([
  ['changed', 'theirs', 'changed-on-disk'],
  ['deleted', null, 'removed-on-disk'],
])('unsaved text of a file that was %s meanwhile is kept and marked', async (_what, onDisk, state) => {
  const disk = new TestDisk();
  disk.files.set('/p/a', 'one');
  const window = openTestWindow({ disk });
  await window.editorTabs.openFilePath('/p/a');
  window.type('mine ');
  await window.session.flush();
  if (onDisk === null) disk.files.delete('/p/a');
  else disk.files.set('/p/a', onDisk);

  const next = await restart(disk);
  expect(next.texts()).toEqual({ 'a*': 'mine one' });
  expect(next.groups.activeTab!.diskState).toBe(state);
  await next.editorTabs.openings.load(next.groups.activeTab!.id);
  // Saving without being asked must not overwrite a file that changed, nor bring back one that was
  // deleted. The disk stays as it was, and the text is still there after one more start.
  await next.saves.autoSave(next.groups.activeTab!.id);
  expect(disk.files.get('/p/a') ?? null).toBe(onDisk);
  await next.session.flush();
  expect((await restart(disk)).texts()).toEqual({ 'a*': 'mine one' });
});

test('unsaved text that nobody looked at survives any number of starts', async () => {
  const disk = new TestDisk();
  disk.files.set('/p/a', 'one');
  let window = openTestWindow({ disk });
  await window.editorTabs.openFilePath('/p/a');
  window.type('mine ');
  window.editorTabs.newFile();
  window.type('front');
  await window.session.flush();
  // The window of each round never loads the text of a, yet its flush writes the session that the
  // next round starts from. The stored text has to be carried over unread, or it would be lost in
  // the second round.
  for (let start = 0; start < 2; start++) {
    window = await restart(disk);
    expect(window.texts()).toEqual({ 'a*': '(unread)', 'Untitled 1*': 'front' });
    expect(await window.session.flush()).toEqual([]);
  }
  // Saving everything includes the document that is still unread.
  await window.saves.saveAll();
  expect(disk.files.get('/p/a')).toBe('mine one');
});

test('two hundred tabs are there at once, and read only where somebody looks', async () => {
  const disk = new TestDisk();
  const tabs = Array.from({ length: 200 }, (_, index) => {
    disk.files.set(`/p/${index}.ts`, `file ${index}`);
    // Tab 150 alone is marked active, so its file is the only one that may be read and its editor
    // the only one that may be built.
    return { kind: 'file', path: `/p/${index}.ts`, title: `${index}.ts`, group: 0, active: index === 150 } as const;
  });
  disk.sessions.set(null, { version: 1, savedAt: 0, folders: [], tabs, activeGroup: 0 } satisfies SessionSnapshot);
  const window = await restart(disk);
  expect(window.groups.allTabs()).toHaveLength(200);
  expect(disk.reads).toEqual(['/p/150.ts']);
  expect(document.querySelectorAll('.cm-editor')).toHaveLength(1);
});

test('the window leaves a project only once the edit of its files is written', async () => {
  const order: unknown[] = [];
  const editsWritten = async (): Promise<void> => {
    // The pause makes the order meaningful: a window that did not wait would report the project
    // before “written” is pushed.
    await new Promise((resolve) => setTimeout(resolve));
    order.push('written');
  };
  const projectChanged = ({ primary }: RootsSnapshot): void => void order.push(primary);
  const window = openTestWindow({ disk: new TestDisk(), ports: { editsWritten, projectChanged } });
  window.answers.push('replace');
  for (const folder of ['/p', '/q']) await window.workspace.openFolder(folder);
  // The wait applies to the first project as well, although no other was left for it.
  expect(order).toEqual(['written', '/p', 'written', '/q']);
});

test('another project has its own tabs, and nothing typed on the way is lost', async () => {
  const disk = new TestDisk();
  for (const file of ['/p/a', '/q/b']) disk.files.set(file, file);
  const window = openTestWindow({ disk });
  await window.workspace.openFolder('/p');
  await window.editorTabs.openFilePath('/p/a');
  window.type('1');
  window.answers.push('replace');
  await window.workspace.openFolder('/q');
  // The unsaved letter is not asked about. It was stored with /p and is expected again further
  // down.
  expect(window.texts()).toEqual({});
  await window.editorTabs.openFilePath('/q/b');
  window.type('2');
  window.answers.push('replace');
  await window.workspace.openFolder('/p');
  await window.editorTabs.openings.load(window.groups.activeTab!.id);
  expect(window.texts()).toEqual({ 'a*': '1/p/a' });
  await window.workspace.closeProject();
  expect(window.texts()).toEqual({});
  expect(window.workspace.folders).toEqual([]);
  // The window last showed /p and then nothing. The session of /q still has what was typed there
  // before the change.
  expect((await restart(disk, '/q')).texts()).toEqual({ 'b*': '2/q/b' });
});

test('a project waits for the documents that are being saved', async () => {
  const disk = new TestDisk();
  disk.files.set('/p/a', 'a');
  const window = openTestWindow({ disk });
  await window.workspace.openFolder('/p');
  await window.editorTabs.openFilePath('/p/a');
  window.type('mine ');
  const { promise, resolve } = Promise.withResolvers<void>();
  // The write hangs on this promise, so the save is still under way when the project is asked to
  // close.
  disk.writeGate = promise;
  void window.saveTab(window.groups.activeTab!);
  const closed = window.workspace.closeProject();
  // Gives a close that does not wait enough time to show itself by an empty list of folders.
  await new Promise((settle) => setTimeout(settle, 50));
  expect(window.workspace.folders).toEqual(['/p']);
  resolve();
  await closed;
  expect(disk.files.get('/p/a')).toBe('mine a');
  expect(disk.sessions.get('/p')!.tabs).toMatchObject([{ path: '/p/a' }]);
  // The session is stored after the save has ended, so it names the file but no unsaved text.
  expect(disk.sessions.get('/p')!.tabs[0]!.draft).toBeUndefined();
});

test('a window that closes on its way to another project leaves that one’s session alone', async () => {
  const disk = new TestDisk();
  for (const file of ['/p/a', '/q/b']) disk.files.set(file, file);
  const configured = Promise.withResolvers<void>();
  const moving = Promise.withResolvers<void>();
  // Reports that the move has got this far and then holds it, which lets the test flush between
  // the two projects.
  const reloadConfiguration = async (): Promise<void> => {
    moving.resolve();
    await configured.promise;
  };
  let window = openTestWindow({ disk });
  await window.workspace.openFolder('/q');
  await window.editorTabs.openFilePath('/q/b');
  window.type('2');
  await window.session.flush();
  await closeTestWindows();

  disk.startup = { folder: '/p', isAlone: false };
  window = openTestWindow({ disk, ports: { reloadConfiguration } });
  await window.session.restore(none);
  await window.editorTabs.openFilePath('/p/a');
  window.answers.push('replace');
  const switching = window.workspace.openFolder('/q');
  // The move has already begun, but the letter goes into a document of /p and must be stored
  // there.
  window.type('1');
  await moving.promise;
  // The flush starts while the window is between the projects. It must not store the tabs of /p
  // under /q, whose own unsaved text would be lost by that.
  const flushed = window.session.flush();
  configured.resolve();
  await Promise.all([switching, flushed]);
  expect(disk.sessions.get('/p')!.tabs).toMatchObject([{ path: '/p/a', draft: { baseRevision: expect.any(String) } }]);
  expect(disk.sessions.get('/q')!.tabs).toMatchObject([{ path: '/q/b', draft: { baseRevision: expect.any(String) } }]);
  expect((await restart(disk, '/p')).texts()).toEqual({ 'a*': '1/p/a' });
});

test('a window that closes at any moment of a move keeps the session of the project that it left', async () => {
  // Each round starts the flush one microtask later than the one before, from 0 to 39 turns after
  // the key press, so that the close meets the move at many different steps.
  for (let turns = 0; turns < 40; turns++) {
    const disk = new TestDisk();
    disk.files.set('/p/a', 'a');
    const moving = Promise.withResolvers<void>();
    const window = openTestWindow({ disk, ports: { reloadConfiguration: async () => moving.resolve() } });
    await window.workspace.openFolder('/p');
    await window.editorTabs.openFilePath('/p/a');
    window.answers.push('replace');
    const switching = window.workspace.openFolder('/q');
    await moving.promise;
    window.type('mine ');
    for (let turn = 0; turn < turns; turn++) await Promise.resolve();
    await Promise.all([window.session.flush(), switching]);
    await closeTestWindows();
    const { tabs } = disk.sessions.get('/p')!;
    // The number of turns stands in both strings, so a failure tells at which step the text was
    // lost.
    expect(`after ${turns}: ${tabs.map(({ draft }) => disk.drafts.get(draft?.id ?? '')).join()}`).toBe(
      `after ${turns}: mine a`,
    );
  }
});

test('what is begun while another project opens belongs to that one, and stays on screen', async () => {
  const disk = new TestDisk();
  const clock = createTestClock();
  for (const file of ['/p/a', '/q/b', '/q/c']) disk.files.set(file, file);
  const moving = Promise.withResolvers<void>();
  const configured = Promise.withResolvers<void>();
  // The first two projects open without delay; only the move that the test is about is held.
  let isSlow = false;
  const reloadConfiguration = async (): Promise<void> => {
    if (!isSlow) return;
    moving.resolve();
    await configured.promise;
  };
  const window = openTestWindow({ disk, clock, ports: { reloadConfiguration } });
  await window.workspace.openFolder('/q');
  await window.editorTabs.openFilePath('/q/b');
  window.answers.push('replace', 'replace');
  await window.workspace.openFolder('/p');
  await window.editorTabs.openFilePath('/p/a');
  window.editorTabs.newFile();
  window.type('old');

  isSlow = true;
  const switching = window.workspace.openFolder('/q');
  await moving.promise;
  await window.editorTabs.openFilePath('/q/c');
  window.type('1');
  window.editorTabs.newFile();
  window.type('new');
  const typed = window.groups.activeTab;
  // The configuration is still held back here, so storing must not wait until the new project is
  // ready.
  await clock.advance(2000);
  // Whatever happens now, it is stored.
  expect([...disk.drafts.values()].toSorted()).toEqual(['1/q/c', 'new', 'old']);
  configured.resolve();
  await switching;
  // What was begun during the move stays in front of the restored b. The note is number 2 because
  // the old project’s “Untitled 1” was still open when it was made.
  expect(Object.keys(window.texts())).toEqual(['c*', 'Untitled 2*', 'b']);
  // It is the same tab object, not a restored copy, so typing simply goes on in it and turns “new”
  // into “newer”.
  expect(window.groups.activeTab).toBe(typed);
  window.type('er');
  await window.session.flush();

  const titles = async (folder: string): Promise<string[]> => Object.keys((await restart(disk, folder)).texts());
  expect(await titles('/p')).toEqual(['a', 'Untitled 1*']);
  expect(await titles('/q')).toEqual(['c*', 'Untitled 2*', 'b']);
  expect([...disk.drafts.values()]).toContain('newer');
});

test('no file of a project is read once the window has left it: the host would ask about each', async () => {
  const disk = new TestDisk();
  const names = ['a', 'b', 'c', 'd'];
  for (const name of names) disk.files.set(`/p/${name}`, name);
  const first = openTestWindow({ disk });
  await first.workspace.openFolder('/p');
  // Opening b again puts it in front with unread tabs on both sides after the restart.
  for (const name of [...names, 'b']) await first.editorTabs.openFilePath(`/p/${name}`);
  await first.session.flush();
  const window = await restart(disk, '/p');
  // Forgets the reads of the start, so that only those caused by the move are counted.
  disk.reads.length = 0;
  window.answers.push('replace');
  await window.workspace.openFolder('/q');
  // As the tabs close one after another, no neighbour may be shown and read in passing.
  expect([window.texts(), disk.reads]).toEqual([{}, []]);
});

test('the tabs of a project are as they were when another one can not be opened', async () => {
  const disk = new TestDisk();
  for (const name of ['a', 'b']) disk.files.set(`/p/${name}`, name);
  disk.closedFolders.add('/q');
  const window = openTestWindow({ disk });
  await window.workspace.openFolder('/p');
  for (const name of ['a', 'b']) await window.editorTabs.openFilePath(`/p/${name}`);
  window.type('mine ');
  window.answers.push('replace');
  await expect(window.workspace.openFolder('/q')).rejects.toThrow('EACCES');
  // The tabs may have come back unread, so each is loaded before the texts are compared.
  for (const { tab } of window.groups.allTabs()) await window.editorTabs.openings.load(tab.id);
  expect([window.workspace.folders, window.texts()]).toEqual([['/p'], { a: 'a', 'b*': 'mine b' }]);
  await window.session.flush();
  expect(disk.sessions.get('/p')!.tabs).toHaveLength(2);
});

test('who types on in a document while another project opens finds every letter with its own', async () => {
  const disk = new TestDisk();
  disk.files.set('/p/a', '.');
  let typed = '';
  const host = disk.host();
  const typeOn = (): void => {
    if (window.groups.activeTab?.title !== 'a') return;
    window.type('x');
    typed += 'x';
  };
  const window: TestWindow = openTestWindow({
    disk,
    ports: { host: { ...host, saveSession: (snapshot) => host.saveSession(snapshot).finally(typeOn) } },
  });
  await window.workspace.openFolder('/p');
  await window.editorTabs.openFilePath('/p/a');
  window.answers.push('replace');
  await window.workspace.openFolder('/q');
  // How many letters fall into the move is left open; there has to be at least one, and the next
  // start has to show exactly as many.
  expect([window.texts(), typed]).toEqual([{}, expect.stringMatching(/x+/)]);
  expect((await restart(disk, '/p')).texts()).toEqual({ 'a*': `${typed}.` });
});

test.each([
  ['a session', { 'a*': '(unread)' }],
  ['a first session', {}],
])('what is typed while %s is still coming back is stored, and so is the session', async (_what, unread) => {
  const disk = new TestDisk();
  const clock = createTestClock();
  disk.files.set('/p/a', 'one');
  if ('a*' in unread) {
    const first = openTestWindow({ disk });
    await first.workspace.openFolder('/p');
    await first.editorTabs.openFilePath('/p/a');
    first.type('mine ');
    await first.session.flush();
    await closeTestWindows();
  }
  disk.startup = { folder: '/p', isAlone: false };
  const window = openTestWindow({ disk, clock });
  const preparing = Promise.withResolvers<void>();
  // This preparation never ends, so the restore never does either. The note must be stored without
  // waiting for it.
  void window.session.restore(async () => {
    preparing.resolve();
    await new Promise(() => undefined);
  });
  await preparing.promise;
  window.editorTabs.newFile();
  window.type('early');
  await clock.advance(1000);
  // In the first case the old tab has to be in the list beside the new note: storing early must
  // not drop what was just coming back.
  expect((await restart(disk, '/p')).texts()).toEqual({ ...unread, 'Untitled 1*': 'early' });
});

/** Every way on which a window can lose what it shows of a project, and the way back. */
type Road = (window: TestWindow, clock: TestClock, openAgain: () => Promise<TestWindow>) => Promise<TestWindow>;
/**
 * Each road starts with /p open and returns a window that has /p again. All but the last return
 * the same window, so a text can be lost there without any restart.
 */
const ROADS: Readonly<Record<string, Road>> = {
  async 'another project opens in its place'(window) {
    for (const folder of ['/q', '/p']) {
      window.answers.push('replace');
      await window.workspace.openFolder(folder);
    }
    return window;
  },
  async 'the project is closed'(window) {
    await window.workspace.closeProject();
    // The window is empty at once, and no answer was prepared for a question about the unsaved
    // text.
    expect(window.texts()).toEqual({});
    await window.workspace.openFolder('/p');
    return window;
  },
  async 'its folder is closed while another is open beside it'(window) {
    // Closing /p leaves /q as the only folder, so the way back is a change of project and needs
    // the answer “replace”.
    window.answers.push('attach');
    await window.workspace.openFolder('/q');
    await window.workspace.closeFolder('/p');
    window.answers.push('replace');
    await window.workspace.openFolder('/p');
    return window;
  },
  async 'the window ends without a word'(_window, clock, openAgain) {
    // Nothing is flushed on this road. One second on the clock has to be enough for everything to
    // be stored.
    await clock.advance(1000);
    return openAgain();
  },
};
const KEPT = [true, false];

// Four roads with two settings of two values each make 16 cases.
test.each(Object.keys(ROADS).flatMap((road) => KEPT.flatMap((ofP) => KEPT.map((ofQ) => [road, ofP, ofQ] as const))))(
  'unsaved text is back after this: %s (sessions restored: %s, in the other project: %s)',
  async (road, ofP, ofQ) => {
    const disk = new TestDisk();
    const clock = createTestClock();
    for (const name of ['a', 'clean', 'gone']) disk.files.set(`/p/${name}`, 'one');
    const openAgain = async (): Promise<TestWindow> => {
      await closeTestWindows();
      const settings = (): SettingsSnapshot => {
        // The setting is worked out anew at each call, so it follows the folder that is primary at
        // that moment.
        const restoreSession = window.workspace?.primary === '/q' ? ofQ : ofP;
        return { ...DEFAULT_SETTINGS, restoreSession };
      };
      const window: TestWindow = openTestWindow({ disk, clock, ports: { settings } });
      await window.session.restore(none);
      return window;
    };
    disk.startup = { folder: '/p', isAlone: false };
    const before = await openAgain();
    for (const name of ['clean', 'a', 'gone']) await before.editorTabs.openFilePath(`/p/${name}`);
    before.type('1 ');
    await before.editorTabs.openFilePath('/p/a');
    before.type('2 ');
    before.editorTabs.newFile();
    before.type('note');
    disk.change('/p/a', 'theirs');
    disk.change('/p/gone', null);

    const after = await ROADS[road]!(before, clock, openAgain);
    for (const { tab } of after.groups.allTabs()) await after.editorTabs.openings.load(tab.id);
    // The setting of /p decides only about the tab without unsaved text. The three unsaved ones
    // come back in every case, and the setting of /q must make no difference.
    expect(after.texts()).toEqual({
      ...(ofP ? { clean: 'one' } : {}),
      'a*': '2 one',
      'gone*': '1 one',
      'Untitled 1*': 'note',
    });
    // Questions about how to open a folder are expected. Any other would mean that the person was
    // asked about text that is kept anyway.
    expect(before.questions.filter((question) => !question.startsWith('Open'))).toEqual([]);
  },
);

test('a folder that was open beside the project closes with its files, after a question about unsaved text', async () => {
  const disk = new TestDisk();
  for (const file of ['/p/a', '/q/b', '/q/clean']) disk.files.set(file, 'one');
  const window = openTestWindow({ disk });
  await window.workspace.openFolder('/p');
  window.answers.push('attach');
  await window.workspace.openFolder('/q');
  for (const file of ['/p/a', '/q/clean', '/q/b']) await window.editorTabs.openFilePath(file);
  window.type('mine ');
  // Cancelling leaves the folder, its tabs and the unsaved text as they were.
  window.answers.push('cancel');
  await window.workspace.closeFolder('/q');
  expect([window.workspace.folders, window.texts()['b*']]).toEqual([['/p', '/q'], 'mine one']);
  // One answer is enough for both files of /q: the clean one closes without a question, and b is
  // written before its tab goes.
  window.answers.push('save');
  await window.workspace.closeFolder('/q');
  expect([window.workspace.folders, window.texts()]).toEqual([['/p'], { a: 'one' }]);
  expect(disk.files.get('/q/b')).toBe('mine one');
});
