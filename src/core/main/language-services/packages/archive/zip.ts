import { readFile } from 'node:fs/promises';
import { promisify } from 'node:util';
import { crc32, inflateRaw } from 'node:zlib';
import { type Entry, fromBufferPromise, getFileNameLowLevel, type ZipFile } from 'yauzl';
import { errorCode } from '../../../filesystem/file-errors.ts';
import { decodeEntryName } from '../../../platform/zip/archive-layout.ts';
import { declaredZipEntryCount } from '../../../platform/zip/end-record.ts';
import { lspPackageError, throwIfAborted } from '../contract.ts';
import {
  archiveRelativePath,
  asArchiveFailure,
  assertEntryCount,
  assertExpansion,
  Destination,
  duplicateEntry,
  type ExtractionPolicy,
  unsafeArchive,
} from './rules.ts';

const inflate = promisify(inflateRaw) as (data: Uint8Array, options: { maxOutputLength: number }) => Promise<Buffer>;
const STORED = 0;
const DEFLATED = 8;
const FILE_TYPE_MASK = 0xf000;
const SYMBOLIC_LINK = 0xa000;

/** Some tools repeat a name in Unicode, which then counts. */
const UNICODE_NAME = 0x7075;

/** Folders are separated by "/", also where the archive was made on Windows. */
function nameOf({ generalPurposeBitFlag: flags, fileNameRaw, extraFields, versionMadeBy }: Entry): string {
  const isRepeated = extraFields.some(({ id }) => id === UNICODE_NAME);
  const name = isRepeated ? undefined : decodeEntryName(fileNameRaw, flags, versionMadeBy);
  return name?.replaceAll('\\', '/') ?? getFileNameLowLevel(flags, fileNameRaw, extraFields, false);
}

/** Never unfolds more than the entry declares. */
async function contentOf(zip: ZipFile, bytes: Buffer, entry: Entry, entryPath: string): Promise<Buffer> {
  const invalid = (fault: string): Error =>
    lspPackageError('VORN_LSP_ARCHIVE_INVALID', `ZIP entry ${fault}: ${entryPath}`);
  const { compressionMethod, compressedSize, uncompressedSize } = entry;
  if (entry.isEncrypted() || (compressionMethod !== STORED && compressionMethod !== DEFLATED))
    throw invalid('is encrypted or packed in an unknown way');
  const { fileDataStart } = await zip.readLocalFileHeaderPromise(entry, { minimal: true });
  let content = bytes.subarray(fileDataStart, fileDataStart + compressedSize);
  if (compressionMethod === DEFLATED && compressedSize > 0) {
    content = await inflate(content, { maxOutputLength: Math.max(1, uncompressedSize) }).catch((error: unknown) => {
      throw errorCode(error) === 'ERR_BUFFER_TOO_LARGE' ? invalid('size mismatch') : error;
    });
  }
  if (content.length !== uncompressedSize) throw invalid('size mismatch');
  if (crc32(content) !== entry.crc32) throw invalid('checksum mismatch');
  return content;
}

export async function extractZip(
  archivePath: string,
  destinationRoot: string,
  target: ExtractionPolicy,
  signal?: AbortSignal,
): Promise<void> {
  throwIfAborted(signal);
  const bytes = await readFile(archivePath);
  throwIfAborted(signal);
  assertEntryCount(declaredZipEntryCount(bytes) ?? 0, target);
  const destination = new Destination(destinationRoot);
  const produced = new Set<string>();
  let expanded = 0;
  try {
    // Names and sizes are judged here, so that each fault gets its own code.
    const zip = await fromBufferPromise(bytes, { decodeStrings: false, validateEntrySizes: false });
    assertEntryCount(zip.entryCount, target);
    for await (const entry of zip.eachEntry()) {
      throwIfAborted(signal);
      const name = nameOf(entry);
      const entryPath = archiveRelativePath(name, target.stripComponents);
      if (entryPath === null) continue;
      if (produced.has(entryPath)) throw duplicateEntry(entryPath);
      produced.add(entryPath);
      assertExpansion((expanded += entry.uncompressedSize), target);
      const mode = entry.externalFileAttributes >>> 16;
      if ((mode & FILE_TYPE_MASK) === SYMBOLIC_LINK)
        throw unsafeArchive(`ZIP symbolic links are not supported: ${entryPath}`);
      if (name.endsWith('/')) await destination.directory(entryPath);
      else await destination.file(entryPath, await contentOf(zip, bytes, entry, entryPath), mode);
    }
  } catch (error) {
    throw asArchiveFailure(error);
  }
  throwIfAborted(signal);
}
