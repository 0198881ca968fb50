import { globSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { startApplication } from '../driver/application.ts';
import { Editing } from '../driver/editing.ts';
import { makeFolder } from '../driver/fixture.ts';
import { startOnce } from '../driver/start-once.ts';

const LONG_TEXT = Array.from({ length: 20_000 }, (_, line) => `line ${line} é\n`).join('');

/** One profile, whose application ends and starts again when a test needs that. */
const running = startOnce(async () => {
  const folder = makeFolder({ 'a.txt': 'one\n', 'b.txt': 'two\n', 'long.txt': LONG_TEXT, 'notes.txt': 'first\n' });
  const application = await startApplication({ folder });
  await application.page.getByRole('button', { name: 'vorn-' }).waitFor();
  const tab = (name: string) => application.page.getByRole('tab', { name });
  return {
    application,
    folder,
    tab,
    async open(name: string): Promise<void> {
      await application.page.keyboard.press('Control+o');
      await application.choose(join(folder, name));
      await tab(name).waitFor();
      await application.page.locator('.editor-group.active .cm-content:visible').click();
    },
    [Symbol.asyncDispose]: () => application[Symbol.asyncDispose](),
  };
});

test('a long unsaved text is stored after each pause, wherever it was changed', async () => {
  const { application, open } = await running();
  const { keyboard } = application.page;
  await open('long.txt');
  const isStored = async (wanted: string): Promise<void> =>
    expect
      .poll(() => application.storedTexts().map((stored) => stored === wanted), { timeout: 20_000 })
      .toEqual([true]);
  await keyboard.press('Control+Home');
  await keyboard.type('first ');
  await isStored(`first ${LONG_TEXT}`);
  await keyboard.press('Control+End');
  await keyboard.type('last');
  await isStored(`first ${LONG_TEXT}last`);
  await keyboard.press('Control+Home');
  await keyboard.press('Control+Delete');
  await isStored(` ${LONG_TEXT}last`);
  await keyboard.press('Control+s');
  await expect.poll(() => application.storedTexts()).toEqual([]);
});

test('documents are opened, edited and saved, and unsaved text survives a crash', async () => {
  const { application, folder, tab, open } = await running();
  const press = (key: string): Promise<void> => application.page.keyboard.press(key);
  const type = (text: string): Promise<void> => application.page.keyboard.type(text);

  await open('a.txt');
  await press('Control+Home');
  await type('saved ');
  await press('Control+s');
  await expect.poll(() => readFileSync(join(folder, 'a.txt'), 'utf8')).toBe('saved one\n');

  await type('unsaved ');
  await press('Control+\\');
  await open('b.txt');
  await press('Control+n');
  await type('a note');
  await expect.poll(() => application.storedTexts().sort()).toEqual(['a note', 'saved unsaved one\n']);
  await application.kill();

  writeFileSync(join(folder, 'a.txt'), 'changed meanwhile\n');
  await application.start();
  await application.page.getByText('a note').waitFor();
  await application.page.getByText('saved unsaved one').waitFor();
  await tab('a.txt: changed on disk, unsaved').waitFor();
  expect(await application.page.locator('.editor-group').count()).toBe(2);
  await application.takePicture('session-restored');
});

test('an earlier version of a file is compared with its text and brought back', async () => {
  const { application, folder, open } = await running();
  const { page } = application;
  const { text } = new Editing(application);
  await open('notes.txt');
  for (const typed of ['second', 'third']) {
    await text.click();
    await page.keyboard.press('Control+A');
    await page.keyboard.type(typed);
    await page.keyboard.press('Control+S');
    await expect.poll(() => readFileSync(join(folder, 'notes.txt'), 'utf8')).toContain(typed);
  }
  await page.keyboard.press('Control+Shift+M');
  await page.getByRole('tab', { name: 'Timeline' }).click();
  const versions = page.locator('.timeline-row');
  await versions.first().waitFor();
  await application.takePicture('timeline');
  await versions.last().getByRole('button', { name: 'Restore' }).click();
  await page.getByRole('dialog').getByRole('button', { name: 'Restore' }).click();
  await expect.poll(() => text.textContent()).not.toContain('third');
  await versions.first().getByRole('button', { name: 'Compare' }).click();
  await page.locator('.diff-text', { hasText: 'third' }).waitFor();
  await application.takePicture('comparison');
});

test('language, theme, keys and panels change at once, in every part of the window, and stay after a restart', async () => {
  const { application } = await running();
  const theme = () => application.page.locator('html').getAttribute('data-theme');
  const untitled = () => application.page.getByRole('tab', { name: /^Без имени/ }).count();
  const widthOf = async () => (await application.page.locator('#sidebar').boundingBox())?.width;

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

  const [window] = await application.person.windows();
  await application.person.close(window!);
  expect(await application.ended()).toBe(0);
  await application.kill();
  await application.start();
  expect([await widthOf(), await application.page.locator('#activitybar .activity-btn').count()]).toEqual([width, 1]);
  expect(await theme()).toBe('light');
  const restored = await untitled();
  await application.page.keyboard.press('Control+Alt+M');
  await expect.poll(untitled).toBe(restored + 1);
  await application.applySettings({ language: 'en' });
  await application.page.locator('html[lang=en]').waitFor({ state: 'attached' });
});

// The last one: the project's session has no place any more.
test("a project's settings file counts as soon as it is saved, and its values can be made the person's own", async () => {
  const { application } = await running();
  const { page } = application;
  await page.keyboard.press('Control+Shift+P');
  await page.keyboard.type('project settings file');
  await page.keyboard.press('Enter');
  await page.getByRole('tab', { name: 'settings.json' }).waitFor();
  const [file] = globSync(join(application.userData, 'workspaces', '*', 'settings.json'));
  writeFileSync(file!, '{ "tabSize": 3 }');

  await page.keyboard.press('Control+,');
  await page.getByRole('tab', { name: 'Editor' }).click();
  await expect.poll(() => page.getByLabel('Indentation width').inputValue()).toBe('3');
  await page.getByRole('button', { name: 'Use everywhere' }).click();
  await expect.poll(() => readFileSync(join(application.userData, 'settings.json'), 'utf8')).toContain('"tabSize": 3');
  await expect.poll(() => page.getByText('From project').count()).toBe(0);
  expect(readFileSync(file!, 'utf8')).not.toContain('tabSize');

  // A file stands where the folder of the settings belongs.
  rmSync(dirname(file!), { recursive: true, maxRetries: 5 });
  writeFileSync(dirname(file!), '');
  await page.keyboard.press('Control+Shift+P');
  await page.keyboard.type('project settings file');
  await page.keyboard.press('Enter');
  await page.getByText('The project’s settings file could not be opened: ').first().waitFor();
});
