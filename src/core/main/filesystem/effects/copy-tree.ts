/*
 * Copies a tree depth-first, adding each entry to totals shared by the whole recursion and
 * checking them before the entry is written, so that the copy stops at the first one past a limit.
 */
import { constants } from 'node:fs';
import { copyFile, lstat, mkdir, readdir, readlink, symlink } from 'node:fs/promises';
import path from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';

import { fileError } from '../file-errors.ts';

export type CopyTreeLimits = Readonly<Record<'maxEntries' | 'maxBytes' | 'yieldEvery', number>>;

export const COPY_TREE_LIMITS: CopyTreeLimits = Object.freeze({
  maxEntries: 100_000,
  maxBytes: 4 * 1024 ** 3,
  yieldEvery: 64,
});

/** Copies a tree to a free path, links as links. One that passes a limit fails with "EFBIG"; what was copied stays. */
export async function copyTreeBounded(
  source: string,
  target: string,
  texts: { tooLarge(limits: CopyTreeLimits): string },
  limits = COPY_TREE_LIMITS,
): Promise<{ entries: number; bytes: number }> {
  const copied = { entries: 0, bytes: 0 };
  let files = 0;
  async function copy(from: string, to: string): Promise<void> {
    const status = await lstat(from);
    copied.entries += 1;
    if (status.isFile()) copied.bytes += status.size;
    // The source itself counts as an entry: with `maxEntries` at 2, a folder of two files fails at
    // its second file, and the folder and one file stay.
    if (copied.entries > limits.maxEntries || copied.bytes > limits.maxBytes)
      throw fileError('EFBIG', texts.tooLarge(limits));
    if (status.isSymbolicLink()) {
      await symlink(await readlink(from), to);
    } else if (status.isDirectory()) {
      await mkdir(to);
      for (const name of await readdir(from)) await copy(path.join(from, name), path.join(to, name));
    } else if (status.isFile()) {
      await copyFile(from, to, constants.COPYFILE_EXCL);
      files += 1;
      // Lets other work of the process run after every 64 files by default, which a large tree
      // would otherwise delay.
      if (files % limits.yieldEvery === 0) await nextTurn();
    }
  }
  await copy(source, target);
  return copied;
}
