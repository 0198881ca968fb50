/**
 * Encodes a series of RGBA frames as an animated PNG. The encoder writes the signature and header
 * chunks, then pulls the frames one at a time in order, compresses each and writes it with its
 * control chunk, and finally joins the pieces into one byte array. Pieces are collected in a list
 * with a running size, which lets an oversized result stop between frames.
 */
const SIGNATURE = Uint8Array.of(0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a);
/** Eight bits a channel, RGBA, deflate, adaptive filters, no interlace. */
const PIXEL_FORMAT = Uint8Array.of(8, 6, 0, 0, 0);
const MAX_DELAY_MS = 0xffff;

type Bytes = Uint8Array<ArrayBuffer>;

export interface AnimationFrame {
  readonly rgba: Uint8Array;
  readonly delayMs: number;
}

export interface AnimationFrames {
  readonly count: number;
  next(index: number): AnimationFrame | Promise<AnimationFrame>;
}

export interface AnimationOptions {
  readonly width: number;
  readonly height: number;
  /** 0 for without end. */
  readonly plays: number;
  readonly maxBytes: number;
}

/**
 * Built on the first checksum and kept for later ones.
 */
let crcTable: Uint32Array | undefined;

/** Of the chunks as if they were one. */
export function crc32(chunks: readonly Uint8Array[]): number {
  const table = (crcTable ??= Uint32Array.from({ length: 256 }, (_, byte) => {
    let value = byte;
    for (let bit = 0; bit < 8; bit++) value = value & 1 ? 0xedb88320 ^ (value >>> 1) : value >>> 1;
    return value;
  }));
  let register = -1;
  for (const bytes of chunks) {
    for (let at = 0; at < bytes.length; at++) register = table[(register ^ bytes[at]!) & 0xff]! ^ (register >>> 8);
  }
  // Inverts the register, then the shift by zero turns the signed result into an unsigned 32-bit
  // number.
  return ~register >>> 0;
}

/** Every frame covers the whole image. An animation past `maxBytes` fails early, with an error marked `limit`. */
export async function encodeAnimatedPng(frames: AnimationFrames, options: AnimationOptions): Promise<Bytes> {
  const { width, height, plays, maxBytes } = options;
  const written: Bytes[] = [];
  let size = 0;
  // Shared by fcTL and fdAT chunks, while IDAT takes no number. Two frames give fcTL 0, IDAT, fcTL
  // 1, fdAT 2.
  let sequence = 0;

  function write(...pieces: Bytes[]): void {
    written.push(...pieces);
    size += lengthOf(pieces);
  }

  function writeChunk(type: string, ...data: Bytes[]): void {
    // The checksum covers the type and the data, whereas the length counts the data alone.
    const checked = [new TextEncoder().encode(type), ...data];
    write(words(lengthOf(data)), ...checked, words(crc32(checked)));
  }

  write(SIGNATURE);
  writeChunk('IHDR', words(width, height), PIXEL_FORMAT);
  writeChunk('acTL', words(frames.count, plays));
  for (let index = 0; index < frames.count; index++) {
    const { rgba, delayMs } = await frames.next(index);
    // Clamped to 16 bits, with NaN becoming 0: 100000 ms is written as 65535, and -5 as 0.
    const thousandths = Math.min(MAX_DELAY_MS, Math.max(0, Math.round(delayMs) || 0));
    // The delay's two halves share a word; the last two bytes say "keep" and "replace".
    writeChunk('fcTL', words(sequence++, width, height, 0, 0, thousandths * 0x10000 + 1000), new Uint8Array(2));
    const rows = await compressRows(rgba, width * 4, height);
    if (index === 0) writeChunk('IDAT', rows);
    else writeChunk('fdAT', words(sequence++), rows);
    if (size > maxBytes)
      throw Object.assign(new Error('The animation is larger than the decoder writes'), { limit: true });
  }
  writeChunk('IEND');
  return new Blob(written).bytes();
}

/** Each row behind the filter type 0. */
function compressRows(rgba: Uint8Array, rowBytes: number, height: number): Promise<Bytes> {
  // One extra byte a row holds the filter type, and the zero-filled array already supplies it. For
  // a width of 2, 8 pixel bytes become 9, and row 1 starts its pixels at offset 10.
  const rows = new Uint8Array((rowBytes + 1) * height);
  for (let row = 0; row < height; row++) {
    rows.set(rgba.subarray(row * rowBytes, (row + 1) * rowBytes), row * (rowBytes + 1) + 1);
  }
  // "deflate" here means the zlib-wrapped format, which PNG requires, and not the raw one.
  return new Response(new Blob([rows]).stream().pipeThrough(new CompressionStream('deflate'))).bytes();
}

function words(...values: number[]): Bytes {
  const view = new DataView(new ArrayBuffer(values.length * 4));
  // setUint32 writes big-endian by default, the byte order of PNG.
  for (const [index, value] of values.entries()) view.setUint32(index * 4, value);
  return new Uint8Array(view.buffer);
}

function lengthOf(pieces: readonly Uint8Array[]): number {
  return pieces.reduce((sum, { length }) => sum + length, 0);
}
