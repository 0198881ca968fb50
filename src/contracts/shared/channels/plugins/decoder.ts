/** A plugin's image and PDF files, decoded in the isolated decoder. The window gets pixels and facts, never the file. */
import {
  DECODED_PDF_VERBS,
  type DecodedImageAnswer,
  type DecodedPdfAnswer,
  type DecodedPdfVerb,
  type DecoderFailure,
  type ImageDecodeRequest,
  type OpenedPdf,
} from '../../../plugin-api/decoder/records.ts';
import { request } from '../channel.ts';
import { finiteNumber, nullable, oneOf, optional, record, recordOf, text, wholeNumber } from '../checks.ts';
import { filePath } from '../file-arguments.ts';
import { pluginPrincipal as principal, type PluginPrincipal as Principal } from '../principal.ts';

const token = text({ min: 1, max: 64 });
const positive = wholeNumber({ min: 1 });

export const pluginDecoderChannels = {
  renderDecodedImage: request<
    (path: string, request: ImageDecodeRequest, principal: Principal) => DecodedImageAnswer | DecoderFailure
  >('plugin-decoder:image', [filePath, record({ maxBytes: positive, maxPixels: positive }), principal]),
  /** Reading the last part gives the image up. */
  readDecodedImagePart: request<(token: string, index: number, principal: Principal) => Uint8Array | DecoderFailure>(
    'plugin-decoder:image-part',
    [token, positive, principal],
  ),

  openDecodedPdf: request<
    (path: string, password: string | null | undefined, principal: Principal) => OpenedPdf | DecoderFailure
  >('plugin-decoder:pdf-open', [filePath, optional(nullable(text({ max: 1024 }))), principal]),
  /** "pdf_document_unknown" may only mean that the decoder made room for another: open the file again. */
  callDecodedPdf: request<
    (
      handle: string,
      verb: DecodedPdfVerb,
      options: Readonly<Record<string, number>> | undefined,
      principal: Principal,
    ) => DecodedPdfAnswer | DecoderFailure
  >('plugin-decoder:pdf-call', [
    token,
    oneOf(...DECODED_PDF_VERBS),
    optional(recordOf(finiteNumber(), { maxKeys: 12, maxKeyLength: 32 })),
    principal,
  ]),
  /** Answers when the print dialog has closed; "pdf_print_not_done" when it is known that nothing was printed. */
  printDecodedPdf: request<(handle: string, principal: Principal) => { readonly ok: true } | DecoderFailure>(
    'plugin-decoder:pdf-print',
    [token, principal],
  ),
  closeDecodedPdf: request<(handle: string, principal: Principal) => void>(
    'plugin-decoder:pdf-close',
    [token, principal],
    {
      binding: 'window',
    },
  ),
};
