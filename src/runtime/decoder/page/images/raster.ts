/** The limits of one decode, its failures, and the reading back of pixels. */
import { PLUGIN_DECODER_IMAGE_LIMITS } from '#contracts/plugin-api/decoder/limits.ts';
import { TaskFailure } from '#contracts/plugin-api/utility/program.ts';
import type { UtilityFacts } from '#contracts/plugin-api/utility/protocol.ts';
import { isWholeNumber } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import type { TaskOptions } from '../../stores.ts';

export type ImageLimits = Readonly<Record<keyof typeof PLUGIN_DECODER_IMAGE_LIMITS, number>>;

/**
 * `output` holds RGBA rows, four bytes a pixel, with the frames of an animation back to back.
 * `rasterWidth` and `rasterHeight` in the facts describe those rows; `width` and `height` are the
 * image's own and are 0 for a drawing that states no size.
 */
export interface Raster {
  readonly facts: UtilityFacts & { readonly width: number; readonly height: number };
  readonly output: Uint8Array;
}

/**
 * This and `overLimit` only build the failure; the caller throws it or rejects with it.
 */
export function unreadable(): TaskFailure {
  return new TaskFailure('utility_task_failed', 'The bytes are not an image this decoder can read');
}

export function overLimit(message: string): TaskFailure {
  return new TaskFailure('resource_decode_limit', message);
}

/** Options can only narrow. */
export function imageLimits(options: TaskOptions): ImageLimits {
  // A copy, so that one task's narrower limits do not reach the next task.
  const limits: Record<keyof ImageLimits, number> = { ...PLUGIN_DECODER_IMAGE_LIMITS };
  for (const name of ['maxPixels', 'maxFrames', 'maxDurationMs', 'maxOutputBytes'] as const) {
    const given = options[name];
    // The limit in force is the upper bound. With a limit of 100, a given 50 is taken, while 200
    // or a missing value is passed over without an error and 100 stays.
    if (isWholeNumber(given, 1, limits[name])) limits[name] = given;
  }
  return limits;
}

/**
 * Whole numbers are required first, because NaN would slip through both comparisons below. The
 * side and the area are separate limits: a long thin image can break the first while its area is
 * small.
 */
export function checkSize(width: number, height: number, { maxDimension, maxPixels }: ImageLimits): void {
  if (!isWholeNumber(width) || !isWholeNumber(height)) throw unreadable();
  const side = Math.max(width, height);
  if (side > maxDimension) throw overLimit(`A side of ${side} is over the ${maxDimension}-pixel limit`);
  if (width * height > maxPixels) {
    throw new TaskFailure(
      'decode_pixels_exceeded',
      `The image is ${width}x${height}, over the ${maxPixels}-pixel limit`,
    );
  }
}

/** Disposing gives the canvas's memory back at once. */
export function readBackCanvas(width: number, height: number) {
  const canvas = new OffscreenCanvas(Math.max(1, width), Math.max(1, height));
  // The hint keeps the canvas in ordinary memory, where repeated `getImageData` calls are cheap.
  const context = canvas.getContext('2d', { willReadFrequently: true });
  if (!context) throw unreadable();
  return {
    context,
    // `getImageData` makes a copy, so the returned bytes survive a later clearing, drawing or
    // disposal of the canvas.
    pixels: () => new Uint8Array(context.getImageData(0, 0, width, height).data.buffer),
    [Symbol.dispose]: () => void (canvas.width = canvas.height = 1),
  };
}

/**
 * The byte limit is tested before a canvas is made: 1000x1000 needs 4,000,000 bytes. The source is
 * stretched to the given size, which is how a vector gets its raster scale.
 */
export function rgbaOf(width: number, height: number, source: CanvasImageSource, limits: ImageLimits): Uint8Array {
  if (width * height * 4 > limits.maxOutputBytes) throw overLimit('The raster is larger than the decoder writes');
  using canvas = readBackCanvas(width, height);
  canvas.context.drawImage(source, 0, 0, width, height);
  return canvas.pixels();
}

/** Loaded, and so measured, but not decoded: `decode()` waits for a frame, and a hidden page draws none. */
export function loadImage(blob: Blob, image = new Image()): Promise<HTMLImageElement> {
  return new Promise((resolve, reject) => {
    image.onload = () => resolve(image);
    image.onerror = () => reject(unreadable());
    // The handlers are in place before loading starts. The object URL stays alive after the
    // promise settles, so whoever owns the image must revoke it.
    image.src = URL.createObjectURL(blob);
  });
}

/**
 * `use` has to finish its work synchronously: the image loses its source as soon as it returns,
 * even if it returns a promise. The image is made here, so that its URL can also be revoked after
 * a failed load.
 */
export async function withImage<Value>(blob: Blob, use: (image: HTMLImageElement) => Value): Promise<Value> {
  const image = new Image();
  try {
    return use(await loadImage(blob, image));
  } finally {
    // The address is read from the image, so it must be revoked before the attribute goes.
    URL.revokeObjectURL(image.src);
    image.removeAttribute('src');
  }
}

export function blobOf(bytes: Uint8Array, type: string): Blob {
  return new Blob([bytes as Uint8Array<ArrayBuffer>], { type });
}
