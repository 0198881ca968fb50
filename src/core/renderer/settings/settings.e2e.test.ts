/*
 * Drives the running application by keyboard, page and files on disk. The first test changes the
 * project's settings file from outside, moves its value to the person's file and then makes the
 * file impossible to open. The second changes language, theme and a key through the settings page,
 * and looks for all three again after a restart.
 */
import { globSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { startApplication } from '#test/driver/application.ts';
import { makeFolder } from '#test/driver/fixture.ts';
import { startOnce } from '#test/driver/start-once.ts';

const running = startOnce(() => startApplication({ folder: makeFolder({ 'a.txt': 'one\n' }) }));

test("a project's settings file counts as soon as it is saved, and its values can be made the person's own", async () => {
  const application = await running();
  const { page } = application;
  await page.keyboard.press('Control+Shift+P');
  await page.keyboard.type('project settings file');
  await page.keyboard.press('Enter');
  await page.getByRole('tab', { name: 'settings.json' }).waitFor();
  // The name of the workspace's folder isn't known here, hence the pattern. The tab awaited above
  // shows that the file has been opened.
  const [file] = globSync(join(application.userData, 'workspaces', '*', 'settings.json'));
  writeFileSync(file!, '{ "tabSize": 3 }');

  await page.keyboard.press('Control+,');
  await page.getByRole('tab', { name: 'Editor' }).click();
  await expect.poll(() => page.getByLabel('Indentation width').inputValue()).toBe('3');
  await page.getByRole('button', { name: 'Use everywhere' }).click();
  await expect.poll(() => readFileSync(join(application.userData, 'settings.json'), 'utf8')).toContain('"tabSize": 3');
  await expect.poll(() => page.getByText('From project').count()).toBe(0);
  // Needs no polling: the mark 'From project' is gone by now, so the window already knows the
  // state without the project's value.
  expect(readFileSync(file!, 'utf8')).not.toContain('tabSize');

  // A file stands where the folder of the settings belongs.
  rmSync(dirname(file!), { recursive: true, maxRetries: 5 });
  // With a plain file at this path, no settings file can be made below it, and the command has to
  // end in the message.
  writeFileSync(dirname(file!), '');
  await page.keyboard.press('Control+Shift+P');
  await page.keyboard.type('project settings file');
  await page.keyboard.press('Enter');
  await page.getByText('The project’s settings file could not be opened: ').first().waitFor();
});

test('language, theme and keys change at once, in every part of the window, and stay after a restart', async () => {
  const application = await running();
  // Reads `application.page` at each call, so that no locator is kept from before the restart.
  const root = () => application.page.locator('html');

  await application.page.keyboard.press('Control+,');
  await application.page.getByRole('tab', { name: 'Interface' }).click();
  await application.page.getByLabel('Language', { exact: true }).selectOption('ru');
  await application.page.getByRole('heading', { name: 'Проводник' }).waitFor();
  await application.page.getByRole('tab', { name: 'Настройки' }).waitFor();
  await application.page.getByLabel('Тема').selectOption('light-modern');
  // The attribute holds 'light', not the chosen id 'light-modern'.
  await expect.poll(() => root().getAttribute('data-theme')).toBe('light');

  await application.page.getByRole('tab', { name: 'Сочетания клавиш' }).click();
  await application.page.getByRole('button', { name: 'Новый файл: Ctrl+N' }).click();
  // This press is recorded as the new binding, which the button's name then shows. The same press
  // further down runs the command and opens an untitled file.
  await application.page.keyboard.press('Control+Alt+M');
  await application.page.getByRole('button', { name: 'Новый файл: Ctrl+Alt+M' }).waitFor();
  await application.page.keyboard.press('Control+Alt+M');
  await application.page.getByRole('tab', { name: 'Без имени 1' }).waitFor();
  await application.takePicture('settings-changed');
  // Whatever is expected after the start must have been stored by this point.
  await application.kill();

  await application.start();
  await application.page.getByRole('heading', { name: 'Проводник' }).waitFor();
  expect(await root().getAttribute('data-theme')).toBe('light');
  await application.page.keyboard.press('Control+Alt+M');
  // More than one tab may match, and the number in the name isn't fixed, so the first match is
  // enough.
  await application.page
    .getByRole('tab', { name: /^Без имени/ })
    .first()
    .waitFor();
});
