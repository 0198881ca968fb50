/** A page's box, its pixels in bands, and the pictures of a print. */
import { PLUGIN_DECODER_PDF_LIMITS as LIMITS } from '#contracts/plugin-api/decoder/limits.ts';
import { isDecoderToken } from '#contracts/plugin-api/decoder/records.ts';
import { NO_BYTES, rejection } from '#contracts/plugin-api/utility/program.ts';
import type { UtilityAnswer } from '#contracts/plugin-api/utility/protocol.ts';
import { PLUGIN_WORKER_PDF_LIMITS } from '#contracts/plugin-api/workers/limits.ts';
import { isWholeNumber } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import type { TaskOptions } from '../../stores.ts';
import { blobOf, loadImage, overLimit } from '../images/raster.ts';
import { loadPage, type OpenDocument } from './documents.ts';
import { drawPage } from './renderer.ts';

/**
 * Gives the two corners of the page's box as stored. Rotation and user unit are stated beside them
 * and not applied.
 */
export async function pdfPageBox(open: OpenDocument, options: TaskOptions): Promise<UtilityAnswer> {
  const { view, rotate, userUnit } = await loadPage(open, options['page']);
  const [x0 = 0, y0 = 0, x1 = 0, y1 = 0] = view;
  // One value that is NaN or infinite fails the whole box, so each fact is a finite number.
  if (![x0, y0, x1, y1, rotate, userUnit].every(Number.isFinite))
    throw overLimit('A PDF page is outside the pixel limit');
  return { facts: { x0, y0, x1, y1, rotate, userUnit }, bytes: NO_BYTES };
}

/**
 * Draws one horizontal band of a page. `width` and `height` are the pixel size of the whole page;
 * `top` and `rows` choose the band. At a height of 1000 and a top of 800, at most 200 rows can be
 * asked for.
 */
export async function renderPdfTile(open: OpenDocument, options: TaskOptions): Promise<UtilityAnswer> {
  const page = await loadPage(open, options['page']);
  // An option that is missing and has no usual value becomes NaN, which the tile check then
  // refuses.
  const number = (name: string, usual?: number): number => Number(options[name] ?? usual);
  const [width, height, top, ratio] = [number('width'), number('height'), number('top', 0), number('ratio', 1)];
  const rows = number('rows', height);
  const isTile =
    isWholeNumber(width, 1) && isWholeNumber(height) && isWholeNumber(top) && isWholeNumber(rows, 1, height - top);
  if (!isTile || !(ratio > 0 && ratio <= PLUGIN_WORKER_PDF_LIMITS.ratio)) throw rejection('Bad tile');
  // Two budgets apply: the area of the whole page, and the bytes of this band. A width of 1000
  // with 500 rows takes 2,000,000 bytes.
  if (width * height > LIMITS.maxPagePixels) throw overLimit('The page is over the pixel limit');
  if (width * rows * 4 > LIMITS.maxTileBytes) throw rejection('A tile is bounded; ask for fewer rows');
  const viewport = page.getViewport({ scale: number('scale', 1), rotation: number('rotation', page.rotate) });
  // Scales by the ratio, then moves the page up by `top` output pixels. With a ratio of 2 and a
  // top of 300, the point at y 150 lands on 300 - 300 = 0, the first row of the band.
  const drawing = { viewport, transform: [ratio, 0, 0, ratio, 0, -top] };
  const { data } = await drawPage(page, { width, height: rows }, drawing, (context) =>
    context.getImageData(0, 0, width, rows),
  );
  return { facts: { width, rows, top }, bytes: new Uint8Array(data.buffer) };
}

/**
 * Can be called with no print present. Removing the identity also stops a print that is still
 * being prepared, which compares it after each drawn page. The URLs are revoked here because
 * `loadImage` leaves them alive.
 */
export function releasePdfPrint(): UtilityAnswer {
  delete document.body.dataset['vornPrintId'];
  for (const picture of document.querySelectorAll<HTMLImageElement>('[data-vorn-print]')) {
    URL.revokeObjectURL(picture.src);
    picture.remove();
  }
  return { facts: { released: true }, bytes: NO_BYTES };
}

/** Leaves a picture of each page in the body, stamped with the print's identity, for the host to fetch. */
export async function preparePdfPrint(open: OpenDocument, { printId }: TaskOptions): Promise<UtilityAnswer> {
  const pages = open.document.numPages;
  if (pages > LIMITS.maxPrintPages) throw overLimit(`Printing is limited to ${LIMITS.maxPrintPages} pages`);
  if (!isDecoderToken(printId)) throw rejection('Invalid print identity');
  // The earlier print goes only after the page count and the identity have passed, so a refused
  // request leaves it in place.
  releasePdfPrint();
  const { dataset } = document.body;
  dataset['vornPrintId'] = printId;
  // Another print or a release can change the identity during any wait, so it is read anew each
  // time.
  const isOwn = (): boolean => dataset['vornPrintId'] === printId;
  try {
    let pixels = 0;
    for (let number = 1; number <= pages; number++) {
      const page = await loadPage(open, number);
      const viewport = page.getViewport({ scale: LIMITS.printScale });
      const size = { width: Math.ceil(viewport.width), height: Math.ceil(viewport.height) };
      // Added up before the page is drawn, so the page that would break the total is not rendered.
      pixels += size.width * size.height;
      if (size.width * size.height > LIMITS.maxPagePixels || pixels > LIMITS.maxPrintPixels) {
        throw overLimit('The print job is over the pixel limit');
      }
      // `toBlob` encodes between frames, and would take a second for each page here.
      const address = await drawPage(page, size, { viewport }, ({ canvas }) => canvas.toDataURL());
      // Tested after the drawing and before the picture is added, so that a print that was
      // replaced puts nothing among the pictures of its successor.
      if (!isOwn()) throw new Error('Another print has taken its place');
      // Added and marked before it loads, with no wait in between, so a release during the load
      // finds it too.
      const picture = document.body.appendChild(Object.assign(new Image(), { hidden: true }));
      picture.dataset['vornPrint'] = '1';
      // The part up to the comma is the header of the data URL; the rest is the base64 text. Each
      // load is awaited, so the answer comes only when all pictures are ready.
      await loadImage(blobOf(Uint8Array.fromBase64(address.slice(address.indexOf(',') + 1)), 'image/png'), picture);
    }
    return { facts: { pages }, bytes: NO_BYTES };
  } catch (error) {
    // Only the print that still owns the page cleans up. A replaced one would otherwise delete the
    // pictures of the newer print.
    if (isOwn()) releasePdfPrint();
    throw error;
  }
}
