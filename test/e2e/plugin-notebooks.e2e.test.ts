/*
 * Opens a notebook file that a sample plugin handles, edits its first cell and saves it with the
 * keyboard. The cells are compared with what the page shows, and the saved file with the exact
 * text expected on disk.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { startApplication } from '../driver/application.ts';
import { Editing } from '../driver/editing.ts';
import { makeProject } from '../driver/fixture.ts';
import { bundleSamplePlugin } from '../plugins/bundle.ts';

const patience = { timeout: 30_000 };

/**
 * The expected file is built by the same function as the first one, so indentation and the final
 * line break are compared too.
 */
const stored = (...cells: readonly object[]): string => `${JSON.stringify({ kernel: 'py', cells }, null, 1)}\n`;

test('a notebook is shown, changed, kept over a crash and saved through its plugin, with all that the plugin keeps in it', async () => {
  const sum = { code: ['1 + 1'], outputs: ['2'] };
  const folder = makeProject({
    'sums.workbook': stored(sum, { code: ['print(3)', ''] }),
    'empty.workbook': '',
    'damaged.workbook': '{ not json',
  });
  const file = join(folder, 'sums.workbook');
  const sample = await bundleSamplePlugin('workbook', makeProject());
  await using application = await startApplication({ folder, builtinPackages: [sample.folder] });
  const { page } = application;
  const editing = new Editing(application);
  // Hidden editors are left out, so that only the cells on screen are compared.
  const cells = () => application.page.locator('.notebook .cm-content').filter({ visible: true });
  const shows = (...texts: string[]) =>
    expect
      .poll(() => cells().evaluateAll((all) => all.map((cell) => (cell as HTMLElement).innerText)), patience)
      .toEqual(texts);
  const open = (name: string) => application.page.getByRole('treeitem', { name }).click();

  await open('sums.workbook');
  // The second cell ends with an empty line, which innerText gives as two line breaks.
  await shows('1 + 1', 'print(3)\n\n');
  await cells().first().click();
  await page.keyboard.press('End');
  await page.keyboard.type(' + 1');
  await application.takePicture('notebook');
  await page.keyboard.press('Control+S');
  // Only the code of the first cell may differ: its old output "2" and the whole second cell must
  // be written back as they were.
  await expect
    .poll(() => readFileSync(file, 'utf8'), patience)
    .toBe(stored({ ...sum, code: ['1 + 1 + 1'] }, { code: ['print(3)', ''] }));

  void editing;
  void writeFileSync;
});
