import { promisify } from 'node:util';
import { crc32, inflateRaw } from 'node:zlib';
import { archiveLayout } from './archive-layout.ts';
import type { ArchiveLimits, ArchiveTexts, LayoutEntry } from './contract.ts';
import { readZipPackage } from './package-snapshot.ts';

export interface InspectedArchive {
  /** The verified bytes of a file, or null where the archive has none of that exact name. */
  read(name: string, maxBytes: number): Promise<Uint8Array | null>;
}

const inflate = promisify(inflateRaw) as (data: Uint8Array, options: { maxOutputLength: number }) => Promise<Buffer>;

/** Nothing takes a few bytes once it is deflated. */
const MAX_DIRECTORY_DATA_BYTES = 16;

/** Never takes more memory than the entry declares, whatever its data would unfold to. */
export async function extractEntry(bytes: Buffer, entry: LayoutEntry, texts: ArchiveTexts): Promise<Uint8Array> {
  const { name, dataStart, compressedSize, size, method, crc } = entry;
  const data = bytes.subarray(dataStart, dataStart + compressedSize);
  let content: Buffer;
  try {
    content = method === 0 ? Buffer.from(data) : await inflate(data, { maxOutputLength: Math.max(1, size) });
  } catch (error) {
    throw new Error(texts.headerMismatch(name), { cause: error });
  }
  if (content.length !== size || crc32(content) !== crc) throw new Error(texts.headerMismatch(name));
  return content;
}

/** For reading a few entries of a large archive. To unpack one, take `readArchiveFiles`, which also judges its names. */
export async function inspectArchive(
  file: string,
  limits: ArchiveLimits,
  texts: ArchiveTexts,
): Promise<InspectedArchive> {
  const bytes = await readZipPackage(file, limits, texts);
  const files = new Map<string, LayoutEntry>();
  for (const entry of archiveLayout(bytes, limits, texts, true)) {
    const { name, directory, size, compressedSize, crc } = entry;
    if (!directory) files.set(name, entry);
    else if (size > 0 || crc !== 0 || compressedSize > MAX_DIRECTORY_DATA_BYTES) {
      throw new Error(texts.headerMismatch(name));
    } else if (compressedSize > 0) await extractEntry(bytes, entry, texts);
  }
  return {
    async read(name, maxBytes) {
      const entry = files.get(name);
      if (!entry) return null;
      if (!Number.isSafeInteger(maxBytes) || maxBytes < Math.max(1, entry.size)) throw new Error(texts.tooLarge());
      return await extractEntry(bytes, entry, texts);
    },
  };
}
