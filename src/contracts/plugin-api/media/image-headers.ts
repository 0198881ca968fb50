/** The size that an image file states, read before anything is decoded: a small file can unfold into gigabytes. */
import { asText, ownRow } from '../contracts/own.ts';

export const PLUGIN_DECODE_LIMITS = Object.freeze({
  /** Photographs carry long metadata before their frame. */
  headerBytes: 1024 * 1024,
  /** The longest side of a texture that the browser draws. */
  maxDimension: 16_384,
});

export const PLUGIN_DECODE_REFUSALS = Object.freeze({
  mediaUnsupported: 'decode_media_unsupported',
  headerUnreadable: 'decode_header_unreadable',
  dimensionRejected: 'decode_dimension_rejected',
} as const);

/**
 * Wider than the set of header readers. A GIF has a row here but no reader, so its refusal is
 * about an unreadable header and not about unsupported media.
 */
export const PLUGIN_DECODE_MEDIA = Object.freeze({
  'image/png': 'raster',
  'image/jpeg': 'raster',
  'image/webp': 'raster',
  'image/gif': 'raster',
  'image/avif': 'raster',
  'image/bmp': 'raster',
  'image/x-icon': 'raster',
  'image/svg+xml': 'vector',
  'application/pdf': 'document',
} as const);

export interface ImageSize {
  readonly width: number;
  readonly height: number;
}

export type PluginDecodeRefusalCode = (typeof PLUGIN_DECODE_REFUSALS)[keyof typeof PLUGIN_DECODE_REFUSALS];
export type PluginDecodeHeaderFacts =
  | { readonly ok: true; readonly facts: ImageSize }
  | { readonly ok: false; readonly code: PluginDecodeRefusalCode; readonly message: string };

/**
 * One character stands for one byte, since `hasTag` compares character codes with bytes.
 */
export const PNG_SIGNATURE = '\x89PNG\r\n\x1a\n';

/** 0xc4, 0xc8 and 0xcc lie among them and start no frame. */
const JPEG_FRAME_MARKERS: ReadonlySet<number> = new Set([
  0xc0, 0xc1, 0xc2, 0xc3, 0xc5, 0xc6, 0xc7, 0xc9, 0xca, 0xcb, 0xcd, 0xce, 0xcf,
]);
const JPEG_START_OF_SCAN = 0xda;
const FOURTEEN_BITS = 0x3fff;

/** Also one that was made in another realm. */
export function isByteArray(value: unknown): value is Uint8Array {
  // `instanceof` would fail for an array from another realm, so the built-in tag is compared. The
  // view check comes first because a plain object can carry the same tag.
  return ArrayBuffer.isView(value) && Object.prototype.toString.call(value) === '[object Uint8Array]';
}

/** Whether the bytes at the offset are the codes of these characters. */
export function hasTag(bytes: Uint8Array, offset: number, tag: string): boolean {
  // An index past the end gives undefined, which equals no character code, so bytes that are too
  // short answer false without a length check.
  return Array.from(tag).every((character, index) => bytes[offset + index] === character.charCodeAt(0));
}

function viewOf(bytes: Uint8Array): DataView {
  // The offset and length matter: a subarray shares its buffer with the bytes around it, and a
  // view of the bare buffer would start at the wrong place.
  return new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
}

export function readPngHeader(bytes: Uint8Array): ImageSize | null {
  // 24 bytes reach just past the height: 8 of signature, 4 of chunk length, 4 of "IHDR" and 4 for
  // each side.
  if (bytes.length < 24 || !hasTag(bytes, 0, PNG_SIGNATURE) || !hasTag(bytes, 12, 'IHDR')) return null;
  const view = viewOf(bytes);
  return { width: view.getUint32(16), height: view.getUint32(20) };
}

/**
 * Walks from marker to marker until a frame states its size. With `skipsStrayBytes` a byte other
 * than 0xff where a marker should start is stepped over; without it the file is refused.
 */
