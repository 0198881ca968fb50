/** The PDF renderer, both of its halves in this page. It fetches nothing: its fonts, maps and codecs are in the bundle. */
import type { PDFDocumentLoadingTask, PDFPageProxy } from 'pdfjs-dist';
import { ownRow } from '#contracts/plugin-api/contracts/own.ts';

/** Put in by the build: base64, by file name. */
declare const PDF_RENDERER_ASSETS: Readonly<Record<string, string>>;

class BundledAssets {
  async fetch({ filename }: { readonly filename: string }): Promise<Uint8Array> {
    const asset = ownRow(PDF_RENDERER_ASSETS, filename);
    if (asset === undefined) throw new Error(`The decoder has no ${filename}`);
    return Uint8Array.fromBase64(asset);
  }
}

async function load() {
  // A hidden page gets no animation frames.
  window.requestAnimationFrame = (callback) => window.setTimeout(() => callback(performance.now()));
  window.cancelAnimationFrame = (id) => window.clearTimeout(id);
  // It announces itself as `globalThis.pdfjsWorker`, and the main half then starts no worker.
  await import('pdfjs-dist/build/pdf.worker.mjs');
  return import('pdfjs-dist');
}

let renderer: ReturnType<typeof load> | undefined;

/** Whoever gets the task destroys it. */
export async function startLoading(data: Uint8Array, password: unknown): Promise<PDFDocumentLoadingTask> {
  const { getDocument, VerbosityLevel } = await (renderer ??= load());
  return getDocument({
    data,
    ...(typeof password === 'string' && password !== '' && { password }),
    enableXfa: false,
    disableAutoFetch: true,
    disableFontFace: true,
    disableWorkerRendering: true,
    useSystemFonts: false,
    useWorkerFetch: false,
    BinaryDataFactory: BundledAssets,
    verbosity: VerbosityLevel.ERRORS,
  });
}

/** Null for a failure that has nothing to do with a password. */
export async function passwordFailureOf(
  error: unknown,
): Promise<'pdf_password_incorrect' | 'pdf_password_required' | null> {
  const { PasswordResponses } = await (renderer ??= load());
  const { name, code } = Object(error) as { name?: unknown; code?: unknown };
  if (name !== 'PasswordException') return null;
  return code === PasswordResponses.INCORRECT_PASSWORD ? 'pdf_password_incorrect' : 'pdf_password_required';
}

type Drawing = Pick<Parameters<PDFPageProxy['render']>[0], 'viewport' | 'transform'>;

/** The canvas is an element, though in no document: the renderer's filters don't work on any other. */
export async function drawPage<Value>(
  page: PDFPageProxy,
  size: { readonly width: number; readonly height: number },
  drawing: Drawing,
  read: (context: CanvasRenderingContext2D) => Value,
): Promise<Value> {
  const canvas = Object.assign(document.createElement('canvas'), size);
  try {
    const canvasContext = canvas.getContext('2d', { willReadFrequently: true });
    if (!canvasContext) throw new Error('The page is too large for a canvas');
    await page.render({ ...drawing, canvas: null, canvasContext }).promise;
    return read(canvasContext);
  } finally {
    canvas.width = canvas.height = 1;
  }
}
