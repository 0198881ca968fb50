import type { PluginMessage } from '#contracts/plugin-api/workers/messages/table.ts';
import type { PluginMethodArguments } from '#contracts/plugin-api/workers/methods/table.ts';
import { pluginErrorText } from '#core/shared/plugin-api/workers/error-text.ts';
import type { ViewHost, ViewHostFacet } from '../host/contract.ts';
import type { ViewSurface } from '../surface/contract.ts';
import type { DecodedCanvas, ViewImageLimits, ViewImagePath, ViewMediaPorts } from './contract.ts';
import { RasterAssembly } from './raster-assembly.ts';
import { SurfaceMedia, type ViewImageLoad } from './surface-media.ts';

/** The pictures of one plugin's views. Each query waits for the operations that were sent before it. */
export class ViewMedia implements ViewHostFacet {
  readonly #host: ViewHost;
  readonly #ports: ViewMediaPorts;
  readonly #views = new Map<string, SurfaceMedia>();
  readonly #rasters = new RasterAssembly();
  /** The newest whole picture of each canvas that is not drawn yet. */
  readonly #undrawn = new Map<string, ImageData>();

  readonly messages: NonNullable<ViewHostFacet['messages']> = { 'view-raster': (rows) => this.#takeRaster(rows) };

  constructor(host: ViewHost, ports: ViewMediaPorts) {
    this.#host = host;
    this.#ports = ports;
  }

  mounted(surface: ViewSurface): void {
    this.#views.set(surface.ports.viewId, surface.join(new SurfaceMedia(surface, this.#ports.decoder)));
  }

  unmounted(viewId: string): void {
    this.#views.delete(viewId);
    this.#rasters.forget(viewId);
  }

  async loadDecodedViewImage(
    viewId: string,
    nodeId: number,
    path: ViewImagePath,
    limits: ViewImageLimits,
  ): Promise<ViewImageLoad> {
    return (await this.#applied(viewId)).loadImage(nodeId, path, limits);
  }

  /** Null for a view that is gone or has failed, and for a node that is no canvas. */
  async captureDecodedCanvas(viewId: string, nodeId: number): Promise<DecodedCanvas | null> {
    const media = await this.#applied(viewId).catch(() => null);
    if (!media?.isCanvas(nodeId)) return null;
    return {
      alive: () => media.isCanvas(nodeId),
      draw: (bitmap, width, height) => media.drawRaster(nodeId, bitmap, width, height),
    };
  }

  async samplePixel(viewId: string, nodeId: number, x: number, y: number): Promise<number[] | null> {
    return (await this.#applied(viewId)).samplePixel(nodeId, x, y);
  }

  /** Base64 of a PNG, empty when it went to the clipboard; null without a drawing. `spend` may refuse the clipboard. */
  async rasterize(
    [viewId, nodeId, { width, height, to }]: PluginMethodArguments<'view.rasterize'>,
    spend: () => void,
  ): Promise<string | null> {
    const png = await (await this.#applied(viewId)).svgPng(nodeId, width, height);
    if (!png) return null;
    if (to !== 'clipboard') return (await png.bytes()).toBase64();
    await this.#copy(png, spend);
    return '';
  }

  /** False when the image may not be copied. */
  async copyImage(viewId: string, nodeId: number, spend: () => void): Promise<boolean> {
    const png = await (await this.#applied(viewId)).imagePng(nodeId);
    if (png) await this.#copy(png, spend);
    return png !== null;
  }

  async #copy(png: Blob, spend: () => void): Promise<void> {
    const bytes = await png.bytes();
    spend();
    await this.#ports.writeClipboardImage(bytes);
  }

  async #applied(viewId: string): Promise<SurfaceMedia> {
    const media = this.#views.get(viewId);
    const isMounted = (): boolean => media !== undefined && this.#views.get(viewId) === media;
    try {
      if (media) await this.#host.whenApplied(viewId);
    } catch (error) {
      if (isMounted()) throw error;
    }
    if (!media || !isMounted()) throw new Error(`view ${viewId} is not mounted`);
    return media;
  }

  async #takeRaster(rows: PluginMessage<'view-raster'>): Promise<void> {
    const { viewId, nodeId } = rows;
    if (!this.#views.has(viewId)) return;
    const key = `${viewId}#${nodeId}`;
    try {
      const pixels = this.#rasters.take(rows);
      if (!pixels) return;
      const isWaiting = this.#undrawn.has(key);
      this.#undrawn.set(key, pixels);
      if (!isWaiting) await this.#drawNewest(viewId, nodeId, key);
    } catch (error) {
      const { ports } = this.#host;
      ports.onViolation(`${ports.pluginId}/${viewId}: raster refused: ${pluginErrorText(error)}`);
    }
  }

  /** One picture of a canvas is on its way at a time, so that none overtakes a newer one. */
  async #drawNewest(viewId: string, nodeId: number, key: string): Promise<void> {
    try {
      for (let drawn: ImageData | undefined; drawn !== this.#undrawn.get(key);) {
        const canvas = await this.captureDecodedCanvas(viewId, nodeId);
        if (!canvas) return;
        drawn = this.#undrawn.get(key)!;
        canvas.draw(await createImageBitmap(drawn), drawn.width, drawn.height);
      }
    } finally {
      this.#undrawn.delete(key);
    }
  }
}