export function readJpegHeader(bytes: Uint8Array, skipsStrayBytes = false): ImageSize | null {
  if (!hasTag(bytes, 0, '\xff\xd8')) return null;
  const view = viewOf(bytes);
  for (let at = 2; at + 4 <= bytes.length;) {
    const isStray = view.getUint8(at) !== 0xff;
    if (isStray && !skipsStrayBytes) return null;
    const marker = view.getUint8(at + 1);
    // Read before the marker is known to have a length. The loop condition keeps these four bytes
    // in range, and markers that stand alone ignore the value.
    const length = view.getUint16(at + 2);
    const isFill = marker === 0xff;
    const standsAlone = marker === 0x01 || (marker >= 0xd0 && marker <= 0xd9);
    // One byte at a time, so that the walk meets the next marker wherever it starts: in ff ff c0
    // the first step lands on ff c0.
    if (isStray || isFill) at += 1;
    else if (standsAlone) at += 2;
    else if (marker === JPEG_START_OF_SCAN || length < 2) return null;
    else if (!JPEG_FRAME_MARKERS.has(marker)) at += 2 + length;
    else return at + 9 <= bytes.length ? { width: view.getUint16(at + 7), height: view.getUint16(at + 5) } : null;
  }
  return null;
}

export function readWebpHeader(bytes: Uint8Array): ImageSize | null {
  if (!hasTag(bytes, 0, 'RIFF') || !hasTag(bytes, 8, 'WEBP')) return null;
  const view = viewOf(bytes);
  if (hasTag(bytes, 12, 'VP8X') && bytes.length >= 30) {
    // Three bytes, the lowest first, hold the side less one: 2c 01 00 is 300 and means 301.
    const side = (at: number) => view.getUint16(at, true) + (view.getUint8(at + 2) << 16) + 1;
    return { width: side(24), height: side(27) };
  }
  if (hasTag(bytes, 12, 'VP8 ') && bytes.length >= 30 && hasTag(bytes, 23, '\x9d\x01\x2a')) {
    // The two top bits of each field are no part of the side. A field of 00 c0 reads as 0xc000 and
    // leaves a width of 0, which `pluginDecodeHeaderFacts` rejects.
    return { width: view.getUint16(26, true) & FOURTEEN_BITS, height: view.getUint16(28, true) & FOURTEEN_BITS };
  }
  if (hasTag(bytes, 12, 'VP8L') && bytes.length >= 25 && hasTag(bytes, 20, '\x2f')) {
    // Both sides share 32 bits, 14 for each less one, with the width lowest. All bits set give
    // 16384 by 16384, which is just within `maxDimension`.
    const sides = view.getUint32(21, true);
    return { width: (sides & FOURTEEN_BITS) + 1, height: ((sides >>> 14) & FOURTEEN_BITS) + 1 };
  }
  return null;
}

const HEADER_READERS = { 'image/png': readPngHeader, 'image/jpeg': readJpegHeader, 'image/webp': readWebpHeader };

export const PLUGIN_DECODE_HEADER_MEDIA_TYPES: readonly string[] = Object.freeze(Object.keys(HEADER_READERS));

function refusal(key: keyof typeof PLUGIN_DECODE_REFUSALS, message: string): PluginDecodeHeaderFacts {
  return Object.freeze({ ok: false, code: PLUGIN_DECODE_REFUSALS[key], message });
}

/** The stated size, when it is one that may be decoded. The whole file may be passed. */
export function pluginDecodeHeaderFacts(mediaType: unknown, headerBytes: unknown): PluginDecodeHeaderFacts {
  const type = asText(mediaType);
  if (!ownRow(PLUGIN_DECODE_MEDIA, mediaType)) {
    return refusal('mediaUnsupported', `this product does not decode ${type}`);
  }
  if (!isByteArray(headerBytes) || headerBytes.length === 0) {
    return refusal('headerUnreadable', 'a header is read from bytes');
  }
  const read = ownRow(HEADER_READERS, type);
  if (!read) return refusal('headerUnreadable', `${type} does not state its size in a header this module reads`);
  // A view without a copy. It also bounds the JPEG walk: a frame that lies beyond the first
  // 1,048,576 bytes counts as truncated, however long the file is.
  const size = read(headerBytes.subarray(0, PLUGIN_DECODE_LIMITS.headerBytes));
  if (!size) return refusal('headerUnreadable', `the ${type} header is truncated or malformed`);
  // The readers pass a zero side on as they find it, so it has to be stopped here.
  if (Math.min(size.width, size.height) < 1) {
    return refusal('dimensionRejected', 'a header that states a zero side states no size');
  }
  if (Math.max(size.width, size.height) > PLUGIN_DECODE_LIMITS.maxDimension) {
    return refusal('dimensionRejected', `a side is at most ${PLUGIN_DECODE_LIMITS.maxDimension} pixels`);
  }
  return Object.freeze({ ok: true, facts: Object.freeze(size) });
}
