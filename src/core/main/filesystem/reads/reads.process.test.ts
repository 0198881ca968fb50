/*
 * Checks the bounded readers on real files, pipes and links, by what they return and by the error
 * code they fail with. To hit a precise moment of a read, the tests act from inside the callbacks
 * that the readers call: the authorisation, the consumer and the currency check. Those tests
 * depend on how often and in what order the readers make these calls.
 */
import { execFileSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { appendFileSync, mkdirSync, renameSync, symlinkSync, writeFileSync } from 'node:fs';
import { open } from 'node:fs/promises';
import path from 'node:path';

import { expect, it } from 'vitest';

import { temporaryFolder } from '../testing/temporary-folder.ts';
import { openAuthorizedReadFile } from './authorized-open.ts';
import { readAuthorizedFileBounded, readAuthorizedFileValue, withAuthorizedFileChunks } from './authorized-read.ts';
import { hashFileHandleBounded, readRegularFileBoundedSync } from './bounded-read.ts';
import { READ_CHUNK_BYTES } from './limits.ts';

/**
 * Allows every path unchanged, which keeps the rule that an authorised path maps to itself.
 */
const anyPath = (file: string): string => file;

it('reads and hashes whole files up to the ceiling and not a byte more', async () => {
  const file = path.join(temporaryFolder(), 'file');
  // The sizes sit on the edges of the chunk loop: nothing, one byte, exactly one chunk, and two
  // chunks with a rest of 7.
  for (const size of [0, 1, READ_CHUNK_BYTES, READ_CHUNK_BYTES * 2 + 7]) {
    // 251 doesn't divide the chunk size, so the second chunk begins with 100 instead of 0, and a
    // repeated or misplaced chunk would show.
    const bytes = Buffer.from(Array.from({ length: size }, (_none, index) => index % 251));
    writeFileSync(file, bytes);
    const read = await readAuthorizedFileBounded(file, anyPath, size);
    expect(read.bytes.equals(bytes)).toBe(true);
    expect(read.stat.size).toBe(size);
    expect(readRegularFileBoundedSync(file, size).equals(bytes)).toBe(true);
    await using handle = await open(file);
    expect(await hashFileHandleBounded(handle, size)).toBe(createHash('sha256').update(bytes).digest('hex'));
    if (size === 0) continue;
    await expect(readAuthorizedFileBounded(file, anyPath, size - 1)).rejects.toMatchObject({ code: 'EFBIG' });
    expect(() => readRegularFileBoundedSync(file, size - 1)).toThrow(expect.objectContaining({ code: 'EFBIG' }));
  }
});

it('refuses links, directories and pipes without waiting on them', async () => {
  const folder = temporaryFolder();
  writeFileSync(path.join(folder, 'file'), 'x');
  symlinkSync('file', path.join(folder, 'link'));
  // A plain open for reading would wait here for a writer; the non-blocking flag lets it return,
  // and the file type is then refused.
  execFileSync('mkfifo', [path.join(folder, 'pipe')]);
  const codes: [string, string][] = [
    ['link', 'ELOOP'],
    ['pipe', 'EISDIR'],
    ['.', 'EISDIR'],
    ['missing', 'ENOENT'],
  ];
  for (const [name, code] of codes) {
    const file = path.join(folder, name);
    await expect(openAuthorizedReadFile(file, anyPath)).rejects.toMatchObject({ code });
    expect(() => readRegularFileBoundedSync(file, 10)).toThrow(expect.objectContaining({ code }));
  }
});

it('notices a file that was exchanged, grew or was rewritten while it was read', async () => {
  const folder = temporaryFolder();
  const file = path.join(folder, 'file');
  writeFileSync(file, 'first');
  let asked = 0;
  const exchange = (target: string): string => {
    asked += 1;
    // The second call comes after the file was opened. Renaming another file over it gives the
    // path a new inode while the handle keeps the old one.
    if (asked === 2) {
      writeFileSync(path.join(folder, 'other'), 'second');
      renameSync(path.join(folder, 'other'), file);
    }
    return target;
  };
  await expect(openAuthorizedReadFile(file, exchange)).rejects.toMatchObject({ code: 'ESTALE' });
  // The file holds the 6 bytes of "second" by now. Appending makes it 10, which passes the
  // consumer's own limit of 6 though not the ceiling of 100.
  const growing = withAuthorizedFileChunks(file, anyPath, 100, undefined, async (read, size) => {
    appendFileSync(file, 'more');
    return read(size);
  });
  await expect(growing).rejects.toMatchObject({ code: 'EFBIG' });
  // Writing in place keeps the inode, so the size, 10 before and 4 after, gives the change away.
  const rewritten = readAuthorizedFileValue(file, anyPath, 100, undefined, async () => writeFileSync(file, 'anew'));
  await expect(rewritten).rejects.toMatchObject({ code: 'ESTALE' });
});

it('stops once its caller is no longer current', async () => {
  const folder = temporaryFolder();
  mkdirSync(path.join(folder, 'a'));
  writeFileSync(path.join(folder, 'a', 'file'), 'x');
  let checks = 0;
  const control = {
    assertCurrent: () => {
      checks += 1;
      // The first check comes before the open, the second after it, and the third at the start of
      // the chunk reader, before any byte is read.
      if (checks === 3) throw new Error('window closed');
    },
  };
  const read = readAuthorizedFileBounded(path.join(folder, 'a', 'file'), anyPath, 10, control);
  await expect(read).rejects.toThrow('window closed');
});
