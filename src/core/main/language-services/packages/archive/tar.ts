/*
 * Unpacks a gzipped tar in two passes over the same bytes in memory. The first judges the headers
 * and collects the links, so what it refuses leaves nothing on disk. The second writes files and
 * directories, and the links follow once it has finished. Both passes derive an entry's path from
 * its name in the same way, so what is written is what was judged.
 */
import { constants, copyFile, readFile, symlink } from 'node:fs/promises';
import { createGunzip } from 'node:zlib';
import { extract, type Header } from 'tar-stream';
import { lspPackageError, throwIfAborted } from '../contract.ts';
import { withSlashes } from '../paths.ts';
import {
  archiveRelativePath,
  asArchiveFailure,
  assertEntryCount,
  assertExpansion,
  assertSafeTarLink,
  Destination,
  duplicateEntry,
  type ExtractionPolicy,
  optionalTarSymlinkPaths,
  unsafeArchive,
} from './rules.ts';

interface TarEntry extends AsyncIterable<Uint8Array> {
  readonly header: Header;
  resume(): unknown;
}

/** From the path of each link to its target: for a hard link, a file of the archive. */
interface Links {
  readonly hard: Map<string, string>;
  readonly symbolic: Map<string, string>;
}

const isFile = ({ type }: Header): boolean => type === 'file' || type === 'contiguous-file';

async function* entriesOf(bytes: Buffer, signal: AbortSignal | undefined): AsyncGenerator<TarEntry> {
  const unzipped = createGunzip();
  const reader = extract();
  // A pipe does not pass errors on. Without this, damaged gzip data would never end the loop
  // below.
  unzipped.on('error', (error) => reader.destroy(error));
  unzipped.pipe(reader as unknown as NodeJS.WritableStream);
  unzipped.end(bytes);
  try {
    for await (const entry of reader) {
      throwIfAborted(signal);
      yield entry as unknown as TarEntry;
    }
  } finally {
    // Also reached when the consumer throws midway, so that unzipping stops with it.
    unzipped.destroy();
  }
}

/** Judges every entry by its header, before the first is written. */
async function review(bytes: Buffer, target: ExtractionPolicy, signal: AbortSignal | undefined): Promise<Links> {
  const admittedLinks = optionalTarSymlinkPaths(target);
  const links: Links = { hard: new Map(), symbolic: new Map() };
  const fileSizes = new Map<string, number>();
  const types = new Map<string, Header['type']>();
  let count = 0;
  let expanded = 0;
  for await (const entry of entriesOf(bytes, signal)) {
    const { name, type, size, linkname } = entry.header;
    // Counts entries that strip to nothing and repeated directories too.
    assertEntryCount((count += 1), target);
    if (size < 0) throw lspPackageError('VORN_LSP_ARCHIVE_INVALID', `TAR entry has no valid size: ${name}`);
    assertExpansion((expanded += size), target);
    // The reader moves on only after an entry's content is drained, even though this pass needs
    // just the header.
    entry.resume();
    const entryPath = archiveRelativePath(name, target.stripComponents);
    // Only a directory may appear twice. A second file, or a file where a directory was, is a
    // duplicate.
    if (entryPath === null || (type === 'directory' && types.get(entryPath) === type)) continue;
    if (types.has(entryPath)) throw duplicateEntry(entryPath);
    types.set(entryPath, type);

    if (isFile(entry.header)) fileSizes.set(entryPath, size);
    else if (type === 'symlink') {
      assertSafeTarLink(entryPath, 'SymbolicLink', linkname);
      if (!admittedLinks.has(entryPath)) throw unsafeArchive(`TAR symbolic link is not admitted: ${entryPath}`);
      links.symbolic.set(entryPath, withSlashes(linkname));
    } else if (type === 'link') {
      assertSafeTarLink(entryPath, 'Link', linkname);
      // A hard link names its source from the archive's root, so it is stripped like an entry:
      // with one component off, top/lib/run.js becomes lib/run.js.
      const source = archiveRelativePath(linkname, target.stripComponents) ?? '';
      // Holds only files seen so far, so a source must come before its hard link, and a symbolic
      // link is no source.
      const sourceSize = fileSizes.get(source);
      if (sourceSize === undefined) throw unsafeArchive(`TAR link names no file of the archive: ${entryPath}`);
      // The link will be a copy, so the size counts again.
      assertExpansion((expanded += sourceSize), target);
      links.hard.set(entryPath, source);
    } else if (type !== 'directory') throw unsafeArchive(`Unsupported TAR entry: ${entryPath}`);
  }
  return links;
}

/** A hard link becomes a copy. No symbolic link exists until all else does, so nothing is written through one. */
async function createLinks({ hard, symbolic }: Links, destination: Destination): Promise<void> {
  for (const [entryPath, source] of hard)
    await copyFile(await destination.placeFor(source), await destination.placeFor(entryPath), constants.COPYFILE_EXCL);
  const placed: [target: string, place: string][] = [];
  // All parents are made before the first link. With links d/l and d/l/up, d/l becomes a directory
  // here, and linking d/l then fails with EEXIST. Made one by one, the second link would be placed
  // through the first.
  for (const [entryPath, target] of symbolic) placed.push([target, await destination.placeFor(entryPath)]);
  for (const [target, place] of placed) {
    await symlink(target, place).catch((error: NodeJS.ErrnoException) => {
      if (error.code === 'EEXIST') throw unsafeArchive(`TAR entries lie below a symbolic link: ${place}`, error);
      // Most accounts on Windows may not create links, and a package works without these.
      if (process.platform !== 'win32' || error.code !== 'EPERM') throw error;
    });
  }
}

export async function extractTar(
  archivePath: string,
  destinationRoot: string,
  target: ExtractionPolicy,
  signal?: AbortSignal,
): Promise<void> {
  throwIfAborted(signal);
  const bytes = await readFile(archivePath);
  const destination = new Destination(destinationRoot);
  try {
    const links = await review(bytes, target, signal);
    for await (const entry of entriesOf(bytes, signal)) {
      const { header } = entry;
      const entryPath = archiveRelativePath(header.name, target.stripComponents);
      if (entryPath !== null && isFile(header)) await destination.file(entryPath, entry, header.mode);
      else entry.resume();
      if (entryPath !== null && header.type === 'directory') await destination.directory(entryPath);
    }
    await createLinks(links, destination);
  } catch (error) {
    throw asArchiveFailure(error);
  }
  // Reports a cancellation that came after the last entry, for example while links were made.
  throwIfAborted(signal);
}
