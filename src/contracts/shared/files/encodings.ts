/**
 * How a text file's characters are written. The two Unicode forms of 16 bits begin with a byte-order mark, unless
 * their name says that they have none; "utf8bom" has one and "utf8" has none. All others are single-byte code pages.
 */
export const FILE_ENCODINGS = [
  'utf8',
  'utf8bom',
  'utf16le',
  'utf16be',
  'utf16lenobom',
  'utf16benobom',
  'windows1250',
  'windows1251',
  'windows1252',
  'windows1253',
  'windows1254',
  'windows1255',
  'windows1256',
  'windows1257',
  'windows1258',
  'iso88592',
  'iso88595',
  'iso88597',
  'iso885915',
  'koi8r',
  'koi8u',
  'cp866',
  'macroman',
] as const;

export type FileEncoding = (typeof FILE_ENCODINGS)[number];

const ENCODING_NAMES: Readonly<Record<FileEncoding, string>> = {
  utf8: 'UTF-8',
  utf8bom: 'UTF-8 BOM',
  utf16le: 'UTF-16 LE BOM',
  utf16be: 'UTF-16 BE BOM',
  utf16lenobom: 'UTF-16 LE',
  utf16benobom: 'UTF-16 BE',
  windows1250: 'Windows-1250',
  windows1251: 'Windows-1251',
  windows1252: 'Windows-1252',
  windows1253: 'Windows-1253',
  windows1254: 'Windows-1254',
  windows1255: 'Windows-1255',
  windows1256: 'Windows-1256',
  windows1257: 'Windows-1257',
  windows1258: 'Windows-1258',
  iso88592: 'ISO 8859-2',
  iso88595: 'ISO 8859-5',
  iso88597: 'ISO 8859-7',
  iso885915: 'ISO 8859-15',
  koi8r: 'KOI8-R',
  koi8u: 'KOI8-U',
  cp866: 'CP866',
  macroman: 'Mac Roman',
};

/** An encoding as people know it. */
export function encodingName(encoding: FileEncoding): string {
  return ENCODING_NAMES[encoding];
}
