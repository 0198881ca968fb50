import { isUtf8 } from 'node:buffer';

import type { FileEncoding } from '#contracts/shared/files/encodings.ts';

import { ENCODING_SAMPLE_BYTES, WIDE_ZERO_SHARE } from './limits.ts';

/** The marks with which texts of these encodings begin. */
export const BYTE_ORDER_MARKS: Partial<Record<FileEncoding, Buffer>> = {
  utf8bom: Buffer.from([0xef, 0xbb, 0xbf]),
  utf16le: Buffer.from([0xff, 0xfe]),
  utf16be: Buffer.from([0xfe, 0xff]),
};

/** Guesses a file's encoding from its beginning. What comes later may prove the guess wrong. */
export function detectEncoding(bytes: Uint8Array): FileEncoding {
  for (const [encoding, mark] of Object.entries(BYTE_ORDER_MARKS)) {
    if (startsWith(bytes, mark)) return encoding as FileEncoding;
  }
  const sample = bytes.subarray(0, ENCODING_SAMPLE_BYTES);
  const zeros = [0, 0];
  for (const [index, byte] of sample.entries()) if (byte === 0) zeros[index % 2] = (zeros[index % 2] ?? 0) + 1;
  const [even = 0, odd = 0] = zeros;
  if ((even + odd) / Math.max(sample.length, 1) > WIDE_ZERO_SHARE) return even > odd ? 'utf16benobom' : 'utf16lenobom';
  return isValidUtf8(sample) ? 'utf8' : 'windows1251';
}

/** Whether bytes are UTF-8, except that the end may cut a character. */
function isValidUtf8(bytes: Uint8Array): boolean {
  return isUtf8(bytes.subarray(0, bytes.length - cutCharacterLength(bytes)));
}

export function startsWith(bytes: Uint8Array, mark: Uint8Array): boolean {
  return bytes.length >= mark.length && mark.every((byte, index) => bytes[index] === byte);
}

/** How many bytes at the end begin a UTF-8 character that isn't complete. */
export function cutCharacterLength(bytes: Uint8Array): number {
  for (let length = 1; length <= Math.min(3, bytes.length); length += 1) {
    const byte = bytes[bytes.length - length] ?? 0;
    if (byte < 0x80) return 0;
    if (byte < 0xc0) continue;
    return characterLength(byte) > length ? length : 0;
  }
  return 0;
}

/** The length of a UTF-8 character of several bytes, by its first one. */
export function characterLength(first: number): number {
  return first >= 0xf0 ? 4 : first >= 0xe0 ? 3 : 2;
}
