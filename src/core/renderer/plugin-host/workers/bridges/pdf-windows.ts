/** What a decoded PDF's lists and pages look like to a plugin. */
import { membersOf } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import { PLUGIN_WORKER_PDF_LIMITS } from '#contracts/plugin-api/workers/limits.ts';
import { presentMembers } from '../../api/facades/contract.ts';

export interface PdfWindow {
  readonly items: readonly object[];
  /** The cursor of the next window; null at the end. */
  readonly next: number | null;
}

export interface PdfRaster {
  put(top: number, rows: number, bytes: Uint8Array): void;
  finish(): ImageBitmap;
  discard(): void;
}

/** The first item is taken whatever it costs, so that a reader always gets on. */
export function windowOf(items: readonly object[], from: number, size: (item: object) => number): PdfWindow {
  const { chunkItems, chunkCharacters } = PLUGIN_WORKER_PDF_LIMITS;
  let end = from;
  for (let cost = 0; end < items.length && end - from < chunkItems; end += 1) {
    cost += size(items[end]!);
    if (cost > chunkCharacters && end > from) break;
  }
  return { items: items.slice(from, end), next: end < items.length ? end : null };
}

/**
 * Turns the tree into a flat list, each node before its children, with `depth` keeping the
 * nesting. Anything but an array counts as no children.
 */
export function flattenOutline(nodes: unknown, depth = 0): object[] {
  if (!Array.isArray(nodes)) return [];
  return nodes
    .map(membersOf)
    .flatMap((node) => [
      { title: node['title'], depth, ...presentMembers(node, ['url', 'pageIndex']) },
      ...flattenOutline(node['items'], depth + 1),
    ]);
}

/**
 * Only the named members pass to the plugin. A link shows its page only when it has no url.
 */
export const PDF_LIST_SHAPES = {
  text: (items: readonly unknown[]) => items.map((item) => presentMembers(membersOf(item), ['str', 'transform'])),
  links: (items: readonly unknown[]) =>
    items
      .map(membersOf)
      .map((link) => presentMembers(link, ['rect', link['url'] === undefined ? 'pageIndex' : 'url', 'title'])),
  outline: (items: readonly unknown[]) => flattenOutline(items),
};

/**
 * Throws at once where no 2D surface can be had, so `put` and `finish` can rely on one.
 */
export function createWorkerPdfRaster(width: number, height: number): PdfRaster {
  const surface = typeof OffscreenCanvas === 'function' ? new OffscreenCanvas(width, height) : undefined;
  const context = surface?.getContext('2d');
  if (!surface || !context) throw new Error('pdf_render_unavailable: no 2D surface in this window');
  return {
    // The bytes are full rows of the page's width, put at the left edge from row `top` down.
    put: (top, rows, bytes) => context.putImageData(new ImageData(new Uint8ClampedArray(bytes), width, rows), 0, top),
    finish: () => surface.transferToImageBitmap(),
    discard() {
      // Shrinking the canvas lets go of its pixel memory, also after `finish`, which leaves a
      // blank one of the same size.
      surface.width = surface.height = 1;
    },
  };
}
