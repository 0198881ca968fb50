/*
 * Checks that places in a text which a window holds unsaved are told by the lines of the file on
 * disk. Each case writes the same source to a temporary folder, gives another text as the held
 * one, and sends a single entry through `onDisk`. The entry comes back with the expected range, or
 * is dropped and the answer is not whole.
 */
import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { pathToFileURL } from 'node:url';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../../../filesystem/testing/temporary-folder.ts';
import { captureIdeToolRoot } from '../tool-root.ts';
import { UnsavedLines } from './unsaved-lines.ts';

const DISK = 'def fee(n):\n    tax = n\n    return tax\n\nprint(fee(1))\n';

/** From line and character to line and character. */
type Place = readonly [number, number, number, number];
const rangeAt = ([line, character, endLine, endCharacter]: Place) => ({
  start: { line, character },
  end: { line: endLine, character: endCharacter },
});

test.each<[string, string, Place, Place, Place | undefined]>([
  ['below new lines', `new = 1\n${DISK}`, [1, 0, 3, 14], [1, 4, 1, 7], [0, 0, 2, 14]],
  [
    'whose last line is being typed',
    DISK.replace('return tax', 'return tax + 1'),
    [0, 0, 2, 18],
    [0, 4, 0, 7],
    [0, 0, 2, 0],
  ],
  [
    'that gets further lines',
    DISK.replace('return tax', 'tax += 1\n    return t'),
    [0, 0, 3, 12],
    [0, 4, 0, 7],
    [0, 0, 2, 0],
  ],
  ['with another name', DISK.replace('fee(n)', 'charge(n)'), [0, 0, 2, 14], [0, 4, 0, 10], undefined],
  ['that is the file itself, with new lines on top', `new = 1\n${DISK}`, [0, 0, 6, 0], [0, 0, 0, 0], [0, 0, 5, 0]],
  [
    'that is the file itself, with new lines at both ends',
    `new = 1\n${DISK}new = 2`,
    [0, 0, 6, 7],
    [0, 0, 0, 0],
    [0, 0, 5, 0],
  ],
  ['that is the file itself, told as its start', `new = 1\n${DISK}`, [0, 0, 0, 0], [0, 0, 0, 0], [0, 0, 0, 0]],
  ['that is new and first', `def x(): pass\n${DISK}`, [0, 0, 0, 13], [0, 4, 0, 5], undefined],
])('a caller %s is told by its lines on disk', async (_name, held, range, selection, expected) => {
  const folder = temporaryFolder();
  const root = await captureIdeToolRoot(folder);
  const filePath = path.join(root.path, 'fee.py');
  writeFileSync(filePath, DISK);
  const from = { uri: pathToFileURL(filePath).href, range: rangeAt(range), selectionRange: rangeAt(selection) };
  // The function takes the place of a loan's `textOf` and gives the held text for whatever path is
  // asked.
  const answer = await new UnsavedLines(root, () => held).onDisk([{ from }], filePath);
  expect(answer.isWhole).toBe(expected !== undefined);
  expect(answer.entries.map((entry) => (entry as { from: typeof from }).from.range)).toEqual(
    expected ? [rangeAt(expected)] : [],
  );
});
