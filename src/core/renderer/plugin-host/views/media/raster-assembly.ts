import { PLUGIN_VIEW_LIMITS } from '#contracts/plugin-api/views/operations/limits.ts';
import type { PluginMessage } from '#contracts/plugin-api/workers/messages/table.ts';

/** What one plugin's unfinished pictures may take: two of the largest. */
const MAX_PENDING_BYTES = PLUGIN_VIEW_LIMITS.rasterPixels * 4 * 2;

interface Picture {
  readonly viewId: string;
  readonly pixels: ImageData;
  nextRow: number;
}

/** Puts the rows of a plugin's pictures together. Row 0 begins a picture, and ends an unfinished one of that node. */
export class RasterAssembly {
  readonly #pictures = new Map<string, Picture>();

  /** The picture, once these rows complete it. Throws for rows that belong to none. */
  take({ viewId, nodeId, width, height, firstRow, rows, rgba }: PluginMessage<'view-raster'>): ImageData | null {
    const key = `${viewId}#${nodeId}`;
    const begun = this.#pictures.get(key);
    this.#pictures.delete(key);
    const picture = firstRow === 0 ? this.#begin(viewId, width, height) : begun;
    if (picture?.nextRow !== firstRow || picture.pixels.width !== width || picture.pixels.height !== height) {
      throw new Error(`row ${firstRow} continues no picture`);
    }
    const bytes = Uint8Array.fromBase64(rgba);
    if (bytes.length !== width * rows * 4) throw new Error(`${bytes.length} bytes are not ${rows} rows`);
    picture.pixels.data.set(bytes, width * firstRow * 4);
    picture.nextRow += rows;
    if (picture.nextRow === height) return picture.pixels;
    this.#pictures.set(key, picture);
    return null;
  }

  forget(viewId: string): void {
    for (const [key, picture] of this.#pictures) if (picture.viewId === viewId) this.#pictures.delete(key);
  }

  #begin(viewId: string, width: number, height: number): Picture {
    const bytes = this.#pictures.values().reduce((sum, { pixels }) => sum + pixels.data.length, width * height * 4);
    if (bytes > MAX_PENDING_BYTES) throw new Error('too many unfinished pictures');
    return { viewId, pixels: new ImageData(width, height), nextRow: 0 };
  }
}
