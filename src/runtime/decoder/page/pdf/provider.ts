/*
 * Lists the PDF operations as one provider for the decoder's table, each with the kind of input it
 * takes. The two with staged input are handed the source's bytes. The others are told what to work
 * on by their options, most of them by way of `withDocument`.
 */
import type { DecoderProvider } from '../../tasks.ts';
import { pdfLinks, pdfMetadata, pdfOutline, pdfText } from './contents.ts';
import { closePdf, openPdf, probePdf, withDocument } from './documents.ts';
import { pdfPageBox, preparePdfPrint, releasePdfPrint, renderPdfTile } from './pictures.ts';

/**
 * Drops the task's bytes: the operation gets what it works on from `withDocument`, which is given
 * the options.
 */
function onDocument(operation: Parameters<typeof withDocument>[0]): DecoderProvider['operations'][string] {
  return { input: 'none', run: (_bytes, options) => withDocument(operation, options) };
}

export const PDF_PROVIDER: DecoderProvider = {
  id: 'pdf',
  operations: {
    'pdf.probe': { input: 'staged', run: probePdf },
    'pdf.open': { input: 'staged', run: openPdf },
    'pdf.page': onDocument(pdfPageBox),
    'pdf.render': onDocument(renderPdfTile),
    'pdf.text': onDocument(pdfText),
    'pdf.links': onDocument(pdfLinks),
    'pdf.outline': onDocument(pdfOutline),
    'pdf.meta': onDocument(pdfMetadata),
    'pdf.print': onDocument(preparePdfPrint),
    'pdf.print-release': { input: 'none', run: releasePdfPrint },
    'pdf.close': { input: 'none', run: (_bytes, options) => closePdf(options) },
  },
};
