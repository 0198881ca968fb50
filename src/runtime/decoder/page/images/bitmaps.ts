/** Stills and animations. */
import { probeImage } from '#contracts/plugin-api/media/image-probes.ts';
import { TaskFailure } from '#contracts/plugin-api/utility/program.ts';
import { PLUGIN_UTILITY_DELAYS } from '#contracts/plugin-api/utility/protocol.ts';
import { isWholeNumber } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import {
  blobOf,
  checkSize,
  overLimit,
  readBackCanvas,
  rgbaOf,
  unreadable,
  withImage,
  type ImageLimits,
  type Raster,
} from './raster.ts';

/**
 * Only a type in this list is offered to `ImageDecoder`; other types go straight to the still
 * path.
 */
const MAY_BE_ANIMATED = ['image/gif', 'image/png', 'image/webp', 'image/avif'];
/** Browsers show a frame that asks for 10 ms or less for a tenth of a second. */
const HURRIED_FRAME = { upToMs: 10, shownMs: 100 };
const MAX_PLAYS = 65_535;

/**
 * A frame states its duration in microseconds, and one without a duration counts as 0. So 40,000
 * gives 40 ms, while 10,400 rounds to 10 and is shown for 100, as is a null. Long delays are cut
 * to the protocol's longest.
 */
function frameDelay(microseconds: number | null): number {
  const delay = Math.round((microseconds ?? 0) / 1000);
  return delay <= HURRIED_FRAME.upToMs ? HURRIED_FRAME.shownMs : Math.min(delay, PLUGIN_UTILITY_DELAYS.longestMs);
}

/** The pixels of a PNG are data: they come as they are stored, whatever profile the file brings for a screen. */
function colorsOf(type: string): { readonly colorSpaceConversion: ColorSpaceConversion } {
  return { colorSpaceConversion: type === 'image/png' ? 'none' : 'default' };
}

/**
 * Draws one frame at its own size. The size is judged again on the decoded bitmap, because the
 * first check rested on what the file states. The `finally` frees the bitmap's pixels even when
 * that check throws.
 */
async function renderStill(blob: Blob, limits: ImageLimits): Promise<Raster> {
  const bitmap = await createImageBitmap(blob, colorsOf(blob.type));
  try {
    const { width, height } = bitmap;
    checkSize(width, height, limits);
    const facts = { width, height, rasterWidth: width, rasterHeight: height, frames: 1, durationMs: 0, vector: false };
    return { facts, output: rgbaOf(width, height, bitmap, limits) };
  } finally {
    bitmap.close();
  }
}

/**
 * Decodes the first frame alone to learn the size, settles all size limits, and only then
 * allocates one buffer for all frames. Each frame is drawn on the same canvas and copied to its
 * own slot, in order.
 */
async function renderAnimation(decoder: ImageDecoder, track: ImageTrack, limits: ImageLimits): Promise<Raster> {
  const { maxFrames, maxOutputBytes, maxDurationMs } = limits;
  const { frameCount: frames, repetitionCount } = track;
  if (!isWholeNumber(frames, 1)) throw unreadable();
  if (frames > maxFrames) throw overLimit(`The animation has ${frames} frames, over the ${maxFrames}-frame limit`);
  const { image: first } = await decoder.decode({ frameIndex: 0 });
  const { displayWidth: width, displayHeight: height } = first;
  // The display size has to be read before this, since a closed frame no longer has one.
  first.close();
  checkSize(width, height, limits);
  // Four bytes a pixel: 10 frames of 100x50 need 20,000 x 10 = 200,000 bytes. The product is
  // tested before the buffer exists.
  const frameBytes = width * height * 4;
  if (frameBytes * frames > maxOutputBytes) throw overLimit('The animation is larger than the decoder writes');

  using canvas = readBackCanvas(width, height);
  const output = new Uint8Array(frameBytes * frames);
  const delays: number[] = [];
  let durationMs = 0;
  for (let frameIndex = 0; frameIndex < frames; frameIndex++) {
    const { image } = await decoder.decode({ frameIndex });
    try {
      const delay = frameDelay(image.duration);
      durationMs += delay;
      if (durationMs > maxDurationMs) throw overLimit(`The animation runs over ${maxDurationMs / 1000} seconds`);
      // All frames share this canvas, so without the clearing an earlier frame would show through
      // the transparent parts of the next.
      canvas.context.clearRect(0, 0, width, height);
      canvas.context.drawImage(image, 0, 0, width, height);
      output.set(canvas.pixels(), frameIndex * frameBytes);
      delays.push(delay);
    } finally {
      image.close();
    }
  }
  // The browser counts repeats after the first run, so 0 becomes 1 play and 2 becomes 3. An
  // endless animation has an infinite count and is stated as 0 plays.
  const plays = Number.isFinite(repetitionCount) ? Math.min(repetitionCount + 1, MAX_PLAYS) : 0;
  const size = { width, height, rasterWidth: width, rasterHeight: height };
  return { facts: { ...size, frames, durationMs, delays, plays, vector: false }, output };
}

/** Null for an image that is not animated. */
async function renderIfAnimated(data: Uint8Array, type: string, limits: ImageLimits): Promise<Raster | null> {
  // Null also covers a browser that lacks the decoder or the type; `renderBitmap` then draws a
  // still instead.
  if (!MAY_BE_ANIMATED.includes(type) || !('ImageDecoder' in globalThis) || !(await ImageDecoder.isTypeSupported(type)))
    return null;
  const decoder = new ImageDecoder({ data, type, ...colorsOf(type) });
  try {
    // The frame count can still grow until `completed` settles, so it is read only after both
    // promises.
    await Promise.all([decoder.tracks.ready, decoder.completed]);
    const track = decoder.tracks.selectedTrack;
    // The browser calls every GIF animated.
    return track?.animated && track.frameCount !== 1 ? await renderAnimation(decoder, track, limits) : null;
  } finally {
    decoder.close();
  }
}

/** The stated size is judged first: a small file can unfold into gigabytes. */
export async function renderBitmap(bytes: Uint8Array, mediaType: string, limits: ImageLimits): Promise<Raster> {
  const blob = blobOf(bytes, mediaType);
  const stated =
    probeImage(bytes) ??
    (await withImage(blob, (image) => ({ width: image.naturalWidth, height: image.naturalHeight })));
  checkSize(stated.width, stated.height, limits);
  try {
    // Only a null leads on to the still path. An animation that breaks a limit fails here and does
    // not fall back to its first frame.
    return (await renderIfAnimated(bytes, mediaType, limits)) ?? (await renderStill(blob, limits));
  } catch (error) {
    // Limit failures keep their own code; whatever else the browser throws becomes the one
    // "unreadable" failure.
    throw error instanceof TaskFailure ? error : unreadable();
  }
}
