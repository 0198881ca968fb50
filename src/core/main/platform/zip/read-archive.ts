/*
 * Parses one in-memory copy of an archive with two independent readers and extracts data only
 * where both agree. The shown checks of names, links, encryption and overlaps work on the same
 * bytes that are extracted later, so a change on disk in between has no effect. Nothing is
 * inflated for the result until these checks have passed, and one failure rejects the whole call,
 * so a caller never gets part of the files.
 */
import { type Entry, fromBufferPromise } from 'yauzl';
import { portablePathIssue } from '#contracts/shared/files/portable-path.ts';
import { archiveLayout, decodeEntryName, isMadeOnUnix } from './archive-layout.ts';
import type { ArchiveLimits, ArchiveTexts, ExtractedFiles, LayoutEntry } from './contract.ts';
import { declaredZipEntryCount } from './end-record.ts';
import { extractEntry } from './inspect-archive.ts';
import { readZipPackage } from './package-snapshot.ts';
import { overlappingEntryName } from './record-rules.ts';

/**
 * Reads the files of an archive from outside, or those whose names are `wanted`. Nothing is answered unless every name
 * and size is in order, and the data of what is read.
 */
export async function readArchiveFiles(
  file: string,
  limits: ArchiveLimits,
  texts: ArchiveTexts,
  wanted: (name: string) => boolean = () => true,
): Promise<ExtractedFiles> {
  const bytes = await readZipPackage(file, limits, texts);
  if ((declaredZipEntryCount(bytes) ?? 0) > limits.maxEntries) throw new Error(texts.tooManyEntries());
  const layout = archiveLayout(bytes, limits, texts, true);
  const entries = await readEntries(bytes, texts);
  // The loop below pairs entries by index, which needs lists of equal length.
  if (entries.length !== layout.length) throw new Error(texts.headerMismatch('archive'));

  const keys = new Set<string>();
  for (const [index, entry] of entries.entries()) {
    const planned = layout[index];
    if (!planned || !agree(entry, planned)) throw new Error(texts.headerMismatch(entry.fileName));
    if (planned.directory) continue;
    const { name } = planned;
    if (portablePathIssue(name) !== null) throw new Error(texts.unsafePath(name));
    // Names that a file system may treat as one give one key: "A.txt" and "a.txt" both become
    // "a.txt", and the second is refused.
    const key = name.normalize('NFC').toLocaleLowerCase('en-US');
    if (keys.has(key)) throw new Error(texts.pathCollision(name));
    keys.add(key);
    if (entry.isEncrypted()) throw new Error(texts.encryptedEntry(name));
    if (isLink(entry)) throw new Error(texts.linkEntry(name));
  }
  // Directories count here too, although the loop above skips the rest of its checks for them.
  const overlapping = overlappingEntryName(layout);
  if (overlapping !== undefined) throw new Error(texts.overlappingEntry(overlapping));

  const files = new Map<string, Uint8Array>();
  for (const entry of layout) {
    if (!entry.directory && wanted(entry.name)) files.set(entry.name, await extractEntry(bytes, entry, texts));
  }
  return files;
}

/** The same archive through the eyes of a general reader. */
async function readEntries(bytes: Buffer, texts: ArchiveTexts): Promise<Entry[]> {
  try {
    return await Array.fromAsync((await fromBufferPromise(bytes)).eachEntry());
  } catch (error) {
    throw new Error(texts.headerMismatch('archive'), { cause: error });
  }
}

/**
 * Decodes the raw name bytes with the layout's own decoder, so that a different choice of code
 * page in yauzl is no mismatch.
 */
function agree(entry: Entry, planned: LayoutEntry): boolean {
  return (
    decodeEntryName(entry.fileNameRaw, entry.generalPurposeBitFlag, entry.versionMadeBy) === planned.name &&
    entry.uncompressedSize === planned.size &&
    entry.compressedSize === planned.compressedSize &&
    entry.relativeOffsetOfLocalHeader === planned.range.start
  );
}

/** Archives made on Unix carry the file's mode in the upper half of its attributes. */
function isLink({ versionMadeBy, externalFileAttributes }: Entry): boolean {
  // The mask keeps the file type and drops the permissions: 0o120777 becomes 0o120000, a symbolic
  // link.
  return isMadeOnUnix(versionMadeBy) && ((externalFileAttributes >>> 16) & 0o170000) === 0o120000;
}
