import { crc32, deflateRawSync } from 'node:zlib';
import { LOCAL_HEADER_BYTES } from './record-rules.ts';

export interface ZipFixtureEntry {
  readonly name: string;
  readonly content?: string | Buffer;
  /** Sizes and checksum stand behind the data: with a signature, or without. */
  readonly descriptor?: 'signed' | 'plain';
  readonly flags?: number;
  /** The name's bytes where they aren't UTF-8, or aren't said to be. */
  readonly unmarkedName?: Buffer;
  /** The system that the archive says it was made on, 3 for Unix. */
  readonly madeOn?: number;
  readonly attributes?: number;
  readonly extra?: Buffer;
  /** What the headers claim instead of the truth. */
  readonly size?: number;
  readonly crc?: number;
  /** Points to the local record of an earlier entry. */
  readonly sharesRecordOf?: number;
  /** Points to this offset instead of a record of its own. */
  readonly recordAt?: number;
}

/** Writes a zip archive, well formed or broken in one place. */
export function zipFixture(entries: readonly ZipFixtureEntry[], comment = ''): Buffer {
  const records: Buffer[] = [];
  const directory: Buffer[] = [];
  const offsets: number[] = [];
  let offset = 0;
  for (const entry of entries) {
    const content = Buffer.from(entry.content ?? '');
    const isDirectory = entry.name.endsWith('/');
    const data = isDirectory ? content : deflateRawSync(content);
    const name = entry.unmarkedName ?? Buffer.from(entry.name);
    const extra = entry.extra ?? Buffer.alloc(0);
    const flags = (entry.unmarkedName ? 0 : 0x0800) | (entry.descriptor ? 8 : 0) | (entry.flags ?? 0);
    const sums = Buffer.alloc(12);
    sums.writeUInt32LE(entry.crc ?? crc32(content), 0);
    sums.writeUInt32LE(data.length, 4);
    sums.writeUInt32LE(entry.size ?? content.length, 8);
    const shared = Buffer.alloc(14);
    shared.writeUInt16LE(20, 0);
    shared.writeUInt16LE(flags, 2);
    shared.writeUInt16LE(isDirectory ? 0 : 8, 4);
    const lengths = Buffer.alloc(4);
    lengths.writeUInt16LE(name.length, 0);
    lengths.writeUInt16LE(extra.length, 2);
    const head = Buffer.concat([shared.subarray(0, 10), entry.descriptor ? Buffer.alloc(12) : sums, lengths]);
    const trailer =
      entry.descriptor === 'signed' ? [Buffer.from('PK\x07\x08'), sums] : entry.descriptor === 'plain' ? [sums] : [];
    const record = Buffer.concat([Buffer.from('PK\x03\x04'), head, name, extra, data, ...trailer]);

    const central = Buffer.alloc(14);
    central.writeUInt32LE(entry.attributes ?? 0, 6);
    const shares = entry.sharesRecordOf === undefined ? entry.recordAt : offsets[entry.sharesRecordOf];
    central.writeUInt32LE(shares ?? offset, 10);
    directory.push(
      Buffer.concat([
        Buffer.from('PK\x01\x02\x14', 'latin1'),
        Buffer.of(entry.madeOn ?? 3),
        shared.subarray(0, 10),
        sums,
        lengths,
        central,
        name,
        extra,
      ]),
    );
    offsets.push(offset);
    if (shares !== undefined) continue;
    records.push(record);
    offset += record.length;
  }
  const end = Buffer.alloc(22);
  end.write('PK\x05\x06', 'latin1');
  end.writeUInt16LE(entries.length, 8);
  end.writeUInt16LE(entries.length, 10);
  end.writeUInt32LE(Buffer.concat(directory).length, 12);
  end.writeUInt32LE(offset, 16);
  end.writeUInt16LE(comment.length, 20);
  return Buffer.concat([...records, ...directory, end, Buffer.from(comment)]);
}

/** Two entries of which the second lies within the data of the first, both in order on their own. */
export function overlappingEntries(inner: ZipFixtureEntry): readonly ZipFixtureEntry[] {
  const outer = { name: 'outer/', content: zipFixture([inner]) };
  return [outer, { ...inner, recordAt: LOCAL_HEADER_BYTES + outer.name.length }];
}
