/** Reads of a folder that somebody picked, and that anybody may change while it is read. */
import { createHash } from 'node:crypto';
import { lstat, mkdir, open, readdir, type FileHandle } from 'node:fs/promises';
import path from 'node:path';

import { PRIVATE_DIRECTORY_MODE } from '../../../../../filesystem/durable/limits.ts';
import { SAFE_READ_FLAGS } from '../../../../../filesystem/reads/authorized-open.ts';
import { readAuthorizedFileBounded } from '../../../../../filesystem/reads/authorized-read.ts';
import { isSameObject, statusOfOpen, type PublicReadStat } from '../../../../../filesystem/reads/file-status.ts';
import { isInsideFsPath } from '../../../../../platform/paths/comparable-path.ts';
import { realPathOrParent, rootRealPathOrParent } from '../../../../../platform/paths/real-path.ts';
import { PLUGIN_ARCHIVE_LIMITS } from '../limits.ts';
import { flushDirectory } from '../reads/file-steps.ts';
import { runCacheReadAsync } from '../reads/program.ts';
import { PRIVATE_FILE_MODE } from '../storage/layout.ts';
import { PLUGIN_ARCHIVE_TEXTS } from './archive-texts.ts';
import type { PackageLimits } from './directory-inventory.ts';

/**
 * One buffer of this size serves a whole pass however large the file is, and the host can do other
 * work between blocks.
 */
const SNAPSHOT_BLOCK_BYTES = 64 * 1024;

/** One file of a folder. A link may not lead out of the folder. */
export async function readPackageBytesBounded(
  folder: string,
  relative: string,
  maxBytes: number,
): Promise<{ bytes: Buffer; stat: PublicReadStat }> {
  // The folder is resolved too, so a folder that is reached through a link is compared by its real
  // place, as its files are.
  const root = rootRealPathOrParent(folder);
  // Judges the place a path leads to, not its spelling: a link that stays inside the folder passes
  // and yields its real path, one that leads out throws.
  const authorize = (candidate: string): string => {
    const real = realPathOrParent(candidate);
    if (!isInsideFsPath(real, root)) throw new Error(PLUGIN_ARCHIVE_TEXTS.linkEntry(relative));
    return real;
  };
  const { bytes, stat } = await readAuthorizedFileBounded(path.join(folder, relative), authorize, maxBytes);
  return { bytes, stat };
}

/** A file's bytes as they were at one moment: it is read twice, and refused when anything about it moved. */
export async function snapshotFolderEntry(file: string, allowance: number): Promise<Buffer> {
  // `lstat` doesn't follow a link, so a link fails `isFile` here. A file with a second name or
  // over the allowance is refused before it is opened.
  const named = await lstat(file, { bigint: true });
  if (!named.isFile() || named.nlink !== 1n || named.size > allowance) throw new Error(PLUGIN_ARCHIVE_TEXTS.tooLarge());
  await using handle = await open(file, SAFE_READ_FLAGS);
  const opened = statusOfOpen(handle);
  // Between `lstat` and `open` the name may have been given to another file, so the opened one
  // must be the same object and pass the same tests.
  if (!opened.isFile() || opened.nlink !== 1n || !isSameObject(named, opened)) {
    throw new Error(PLUGIN_ARCHIVE_TEXTS.changed());
  }
  // In place from the start: to put the pieces of a large file together would hold the host.
  const bytes = Buffer.allocUnsafeSlow(Math.min(Number(opened.size), allowance));
  // `copy` stops at the end of its target, so a file that grows during the pass can't write beyond
  // `bytes`.
  const first = await readPass(handle, allowance, (block, position) => void block.copy(bytes, position));
  if (first.size > allowance) throw new Error(PLUGIN_ARCHIVE_TEXTS.tooLarge());
  // Keeps no bytes. Its size and digest only have to equal those of the first pass, which may have
  // mixed old and new content if somebody wrote meanwhile.
  const second = await readPass(handle, allowance);
  // The handle tells whether the opened file changed, the path whether its name now belongs to
  // another one. Either alone would miss the other case.
  const [after, namedAfter] = [statusOfOpen(handle), await lstat(file, { bigint: true })];
  const isStable =
    first.size === second.size &&
    first.digest === second.digest &&
    [after, namedAfter].every((status) => isSameObject(status, opened) && status.size === BigInt(first.size)) &&
    after.mtimeNs === opened.mtimeNs &&
    after.ctimeNs === opened.ctimeNs &&
    namedAfter.nlink === 1n;
  if (!isStable) throw new Error(PLUGIN_ARCHIVE_TEXTS.changed());
  return bytes;
}

