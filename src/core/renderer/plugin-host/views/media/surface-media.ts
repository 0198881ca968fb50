/*
 * Keeps the pictures of one view: it replays drawing commands and rasters onto its canvases, and
 * puts decoded images into its image elements. A load runs from the decoder through a PNG blob to
 * an object URL on the element, with a small canvas kept beside it for sampling and copying. Two
 * maps by node id hold the state, one for loads under way and one for images shown. A load acts on
 * its node as long as its token is the one in the map, so releasing a node or starting another
 * load cancels it. Shown images own their URL and canvas, which are given up when the image is
 * cleared.
 */
import { pluginErrorText } from '#core/shared/plugin-api/workers/error-text.ts';
import type { SurfaceWidget, ViewSurface } from '../surface/contract.ts';
import { encodeCanvasPng, replayCanvasCommands, shrinkCanvas } from './canvas.ts';
import type { ImageFacts, ViewImageDecoder, ViewImageLimits, ViewImagePath } from './contract.ts';
import { pluginViewImageFailure, readDecodedImage } from './decoded-image.ts';

export interface ViewImageLoad extends ImageFacts {
  /** What `samplePixel` counts in. A vector image is rasterized at a size of the decoder's choosing. */
  readonly naturalWidth: number;
  readonly naturalHeight: number;
  readonly sampleable: boolean;
  /**
   * Implies `sampleable`, because the copied PNG is made from the canvas that sampling reads.
   */
  readonly copyable: boolean;
}

interface ShownImage {
  readonly element: HTMLImageElement;
  readonly url: string;
  /** The first frame. Null for an image too large to sample, and once reading has failed. */
  reader: OffscreenCanvasRenderingContext2D | null;
  readonly copyable: boolean;
}

/** The canvases and decoded images of one view. */
export class SurfaceMedia implements SurfaceWidget {
  readonly #surface: ViewSurface;
  readonly #decoder: ViewImageDecoder | undefined;
  readonly #images = new Map<number, ShownImage>();
  /** The token of each node's latest load. */
  readonly #loads = new Map<number, object>();

  readonly ops: NonNullable<SurfaceWidget['ops']> = {
    canvas: ({ id, commands }) => {
      const element = this.#surface.element(id);
      // `getContext` also gives null for a canvas that already has a context of another kind.
      const context = element instanceof HTMLCanvasElement ? element.getContext('2d') : null;
      if (!context) throw new Error(`node ${id} is not a canvas`);
      replayCanvasCommands(context, commands);
    },
  };

  constructor(surface: ViewSurface, decoder: ViewImageDecoder | undefined) {
    this.#surface = surface;
    this.#decoder = decoder;
  }

  isCanvas(nodeId: number): boolean {
    return this.#canvas(nodeId) !== undefined;
  }

  /** The bitmap is closed, drawn or not. */
  drawRaster(nodeId: number, bitmap: ImageBitmap, width: number, height: number): void {
    try {
      // Looked up again at drawing time, since the node may have gone while the bitmap was being
      // made.
      const canvas = this.#canvas(nodeId);
      if (!canvas) return;
      // Assigning a canvas size clears the canvas and resets its context, even when the value is
      // the same, so an unchanged side is left alone.
      if (canvas.width !== width) canvas.width = width;
      if (canvas.height !== height) canvas.height = height;
      canvas.getContext('2d')!.drawImage(bitmap, 0, 0);
    } catch (error) {
      const { ports } = this.#surface;
      ports.onViolation(`${ports.pluginId}/${ports.viewId}: raster refused: ${pluginErrorText(error)}`);
    } finally {
      bitmap.close();
    }
  }

