/** What kind of image the first bytes announce, and how large. Nothing is decoded, and no probe throws. */
import { hasTag, readJpegHeader, readPngHeader, readWebpHeader, type ImageSize } from './image-headers.ts';

export interface ImageProbe extends ImageSize {
  readonly mediaType: string;
}

function named(mediaType: string, size: ImageSize | null): ImageProbe | null {
  return size && { mediaType, ...size };
}

export function probePng(bytes: Uint8Array): ImageProbe | null {
  return named('image/png', readPngHeader(bytes));
}

/** The 12-byte header of the oldest form is not read. A negative height marks rows from the top. */
export function probeBmp(bytes: Uint8Array): ImageProbe | null {
  if (bytes.length < 26 || !hasTag(bytes, 0, 'BM')) return null;
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  const side = (at: number): number => Math.abs(view.getInt32(at, true));
  return view.getUint32(14, true) < 40 ? null : named('image/bmp', { width: side(18), height: side(22) });
}

/** It passes over stray bytes between segments, as decoders do. */
export function probeJpeg(bytes: Uint8Array): ImageProbe | null {
  return named('image/jpeg', readJpegHeader(bytes, true));
}

export function probeWebp(bytes: Uint8Array): ImageProbe | null {
  return bytes.length < 30 ? null : named('image/webp', readWebpHeader(bytes));
}

export function probeImage(bytes: Uint8Array): ImageProbe | null {
  return probePng(bytes) ?? probeBmp(bytes) ?? probeJpeg(bytes) ?? probeWebp(bytes);
}
