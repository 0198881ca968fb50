/**
 * What travels over the connection. Messages are JSON, with their byte arrays behind it in a binary frame
 * when they have any. Pieces of long texts go as bytes to the host, which keeps them so, and as text to
 * the page, which then needs no decoder. No frame costs more fresh memory than it must: that is what
 * makes large texts slow.
 */
export type Frame = string | Uint8Array<ArrayBuffer>;

/** Binary frames begin with their kind in one byte and a number in four. */
export const HEAD_BYTES = 5;
export const MESSAGE = 1;
export const PIECE = 2;
export const RECEIPT = 3;

/** JSON never begins with this letter, nor does a binary frame of the kinds above. */
const TEXT_PIECE = 'T';
const HEAD_END = ':';

export function writeHead(frame: Uint8Array, kind: number, number: number): void {
  const view = new DataView(frame.buffer, frame.byteOffset, HEAD_BYTES);
  view.setUint8(0, kind);
  view.setUint32(1, number);
}

export function readHead(frame: Uint8Array): { readonly kind: number; readonly number: number } {
  const view = new DataView(frame.buffer, frame.byteOffset, HEAD_BYTES);
  return { kind: view.getUint8(0), number: view.getUint32(1) };
}

export function binaryFrame(kind: number, number: number, parts: readonly Uint8Array[]): Uint8Array<ArrayBuffer> {
  const length = parts.reduce((sum, part) => sum + part.byteLength, HEAD_BYTES);
  const frame = new Uint8Array(length);
  writeHead(frame, kind, number);
  let at = HEAD_BYTES;
  for (const part of parts) {
    frame.set(part, at);
    at += part.byteLength;
  }
  return frame;
}

/** The beginning of a piece that goes as text. */
export function textPieceHead(number: number): string {
  return `${TEXT_PIECE}${number}${HEAD_END}`;
}

/** Whether bytes are a text piece, to be sent as text. */
export function isTextPiece(frame: Uint8Array): boolean {
  return frame[0] === TEXT_PIECE.charCodeAt(0);
}

export function readTextPiece(frame: string): { readonly number: number; readonly text: string } | null {
  if (!frame.startsWith(TEXT_PIECE)) return null;
  const end = frame.indexOf(HEAD_END);
  return { number: Number(frame.slice(1, end)), text: frame.slice(end + 1) };
}

/** Copies, so that no value keeps the whole frame alive. */
export function splitBytes(frame: Uint8Array, start: number, lengths: readonly number[]): Uint8Array[] {
  let at = start;
  return lengths.map((length) => {
    const part = new Uint8Array(frame.subarray(at, at + length));
    at += length;
    return part;
  });
}
