/*
 * Tests tabs that are more than a text file in an editor: previews, guarded configurations, plugin
 * views, comparisons, and files whose encoding or bytes make them hard to treat as text. Each test
 * opens a window over a disk in memory, acts through the window's own services and then looks at
 * tabs, texts, notices and that disk. Answers to dialogs are put into `window.answers` before the
 * step that asks; with none there, the question counts as dismissed. `window.texts()` gives the
 * text by tab title, with a star for unsaved text.
 */
import type { Text } from '@codemirror/state';
import { afterEach, expect, test, vi } from 'vitest';
import { failOnLeaks } from '#core/shared/lifecycle/testing.ts';
import { createTestClock } from '#core/shared/lifecycle/testing/clock.ts';
import { element } from '../../ui/kit/element.ts';
import { publishPluginView, type PluginViewOptions } from '../tabs/publish-plugin-view.ts';
import { closeTestWindows, openTestWindow, TestDisk, type TestWindow } from '../tabs/testing.ts';

failOnLeaks();
afterEach(closeTestWindows);

function diskWith(files: Record<string, string>): TestDisk {
  const disk = new TestDisk();
  for (const [path, text] of Object.entries(files)) disk.files.set(path, text);
  return disk;
}

test('a preview stands beside its text, follows it, and goes with it', async () => {
  const clock = createTestClock();
  const shown: string[] = [];
  // The preview may get a string or an editor text; `String` makes both comparable.
  const update = (text: string | Text): void => void shown.push(String(text));
  const createPreview = () => ({ element: element('div'), update, syncScroll: vi.fn(), dispose: vi.fn() });
  const window = openTestWindow({ disk: diskWith({ '/p/a.md': '# a' }), clock, ports: { createPreview } });
  await window.editorTabs.openFilePath('/p/a.md');
  const [group] = window.groups.groups;
  const { previews } = window.editorTabs;
  previews.toggle();
  expect(window.groups.groups.map(({ active }) => active?.title)).toEqual(['a.md', 'Preview: a.md']);
  // The preview gets a group of its own, but the first group stays active and keeps the focus, so
  // typing goes on in the text.
  expect(window.groups.active).toBe(group);
  expect(group!.active!.pane.contains(document.activeElement)).toBe(true);
  window.type('!');
  window.type('!');
  await clock.advance(250);
  // Two edits lead to a single update: "!# a" never reaches the preview, as both marks fall within
  // the same wait.
  expect(shown).toEqual(['# a', '!!# a']);
  window.answers.push('reopen');
  await window.editorTabs.reopenWithEncoding(group!.active!.id, 'koi8r');
  await clock.advance(250);
  expect(shown.at(-1)).toBe('# a');
  previews.toggle();
  expect(window.groups.allTabs()).toHaveLength(1);
  // Closing the preview leaves its group empty, and the group goes with it.
  expect(window.groups.count).toBe(1);
  previews.toggle();
  window.closeTab(group!.active!.id);
  // Closing the text takes its preview along, so no tab is left that follows nothing.
  expect(window.groups.allTabs()).toEqual([]);
});

test('another encoding is read anew, after a question about unsaved text', async () => {
  const window = openTestWindow({ disk: diskWith({ '/p/a': 'x\ny' }) });
  await window.editorTabs.openFilePath('/p/a', { line: 2 });
  window.type('1');
  await window.editorTabs.openFilePath('/p/a', { encoding: 'windows1251' });
  expect(window.texts()).toEqual({ 'a*': 'x\n1y' });
  window.answers.push('reopen');
  await window.editorTabs.openFilePath('/p/a', { encoding: 'windows1251' });
  expect(window.texts()).toEqual({ a: 'x\ny' });
  // Reading the file anew keeps the cursor on its line; it doesn't jump back to the top.
  expect(window.editorTabs.statusOf(window.groups.activeTab)?.cursor?.line).toBe(2);
});

// Each row holds the queued answer, the tab's encoding afterwards and the text on disk. Without an
// answer the file keeps "x", although the tab stays at the encoding that was chosen.
test.each([
  ['utf8', 'utf8', '1x'],
  ['replace', 'windows1251', '1x'],
  [undefined, 'windows1251', 'x'],
])('characters that the encoding lacks: %s', async (answer, encoding, saved) => {
  const disk = diskWith({ '/p/a': 'x' });
  const window = openTestWindow({ disk });
  await window.editorTabs.openFilePath('/p/a');
  const tab = window.groups.activeTab!;
  window.type('1');
  window.editorTabs.setForm(tab.id, { encoding: 'windows1251' });
  if (answer) window.answers.push(answer);
  await window.saveTab(tab);
  expect(tab.encoding).toBe(encoding);
  expect(disk.files.get('/p/a')).toBe(saved);
});

