import type { ByteRange } from './contract.ts';

export const LOCAL_HEADER = 0x04034b50;
export const LOCAL_HEADER_BYTES = 30;
const DATA_DESCRIPTOR = 0x08074b50;

/** Extra fields that give an entry a second size or name, which readers could take for the first. */
const SECOND_SIZES = 0x0001;
const SECOND_NAME = 0x7075;

/** Whether a name can be created below a directory on every system. Directories end with "/". */
export function safeArchiveName(name: string): boolean {
  if (name === '' || /[\0\\]/.test(name) || name.startsWith('/') || /^[a-z]:/i.test(name)) return false;
  return name.replace(/\/$/, '').split('/').every(isSafePart);
}

function isSafePart(part: string): boolean {
  if (part === '' || part === '.' || part === '..' || part.includes(':') || /[. ]$/.test(part)) return false;
  return !/^(?:con|prn|aux|nul|com[1-9]|lpt[1-9])(?:\.|$)/i.test(part);
}

export function archiveExtraFieldsValid(bytes: Buffer, start: number, length: number): boolean {
  const end = start + length;
  if (end > bytes.length) return false;
  let offset = start;
  while (offset < end) {
    if (offset + 4 > end) return false;
    const id = bytes.readUInt16LE(offset);
    offset += 4 + bytes.readUInt16LE(offset + 2);
    if (offset > end || id === SECOND_SIZES || id === SECOND_NAME) return false;
  }
  return true;
}

export interface RecordData {
  readonly dataEnd: number;
  readonly centralDirectory: number;
  /** The sizes stand behind the data, with or without a signature of their own. */
  readonly hasDescriptor: boolean;
  readonly crc: number;
  readonly compressedSize: number;
  readonly size: number;
}

/** Where a local record ends, or nothing when what follows its data contradicts the directory. */
export function archiveRecordEnd(bytes: Buffer, record: RecordData): number | undefined {
  const { dataEnd, centralDirectory, hasDescriptor, crc, compressedSize, size } = record;
  if (!Number.isSafeInteger(dataEnd) || dataEnd < 0 || dataEnd > centralDirectory || centralDirectory > bytes.length) {
    return undefined;
  }
  if (!hasDescriptor) return dataEnd;
  const holdsSizes = (offset: number): boolean =>
    offset + 12 <= centralDirectory &&
    bytes.readUInt32LE(offset) === crc &&
    bytes.readUInt32LE(offset + 4) === compressedSize &&
    bytes.readUInt32LE(offset + 8) === size;
  if (dataEnd + 16 <= centralDirectory && bytes.readUInt32LE(dataEnd) === DATA_DESCRIPTOR && holdsSizes(dataEnd + 4)) {
    return dataEnd + 16;
  }
  return holdsSizes(dataEnd) ? dataEnd + 12 : undefined;
}

/** The bytes of an entry's local header and data. */
export function localEntryRange(bytes: Buffer, offset: number, compressedSize: number): ByteRange | undefined {
  if (!Number.isSafeInteger(offset) || offset < 0 || offset + LOCAL_HEADER_BYTES > bytes.length) return undefined;
  if (bytes.readUInt32LE(offset) !== LOCAL_HEADER) return undefined;
  const variable = bytes.readUInt16LE(offset + 26) + bytes.readUInt16LE(offset + 28);
  const end = offset + LOCAL_HEADER_BYTES + variable + Math.max(0, compressedSize);
  return end <= bytes.length ? { start: offset, end } : undefined;
}

/** The name of an entry that begins inside the one before it. */
export function overlappingEntryName(
  ranges: readonly { readonly name: string; readonly range: ByteRange }[],
): string | undefined {
  const sorted = ranges.toSorted((left, right) => left.range.start - right.range.start);
  return sorted.find(({ range }, index) => range.start < (sorted[index - 1]?.range.end ?? 0))?.name;
}