  /** Of several loads of a node the latest one stays. A failed one shows nothing. */
  async loadImage(nodeId: number, path: ViewImagePath, limits: ViewImageLimits): Promise<ViewImageLoad> {
    const element = this.#surface.element(nodeId);
    if (!(element instanceof HTMLImageElement)) throw new Error(`node ${nodeId} is not an image`);
    if (!this.#decoder) throw new Error(pluginViewImageFailure('decoder_absent'));
    // An empty object serves as the token: it equals nothing but itself, so a later load or a
    // release makes `alive` false for this one.
    const load = {};
    this.#loads.set(nodeId, load);
    const alive = (): boolean => this.#loads.get(nodeId) === load;
    try {
      const { render, part } = this.#decoder;
      const request = { maxBytes: limits.maxBytes, maxPixels: limits.maxPixels };
      const { blob, ...facts } = await readDecodedImage(render, part, path, request, alive);
      const bitmap = await createImageBitmap(blob);
      try {
        // The last wait is over here. `#show` runs without another, so no newer load can slip in
        // between this check and the picture.
        if (!alive()) throw new Error('view is disposed');
        return { ...facts, ...this.#show(nodeId, element, blob, bitmap, limits) };
      } finally {
        bitmap.close();
      }
    } catch (error) {
      // A load that was overtaken must not take away the picture of the newer one. The token is
      // still in the map here, as `finally` runs afterwards.
      if (alive()) this.#clearImage(nodeId);
      throw error;
    } finally {
      if (alive()) this.#loads.delete(nodeId);
    }
  }

  /** Red, green, blue and alpha. */
  samplePixel(nodeId: number, x: number, y: number): number[] | null {
    const image = this.#images.get(nodeId);
    const reader = image?.reader;
    // At a width of 2, an x of 1.9 is rounded down to column 1, while 2 is outside and gives null.
    if (!reader || x < 0 || y < 0 || x >= reader.canvas.width || y >= reader.canvas.height) return null;
    try {
      return [...reader.getImageData(Math.floor(x), Math.floor(y), 1, 1).data];
    } catch {
      // After a failed read the canvas is given up for good: later samples give null and the image
      // can no longer be copied, though it stays on screen.
      shrinkCanvas(reader.canvas);
      image.reader = null;
      return null;
    }
  }

  /** Null when the image may not be copied. */
  async imagePng(nodeId: number): Promise<Blob | null> {
    const image = this.#images.get(nodeId);
    if (!image?.reader || !image.copyable) return null;
    return image.reader.canvas.convertToBlob({ type: 'image/png' }).catch((cause: unknown) => {
      throw new Error('PNG encoding failed', { cause });
    });
  }

  /** The first drawing inside the node, at exactly this size; null without one. */
  async svgPng(nodeId: number, width: number, height: number): Promise<Blob | null> {
    // Unlike `samplePixel`, this reads the drawing itself and needs no loaded image.
    const svg = firstSvg(this.#surface.element(nodeId));
    if (!svg) return null;
    const picture = new Image();
    // Encoded as UTF-8 first and then as Base64, so that characters such as `#` or non-Latin
    // letters survive in the data URL.
    const markup = new TextEncoder().encode(new XMLSerializer().serializeToString(svg));
    picture.src = `data:image/svg+xml;base64,${markup.toBase64()}`;
    // Without this wait the picture would not be complete yet, and `drawImage` would draw nothing.
    await picture.decode();
    return encodeCanvasPng(width, height, (context) => context.drawImage(picture, 0, 0, width, height), {
      context: 'rasterize: no drawing context',
      encoding: 'rasterize: PNG encoding failed',
    });
  }

  release(nodeId: number): void {
    // Dropping the token first makes a load under way end with an error at its next check, without
    // touching the node.
    this.#loads.delete(nodeId);
    this.#clearImage(nodeId);
  }

  dispose(): void {
    this.#loads.clear();
    // Deleting the current entry while walking a Map's keys is well defined and skips none.
    for (const nodeId of this.#images.keys()) this.#clearImage(nodeId);
  }

  /**
   * Undefined for a disposed surface, a missing node and one of another kind, so callers need a
   * single test.
   */
  #canvas(nodeId: number): HTMLCanvasElement | undefined {
    const node = this.#surface.disposed ? undefined : this.#surface.node(nodeId);
    return node instanceof HTMLCanvasElement ? node : undefined;
  }

  #show(nodeId: number, element: HTMLImageElement, blob: Blob, bitmap: ImageBitmap, limits: ViewImageLimits) {
    const { width, height } = bitmap;
    const pixels = width * height;
    // With a limit of 2, a picture of 2 by 1 gets a canvas and one of 3 by 1 gets none.
    // `willReadFrequently` asks the browser to favour reading pixels back.
    const reader =
      pixels <= limits.samplePixels
        ? new OffscreenCanvas(width, height).getContext('2d', { willReadFrequently: true })
        : null;
    reader?.drawImage(bitmap, 0, 0);
    const copyable = reader !== null && pixels <= limits.clipboardPixels;
    // Must come before the new `src` is set: clearing removes that attribute, and would blank the
    // new picture if it ran later.
    this.#clearImage(nodeId);
    const url = URL.createObjectURL(blob);
    this.#images.set(nodeId, { element, url, reader, copyable });
    element.src = url;
    return { naturalWidth: width, naturalHeight: height, sampleable: reader !== null, copyable };
  }

  #clearImage(nodeId: number): void {
    const image = this.#images.get(nodeId);
    if (!image) return;
    this.#images.delete(nodeId);
    // The element lets go of the URL before it is revoked.
    image.element.removeAttribute('src');
    URL.revokeObjectURL(image.url);
    if (image.reader) shrinkCanvas(image.reader.canvas);
  }
}

/** A plugin's drawing lies in a shadow root; an SVG outside of one is the window's own. */
function firstSvg(element: Element): SVGSVGElement | undefined {
  // `querySelectorAll` does not look into shadow roots, so each element is asked for its own. The
  // node itself comes first, then its descendants in document order.
  for (const candidate of [element, ...element.querySelectorAll('*')]) {
    const svg = candidate.shadowRoot?.querySelector('svg');
    if (svg) return svg;
  }
  return undefined;
}