test('a guarded configuration is saved by its owner alone', async () => {
  const window = openTestWindow();
  const callbacks = { changed: vi.fn(), save: vi.fn(async () => false) };
  const payload = { documentId: 'config-1', title: 'Config', content: '\uFEFF{}' };
  // The text starts with a byte-order mark. The editor hides it, but the callback gets it back in
  // front of the changed text.
  window.editorTabs.openProtectedConfig(payload, callbacks);
  window.type(' ');
  // The second opening only brings the tab to the front; a fresh editor would have lost the typed
  // space.
  window.editorTabs.openProtectedConfig(payload, callbacks);
  expect(window.texts()).toEqual({ 'Config*': ' {}' });
  expect(callbacks.changed).toHaveBeenCalledWith('\uFEFF {}');
  // The owner answers false, which the tab's saver turns into a rejection, so that the save can't
  // count as done.
  await expect(window.saveTab(window.groups.activeTab!)).rejects.toThrow('protected config save was refused');
  await window.session.flush();
  // A guarded document is left out of the session, so its text isn't stored there.
  expect(window.session.snapshot().tabs).toEqual([]);
});

test('a plugin reads and changes the text behind its view of a file', async () => {
  const disk = diskWith({ '/p/a.csv': 'a,b' });
  const window = openTestWindow({ disk });
  const visual = element('div');
  await window.editorTabs.openFilePath('/p/a.csv');
  const { id, pane } = window.groups.activeTab!;
  // Puts the tab into the state of a plugin's view: the text editor is gone and the pane holds the
  // plugin's element alone.
  window.sessions.disposeTab(id);
  pane.replaceChildren(visual);
  const reload = async (): Promise<boolean> => (await window.sync.reload(id)) === 'reloaded';
  const source = await window.editorTabs.attachHandledDocument(id, visual, reload);
  const changed = vi.fn();
  source.onDocumentInvalidated(changed);
  const { revision } = source.document.snapshot();
  const edits = [{ from: 0, to: 1, text: 'z' }];
  // Replaces the first character of "a,b", which gives "z,b" and raises the revision by one.
  expect(source.document.applyEdits(revision, edits)).toEqual({ applied: true, revision: revision + 1 });
  // The same edits under the old revision are refused, since their positions belong to a text that
  // has changed.
  expect(source.document.applyEdits(revision, edits)).toEqual({ applied: false, reason: 'stale' });
  // The revision is right here, but the text has three characters and the range ends at 9. Nothing
  // is applied, so the listener below has been called just once.
  expect(source.document.applyEdits(revision + 1, [{ from: 2, to: 9, text: '' }])).toMatchObject({ reason: 'invalid' });
  expect(source.document.snapshot()).toEqual({ text: 'z,b', revision: revision + 1, conflict: false });
  expect(changed).toHaveBeenCalledOnce();
  expect(source.document.showSource()).toBe(true);
  // The plugin's element is hidden once the source is shown, and a save then writes the edit that
  // the plugin made.
  expect(visual.checkVisibility()).toBe(false);
  await window.saveTab(window.groups.activeTab!);
  expect(disk.files.get('/p/a.csv')).toBe('z,b');
  source.dispose();
});

test('a plugin may take over a file that is still being opened, once', async () => {
  const window = openTestWindow({ disk: diskWith({ '/p/a.png': '' }) });
  // `opened` is set further down; a default value is worked out at each call, so this holds as
  // long as nobody calls `publish` before that.
  const publish = (options: Partial<PluginViewOptions>, opening = opened): string =>
    publishPluginView(
      pluginPorts(window),
      'images',
      { title: 'Picture', render: () => undefined, ...options },
      opening,
    );
  // Not awaited, so that the plugin steps in while the file is still being read. The tab and the
  // record of its opening exist already.
  const done = window.editorTabs.openFilePath('/p/a.png');
  const tab = window.groups.activeTab!;
  const opened = window.editorTabs.openings.recordOf(tab.id);
  // The plugin's view takes over the tab that is there, so the id stays the same and no second tab
  // appears.
  expect(publish({ render: (pane) => pane.append('drawn') })).toBe(tab.id);
  await done;
  // The read that ends later must not turn the tab back into a document, and the tab no longer
  // stands for the file.
  expect(tab).toMatchObject({ kind: 'plugin', title: 'Picture', filePath: undefined });
  expect(tab.pane.textContent).toContain('drawn');
  // The opening was used up by the first view, so a second one can't claim it.
  expect(() => publish({})).toThrow('file_view_not_live');
  const failing = (): void => {
    throw new Error('broken');
  };
  expect(() => publishPluginView(pluginPorts(window), 'images', { title: 'x', render: failing })).toThrow('broken');
  // A view whose rendering throws leaves no tab behind; the one that counts here is the picture
  // from above.
  expect(window.groups.allTabs()).toHaveLength(1);
});

