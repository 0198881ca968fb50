/*
 * Drives the running application through a replacement in a folder of three files, one of them
 * open in a tab, and reads the files from disk to judge the result. The replacement is reviewed,
 * applied and saved, then undone and saved again. The file without a match must come through both
 * unchanged.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { startApplication } from '#test/driver/application.ts';
import { makeFolder } from '#test/driver/fixture.ts';

test('text is replaced in all files after a review, and everything is taken back', async () => {
  // Two matches in open.txt and one in closed.txt make the three in two files. The mixed line
  // breaks of open.txt must survive both ways.
  const before = {
    'open.txt': 'counter\r\nand a line feed\ncounter\r\n',
    'closed.txt': 'the counter\n',
    'other.txt': 'x\n',
  };
  const folder = makeFolder(before);
  const files = (): Record<string, string> =>
    Object.fromEntries(Object.keys(before).map((name) => [name, readFileSync(join(folder, name), 'utf8')]));
  await using application = await startApplication({ folder });
  const { page } = application;
  await page.getByRole('treeitem', { name: 'open.txt' }).dblclick();
  await page.getByRole('tab', { name: 'open.txt' }).waitFor();

  await page.keyboard.press('Control+Shift+h');
  await page.getByPlaceholder('Find', { exact: true }).fill('counter');
  await page.getByText('3 matches in 2 files').waitFor();
  await page.getByPlaceholder('Replace with').fill('total');
  await page.getByRole('button', { name: 'Review replacements' }).click();
  await page.getByText('3 of 3 changes in 2 files').waitFor();
  await application.takePicture('review-of-replacements');
  await page.keyboard.press('Control+Enter');
  await page.getByText('Changed 2 files').waitFor();
  await page.getByRole('tab', { name: 'open.txt' }).click();
  // The open file is saved from its tab before the disk is compared.
  await page.keyboard.press('Control+s');
  const after = { ...before, 'open.txt': 'total\r\nand a line feed\ntotal\r\n', 'closed.txt': 'the total\n' };
  await expect.poll(files).toEqual(after);

  await page.keyboard.press('Control+Shift+p');
  await page.keyboard.type('Undo last refactoring');
  await page.keyboard.press('Enter');
  await page.getByText('Taken back').waitFor();
  // The undo, too, reaches the disk for the open file with a save.
  await page.keyboard.press('Control+s');
  await expect.poll(files).toEqual(before);
});
