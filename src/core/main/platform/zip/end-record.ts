const END_RECORD = 0x06054b50;
const END_RECORD_BYTES = 22;
const MAX_COMMENT_BYTES = 65_535;
const ZIP64_LOCATOR = 0x07064b50;
const ZIP64_LOCATOR_BYTES = 20;
const ZIP64_END_RECORD = 0x06064b50;
const ZIP64_END_RECORD_BYTES = 56;

/** Stands in a 16-bit count for one that doesn't fit. */
const COUNT_ELSEWHERE = 0xffff;

/** The offset of the record that ends an archive, whose comment must reach exactly to the end. */
export function findEndRecord(bytes: Buffer): number | undefined {
  const last = bytes.length - END_RECORD_BYTES;
  for (let offset = last; offset >= 0 && offset >= last - MAX_COMMENT_BYTES; offset -= 1) {
    if (bytes.readUInt32LE(offset) === END_RECORD && offset + bytes.readUInt16LE(offset + 20) === last) return offset;
  }
  return undefined;
}

/** The number of entries that an archive declares, to refuse a huge one before anything is read. */
export function declaredZipEntryCount(data: Uint8Array): number | undefined {
  const bytes = Buffer.from(data.buffer, data.byteOffset, data.byteLength);
  const offset = findEndRecord(bytes);
  if (offset === undefined) return undefined;
  const count = bytes.readUInt16LE(offset + 10);
  return count === COUNT_ELSEWHERE ? (zip64EntryCount(bytes, offset) ?? count) : count;
}

function zip64EntryCount(bytes: Buffer, endRecord: number): number | undefined {
  const locator = endRecord - ZIP64_LOCATOR_BYTES;
  if (locator < 0 || bytes.readUInt32LE(locator) !== ZIP64_LOCATOR) return undefined;
  const record = bytes.readBigUInt64LE(locator + 8);
  if (record + BigInt(ZIP64_END_RECORD_BYTES) > BigInt(bytes.length)) return undefined;
  if (bytes.readUInt32LE(Number(record)) !== ZIP64_END_RECORD) return undefined;
  const count = bytes.readBigUInt64LE(Number(record) + 32);
  return count <= BigInt(Number.MAX_SAFE_INTEGER) ? Number(count) : undefined;
}
