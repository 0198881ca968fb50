/*
 * Fills a project with 100,000 empty files, one huge text file and one file with a single very
 * long line, then works on it in one running application. Three files are opened in turn, edited
 * by keyboard and saved. For the two big ones the result is then checked on disk by size and by a
 * few bytes at a known offset, so the test does not read them back whole.
 */
import { closeSync, mkdirSync, openSync, readSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { startApplication } from '../driver/application.ts';
import { Editing } from '../driver/editing.ts';
import { makeProject } from '../driver/fixture.ts';

const MEGABYTE = 1024 * 1024;
/** Everything here takes seconds, and minutes where ten others work too. */
const patience = { timeout: 240_000 };

/** The first or last bytes of a file, without reading all of it. */
function bytesAt(file: string, position: number, length: number): string {
  const descriptor = openSync(file, 'r');
  const bytes = Buffer.alloc(length);
  readSync(descriptor, bytes, 0, length, position);
  closeSync(descriptor);
  return bytes.toString();
}

test('a folder of 100,000 files, a file of 126 MB and a line of 5 MB stay usable', { timeout: 600_000 }, async () => {
  const folder = makeProject();
  for (let index = 0; index < 100_000; index++) {
    // A folder is made at each multiple of 1,000, just before the first file that goes into it:
    // file-99999.txt lands in many/99.
    if (index % 1_000 === 0) mkdirSync(join(folder, `many/${index / 1_000}`), { recursive: true });
    closeSync(openSync(join(folder, `many/${Math.floor(index / 1_000)}/file-${index}.txt`), 'w'));
  }
  const huge = join(folder, 'huge.txt');
  const size = 126 * MEGABYTE;
  // The fill is 64 bytes long and divides the size evenly, so the file ends with a line break and
  // its last line is empty.
  writeFileSync(huge, Buffer.alloc(size, 'a line of sixty-four bytes, repeated until the file is huge ...\n'));
  const long = join(folder, 'long.json');
  writeFileSync(long, `["${'x'.repeat(5 * MEGABYTE)}"]`);

  await using application = await startApplication({ folder });
  const { page } = application;
  page.setDefaultTimeout(patience.timeout);
  const editing = new Editing(application);
  // The checks on disk follow this wait directly, so it has to stand for the end of the save.
  const isSaved = (name: string) => page.getByRole('tab', { name, exact: true }).waitFor();

  await editing.open('file-99999.txt');
  await editing.type('found');
  await page.keyboard.press('Control+s');
  await isSaved('file-99999.txt');

  await editing.open('huge.txt');
  await page.keyboard.press('Control+End');
  await page.keyboard.insertText('the end');
  await page.keyboard.press('Control+s');
  await isSaved('huge.txt');
  // The seven bytes were added at the old end, so they begin at offset size.
  expect([statSync(huge).size, bytesAt(huge, size, 7)]).toEqual([size + 7, 'the end']);

  await editing.open('long.json');
  await page.keyboard.press('Control+End');
  await page.keyboard.insertText(' ');
  await page.keyboard.press('Control+Home');
  await page.keyboard.insertText(' ');
  await page.keyboard.press('Control+s');
  await isSaved('long.json');
  // The file had 5 MB and four bytes of brackets and quotes; a space at each end makes six.
  expect([statSync(long).size, bytesAt(long, 0, 4)]).toEqual([5 * MEGABYTE + 6, ' ["x']);
});
