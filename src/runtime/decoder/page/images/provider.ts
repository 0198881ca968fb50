/*
 * Answers the image and SVG tasks. The media type is sniffed from the bytes and decides between
 * the vector and the bitmap path; the facts of the raster are then joined with what the format's
 * header tells. Decoding and rendering share this whole path and differ only in whether the pixels
 * are kept. Sanitising uses it as a proof: the cleaned document must render before its bytes are
 * stored.
 */
import { hasTag } from '#contracts/plugin-api/media/image-headers.ts';
import { pluginVisualSniffMediaTypes } from '#contracts/plugin-api/media/sniffing.ts';
import { NO_BYTES, rejection } from '#contracts/plugin-api/utility/program.ts';
import type { UtilityAnswer } from '#contracts/plugin-api/utility/protocol.ts';
import { keepResult, type TaskOptions } from '../../stores.ts';
import type { DecoderProvider } from '../../tasks.ts';
import { renderBitmap } from './bitmaps.ts';
import { imageLimits, unreadable, type Raster } from './raster.ts';
import { sanitizeSvgForRaster } from './svg-sanitizer.ts';
import { renderVector } from './vectors.ts';

const SVG = 'image/svg+xml';
/**
 * The keys are the values of the colour type byte in a PNG header.
 */
const PNG_COLORS: Readonly<Record<number, string>> = {
  0: 'grayscale',
  2: 'RGB',
  3: 'indexed',
  4: 'grayscale + alpha',
  6: 'RGBA',
};

/** `alpha` is left out where the format does not say: no fact may be null. */
function formatFacts(bytes: Uint8Array, mediaType: string): { alpha?: boolean; color: string } {
  switch (mediaType) {
    case 'image/png':
      // Offset 25 is the colour type: 8 bytes of signature, 8 of chunk header, 4 each for width
      // and height, and 1 for the bit depth come before it. Types 4 and 6 have an alpha channel.
      // An unknown type gives an empty colour.
      return { alpha: bytes[25] === 4 || bytes[25] === 6, color: PNG_COLORS[bytes[25] ?? -1] ?? '' };
    case 'image/webp':
      // In an extended WebP the first chunk is `VP8X`, its data starts at byte 20 with the flags,
      // and 0x10 is the alpha flag.
      return { alpha: hasTag(bytes, 12, 'VP8X') && ((bytes[20] ?? 0) & 0x10) !== 0, color: 'RGB' };
    case SVG:
      return { alpha: true, color: 'vector' };
    case 'image/gif':
      return { color: 'indexed' };
    case 'image/jpeg':
      return { alpha: false, color: 'YCbCr/RGB' };
    case 'image/bmp':
    case 'image/x-icon':
      return { color: 'RGB' };
    default:
      return { color: 'YUV/RGB' };
  }
}

export async function renderImage(bytes: Uint8Array, options: TaskOptions): Promise<Raster> {
  const limits = imageLimits(options);
  const [mediaType] = pluginVisualSniffMediaTypes(bytes);
  // Nothing recognised leaves the type undefined, which fails here too.
  if (!mediaType?.startsWith('image/')) throw unreadable();
  const { facts, output } = await (mediaType === SVG
    ? renderVector(bytes, limits)
    : renderBitmap(bytes, mediaType, limits));
  // The sniffed type and the format's facts are spread last, so they win over a fact of the same
  // name from the renderer.
  return { facts: { ...facts, mediaType, ...formatFacts(bytes, mediaType) }, output };
}

/** The sanitised document, once it is known to decode. */
export async function sanitizeRenderedSvg(bytes: Uint8Array, options: TaskOptions): Promise<UtilityAnswer> {
  if (!pluginVisualSniffMediaTypes(bytes).includes(SVG)) throw rejection('Not an SVG document');
  // The result is sniffed and rendered like any other image. If that fails, the error leaves
  // before `keepResult`, so no document is stored.
  const sanitized = sanitizeSvgForRaster(bytes);
  const { width, height } = (await renderImage(sanitized, options)).facts;
  return keepResult(sanitized, { width, height });
}

export const IMAGE_PROVIDER: DecoderProvider = {
  id: 'image',
  operations: {
    'image.decode': {
      input: 'staged',
      // The full render runs although its pixels are dropped: the facts are given only for an
      // image that really decodes within the limits.
      run: async (bytes, options) => ({ facts: (await renderImage(bytes, options)).facts, bytes: NO_BYTES }),
    },
    'image.render': {
      input: 'staged',
      run: (bytes, options) => renderImage(bytes, options).then(({ facts, output }) => keepResult(output, facts)),
    },
  },
};

export const SVG_PROVIDER: DecoderProvider = {
  id: 'svg',
  operations: { 'svg.sanitize': { input: 'staged', run: sanitizeRenderedSvg } },
};
