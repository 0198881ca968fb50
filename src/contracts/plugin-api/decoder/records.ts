/** What the decoder answers about images and PDF documents. */
import type { UtilityFacts, UtilityRefusal } from '../utility/protocol.ts';
import { PLUGIN_DECODER_PDF_LIMITS } from './limits.ts';

export type DecoderFailure = UtilityRefusal;

export interface ImageDecodeRequest {
  readonly maxBytes: number;
  readonly maxPixels: number;
}

/** Of the source image. */
export interface ImageFacts {
  readonly mediaType: string;
  /** Null where the format does not say. */
  readonly alpha: unknown;
  readonly color: unknown;
  readonly width: number;
  readonly height: number;
  readonly vector: boolean;
  readonly frames: number;
  readonly durationMs: number;
  readonly bytes: number;
}

/** RGBA pixels, frame after frame, in `parts` parts. */
export interface DecodedImageAnswer extends ImageFacts {
  readonly ok: true;
  readonly rasterWidth: number;
  readonly rasterHeight: number;
  /** One for each frame, also of a still. */
  readonly delays: readonly number[];
  readonly plays: number;
  readonly parts: number;
  readonly first: Uint8Array;
  /** Names the parts after the first. */
  readonly token: string;
}

export interface PdfTextItem {
  readonly str: string;
  readonly transform: readonly number[];
}

/** An address or a page, counted from 0. */
export interface PdfTarget {
  readonly url?: string;
  readonly pageIndex?: number;
}

export interface PdfLink extends PdfTarget {
  readonly rect: readonly number[];
  readonly title?: string;
}

export interface PdfOutlineNode extends PdfTarget {
  readonly title: string;
  readonly items: readonly PdfOutlineNode[];
}

export interface OpenedPdf {
  readonly ok: true;
  readonly handle: string;
  readonly pages: number;
  readonly bytes: number;
  readonly mtime: number;
}

export const DECODED_PDF_VERBS = Object.freeze(['page', 'render', 'text', 'links', 'outline', 'meta'] as const);
export type DecodedPdfVerb = (typeof DECODED_PDF_VERBS)[number];

export interface DecodedPdfAnswer {
  readonly ok: true;
  readonly facts: UtilityFacts;
  /** Of "text", "links" and "outline". */
  readonly data?: readonly PdfTextItem[] | readonly PdfLink[] | readonly PdfOutlineNode[];
  /** Of "render": RGBA rows. */
  readonly bytes?: Uint8Array;
}

/** Names a staged source, a kept result, an open document or a print. */
export function isDecoderToken(value: unknown): value is string {
  return typeof value === 'string' && /^[0-9a-f]{32}$/.test(value);
}

/** A web or mail address in printable ASCII, with no credentials that could pass for its host. */
export function isSafePdfUrl(value: unknown): value is string {
  return (
    typeof value === 'string' &&
    value.length <= PLUGIN_DECODER_PDF_LIMITS.maxUrlLength &&
    /^[!-~]+$/.test(value) &&
    /^(?:https?:\/\/[^/\\?#@]+(?:$|[/?#])|mailto:.)/i.test(value)
  );
}
