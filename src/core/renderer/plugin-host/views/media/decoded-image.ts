/** From the decoder's answer, which is never trusted, to a PNG that an image element can show. */
import { isWholeNumber } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import { encodeAnimatedPng } from './animated-png.ts';
import { encodeCanvasPng } from './canvas.ts';
import type {
  DecodedImageAnswer,
  ImageDecodeRequest,
  ImageFacts,
  ViewImageDecoder,
  ViewImagePath,
} from './contract.ts';

/** Of the pixels of all frames, and of the PNG made of them. */
export const MAX_RASTER_BYTES = 256 * 1024 * 1024;
/**
 * Counts the first part too, which comes inside the answer itself, so at most 15 further parts are
 * fetched.
 */
const MAX_PARTS = 16;

/**
 * Turns a failure code into the text of an error. `invalid raster`, `incomplete raster` and
 * `canvas` are raised in this module and have no case, so they reach the default and read, for
 * instance, `image decoder unavailable (invalid raster)`.
 */
export function pluginViewImageFailure(code: string, message = ''): string {
  switch (code) {
    case 'decode_pixels_exceeded':
      return 'image exceeds the pixel limit';
    case 'resource_decode_limit':
      // One code covers two limits, so the wording of the message decides between the file's size
      // and the decoding.
      return message.includes('size limit')
        ? 'file exceeds the size limit'
        : `image exceeds a decode limit: ${message}`;
    case 'utility_task_failed':
    case 'utility_task_rejected':
      return 'image could not be decoded';
    case 'utility_task_deadline':
      return 'image decode timed out';
    case 'decoder_capacity_exceeded':
      return 'decoder_capacity_exceeded: the image decoder is busy, try again';
    default:
      return `image decoder unavailable (${code})`;
  }
}

export async function readDecodedImage(
  render: ViewImageDecoder['render'],
  part: ViewImageDecoder['part'],
  path: ViewImagePath,
  request: ImageDecodeRequest,
  alive: () => boolean,
): Promise<ImageFacts & { readonly blob: Blob }> {
  const decoded = await render(path, request);
  if (!decoded.ok) throw new Error(pluginViewImageFailure(decoded.code, decoded.message));
  const { rasterWidth, rasterHeight, frames, parts, first } = decoded;
  // Four bytes a pixel: 2 by 1 pixels in one frame make 8 bytes.
  const expected = rasterWidth * rasterHeight * 4 * frames;
  // Each factor is checked by itself because the product can hide a bad one: -2 by -1 also gives
  // 8. This comes before the allocation, whose size the answer decides.
  const isSound =
    [rasterWidth, rasterHeight, frames].every((count) => isWholeNumber(count, 1)) &&
    expected <= MAX_RASTER_BYTES &&
    isWholeNumber(parts, 1, MAX_PARTS) &&
    first.length <= expected &&
    decoded.delays.length === frames;
  if (!isSound) throw new Error(pluginViewImageFailure('invalid raster'));

  const rgba = new Uint8Array(expected);
  rgba.set(first);
  let received = first.length;
  for (let index = 1; index < parts; index++) {
    // Asked before each further part, so that a replaced or released load stops fetching.
    if (!alive()) throw new Error('view is disposed');
    const piece = await part(decoded.token, index);
    if (!(piece instanceof Uint8Array)) throw new Error(pluginViewImageFailure(piece.code, piece.message));
    // Has to come before the write, since `set` throws a RangeError of its own when the piece does
    // not fit.
    if (received + piece.length > expected) throw new Error(pluginViewImageFailure('invalid raster'));
    rgba.set(piece, received);
    received += piece.length;
  }
  // The buffer starts as zeros, so missing bytes would otherwise show as transparent pixels.
  if (received < expected) throw new Error(pluginViewImageFailure('incomplete raster'));
  const { mediaType, alpha, color, width, height, vector, durationMs, bytes } = decoded;
  const blob = await displayRaster(decoded, rgba);
  return { blob, mediaType, alpha, color, width, height, vector, frames, durationMs, bytes };
}

/**
 * A single frame goes through a canvas and becomes a plain PNG; several go to the animated
 * encoder, which asks for them by index.
 */
export async function displayRaster(
  decoded: Pick<DecodedImageAnswer, 'rasterWidth' | 'rasterHeight' | 'frames' | 'delays' | 'plays'>,
  rgba: Uint8Array<ArrayBuffer>,
): Promise<Blob> {
  const { rasterWidth: width, rasterHeight: height, frames, delays, plays } = decoded;
  const frameBytes = width * height * 4;
  if (frames === 1) {
    // A view on the same memory, not a copy. The byte offset matters when `rgba` is itself a part
    // of a larger buffer.
    const pixels = new ImageData(new Uint8ClampedArray(rgba.buffer, rgba.byteOffset, frameBytes), width, height);
    const failure = pluginViewImageFailure('canvas');
    return encodeCanvasPng(width, height, (context) => context.putImageData(pixels, 0, 0), {
      context: failure,
      encoding: failure,
    });
  }
  // Frames lie one after the other: at 2 by 1 pixels, frame 1 takes bytes 8 up to 16.
  const next = (index: number) => ({
    rgba: rgba.subarray(index * frameBytes, (index + 1) * frameBytes),
    delayMs: delays[index] ?? 0,
  });
  const png = await encodeAnimatedPng({ count: frames, next }, { width, height, plays, maxBytes: MAX_RASTER_BYTES });
  return new Blob([png], { type: 'image/png' });
}
