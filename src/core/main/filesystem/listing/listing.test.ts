/*
 * Exercises the folder readers against real temporary folders. One test follows the page cursor
 * from null until it is null again, and the other sets the view for a person beside the one for
 * plugins. Both pass a control that never objects, so nothing here stops early.
 */
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';

import { expect, it } from 'vitest';

import { wholeText } from '#contracts/shared/channels/long-text.ts';
import { readDirectoryListing } from '#contracts/shared/files/directory-listing.ts';

import { temporaryFolder } from '../testing/temporary-folder.ts';
import { readDirectoryEntries } from './directory-entries.ts';
import { readDirectoryEntriesPage } from './directory-page.ts';
import { DIRECTORY_PAGE_MAX_ENTRIES } from './limits.ts';
import { readVisibleEntries } from './visible-entries.ts';

const control = { assertCurrent: () => {} };

it('pages through a folder of any size in the order of its names', async () => {
  const folder = temporaryFolder();
  // Multiplying by 7919 modulo the prime 65,537 scatters the names without repeats below 65,537
  // files: index 1 gives 7919, index 9 gives 5734. Creation order therefore can't pass for name
  // order.
  const names = Array.from(
    { length: DIRECTORY_PAGE_MAX_ENTRIES * 2 + 5 },
    (_none, index) => `file-${(index * 7919) % 65_537}`,
  );
  for (const name of names) writeFileSync(path.join(folder, name), '');
  const listed: string[] = [];
  let cursor: string | null = null;
  const sizes: number[] = [];
  do {
    const page = await readDirectoryEntriesPage(folder, cursor, control);
    listed.push(...page.entries.map(({ name }) => name));
    sizes.push(page.entries.length);
    ({ cursor } = page);
  } while (cursor !== null);
  expect(listed).toEqual(names.toSorted());
  // The page of 5 already carries the null cursor; no empty page follows.
  expect(sizes).toEqual([DIRECTORY_PAGE_MAX_ENTRIES, DIRECTORY_PAGE_MAX_ENTRIES, 5]);
});

it('shows a person links and failures that plugins never see', async () => {
  const folder = temporaryFolder();
  mkdirSync(path.join(folder, 'b'));
  for (const name of ['a10', 'a9', '.vorn-write-1-01234567-89ab-cdef-0123-456789abcdef.tmp']) {
    writeFileSync(path.join(folder, name), 'xy');
  }
  symlinkSync('b', path.join(folder, 'to-folder'));
  // Its target doesn't exist, so `stat` fails and the link is listed as a file.
  symlinkSync('gone', path.join(folder, 'to-nothing'));
  const shown = [...readDirectoryListing(wholeText(await readVisibleEntries(folder, control)))];
  expect(shown.map(({ name, type }) => `${name} ${type}`).toSorted()).toEqual([
    'a10 file',
    'a9 file',
    'b directory',
    'to-folder directory',
    'to-nothing file',
  ]);
  expect((await readDirectoryEntries(folder, control)).map(({ name }) => name)).not.toContain('to-folder');
  const missing = path.join(folder, 'missing');
  // The same missing folder is empty to one reader and a failure to the other.
  expect(await readDirectoryEntries(missing, control)).toEqual([]);
  await expect(readVisibleEntries(missing, control)).rejects.toMatchObject({ code: 'ENOENT' });
});
