/*
 * Drives a started application through its keyboard and tells from outside what was kept: the
 * texts that it stored, the file on disk and the page. One test follows a long text through
 * several edits until saving removes the stored copy. The other kills the application while two
 * texts are unsaved and looks for them after the next start.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { startApplication } from '#test/driver/application.ts';
import { makeFolder } from '#test/driver/fixture.ts';
import { startOnce } from '#test/driver/start-once.ts';

/**
 * Every line holds an é, which is one character but two bytes in UTF-8, so the byte length exceeds
 * the character count by 20,000.
 */
const LONG_TEXT = Array.from({ length: 20_000 }, (_, line) => `line ${line} é\n`).join('');

const running = startOnce(async () => {
  const folder = makeFolder({ 'a.txt': 'one\n', 'b.txt': 'two\n', 'long.txt': LONG_TEXT });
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
      // The click puts the focus into the editor; the keys that follow go to whatever has it.
      await application.page.locator('.editor-group.active .cm-content:visible').click();
    },
    [Symbol.asyncDispose]: () => application[Symbol.asyncDispose](),
  };
});

test('a long unsaved text is stored after each pause, wherever it was changed', async () => {
  const { application, open } = await running();
  const { keyboard } = application.page;
  await open('long.txt');
  // Comparing inside the poll reduces a failure to a few booleans instead of a diff of 20,000
  // lines. It also demands that exactly one text is stored.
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
  // This removes the word “first” but not the blank behind it, so the expected text begins with a
  // blank.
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

  // The caret still stands behind “saved ”, which makes the text “saved unsaved one”.
  await type('unsaved ');
  await press('Control+\\');
  await open('b.txt');
  await press('Control+n');
  await type('a note');
  // The kill may come only after both texts are stored. Sorting makes the order in which they were
  // stored irrelevant.
  await expect.poll(() => application.storedTexts().sort()).toEqual(['a note', 'saved unsaved one\n']);
  await application.kill();

  // The file changes while nothing runs, so the difference can be noticed only by the next start.
  writeFileSync(join(folder, 'a.txt'), 'changed meanwhile\n');
  await application.start();
  await application.page.getByText('a note').waitFor();
  await application.page.getByText('saved unsaved one').waitFor();
  await tab('a.txt: changed on disk, unsaved').waitFor();
  expect(await application.page.locator('.editor-group').count()).toBe(2);
  await application.takePicture('session-restored');
});
