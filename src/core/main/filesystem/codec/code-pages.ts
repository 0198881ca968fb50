import type { FileEncoding } from '#contracts/shared/files/encodings.ts';

/** The names by which the runtime's decoder knows the encodings. */
export const DECODER_LABELS: Readonly<Record<FileEncoding, string>> = {
  utf8: 'utf-8',
  utf8bom: 'utf-8',
  utf16le: 'utf-16le',
  utf16be: 'utf-16be',
  utf16lenobom: 'utf-16le',
  utf16benobom: 'utf-16be',
  windows1250: 'windows-1250',
  windows1251: 'windows-1251',
  windows1252: 'windows-1252',
  windows1253: 'windows-1253',
  windows1254: 'windows-1254',
  windows1255: 'windows-1255',
  windows1256: 'windows-1256',
  windows1257: 'windows-1257',
  windows1258: 'windows-1258',
  iso88592: 'iso-8859-2',
  iso88595: 'iso-8859-5',
  iso88597: 'iso-8859-7',
  iso885915: 'iso-8859-15',
  koi8r: 'koi8-r',
  koi8u: 'koi8-u',
  cp866: 'ibm866',
  macroman: 'macintosh',
};

const MISSING = 0xffff;
const tables = new Map<FileEncoding, Uint16Array>();

/** The byte of every 16-bit character in a single-byte code page, or a value above 255 where it has none. */
export function encodeTableFor(encoding: FileEncoding): Uint16Array {
  const known = tables.get(encoding);
  if (known !== undefined) return known;
  const table = new Uint16Array(0x10000).fill(MISSING);
  const decoder = new TextDecoder(DECODER_LABELS[encoding], { fatal: true, ignoreBOM: true });
  for (let byte = 0xff; byte >= 0; byte -= 1) {
    try {
      table[decoder.decode(Uint8Array.of(byte)).charCodeAt(0)] = byte;
    } catch {
      // The code page leaves this byte without a meaning.
    }
  }
  tables.set(encoding, table);
  return table;
}
