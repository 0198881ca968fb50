/*
 * Checks what outlasts a quit, a crash or a second application on the same profile: unsaved texts,
 * settings, the layout, earlier versions of files and a project's settings. The tests share one
 * application and one folder. They type in the page and compare it with the files on disk and with
 * the stored copies of unsaved texts, and some end the application and start it again in between.
 * The last test spoils the place of the project's settings, so it has to stay last.
 */
import { globSync, readFileSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { startApplication } from '../driver/application.ts';
import { Editing } from '../driver/editing.ts';
import { makeFolder } from '../driver/fixture.ts';
import { startOnce } from '../driver/start-once.ts';

const LONG_TEXT = Array.from({ length: 20_000 }, (_, line) => `line ${line} é\n`).join('');

/** One profile, whose application ends and starts again when a test needs that. Each test has files of its own. */
const running = startOnce(async () => {
  const folder = realpathSync(
    makeFolder({
      'a.txt': 'one\n',
      'b.txt': 'two\n',
      'both.txt': 'one\n',
      'first.txt': 'one\n',
      'long.txt': LONG_TEXT,
      'notes.txt': 'first\n',
      'other.txt': 'two\n',
      'second.txt': 'two\n',
      'typed.txt': '',
    }),
  );
  const application = await startApplication();
  // When the set-up fails, the caller gets just the error and no application to dispose of, so it
  // has to be ended here.
  try {
    // As on a first day. Later starts find the project by themselves.
    await application.page.getByRole('button', { name: 'Open folder' }).first().click();
    await application.choose(folder);
    await application.page.getByRole('treeitem', { name: 'a.txt' }).waitFor();
  } catch (error) {
    await application[Symbol.asyncDispose]();
    throw error;
  }
  // Adds to the application object itself and doesn't copy it. Tests that restart it read
  // application.page anew, since a page kept from before belongs to the window that is gone.
  return Object.assign(application, { folder, editing: new Editing(application) });
});

test('a long unsaved text is stored after each pause, wherever it was changed', async () => {
  const application = await running();
  const { keyboard } = application.page;
  await application.editing.open('long.txt');
  // Equal to [true] means that exactly one text is stored and that it is the wanted one. Comparing
  // inside the map keeps 20,000 lines out of a failure's message.
  const isStored = async (wanted: string): Promise<void> =>
    expect.poll(() => application.storedTexts().map((stored) => stored === wanted)).toEqual([true]);
  await keyboard.press('Control+Home');
  await keyboard.type('first ');
  await isStored(`first ${LONG_TEXT}`);
  await keyboard.press('Control+End');
  await keyboard.type('last');
  await isStored(`first ${LONG_TEXT}last`);
  await keyboard.press('Control+Home');
  // Deletes the word "first" but not the space after it, so the stored text now begins with a
  // space. Start, end and removal are thus three different kinds of change.
  await keyboard.press('Control+Delete');
  await isStored(` ${LONG_TEXT}last`);
  await keyboard.press('Control+s');
  await expect.poll(() => application.storedTexts()).toEqual([]);
});

test('a quit asks nothing, and texts, language, theme, keys and panels are as they were at the next start', async () => {
  const application = await running();
  const { folder, editing } = application;
  const theme = () => application.page.locator('html').getAttribute('data-theme');
  // Looks for the Russian name, so it counts only while the interface is in Russian. It is
  // compared with a count taken just before, because other untitled tabs may be open.
  const untitled = () => application.page.getByRole('tab', { name: /^Без имени/ }).count();
  const widthOf = async () => (await application.page.locator('#sidebar').boundingBox())?.width;
  for (const name of ['first.txt', 'second.txt']) {
    await editing.open(name);
    await editing.type(`unsaved ${name} `);
  }
  await application.page.keyboard.press('Control+n');
  await editing.tab('Untitled 1').waitFor();
  await editing.type('a thought');

  await application.page.keyboard.press('Control+,');
  await application.page.getByRole('tab', { name: 'Interface' }).click();
  await application.page.getByLabel('Language', { exact: true }).selectOption('ru');
  await application.page.getByRole('heading', { name: 'Проводник' }).waitFor();
  await application.page.getByRole('tab', { name: 'Настройки' }).waitFor();
  await application.page.getByLabel('Тема').selectOption('light-modern');
  await expect.poll(theme).toBe('light');

  await application.page.getByRole('tab', { name: 'Сочетания клавиш' }).click();
  await application.page.getByRole('button', { name: 'Новый файл: Ctrl+N' }).click();
  await application.page.keyboard.press('Control+Alt+M');
  await application.page.getByRole('button', { name: 'Новый файл: Ctrl+Alt+M' }).waitFor();
  const before = await untitled();
  await application.page.keyboard.press('Control+Alt+M');
  await expect.poll(untitled).toBe(before + 1);
  await application.takePicture('settings-changed');
  const stored = () => readFileSync(join(application.userData, 'settings.json'), 'utf8');
  // At once, and not only at the end.
  await expect.poll(stored).toContain('light-modern');

  const { mouse } = application.page;
  const edge = await application.page.locator('#sidebar-resizer').boundingBox();
  await mouse.move(edge!.x + 3, 300);
  await mouse.down();
  // Drags the edge 60 pixels to the right, in steps, so that the page sees movement between press
  // and release. The width is then measured, to be compared after the restart.
  await mouse.move(edge!.x + 63, 300, { steps: 4 });
  await mouse.up();
  const width = await widthOf();
  expect(width).toBeGreaterThan(300);
  const icon = await application.page.locator('[data-panel-key="workbench:explorer"]').boundingBox();
  await mouse.move(icon!.x + 10, icon!.y + 10);
  await mouse.down();
  await mouse.move(icon!.x + 600, 200, { steps: 3 });
  const { width: windowWidth } = (await application.page.locator('body').boundingBox())!;
  await mouse.move(windowWidth - 10, 100, { steps: 3 });
  await mouse.up();
  await application.takePicture('explorer-right');

  expect(await application.close()).toBe(0);
  await application.kill();
  // The quit asked nothing, but it didn't save in silence either: the file on disk still has its
  // old text.
  expect(readFileSync(join(folder, 'first.txt'), 'utf8')).toBe('one\n');

  await application.start();
  // The sidebar has the width measured before the quit, and one button is left in the activity
  // bar, since the explorer was dragged to the other side.
  expect([await widthOf(), await application.page.locator('#activitybar .activity-btn').count()]).toEqual([width, 1]);
  expect(await theme()).toBe('light');
  const restored = await untitled();
  await application.page.keyboard.press('Control+Alt+M');
  await expect.poll(untitled).toBe(restored + 1);
  // The tests after this one find tabs and buttons by their English names and use the default
  // keys, so both settings are put back.
  await application.applySettings({ language: 'en', keybindings: undefined });
  await application.page.locator('html[lang=en]').waitFor({ state: 'attached' });

  await editing.tab('Untitled 1, unsaved').click();
  await application.page.getByText('a thought').waitFor();
  await editing.tab('first.txt').click();
  await application.page.getByText('unsaved first.txt one').waitFor();
  await editing.run('Save all');
  // The untitled text has no file yet, so saving everything asks for a path. The two named files
  // are written where they are.
  await application.choose(join(folder, 'thought.txt'));
  for (const [name, text] of [
    ['first.txt', 'unsaved first.txt one\n'],
    ['second.txt', 'unsaved second.txt two\n'],
    ['thought.txt', 'a thought'],
  ] as const)
    await expect.poll(() => readFileSync(join(folder, name), 'utf8')).toBe(text);
});

test('documents are opened, edited and saved, and unsaved text survives a crash', async () => {
  const application = await running();
  const { folder, editing } = application;
  const open = async (name: string): Promise<void> => {
    await application.page.keyboard.press('Control+o');
    await application.choose(join(folder, name));
    await editing.tab(name).waitFor();
    await editing.text.click();
  };
  const press = (key: string): Promise<void> => application.page.keyboard.press(key);
  const type = (text: string): Promise<void> => application.page.keyboard.type(text);

  await open('a.txt');
  await press('Control+Home');
  await type('written ');
  await press('Control+s');
  await expect.poll(() => readFileSync(join(folder, 'a.txt'), 'utf8')).toBe('written one\n');

  await type('typed ');
  await press('Control+\\');
  await open('b.txt');
  await press('Control+n');
  await type('a note');
  // Sorted, as the order of the stored texts isn't part of the check. There are exactly two: b.txt
  // was opened but not changed, so nothing is stored for it.
  await expect.poll(() => application.storedTexts().sort()).toEqual(['a note', 'written typed one\n']);
  await application.kill();

  // Changed while no application runs. The next start must show the unsaved text and still notice
  // that the file is different now.
  writeFileSync(join(folder, 'a.txt'), 'changed meanwhile\n');
  await application.start();
  await application.page.getByText('a note').waitFor();
  await application.page.getByText('written typed one').waitFor();
  await editing.tab('a.txt: changed on disk, unsaved').waitFor();
  expect(await application.page.locator('.editor-group').count()).toBe(2);
  // The caret stands where the last words ended.
  await editing.type(' goes on');
  await application.page.getByText('a note goes on').waitFor();
  await application.takePicture('session-restored');
});

test('two applications on one folder see each other’s saves, and killed ones lose only what was typed last', async () => {
  const first = await running();
  const { folder, editing: here } = first;
  let [typed, stored] = ['', ''];
  {
    // Uses the home of the first, so both work on the same stored data. It is disposed of at the
    // end of the block, after the first was killed and before that one starts again.
    await using second = await startApplication({ folder, home: first.home });
    const there = new Editing(second);
    await here.open('both.txt');
    await there.open('both.txt');
    await here.type('saved ');
    await first.page.keyboard.press('Control+s');
    await second.page.getByText('saved one').waitFor();

    // Both now change "saved one" differently. The second saves "saved second one", so the first
    // keeps "saved first one" as unsaved text beside a file that changed under it.
    await there.type('second ');
    await here.type('first ');
    await second.page.keyboard.press('Control+s');
    await here.tab('both.txt: changed on disk, unsaved').waitFor();
    await there.open('other.txt');
    await there.type('unsaved ');
    const texts = ['saved first one\n', 'unsaved two\n'];
    // Read through the first application, though "unsaved two" was typed in the second: they share
    // the store. Further texts from earlier tests may be there too.
    await expect.poll(() => first.storedTexts()).toEqual(expect.arrayContaining(texts));

    await there.open('typed.txt');
    // Without a pause in which a save could wait for the end of the typing.
    for (let changes = 0; changes < 3;) {
      // Each word is the length of the text before it: "0 2 4 6 8 10 13 ". The text thus begins
      // with "0 ", by which its stored copy is found among the others.
      const word = `${typed.length} `;
      await second.page.keyboard.insertText(word);
      typed += word;
      const now = first.storedTexts().find((text) => text.startsWith('0 ')) ?? '';
      // The typing goes on until the stored copy was seen to change three times. So it must be
      // stored during the typing, as no pause ever comes.
      if (now !== stored) changes += 1;
      stored = now;
    }
    await first.kill();
  }

  await first.start();
  await here.tab('both.txt: changed on disk, unsaved').click();
  await first.page.getByText('saved first one').waitFor();
  await here.tab('other.txt, unsaved').click();
  await first.page.getByText('unsaved two').waitFor();
  expect(readFileSync(join(folder, 'both.txt'), 'utf8')).toBe('saved second one\n');
  await here.tab('typed.txt, unsaved').click();
  await expect.poll(() => here.text.textContent()).toMatch(/^0 /);
  const restored = (await here.text.textContent()) as string;
  // The restored text must be a beginning of what was typed, with nothing missing inside it, and
  // at least as long as the copy last seen. Only the end may be lost.
  expect(typed.startsWith(restored)).toBe(true);
  expect(restored.length).toBeGreaterThanOrEqual(stored.length);
});

test('an earlier version of a file is compared with its text and brought back', async () => {
  const application = await running();
  const { page, folder, editing } = application;
  await editing.open('notes.txt');
  for (const typed of ['second', 'third']) {
    await editing.text.click();
    await page.keyboard.press('Control+A');
    await page.keyboard.type(typed);
    await page.keyboard.press('Control+S');
    // Waits for each save before the next text replaces it, so that both texts reach the disk one
    // after the other.
    await expect.poll(() => readFileSync(join(folder, 'notes.txt'), 'utf8')).toContain(typed);
  }
  // Its version is listed once the save is over.
  await editing.tab(/^notes\.txt$/).waitFor();
  await page.keyboard.press('Control+Shift+M');
  await page.getByRole('tab', { name: 'Timeline' }).click();
  const versions = page.locator('.timeline-row');
  await versions.first().waitFor();
  await application.takePicture('timeline');
  await versions.last().getByRole('button', { name: 'Restore' }).click();
  await page.getByRole('dialog').getByRole('button', { name: 'Restore' }).click();
  await expect.poll(() => editing.text.textContent()).not.toContain('third');
  // The editor no longer contains "third" after the restore, so where the comparison shows it, it
  // comes from the kept version.
  await versions.first().getByRole('button', { name: 'Compare' }).click();
  await page.locator('.diff-text', { hasText: 'third' }).waitFor();
  await application.takePicture('comparison');
});

// The last one: the project's session has no place any more.
test("a project's settings file counts as soon as it is saved, and its values can be made the person's own", async () => {
  const application = await running();
  const { page } = application;
  await page.keyboard.press('Control+Shift+P');
  await page.keyboard.type('project settings file');
  await page.keyboard.press('Enter');
  await page.getByRole('tab', { name: 'settings.json' }).waitFor();
  // The name of the project's own folder isn't known here, so the file that the command has just
  // made is found by a pattern.
  const [file] = globSync(join(application.userData, 'workspaces', '*', 'settings.json'));
  writeFileSync(file!, '{ "tabSize": 3 }');

  await page.keyboard.press('Control+,');
  await page.getByRole('tab', { name: 'Editor' }).click();
  await expect.poll(() => page.getByLabel('Indentation width').inputValue()).toBe('3');
  await page.getByRole('button', { name: 'Use everywhere' }).click();
  // The value moves: it appears in the person's settings, the mark of the project goes, and the
  // project's file loses it.
  await expect.poll(() => readFileSync(join(application.userData, 'settings.json'), 'utf8')).toContain('"tabSize": 3');
  await expect.poll(() => page.getByText('From project').count()).toBe(0);
  expect(readFileSync(file!, 'utf8')).not.toContain('tabSize');

  // A file stands where the folder of the settings belongs.
  rmSync(dirname(file!), { recursive: true, maxRetries: 5 });
  // With a plain file in the place of the folder, settings.json can't be created below it, and the
  // command has to report the failure.
  writeFileSync(dirname(file!), '');
  await page.keyboard.press('Control+Shift+P');
  await page.keyboard.type('project settings file');
  await page.keyboard.press('Enter');
  // The session can't be stored there either, and that error may lie above this one.
  const notice = page.locator('.status-notice');
  // Looks at the notice on top. If it tells of something else, a click puts it away, and the next
  // poll sees the one beneath it.
  const isTold = async (): Promise<boolean> => {
    const text = await notice.textContent({ timeout: 5000 });
    if (text?.includes('The project’s settings file could not be opened: ')) return true;
    await notice.click();
    return false;
  };
  await expect.poll(isTold).toBe(true);
});
