/*
 * Draws an SVG document into RGBA pixels. The bytes are sanitised and written out anew, and only
 * that copy is loaded as an image. The sanitised root is kept beside it to tell whether the
 * drawing has a size of its own. A sized drawing is scaled within the limits, and one without gets
 * the default side in the proportions of its view box.
 */
import { TaskFailure } from '#contracts/plugin-api/utility/program.ts';
import { blobOf, rgbaOf, withImage, type ImageLimits, type Raster } from './raster.ts';
import { sanitizedSvgRoot, svgBytesOf } from './svg-sanitizer.ts';

/** Width over height; null without a usable view box. */
function viewBoxAspect(root: Element): number | null {
  // The first two numbers are the origin and are skipped: "0 0 200 100" gives 2. Missing numbers
  // count as 0 and unreadable ones as NaN, and both end in null.
  const [, , width = 0, height = 0] = (root.getAttribute('viewBox') ?? '')
    .trim()
    .split(/[\s,]+/)
    .map(Number);
  return width > 0 && height > 0 && Number.isFinite(width / height) ? width / height : null;
}

/** The browser makes up a size for a drawing that has none, so the root is asked. */
function hasOwnSize(root: Element): boolean {
  // A percentage is no size of its own: "20px" passes, "100%" does not. One side is enough when
  // the view box can supply the other.
  const given = ['width', 'height'].filter((side) => /^\s*\+?[\d.][^%]*$/.test(root.getAttribute(side) ?? ''));
  return given.length === 2 || (given.length === 1 && viewBoxAspect(root) !== null);
}

function rasterSides(width: number, height: number, aspect: number, limits: ImageLimits): number[] {
  const { vectorDefaultSide: side, vectorScale, vectorPixels, maxDimension } = limits;
  // Without a size the longer side gets the default: an aspect of 2 gives the full side by half of
  // it, and 0.5 the reverse.
  if (width === 0 || height === 0) return aspect >= 1 ? [side, side / aspect] : [side * aspect, side];
  // The tightest of three scales wins. For 200x100 and an area budget of 80,000, the middle one is
  // the root of 4, so 2.
  const scale = Math.min(
    vectorScale,
    Math.sqrt(vectorPixels / (width * height)),
    maxDimension / Math.max(width, height),
  );
  return [width * scale, height * scale];
}

export function renderVector(bytes: Uint8Array, limits: ImageLimits): Promise<Raster> {
  const root = sanitizedSvgRoot(bytes);
  return withImage(blobOf(svgBytesOf(root), 'image/svg+xml'), (image) => {
    const [width, height] = hasOwnSize(root) ? [image.naturalWidth, image.naturalHeight] : [0, 0];
    if (width * height > limits.maxPixels) {
      throw new TaskFailure('decode_pixels_exceeded', `The image is ${width}x${height}, over the pixel limit`);
    }
    const sides = rasterSides(width, height, viewBoxAspect(root) ?? 1, limits);
    // A very thin drawing can round to 0, and a raster needs at least one pixel each way.
    const [rasterWidth = 1, rasterHeight = 1] = sides.map((side) => Math.max(1, Math.round(side)));
    return {
      facts: { width, height, rasterWidth, rasterHeight, frames: 1, durationMs: 0, vector: true },
      output: rgbaOf(rasterWidth, rasterHeight, image, limits),
    };
  });
}