test('a plugin’s tab that comes back stays behind a document that the person has opened since', async () => {
  const window = openTestWindow({ disk: diskWith({ '/p/a': '' }) });
  const comeBack = (): string =>
    publishPluginView(pluginPorts(window), 'images', {
      title: 'Picture',
      // Asks to be active in the first group, as a view that is restored does; the document opened
      // there meanwhile still wins.
      render: () => undefined,
      activate: true,
      restoreGroup: 0,
    });
  await window.editorTabs.openFilePath('/p/a');
  const first = comeBack();
  // Without a key so far: the next ones go to the document.
  expect(window.groups.activeTab?.title).toBe('a');
  // The focus has to stay as well, or the next keys would go to the plugin's view.
  expect(window.groups.activeTab?.pane.contains(document.activeElement)).toBe(true);

  // What only took the place of the plugin's tab gives it back.
  window.groups.activateTab(first);
  // The document now comes to the front only because the plugin's tab went away, not because the
  // person opened it. So the returning tab may take its place again.
  window.closeTab(first);
  expect(window.groups.activeTab?.title).toBe('a');
  comeBack();
  expect(window.groups.activeTab?.title).toBe('Picture');
});

function pluginPorts(window: TestWindow): Parameters<typeof publishPluginView>[0] {
  return {
    ...window,
    // The window has no such function at its top level; a plugin that takes over a tab needs it to
    // stop the file's opening.
    cancelOpening: (tabId) => window.editorTabs.openings.cancel(tabId),
    updateStatus: vi.fn(),
    updateToolbar: vi.fn(),
  };
}

test('text in conflict with its file can be compared with it', async () => {
  const disk = diskWith({ '/p/a': 'one' });
  // The arguments of the call are all that this test needs, so the comparison itself may fail.
  const computeDiff = vi.fn(async () => Promise.reject(new Error('no worker here')));
  const window = openTestWindow({ disk, ports: { computeDiff } });
  await window.editorTabs.openFilePath('/p/a');
  window.type('mine ');
  disk.files.set('/p/a', 'theirs');
  window.answers.push('compare');
  await window.saveTab(window.groups.activeTab!);
  expect(window.groups.activeTab!.title).toBe('a: differences');
  expect(computeDiff).toHaveBeenLastCalledWith(
    expect.objectContaining({ leftText: 'theirs', rightText: 'mine one' }),
    expect.anything(),
  );
});

test('any two files can be compared, and are followed in their tabs and on disk', async () => {
  const disk = diskWith({ '/p/a': 'one', '/q/a': 'two' });
  const compared: string[] = [];
  // Notes the two texts before it throws, so that the pairs can be checked without a worker that
  // compares them.
  const computeDiff = vi.fn(async ({ leftText, rightText }: { leftText: string; rightText: string }) => {
    compared.push(`${leftText} | ${rightText}`);
    throw new Error('no worker here');
  });
  const window = openTestWindow({ disk, ports: { computeDiff } });
  const id = await window.editorTabs.openFilePath('/p/a');
  window.type('unsaved ');
  await window.documentComparisons!.compare('/p/a', '/q/a');
  const comparison = window.groups.activeTab!;
  const titles = () => [...comparison.pane.querySelectorAll('.diff-title')].map((title) => title.textContent);
  expect(titles()).toEqual(['/p/a', '/q/a']);
  window.sessions.getEditor(id)!.view.dispatch({ changes: { from: 0, insert: 'still ' } });
  // An open tab's unsaved text counts, not its file's, and each further edit is followed.
  await expect.poll(() => compared.at(-1)).toBe('still unsaved one | two');
  // Without the tab only the file is left, so the left side falls back from "still unsaved one" to
  // "one".
  window.closeTab(id);
  // Each row pairs a new text on disk with one occasion to look again: the tab comes into sight,
  // changed files are reported, or the window gets the focus.
  for (const [text, look] of [
    ['newer', () => comparison.onVisibilityChanged!(true)],
    ['changed in sight', () => window.comparisons!.filesChanged((path) => path === '/q/a')],
    ['changed outside the project', () => globalThis.dispatchEvent(new Event('focus'))],
  ] as const) {
    disk.files.set('/q/a', text);
    look();
    await expect.poll(() => compared.at(-1)).toBe(`one | ${text}`);
  }
  disk.files.delete('/q/a');
  window.comparisons!.filesChanged(() => true);
  // A file that goes away during a comparison counts as empty, and its title says so; the
  // comparison stays open.
  await expect.poll(() => compared.at(-1)).toBe('one | ');
  expect(titles()).toEqual(['/p/a', '/q/a: no longer on disk']);
  await window.documentComparisons!.compare('/p/a', '/p/gone');
  // A file that can't be read from the start gets a notice instead, with its name and not its
  // whole path.
  expect(window.notices).toEqual(['“gone” could not be read from disk.']);
});

