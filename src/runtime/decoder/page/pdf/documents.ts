/** Proves, opens and holds documents. None with a script, a form or an attachment is taken. */
import type { PDFDocumentLoadingTask, PDFDocumentProxy, PDFPageProxy } from 'pdfjs-dist';
import { PLUGIN_DECODER_PDF_LIMITS as LIMITS } from '#contracts/plugin-api/decoder/limits.ts';
import { NO_BYTES, rejection, TaskFailure } from '#contracts/plugin-api/utility/program.ts';
import type { UtilityAnswer } from '#contracts/plugin-api/utility/protocol.ts';
import { isWholeNumber } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import { randomToken, type TaskOptions } from '../../stores.ts';
import { overLimit } from '../images/raster.ts';
import { passwordFailureOf, startLoading } from './renderer.ts';

export interface OpenDocument {
  readonly task: PDFDocumentLoadingTask;
  readonly document: PDFDocumentProxy;
  /**
   * Keyed by page number from 1 and kept in the order of loading, which `loadPage` relies on to
   * drop the oldest.
   */
  readonly pages: Map<number, PDFPageProxy>;
  /** Fail the running operations at a close: the renderer leaves some of its promises open for ever then. */
  readonly running: Set<(failure: Error) => void>;
  /**
   * The encoded text handed out so far, summed over all calls of `pdfText`.
   */
  textBytes: number;
}

/** The one that was used longest ago comes first. */
const documents = new Map<string, OpenDocument>();

function unknownDocument(): TaskFailure {
  return new TaskFailure('pdf_document_unknown', 'That document is not open');
}

/**
 * Nobody waits for the end of it, and its failure is swallowed, so it cannot hide the error or
 * answer of the caller. The task is undefined when loading did not even start.
 */
function destroy(task: PDFDocumentLoadingTask | undefined): void {
  task?.destroy().catch(() => null);
}

/**
 * All three questions must be answered before a document is accepted. If one of them fails, the
 * document is refused as unverified instead of being taken as free of these features.
 */
async function rejectActivePdfFeatures(document: PDFDocumentProxy): Promise<void> {
  const [hasScripts, fields, attachments] = await Promise.all([
    document.hasJSActions(),
    document.getFieldObjects(),
    document.getAttachments(),
  ]).catch(() => {
    throw new TaskFailure('pdf_feature_unverified', 'Active PDF features could not be checked');
  });
  if (hasScripts) throw new TaskFailure('pdf_javascript_refused', 'PDF JavaScript is not accepted');
  if (fields?.size) throw new TaskFailure('pdf_forms_refused', 'PDF forms are not accepted');
  if (attachments?.size) throw new TaskFailure('pdf_attachments_refused', 'PDF attachments are not accepted');
}

/**
 * Checks a document without keeping it: no password is given, each page is measured, and the task
 * is destroyed on success as well as on failure.
 */
export async function probePdf(bytes: Uint8Array): Promise<UtilityAnswer> {
  let task: PDFDocumentLoadingTask | undefined;
  try {
    task = await startLoading(bytes, undefined);
    const document = await task.promise;
    const pages = document.numPages;
    // Tested first, because this count sets the length of the loop below.
    if (!isWholeNumber(pages, 1, LIMITS.maxPages)) throw overLimit('The document page count is outside the PDF limit');
    await rejectActivePdfFeatures(document);
    for (let number = 1; number <= pages; number++) {
      const page = await document.getPage(number);
      const { width, height } = page.getViewport({ scale: 1 });
      // Written as a negation so that a NaN side is refused too.
      if (!(width > 0 && height > 0 && width * height <= LIMITS.maxPagePixels))
        throw overLimit('A PDF page is outside the pixel limit');
      // Gives back what the page holds before the next one is fetched, so that a long document
      // does not pile up.
      page.cleanup();
    }
    return { facts: { pages }, bytes: NO_BYTES };
  } catch (error) {
    throw error instanceof TaskFailure ? error : new Error('The bytes are not a complete safe PDF');
  } finally {
    destroy(task);
  }
}

