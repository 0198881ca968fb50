/** A plugin's way to PDF documents. It gets facts, texts and pixels; the host decodes, and the bytes stay there. */
import type { PdfRenderOptions } from '#contracts/plugin-api/workers/argument-primitives/pdf.ts';
import { DECODER_PDF_TILE_BYTES } from '#contracts/plugin-api/workers/limits.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import type { DecodedCanvas } from '../../views/media/contract.ts';
import { PdfDocuments, type DecodedPdfApi } from './pdf-documents.ts';
import { createWorkerPdfRaster, PDF_LIST_SHAPES, windowOf, type PdfRaster, type PdfWindow } from './pdf-windows.ts';

/** Lists of one document that are kept between two windows. */
export const WORKER_PDF_OPEN_CURSORS = 8;
const MAX_INFO_LENGTH = 256;
const BYTES_PER_PIXEL = 4;

export interface PdfCanvases {
  canvas(viewId: string, nodeId: number): Promise<DecodedCanvas | null | undefined>;
}

export type WorkerPdfPort = ReturnType<typeof createWorkerPdfPort>;

/**
 * For answers of the wrong shape, as opposed to refusals, which `PdfDocuments` turns into errors
 * with the host's code.
 */
function malformed(what: string): Error {
  return new Error(`pdf_answer_malformed: the host did not answer with ${what}`);
}

export function createWorkerPdfPort(
  bridge: DecodedPdfApi,
  principal: PluginPrincipal,
  canvases: PdfCanvases,
  raster = createWorkerPdfRaster,
) {
  const documents = new PdfDocuments(bridge, principal);
  /** The latest render of each canvas. */
  const tickets = new Map<string, object>();

  // Cuts one window out of a list that the host delivers whole. Cursor 0 asks the host anew; later
  // cursors use the kept list, or fetch it again if it was dropped. The document must be open even
  // when the list is kept.
  async function listWindow(
    doc: string,
    verb: keyof typeof PDF_LIST_SHAPES,
    page: number,
    from: number,
  ): Promise<PdfWindow> {
    const { windows } = documents.get(doc);
    const key = `${verb}:${page}`;
    let list = from === 0 ? undefined : windows.get(key);
    if (!list) {
      const answer = await documents.call(doc, verb, verb === 'outline' ? {} : { page });
      if (!Array.isArray(answer?.data)) throw malformed(verb);
      list = PDF_LIST_SHAPES[verb](answer.data);
    }
    // Deleting first moves the key to the end of the map, which keeps its order of insertion. The
    // first key is then the one to evict.
    windows.delete(key);
    windows.set(key, list);
    if (windows.size > WORKER_PDF_OPEN_CURSORS) windows.delete(windows.keys().next().value!);
    // A cursor equal to the length is allowed and gives an empty last window.
    if (from > list.length) throw new Error(`pdf_cursor_invalid: ${verb} has ${list.length} items`);
    const window = windowOf(list, from, (item) => JSON.stringify(item).length);
    // The list was read to its end, so it need not be kept.
    if (window.next === null) windows.delete(key);
    return window;
  }

  /** Null when a newer render of the canvas has taken its place, or the canvas has gone. */
  async function render(doc: string, viewId: string, nodeId: number, options: PdfRenderOptions) {
    // Fails early for an unknown document, before the canvas is looked up.
    documents.get(doc);
    const target = await canvases.canvas(viewId, nodeId);
    if (documents.disposed) return null;
    if (!target?.alive()) throw new Error('pdf_render_target: that node is not a canvas of this view');
    const { width, height } = options;
    const key = `${viewId}#${nodeId}`;
    // A fresh object serves as a unique mark. The latest render overwrites the entry, and older
    // ones see in `current` that it is no longer theirs.
    const ticket = {};
    tickets.set(key, ticket);
    const current = (): boolean => tickets.get(key) === ticket && target.alive();
    // As many whole rows as fit into one tile of bytes, but at least one. A width of 4096 takes
    // 16,384 bytes a row.
    const bandRows = Math.max(1, Math.floor(DECODER_PDF_TILE_BYTES / (width * BYTES_PER_PIXEL)));
    let surface: PdfRaster | undefined;
    try {
      for (let top = 0; top < height; top += bandRows) {
        // The last band takes what is left: 300 rows in bands of 256 give 256 at top 0 and 44 at
        // top 256.
        const rows = Math.min(bandRows, height - top);
        // `current` is asked again when the call gets its slot, so an outdated render costs the
        // host no decoding.
        const band = await documents.call(doc, 'render', { ...options, top, rows }, current);
        if (!band || !current()) return null;
        const { bytes, facts } = band;
        const isAsked = facts['width'] === width && facts['rows'] === rows && facts['top'] === top;
        // The band must echo the place that was asked for and have exactly four bytes a pixel, or
        // it would be put in the wrong rows.
        if (!isAsked || !(bytes instanceof Uint8Array) || bytes.length !== width * rows * BYTES_PER_PIXEL) {
          throw malformed('a page band');
        }
        // Made with the first good band, so a render that is overtaken before then needs no
        // surface.
        (surface ??= raster(width, height)).put(top, rows, bytes);
      }
      target.draw(surface!.finish(), width, height);
      return { width, height };
    } finally {
      surface?.discard();
      // Only its own ticket is removed; removing a newer one would make that render give up.
      if (tickets.get(key) === ticket) tickets.delete(key);
    }
  }

  return {
    capacityHolds: () => documents.capacityHolds(),
    open: (path: string, password: string | null) => documents.open(path, password),
    async page(doc: string, page: number) {
      const { x0, y0, x1, y1, rotate, userUnit } = (await documents.call(doc, 'page', { page }))?.facts ?? {};
      const view = [x0, y0, x1, y1];
      // `Number.isFinite` converts nothing, so a missing fact or a numeric string is refused as
      // well as a unit of zero or less.
      if (![...view, rotate, userUnit].every(Number.isFinite) || Number(userUnit) <= 0) throw malformed('a page box');
      return { view, rotate, userUnit };
    },
    text: (doc: string, page: number, from: number) => listWindow(doc, 'text', page, from),
    links: (doc: string, page: number, from: number) => listWindow(doc, 'links', page, from),
    // An outline belongs to the whole document, so page 0 only fills the key and is not sent.
    outline: (doc: string, from: number) => listWindow(doc, 'outline', 0, from),
    async meta(doc: string) {
      const facts = (await documents.call(doc, 'meta', {}))?.facts ?? {};
      // Empty or non-text facts are left out, and a title of 300 characters is cut to 256.
      const info = ['Title', 'Author', 'Subject'].flatMap((name) => {
        const value = facts[name];
        return typeof value === 'string' && value !== '' ? [[name, value.slice(0, MAX_INFO_LENGTH)] as const] : [];
      });
      const { permissions } = facts;
      // Missing or negative permissions are given as null.
      const hasFlags = Number.isFinite(permissions) && Number(permissions) >= 0;
      return { info: Object.fromEntries(info), permissions: hasFlags ? permissions : null };
    },
    render,
    print: (doc: string) => documents.print(doc),
    close: (doc: string) => documents.close(doc),
    dispose(): void {
      // Renders that are still under way lose their ticket and will not draw.
      tickets.clear();
      documents.dispose();
    },
  };
}
