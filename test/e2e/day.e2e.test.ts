/*
 * Goes through a person's working day in one application that the tests share: editing, quitting,
 * crashing, replacing text in many files, changing settings and restoring from history. The first
 * start opens a folder by hand; after a restart the same project and its unsaved texts must be
 * back. Tests compare what the page shows with what the files on disk hold, since the two differ
 * while a text is unsaved. Whatever a test changes for the whole application, such as the language
 * or the timeline, it sets back at its end.
 */
import {
  chmodSync,
  existsSync,
  readFileSync,
  readlinkSync,
  realpathSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { LocalHistoryStore } from '#core/main/workspace/history/local-history-store.ts';
import { type Application, startApplication } from '../driver/application.ts';
import { Editing } from '../driver/editing.ts';
import { makeFolder } from '../driver/fixture.ts';
import { startOnce } from '../driver/start-once.ts';

const NEEDLES = Array.from({ length: 200 }, (_, index) => `text-${index}.txt`);
/**
 * The first four letters of these names are the same, so each file begins as `const code = 1;`.
 * Only the comment typed into it later tells one tab's text from another's.
 */
const CODE = Array.from({ length: 10 }, (_, index) => `code-${index}.ts`);

/** Each test has files of its own, and leaves the application running. */
const running = startOnce(async () => {
  // With links in the path resolved, `folder` is the real place of the files, whichever way the
  // temporary folder is reached.
  const folder = realpathSync(
    makeFolder({
      'first.txt': 'one\n',
      'second.txt': 'two\n',
      'a.txt': 'one\n',
      'b.txt': 'two\n',
      'both.txt': 'one\n',
      'other.txt': 'two\n',
      'typed.txt': '',
      'shared.txt': 'one\n',
      'run.sh': 'echo new\n',
      'deep/target.txt': 'kept\n',
      ...Object.fromEntries(NEEDLES.map((name) => [name, 'a needle\n'])),
      ...Object.fromEntries(CODE.map((name) => [name, `const ${name.slice(0, 4)} = 1;\n`])),
    }),
  );
  const application = await startApplication();
  try {
    // As on a first day. Later starts find the project by themselves.
    await application.page.getByRole('button', { name: 'Open folder' }).first().click();
    await application.choose(folder);
    await application.page.getByRole('treeitem', { name: 'first.txt' }).waitFor();
  } catch (error) {
    // No test holds the application yet when this step fails, so nobody else could end it.
    await application[Symbol.asyncDispose]();
    throw error;
  }
  // The two fields are put on the application itself rather than on a copy, so its methods go on
  // working and `start` and `kill` act on the object that every test gets.
  return Object.assign(application, { folder, editing: new Editing(application) });
});

/**
 * Closes the window as a person does and waits for exit code 0. Only then comes `kill`, so a
 * forced end cannot pass for an orderly one.
 */
async function quit(application: Application): Promise<void> {
  await application.person.close((await application.person.windows())[0] as string);
  expect(await application.ended()).toBe(0);
  await application.kill();
}

test('a first day: a folder, an edit on disk, two groups, a terminal whose file shows in the explorer', async () => {
  const { page, folder, editing } = await running();
  await page.getByRole('treeitem', { name: 'first.txt' }).dblclick();
  await editing.type('new ');
  await page.keyboard.press('Control+s');
  await expect.poll(() => readFileSync(join(folder, 'first.txt'), 'utf8')).toBe('new one\n');

  await editing.run('Split right');
  await page.getByRole('treeitem', { name: 'second.txt' }).dblclick();
  const groups = page.locator('.editor-group');
  // Groups count from 0, from left to right: 1 is the one that the split has added.
  const tabOf = (group: number, name: string) => groups.nth(group).getByRole('tab', { name });
  await tabOf(1, 'second.txt').waitFor();
  await tabOf(1, 'second.txt').dragTo(tabOf(0, 'first.txt'));
  await tabOf(0, 'second.txt').waitFor();
  // Counted over the whole page: the drag must move the tab, not leave a second one behind.
  expect(await page.getByRole('tab', { name: 'second.txt' }).count()).toBe(1);

  await editing.run('New terminal');
  // The terminal's input field is not visible in the usual sense, so the wait is for its presence
  // only.
  await page.locator('.xterm-helper-textarea').waitFor({ state: 'attached' });
  await page.locator('.xterm-helper-textarea').focus();
  await page.keyboard.type('echo made > made.txt\n');
  // Nothing refreshes the explorer here. The file that the shell has written must show by itself.
  await page.getByRole('treeitem', { name: 'made.txt' }).dblclick();
  await editing.text.getByText('made').click();
});

test('quitting with unsaved documents asks nothing and loses nothing', async () => {
  const application = await running();
  const { folder, editing } = application;
  for (const name of ['a.txt', 'b.txt']) {
    await editing.open(name);
    await editing.type(`unsaved ${name} `);
  }
  await application.page.keyboard.press('Control+n');
  await editing.tab('Untitled 1').waitFor();
  await editing.type('a note');
  await quit(application);
  // The quit must not save on its own: the file keeps its old text, and the unsaved one has to
  // come back from elsewhere.
  expect(readFileSync(join(folder, 'a.txt'), 'utf8')).toBe('one\n');

  await application.start();
  // The page is read from the application again, since the window that was open before has been
  // closed.
  await application.page.getByText('a note').waitFor();
  await editing.tab('a.txt').click();
  await application.page.getByText('unsaved a.txt one').waitFor();
  await editing.run('Save all');
  // The note has never had a file, so saving everything has to ask for a path, and this is the
  // answer.
  await application.choose(join(folder, 'note.txt'));
  for (const [name, text] of [
    ['a.txt', 'unsaved a.txt one\n'],
    ['b.txt', 'unsaved b.txt two\n'],
    ['note.txt', 'a note'],
  ] as const)
    await expect.poll(() => readFileSync(join(folder, name), 'utf8')).toBe(text);
});

test('two applications on one folder see each other’s saves, and killed ones lose only what was typed last', async () => {
  const first = await running();
  const { folder, editing: here } = first;
  // `typed` is all that went into the editor, `stored` the last part of it that was seen in the
  // store.
  let [typed, stored] = ['', ''];
  // The block ends the second application before the first starts again, so what shows after that
  // start comes from the store and not from a neighbour still running.
  {
    await using second = await startApplication({ folder, home: first.home });
    const there = new Editing(second);
    await here.open('both.txt');
    await there.open('both.txt');
    await here.type('saved ');
    await first.page.keyboard.press('Control+s');
    await second.page.getByText('saved one').waitFor();

    // Both now hold unsaved changes to the same file. The second saves first, which leaves the
    // first with a text that is neither saved nor based on what the disk holds.
    await there.type('second ');
    await here.type('first ');
    await second.page.keyboard.press('Control+s');
    await here.tab('both.txt: changed on disk, unsaved').waitFor();
    await there.open('other.txt');
    await there.type('unsaved ');
    const texts = ['saved first one\n', 'unsaved two\n'];
    // Both texts must be in the store before the typing below, because the kill leaves no time for
    // a last save. The second one was typed in the other application.
    await expect.poll(() => first.storedTexts()).toEqual(expect.arrayContaining(texts));

    await there.open('typed.txt');
    // Without a pause in which a save could wait for the end of the typing.
    for (let changes = 0; changes < 3;) {
      // Each word is its own offset in the text: "0 ", "2 ", "4 ", "6 ", "8 ", "10 ", "13 " and so
      // on. A lost or swapped piece would therefore show.
      const word = `${typed.length} `;
      await second.page.keyboard.insertText(word);
      typed += word;
      const now = first.storedTexts().find((text) => text.startsWith('0 ')) ?? '';
      // Three different stored states have to appear while the typing goes on. If saving waited
      // for a pause, the loop would not end and the test would run out of time.
      if (now !== stored) changes += 1;
      stored = now;
    }
    await first.kill();
  }

  await first.start();
  await here.tab('both.txt: changed on disk, unsaved').click();
  await first.page.getByText('saved first one').waitFor();
  // This tab and `typed.txt` were opened in the second application only, yet the restarted first
  // one must bring them back.
  await here.tab('other.txt, unsaved').click();
  await first.page.getByText('unsaved two').waitFor();
  expect(readFileSync(join(folder, 'both.txt'), 'utf8')).toBe('second saved one\n');
  await here.tab('typed.txt, unsaved').click();
  await expect.poll(() => here.text.textContent()).toMatch(/^0 /);
  const restored = (await here.text.textContent()) as string;
  // What was typed last may be missing, but the rest must be an unbroken beginning of it. If "0 2
  // 4 " was seen in the store, "0 2 4 6 " is fine and "0 2 " is a loss.
  expect(typed.startsWith(restored)).toBe(true);
  expect(restored.length).toBeGreaterThanOrEqual(stored.length);
});

test('a file that changed under an unsaved tab is replaced only when the person says so', async () => {
  const { page, folder, editing } = await running();
  const file = join(folder, 'shared.txt');
  await editing.open('shared.txt');
  await editing.type('mine ');
  // Written past the application, so that the file changes while the tab holds unsaved text.
  writeFileSync(file, 'theirs\n');
  await editing.tab('shared.txt: changed on disk, unsaved').waitFor();
  await page.keyboard.press('Control+s');
  const question = page.getByRole('dialog');
  await question.waitFor();
  // While the question is open, neither answer may have been carried out.
  expect(readFileSync(file, 'utf8')).toBe('theirs\n');
  // Escape must leave both sides alone: the disk keeps their text, the tab keeps mine.
  await page.keyboard.press('Escape');
  await question.waitFor({ state: 'detached' });
  expect(readFileSync(file, 'utf8')).toBe('theirs\n');
  await page.getByText('mine one').waitFor();

  await page.keyboard.press('Control+s');
  await question.getByRole('button', { name: 'Overwrite with my text' }).click();
  await expect.poll(() => readFileSync(file, 'utf8')).toBe('mine one\n');
});

test('a replacement in 200 files is reviewed, keeps an unsaved tab unsaved, and is undone whole', async () => {
  const { page, folder, editing } = await running();
  // A set of the different contents, so 200 equal files come down to one entry.
  const texts = () => new Set(NEEDLES.map((name) => readFileSync(join(folder, name), 'utf8')));
  await editing.open('text-7.txt');
  await editing.type('unsaved needle, ');

  await page.keyboard.press('Control+Shift+H');
  await page.getByRole('textbox', { name: 'Find', exact: true }).fill('needle');
  // One match in each of 199 files, and two in `text-7.txt`, whose unsaved text "unsaved needle, a
  // needle" is searched instead of the one on disk.
  await page.getByText('201 matches in 200 files').waitFor();
  await page.getByLabel('Replace with').fill('thread');
  await page.keyboard.press('Enter');
  await page.getByText('201 of 201 changes in 200 files').waitFor();
  // The list of changes is only a preview; no file may change before Apply.
  expect([...texts()]).toEqual(['a needle\n']);
  await page.getByRole('button', { name: 'Apply' }).click();
  // Each file is made safe on the disk, which others may keep busy.
  await page.getByText('Changed 200 files').waitFor({ timeout: 120_000 });
  // For the open file the change goes into its unsaved text. Its disk content stays as it was,
  // which is why the set below still holds "a needle".
  expect(readFileSync(join(folder, 'text-7.txt'), 'utf8')).toBe('a needle\n');
  expect(texts()).toEqual(new Set(['a thread\n', 'a needle\n']));
  await page.getByText('unsaved thread, a thread').waitFor();

  // A single command has to take back both the written files and the change in the unsaved tab.
  await editing.run('Undo last refactoring');
  await expect.poll(() => [...texts()]).toEqual(['a needle\n']);
  await page.getByText('unsaved needle, a needle').waitFor();
});

test('language and theme change with ten tabs open, and none of them loses its text', async () => {
  const { page, editing } = await running();
  for (const name of CODE) {
    await editing.open(name);
    await editing.type(`/* ${name} */ `);
  }
  const textColor = () => page.evaluate(`getComputedStyle(document.querySelector('.cm-editor')).color`);
  const before = await textColor();
  await page.keyboard.press('Control+,');
  await page.getByLabel('Language', { exact: true }).selectOption('ru');
  // The labels change as soon as the language does, so from here on fields and tabs are found by
  // their Russian names.
  await page.getByLabel('Тема').selectOption('light-modern');
  await expect.poll(() => page.locator('html').getAttribute('data-theme')).toBe('light');
  for (const name of CODE) {
    await editing.tab(`${name}, не сохранено`).click();
    await page.getByText(`/* ${name} */`).waitFor();
  }
  expect(await textColor()).not.toBe(before);
  // Later tests look for English labels in this same application. The language goes last, which is
  // why its own field is still found under its Russian name.
  await page.keyboard.press('Control+,');
  await page.getByLabel('Тема').selectOption('vorn-dark');
  await page.getByLabel('Язык', { exact: true }).selectOption('en');
  await expect.poll(() => page.locator('html').getAttribute('data-theme')).toBe('dark');
});

test('a checkpoint gives a script back with its rights, and deletes nothing through a link', async () => {
  const { page, folder, editing, userData } = await running();
  const [script, target, link] = [join(folder, 'run.sh'), join(folder, 'deep/target.txt'), join(folder, 'link.txt')];
  chmodSync(script, 0o755);
  symlinkSync('deep/target.txt', link);
  // Writes to the application's own history folder, so that each file has an earlier state without
  // having been edited.
  const history = new LocalHistoryStore(join(userData, 'history'), () => 9);
  await history.pushImage(script, { kind: 'bytes', executable: true, bytes: Buffer.from('echo old\n') });
  // The recorded state is that there was no file, so restoring it means deleting the target.
  await history.pushImage(target, { kind: 'absent' });
  const rows = page.locator('.timeline-row');
  const restore = async (): Promise<void> => {
    // Exactly one row, so that its button is the only one that fits. The question that follows has
    // a button of the same name and is therefore searched on its own.
    await expect.poll(() => rows.count()).toBe(1);
    await rows.getByRole('button', { name: 'Restore' }).click();
    await page.getByRole('dialog').getByRole('button', { name: 'Restore' }).click();
  };

  await editing.open('run.sh');
  await editing.run('Toggle timeline');
  await restore();
  await expect.poll(() => editing.text.textContent()).toBe('echo old');
  // The restored script must be executable as before, not just have its old text.
  expect(statSync(script).mode & 0o777).toBe(0o755);
  // Restoring adds a row of its own to the timeline.
  await expect.poll(() => rows.count()).toBe(2);

  await editing.open('link.txt');
  // Nothing was recorded for `link.txt` itself, so the one row belongs to the file it points to.
  // Restoring through the link would delete that file, and both must still be there afterwards.
  await restore();
  await page.getByText('“link.txt” could not be restored').waitFor();
  expect([readlinkSync(link), readFileSync(target, 'utf8')]).toEqual(['deep/target.txt', 'kept\n']);

  await page.keyboard.press('Control+w');
  // The same state may be restored when the file is opened under its own name, and then the file
  // does go.
  await editing.open('target.txt');
  await restore();
  await expect.poll(() => existsSync(target)).toBe(false);
  await editing.run('Toggle timeline');
});
