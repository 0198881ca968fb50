import { crc32 } from 'node:zlib';

const SIGNATURE = Buffer.from([137, 80, 78, 71, 13, 10, 26, 10]);
/** Length, type and checksum. */
const CHUNK_FRAME_BYTES = 12;
const HEADER_BYTES = 13;

/** Whether bytes are one whole, undamaged PNG file with some pixels. Those are unpacked only by the browser. */
export function isWholePng(bytes: Uint8Array): boolean {
  const png = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  if (!png.subarray(0, SIGNATURE.length).equals(SIGNATURE)) return false;
  let hasPixels = false;
  for (let at = SIGNATURE.length; at + CHUNK_FRAME_BYTES <= png.length;) {
    const length = png.readUInt32BE(at);
    const end = at + CHUNK_FRAME_BYTES + length;
    if (end > png.length || crc32(png.subarray(at + 4, end - 4)) !== png.readUInt32BE(end - 4)) return false;
    const type = png.toString('latin1', at + 4, at + 8);
    if (at === SIGNATURE.length) {
      if (type !== 'IHDR' || length !== HEADER_BYTES) return false;
      if (png.readUInt32BE(at + 8) === 0 || png.readUInt32BE(at + 12) === 0) return false;
    }
    if (type === 'IEND') return hasPixels;
    hasPixels ||= type === 'IDAT' && length > 0;
    at = end;
  }
  return false;
}
