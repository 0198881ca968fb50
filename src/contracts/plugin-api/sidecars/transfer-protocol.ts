/**
 * How a sidecar moves the bytes of a transfer. The host writes a credit URL into the bound field of the payload, and
 * the sidecar sends its requests there, one at a time and without an `Origin` header:
 *
 * - Upload: `GET` with the two headers below answers the next bytes, and none at the end of the file.
 * - Download: `PUT` with the sequence header takes the next bytes and answers `{ total }`. At the end comes a `POST` of
 *   `{ sequence, bytes, digest }`: the number of chunks sent, and the length and the "sha256:…" of all bytes.
 *
 * Until the host knows the job of a declared upload it answers 425: ask again a moment later.
 *
 * Sequences count from 0. Only the last request may be repeated, unchanged. A refusal ends the transfer.
 *
 * The operation of a declared transfer answers a `SidecarTransferStatus` at once and goes on by itself. The host asks
 * for the status until it is final. A staged upload waits twice: with its `receipt`, before the first part, until the
 * host acknowledges it, and with its `commit`, after the last part, until the host permits it.
 */
import { utf8Length } from '../../shared/json/utf8.ts';
import { optional, shape, textLike, wholeNumber, type Tested } from '../workers/argument-primitives/shapes.ts';

export const TRANSFER_SEQUENCE_HEADER = 'vorn-transfer-sequence';
/** The most bytes that the answer may hold. */
export const TRANSFER_CREDIT_HEADER = 'vorn-transfer-credit';
/** Of one request. */
export const TRANSFER_CHUNK_MAX_BYTES = 1024 * 1024;

export const SIDECAR_TRANSFER_STATUSES = Object.freeze([
  'running',
  'cancelling',
  'done',
  'error',
  'cancelled',
] as const);

export interface SidecarTransferStatus {
  readonly id: string;
  readonly status: (typeof SIDECAR_TRANSFER_STATUSES)[number];
  readonly loaded?: number;
  /** The length of a download, as soon as it is known. */
  readonly total?: number;
  /** Of a final status that is not "done": nothing was committed remotely, and nothing is left there. */
  readonly cleanupConfirmed?: boolean;
  /** Of an upload that is done: what the plugin gets. */
  readonly result?: unknown;
  readonly receipt?: unknown;
  readonly commit?: unknown;
}

/** Counted as it is stored. */
export function textWithin(maxBytes: number) {
  return (value: unknown): value is string =>
    typeof value === 'string' && value !== '' && value.length <= maxBytes && utf8Length(value) <= maxBytes;
}

/** Exactly one multipart upload of a storage service. */
export const isRemoteStagingReceipt = shape({
  uploadId: textWithin(2048),
  /** The "sha256:…" of what identifies the source. */
  sourceIdentity: textLike(/^sha256:[0-9a-f]{64}$/, 71),
  connId: textWithin(256),
  bucket: textWithin(256),
  key: textWithin(4096),
});
export type RemoteStagingReceipt = Tested<typeof isRemoteStagingReceipt>;

/** What the commit will produce: the size and the multipart entity tag of the object. */
export const isRemoteStagingExpectation = shape({ bytes: wholeNumber(), etag: optional(textWithin(256)) });
export type RemoteStagingExpectation = Tested<typeof isRemoteStagingExpectation>;