/**
 * Reads at most one byte more than the allowance, so that a size above it means "too large"
 * without reading the rest. With an allowance of 100,000 and a file of 150,000 bytes, full reads
 * give 65,536 and 34,465, and the loop ends at 100,001. `keep` gets a view of a buffer that the
 * next read overwrites, so it must copy at once.
 */
async function readPass(
  handle: FileHandle,
  allowance: number,
  keep?: (block: Buffer, position: number) => void,
): Promise<{ size: number; digest: string }> {
  const hash = createHash('sha256');
  const buffer = Buffer.allocUnsafe(SNAPSHOT_BLOCK_BYTES);
  let size = 0;
  while (size <= allowance) {
    const { bytesRead } = await handle.read(buffer, 0, Math.min(buffer.length, allowance + 1 - size), size);
    if (bytesRead === 0) break;
    hash.update(buffer.subarray(0, bytesRead));
    keep?.(buffer.subarray(0, bytesRead), size);
    size += bytesRead;
  }
  return { size, digest: hash.digest('hex') };
}

/** Copies and flushes a folder of plain files. It checks no names, and a failure leaves what was written. */
export async function copyPluginFolderBounded(
  source: string,
  destination: string,
  limits: PackageLimits = PLUGIN_ARCHIVE_LIMITS,
): Promise<void> {
  // Both counts are shared by all levels of the recursion. Each step is awaited before the next,
  // so no two files draw on the same remaining bytes.
  let entries = 0;
  let copiedBytes = 0;
  const copy = async (prefix: string): Promise<void> => {
    await mkdir(path.join(destination, prefix), { recursive: true, mode: PRIVATE_DIRECTORY_MODE });
    for (const entry of await readdir(path.join(source, prefix), { withFileTypes: true })) {
      const relative = prefix + entry.name;
      entries += 1;
      if (entries > limits.maxEntries) throw new Error(PLUGIN_ARCHIVE_TEXTS.tooManyEntries());
      // Tested first to give a link its own message, as a listing reports it neither as a
      // directory nor as a file.
      if (entry.isSymbolicLink()) throw new Error(PLUGIN_ARCHIVE_TEXTS.linkEntry(relative));
      if (entry.isDirectory()) {
        await copy(`${relative}/`);
        continue;
      }
      if (!entry.isFile()) throw new Error(PLUGIN_ARCHIVE_TEXTS.unsafePath(relative));
      // Each file may take only what the earlier ones left: with a limit of 100 and 60 copied, 40.
      // At 0 an empty file still passes.
      const bytes = await snapshotFolderEntry(path.join(source, relative), limits.maxUncompressedBytes - copiedBytes);
      copiedBytes += bytes.length;
      // "wx" fails when the name exists already, so nothing in the destination is overwritten.
      await using copied = await open(path.join(destination, relative), 'wx', PRIVATE_FILE_MODE);
      await copied.writeFile(bytes);
      await copied.sync();
    }
    // Comes after all entries of the directory are written, so that their names are flushed too.
    // Subdirectories are flushed before the one that holds them.
    await runCacheReadAsync(flushDirectory(path.join(destination, prefix)));
  };
  await copy('');
}