/** A window with a file that is no text as long as it holds the sign for unreadable bytes. */
async function openFragileFile() {
  const disk = diskWith({ '/p/a': 'one' });
  const host = disk.host();
  // Marks an answer as lossy while the file holds the replacement character. The disk is asked at
  // each read, so a test can turn a file into text and back.
  const readFile: typeof host.readFile = async (path) => {
    const answer = await host.readFile(path);
    return { ...answer, lossy: disk.files.get(path)!.includes('�') };
  };
  const computeDiff = () => Promise.reject(new Error('nothing is compared'));
  const window = openTestWindow({ disk, ports: { host: { ...host, readFile }, computeDiff } });
  return { disk, window, id: await window.editorTabs.openFilePath('/p/a') };
}

test('a picture is not compared as if it were text', async () => {
  const { disk, window } = await openFragileFile();
  // Both characters are needed: the first makes the read lossy, and only a lossy text with a zero
  // near its start counts as binary.
  disk.files.set('/p/picture', '�\0');
  await window.documentComparisons!.compare('/p/a', '/p/picture');
  expect(window.notices).toEqual(['“picture” is not text, so it can’t be compared.']);
});

test('a file that ceases to be text on disk can no longer be changed', async () => {
  const { disk, window, id } = await openFragileFile();
  // The same tab goes through both states, so the second row shows that the lock is lifted again
  // once the file is readable.
  for (const [text, readOnly] of [
    ['�', true],
    ['two', false],
  ] as const) {
    disk.change('/p/a', text);
    await expect.poll(() => window.texts()).toEqual({ a: text });
    await expect.poll(() => window.sessions.getEditor(id)?.view.state.readOnly).toBe(readOnly);
  }
});

// Each row gives a way to take the file's text and the questions that come before the common one.
// Reloading asks none, while a save first asks about the conflict.
test.each([
  ['reload from disk', (window: TestWindow) => window.reloadFromDisk(), []],
  [
    'a save that takes the file',
    (window: TestWindow) => void window.saveTab(window.groups.activeTab!),
    ['“a” changed on disk since you opened it'],
  ],
])('%s asks before unsaved text goes for a file that is no text', async (_what, reload, before) => {
  const { disk, window } = await openFragileFile();
  // One "reload" for each earlier question: none for the first row, one for the second.
  const takes = before.map(() => 'reload');
  const questions = [...before, 'Put the file in place of your text of “a”?'];
  window.type('mine ');
  disk.change('/p/a', '�');
  await expect.poll(() => window.groups.activeTab!.diskState).toBe('changed-on-disk');
  // A copy, as the window adds to its own list; comparing that list with itself would prove
  // nothing.
  const notices = [...window.notices];

  // The last question gets no answer in this round, so the typed text and the conflict must both
  // stay.
  window.answers.push(...takes);
  reload(window);
  await expect.poll(() => window.questions).toEqual(questions);
  // That nothing happens can't be polled for. The short wait gives a mistaken reload the time to
  // show itself.
  await new Promise((resolve) => setTimeout(resolve, 10));
  expect(window.texts()).toEqual({ 'a*': 'mine one' });
  expect(window.groups.activeTab!.diskState).toBe('changed-on-disk');
  expect(window.notices).toEqual(notices);

  // The same way again, now with consent: the file's text replaces the typed one, and all
  // questions were asked a second time.
  window.answers.push(...takes, 'reopen');
  reload(window);
  await expect.poll(() => window.texts()).toEqual({ a: '�' });
  expect(window.questions).toEqual([...questions, ...questions]);
});

test('a file is read anew in the encoding that it was saved in', async () => {
  const disk = diskWith({ '/p/a': 'x' });
  const host = disk.host();
  // The spy passes each read on to the disk and records which encoding was asked for.
  const readFile = vi.fn(host.readFile);
  const window = openTestWindow({ disk, ports: { host: { ...host, readFile } } });
  await window.editorTabs.openFilePath('/p/a');
  const tab = window.groups.activeTab!;
  window.editorTabs.setForm(tab.id, { encoding: 'windows1251' });
  window.answers.push('replace');
  await window.saveTab(tab);
  disk.change('/p/a', 'y');
  await expect.poll(() => window.texts()).toEqual({ a: 'y' });
  // The reload after the outside change names the encoding of the last save, not the one in which
  // the file was first opened.
  expect(readFile).toHaveBeenLastCalledWith('/p/a', { encoding: 'windows1251' });
});
