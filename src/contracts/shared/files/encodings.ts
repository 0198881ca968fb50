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
