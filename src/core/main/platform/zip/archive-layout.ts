import { decoderOfCodePage } from '../process/oem-code-pages.ts';
import type { ArchiveLimits, ArchiveTexts, LayoutEntry } from './contract.ts';
import { findEndRecord } from './end-record.ts';
import {
  archiveExtraFieldsValid,
  archiveRecordEnd,
  LOCAL_HEADER_BYTES,
  localEntryRange,
  safeArchiveName,
} from './record-rules.ts';

const CENTRAL_HEADER = 0x02014b50;
const CENTRAL_HEADER_BYTES = 46;

const ENCRYPTED = 0x0001;
const HAS_DESCRIPTOR = 0x0008;
const UTF8_NAME = 0x0800;

/** Flags on which both headers must agree; the others tell how hard the data was compressed. */
const MEANINGFUL = ENCRYPTED | HAS_DESCRIPTOR | UTF8_NAME;

const utf8 = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true });
const oldNames = decoderOfCodePage(437);

/**
 * Walks the archive's directory and every local record, and refuses any disagreement between them:
 * what one reader takes for a harmless file, another could take for a different one.
 */
export function archiveLayout(
  bytes: Buffer,
  limits: ArchiveLimits,
  texts: ArchiveTexts,
  includeDirectories: boolean,
): LayoutEntry[] {
  const refuse = (text: string): never => {
    throw new Error(text);
  };
  const endRecord = findEndRecord(bytes) ?? refuse(texts.headerMismatch('archive'));
  const count = bytes.readUInt16LE(endRecord + 10);
  const start = bytes.readUInt32LE(endRecord + 16);
  const isWhole =
    // One volume, and a directory that reaches exactly to the end record.
    bytes.readUInt32LE(endRecord + 4) === 0 &&
    bytes.readUInt16LE(endRecord + 8) === count &&
    start + bytes.readUInt32LE(endRecord + 12) === endRecord;
  if (!isWhole) refuse(texts.headerMismatch('archive'));
  if (count > limits.maxEntries) refuse(texts.tooManyEntries());

  const entries: LayoutEntry[] = [];
  let offset = start;
  let total = 0;
  for (let index = 0; index < count; index += 1) {
    const { entry, end } = readEntry(bytes, offset, start, endRecord, texts);
    total += entry.size;
    if (total > limits.maxUncompressedBytes) refuse(texts.tooLarge());
    if (includeDirectories || !entry.directory) entries.push(entry);
    offset = end;
  }
  if (offset !== endRecord) refuse(texts.headerMismatch('archive'));
  return entries;
}

function readEntry(
  bytes: Buffer,
  offset: number,
  centralDirectory: number,
  endRecord: number,
  texts: ArchiveTexts,
): { readonly entry: LayoutEntry; readonly end: number } {
  if (offset + CENTRAL_HEADER_BYTES > endRecord || bytes.readUInt32LE(offset) !== CENTRAL_HEADER) {
    throw new Error(texts.headerMismatch('archive'));
  }
  const flags = bytes.readUInt16LE(offset + 8);
  const method = bytes.readUInt16LE(offset + 10);
  const crc = bytes.readUInt32LE(offset + 16);
  const compressedSize = bytes.readUInt32LE(offset + 20);
  const size = bytes.readUInt32LE(offset + 24);
  const nameLength = bytes.readUInt16LE(offset + 28);
  const extraLength = bytes.readUInt16LE(offset + 30);
  const extraStart = offset + CENTRAL_HEADER_BYTES + nameLength;
  const end = extraStart + extraLength + bytes.readUInt16LE(offset + 32);
  if (end > endRecord) throw new Error(texts.headerMismatch('archive'));
  const rawName = bytes.subarray(offset + CENTRAL_HEADER_BYTES, extraStart);
  const name = decodeEntryName(rawName, flags, bytes.readUInt16LE(offset + 4)) ?? '';
  if (!safeArchiveName(name)) throw new Error(texts.unsafePath(name));
  if ((flags & ENCRYPTED) !== 0) throw new Error(texts.encryptedEntry(name));

  const range = localEntryRange(bytes, bytes.readUInt32LE(offset + 42), compressedSize);
  const isKnown = method === 8 || (method === 0 && compressedSize === size);
  if (!range || !isKnown || !archiveExtraFieldsValid(bytes, extraStart, extraLength)) {
    throw new Error(texts.headerMismatch(name));
  }
  const hasDescriptor = (flags & HAS_DESCRIPTOR) !== 0;
  const dataStart = range.end - compressedSize;
  const recordEnd = archiveRecordEnd(bytes, {
    dataEnd: range.end,
    centralDirectory,
    hasDescriptor,
    crc,
    compressedSize,
    size,
  });
  const local = range.start;
  const localName = bytes.subarray(local + LOCAL_HEADER_BYTES, local + LOCAL_HEADER_BYTES + nameLength);
  const agrees =
    (bytes.readUInt16LE(local + 6) & MEANINGFUL) === (flags & MEANINGFUL) &&
    bytes.readUInt16LE(local + 8) === method &&
    bytes.readUInt16LE(local + 26) === nameLength &&
    localName.equals(rawName) &&
    archiveExtraFieldsValid(bytes, local + LOCAL_HEADER_BYTES + nameLength, bytes.readUInt16LE(local + 28)) &&
    // With a descriptor the header may leave the three to it.
    [crc, compressedSize, size].every((value, index) => {
      const written = bytes.readUInt32LE(local + 14 + 4 * index);
      return written === value || (hasDescriptor && written === 0);
    });
  if (recordEnd === undefined || !agrees) throw new Error(texts.headerMismatch(name));
  const directory = name.endsWith('/');
  return {
    entry: { name, directory, size, compressedSize, crc, method, dataStart, range: { start: local, end: recordEnd } },
    end,
  };
}

/**
 * Nothing for a name that isn't what its flag says. Tools on Unix often write UTF-8 without saying so; a name in an old
 * code page hardly ever reads as such.
 */
export function decodeEntryName(bytes: Buffer, flags: number, versionMadeBy: number): string | undefined {
  const isUtf8 = (flags & UTF8_NAME) !== 0;
  if (!isUtf8 && !isMadeOnUnix(versionMadeBy)) return oldNames?.(bytes);
  try {
    return utf8.decode(bytes);
  } catch {
    return isUtf8 ? undefined : oldNames?.(bytes);
  }
}

/** Linux and the like, or macOS. */
export function isMadeOnUnix(versionMadeBy: number): boolean {
  return versionMadeBy >>> 8 === 3 || versionMadeBy >>> 8 === 19;
}
