import { PLUGIN_WORKER_PDF_LIMITS } from '../limits.ts';
import { isPluginWorkerPath } from './files.ts';
import { isIdentifier, isNumber } from './primitives.ts';
import { argumentList, having, nullable, oneOf, shape, text, wholeNumber, type Tested } from './shapes.ts';

export const isPdfPassword = nullable(text(0, 1024));
export const isPdfDocumentHandle = isIdentifier;
/** Counted from 1. */
export const isPage = wholeNumber(1);
/** The index of the first item wanted: 0, or the `next` of the window before. */
export const isCursor = wholeNumber();

const factor = (max: number) => having(isNumber, (value) => value > 0 && value <= max);
const side = wholeNumber(1, PLUGIN_WORKER_PDF_LIMITS.dimension);

export const isPdfRenderOptions = shape({
  page: isPage,
  scale: factor(PLUGIN_WORKER_PDF_LIMITS.scale),
  rotation: oneOf(0, 90, 180, 270),
  /** Device pixels to one of the page, in which `width` and `height` count. */
  ratio: factor(PLUGIN_WORKER_PDF_LIMITS.ratio),
  width: side,
  height: side,
});
export type PdfRenderOptions = Tested<typeof isPdfRenderOptions>;

const documentAlone = argumentList(isPdfDocumentHandle);
const pageWindow = argumentList(isPdfDocumentHandle, isPage, isCursor);

export const PDF_DOCUMENT_ARGUMENTS = Object.freeze({
  'documents.pdf.open': argumentList(isPluginWorkerPath, isPdfPassword),
  'documents.pdf.page': argumentList(isPdfDocumentHandle, isPage),
  'documents.pdf.text': pageWindow,
  'documents.pdf.links': pageWindow,
  'documents.pdf.outline': argumentList(isPdfDocumentHandle, isCursor),
  'documents.pdf.meta': documentAlone,
  /** Document, view, canvas node, options. */
  'documents.pdf.render': argumentList(isPdfDocumentHandle, isIdentifier, wholeNumber(), isPdfRenderOptions),
  'documents.pdf.print': documentAlone,
  'documents.pdf.close': documentAlone,
});
