import { buffer } from 'node:stream/consumers';
import { type Entry, fromBufferPromise, type ZipFile } from 'yauzl';
import { t } from '#contracts/shared/i18n/translation.ts';
import { errorCode } from '../../filesystem/file-errors.ts';
import { readRegularFileBoundedSync } from '../../filesystem/reads/bounded-read.ts';
import { isKeymapEntry } from './keymap-archive.ts';
import { KEYMAP_ARCHIVE_LIMITS, MAX_KEYMAP_BYTES } from './limits.ts';

const FILE_TYPE_BITS = 0o170000;
const LINK = 0o120000;

/** The files of a settings archive that have to do with keymaps. Fails with a message for the person. */
export async function readKeymapArchive(file: string): Promise<ReadonlyMap<string, Uint8Array>> {
  const zip = await openArchive(file);
  if (zip.entryCount > KEYMAP_ARCHIVE_LIMITS.maxEntries) throw new Error(t('settings.keysImportArchiveTooMany'));
  const files = new Map<string, Uint8Array>();
  const paths = new Set<string>();
  try {
    for await (const entry of zip.eachEntry()) {
      const path = comparablePath(entry);
      if (paths.has(path) || !isPlainFile(entry)) throw new Error(`Unsafe entry: ${entry.fileName}`);
      paths.add(path);
      if (!isKeymapEntry(entry.fileName)) continue;
      if (entry.uncompressedSize > MAX_KEYMAP_BYTES) throw new RangeError(entry.fileName);
      files.set(entry.fileName, await buffer(await zip.openReadStreamPromise(entry)));
      if (totalSize(files) > KEYMAP_ARCHIVE_LIMITS.maxUncompressedBytes) throw new RangeError(file);
    }
  } catch (error) {
    const key = error instanceof RangeError ? 'settings.keysImportArchiveTooLarge' : 'settings.keysImportArchiveUnsafe';
    throw new Error(t(key), { cause: error });
  }
  return files;
}

async function openArchive(file: string): Promise<ZipFile> {
  try {
    const bytes = readRegularFileBoundedSync(file, KEYMAP_ARCHIVE_LIMITS.maxCompressedBytes);
    return await fromBufferPromise(bytes, { strictFileNames: true });
  } catch (error) {
    const isTooLarge = errorCode(error) === 'EFBIG';
    throw new Error(t(isTooLarge ? 'settings.keysImportArchiveTooLarge' : 'settings.keysImportFileUnreadable'), {
      cause: error,
    });
  }
}

/** Two names that some file system takes for one must not both be there. */
function comparablePath({ fileName }: Entry): string {
  return fileName.normalize('NFC').toLowerCase();
}

function isPlainFile(entry: Entry): boolean {
  return !entry.isEncrypted() && ((entry.externalFileAttributes >>> 16) & FILE_TYPE_BITS) !== LINK;
}

function totalSize(files: ReadonlyMap<string, Uint8Array>): number {
  return [...files.values()].reduce((sum, bytes) => sum + bytes.byteLength, 0);
}
