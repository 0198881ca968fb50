/*
 * Edits sample notebook files through a plugin's cells and checks both the window and the bytes on
 * disk. The tests share one application but change separate files, so neither depends on what the
 * other saved. Between them they go through the ways in which a change could be lost: a crash, a
 * closed window, a change from outside, and a plugin that is reloaded while it can't write.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { startApplication } from '../../../driver/application.ts';
import { Editing } from '../../../driver/editing.ts';
import { makeFolder } from '../../../driver/fixture.ts';
import { startOnce } from '../../../driver/start-once.ts';
import { bundleSamplePlugin } from '../../../plugins/bundle.ts';

const patience = { timeout: 90_000 };

/**
 * Saved files are compared with this text as a whole, so key order, the indent of one space and
 * the last line break all count.
 */
const stored = (...cells: readonly object[]): string => `${JSON.stringify({ kernel: 'py', cells }, null, 1)}\n`;

const print = { code: ['print(3)'] };
/**
 * The output is stored with the cell and must still be there after its code was changed, even
 * though nothing runs the cell again.
 */
const sum = { code: ['1 + 1'], outputs: ['2'] };

const running = startOnce(async () => {
  const folder = makeFolder({
    'first.workbook': stored(sum, print),
    'sums.workbook': stored(sum, print),
    'empty.workbook': '',
    'damaged.workbook': '{ not json',
  });
  const sample = await bundleSamplePlugin('workbook', makeFolder());
  const application = await startApplication({ folder, builtinPackages: [sample.folder] });
  const cells = () => application.page.locator('.notebook .cm-content').filter({ visible: true });
  // Texts are trimmed, so a space at a cell's end is seen in the saved file but not here.
  const texts = () => cells().evaluateAll((all) => all.map((cell) => (cell as HTMLElement).innerText.trim()));
  return {
    application,
    pathOf: (name: string) => join(folder, name),
    shows: (...expected: string[]) => expect.poll(texts, patience).toEqual(expected),
    open: (name: string) => application.page.getByRole('treeitem', { name }).click(),
    // This presses nothing by itself: it gives the visible buttons of that name, and the caller
    // picks one and clicks it.
    press: (name: string) => application.page.getByRole('button', { name, exact: true }).filter({ visible: true }),
    async type(cell: number, text: string): Promise<void> {
      await cells().nth(cell).click();
      // The click puts the cursor wherever it hits, so it is moved to the end before typing.
      await application.page.keyboard.press('Control+End');
      await application.page.keyboard.type(text);
    },
    [Symbol.asyncDispose]: () => application[Symbol.asyncDispose](),
  };
});

test('a notebook is changed and saved through its plugin, with all that the plugin keeps in it, and survives a crash', async () => {
  const { application, pathOf, shows, open, press, type } = await running();
  const file = pathOf('first.workbook');
  await open('first.workbook');
  await shows('1 + 1', 'print(3)');
  await type(0, ' + 1');
  await application.takePicture('notebook');
  await application.page.keyboard.press('Control+S');
  await expect.poll(() => readFileSync(file, 'utf8'), patience).toBe(stored({ ...sum, code: ['1 + 1 + 1'] }, print));

  await press('Remove cell').last().click({ force: true });
  await shows('1 + 1 + 1');
  await application.page.keyboard.press('Control+Z');
  await shows('1 + 1 + 1', 'print(3)');
  await press('Add a cell below').last().click({ force: true });
  // No cell is clicked first, so the new one must have taken the focus.
  await application.page.keyboard.type('four');
  // Nothing is saved to the file here. The text has to be in the application's own store before
  // the kill, or there would be nothing to bring back.
  await expect.poll(() => application.storedTexts().join(), patience).toContain('four');
  await application.kill();
  await application.start();
  await shows('1 + 1 + 1', 'print(3)', 'four');
  // The file is read at once, perhaps before the save is done, so the poll repeats the whole step
  // each second.
  const saved = async (): Promise<string> => {
    await application.page.keyboard.press('Control+S');
    return readFileSync(file, 'utf8');
  };
  await expect.poll(saved, { ...patience, interval: 1000 }).toContain('four');
});

test('a notebook follows its text, and nothing is lost when the window or the plugin ends', async () => {
  const { application, pathOf, shows, open, press, type } = await running();
  const file = pathOf('sums.workbook');
  const editing = new Editing(application);

  await open('sums.workbook');
  await shows('1 + 1', 'print(3)');
  await press('Show as text').click();
  await editing.text.getByText('"print(3)"').click();
  await application.page.keyboard.press('End');
  // A cell's code is an array of lines, one to a row of the file, so a second string after
  // "print(3)" becomes the cell's second line.
  await application.page.keyboard.type(',"5"');
  await press('Back to the view').click();
  await shows('1 + 1', 'print(3)\n5');
  await type(1, ' unwritable');
  await application.page.getByText('A cell can’t be written.').first().waitFor();
  await application.page.keyboard.press('Control+S');
  // A comma after print(3) would mean that the cell's second line had reached the file, though the
  // plugin refused to write the cell.
  expect(readFileSync(file, 'utf8')).not.toContain('print(3)",\n');
  // Ten presses take away the word but not the space typed before it, which is why the saved line
  // is "5 ".
  for (let key = 0; key < 'unwritable'.length; key++) await application.page.keyboard.press('Backspace');
  await application.page.keyboard.press('Control+S');
  const mended = stored(sum, { code: ['print(3)', '5 '] });
  await expect.poll(() => readFileSync(file, 'utf8'), patience).toBe(mended);

  // Nothing is unsaved at this point, so the notebook takes over what another program wrote.
  writeFileSync(file, stored({ code: ['from elsewhere'] }));
  await shows('from elsewhere');

  // The last key has not reached the text when the window goes.
  await type(0, '!');
  await application.person.close((await application.person.windows())[0]!);
  expect(await application.ended()).toBe(0);
  await application.start();
  await shows('from elsewhere!');

  await open('damaged.workbook');
  await application.page.getByText('The workbook is damaged.').first().waitFor();
  await editing.text.getByText('{ not json').waitFor();
  await open('empty.workbook');
  await expect.poll(() => editing.text.textContent(), patience).toBe('');

  // A plugin that ends with changes that it can't write leaves them to the person.
  await application.page.getByRole('tab', { name: 'sums.workbook' }).click();
  await type(0, ' unwritable');
  await application.page.getByText('A cell can’t be written.').first().waitFor();
  await application.page.locator('[data-pinned=plugins]').click();
  await press('Reload').click();
  await application.page.getByText('The cells are in a new document').first().waitFor();
  await application.page.getByRole('tab', { name: 'Untitled' }).click();
  await editing.text.getByText('from elsewhere! unwritable').waitFor();
});