/**
 * Loads and checks a document, then stores it under a random token that later operations must
 * name. From then on the loading task belongs to the table; before that, a failure destroys it
 * here.
 */
export async function openPdf(bytes: Uint8Array, { password }: TaskOptions): Promise<UtilityAnswer> {
  let task: PDFDocumentLoadingTask | undefined;
  try {
    task = await startLoading(bytes, password);
    const document = await task.promise;
    if (document.numPages > LIMITS.maxPages) throw overLimit(`The document has more than ${LIMITS.maxPages} pages`);
    await rejectActivePdfFeatures(document);
    // Room is made only after the new document has passed its checks, so a refused one does not
    // push out an open one. The first key of the map is the one longest unused.
    while (documents.size >= LIMITS.maxOpenDocuments) closePdf({ doc: documents.keys().next().value });
    const doc = randomToken();
    documents.set(doc, { task, document, pages: new Map(), running: new Set(), textBytes: 0 });
    return { facts: { doc, pages: document.numPages }, bytes: NO_BYTES };
  } catch (error) {
    destroy(task);
    // A refusal already has its code. Only other errors are asked whether a password was the
    // cause.
    if (error instanceof TaskFailure) throw error;
    const code = await passwordFailureOf(error);
    throw code
      ? new TaskFailure(code, 'The document is protected by a password')
      : new Error('The bytes are not a PDF this decoder can read');
  }
}

function findDocument(id: string): OpenDocument {
  const open = documents.get(id);
  if (!open) throw unknownDocument();
  // Deleting and setting again moves the entry to the end, which keeps the map in order of use:
  // after a, b, c, using a gives b, c, a.
  documents.delete(id);
  documents.set(id, open);
  return open;
}

/** Runs an operation on the document that the options name. It fails when that is closed meanwhile. */
export function withDocument(
  operation: (open: OpenDocument, options: TaskOptions) => Promise<UtilityAnswer>,
  options: TaskOptions,
): Promise<UtilityAnswer> {
  // An unknown document throws here at once, before there is a promise to reject.
  const open = findDocument(String(options['doc']));
  const { promise, resolve, reject } = Promise.withResolvers<UtilityAnswer>();
  // Registered before the operation starts, so a close can reach it from its first step. Whichever
  // settles the promise first wins, and a late result of the operation is ignored.
  open.running.add(reject);
  void operation(open, options).then(resolve, reject);
  return promise.finally(() => open.running.delete(reject));
}

export function closePdf(options: TaskOptions): UtilityAnswer {
  const id = String(options['doc']);
  const { task, pages, running } = findDocument(id);
  // The entry goes first, so no new operation can find a document that is being taken down. Then
  // the running ones are failed, the pages cleaned up, and the task destroyed last.
  documents.delete(id);
  for (const fail of running) fail(unknownDocument());
  for (const page of pages.values()) page.cleanup();
  pages.clear();
  destroy(task);
  return { facts: {}, bytes: NO_BYTES };
}

export async function loadPage({ document, pages }: OpenDocument, given: unknown): Promise<PDFPageProxy> {
  const number = Number(given);
  // Pages count from 1, and text such as "2" is accepted as a number.
  if (!isWholeNumber(number, 1, document.numPages)) throw rejection('No such page');
  const page = pages.get(number) ?? (await document.getPage(number));
  // Setting a number that is already there does not move it, so the order stays that of loading,
  // not of use. With room for two, loading 1, 2 and 3 drops page 1.
  pages.set(number, page);
  if (pages.size > LIMITS.maxLoadedPages) {
    const [oldestNumber, oldest] = pages.entries().next().value!;
    oldest.cleanup();
    pages.delete(oldestNumber);
  }
  return page;
}
