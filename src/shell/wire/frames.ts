/**
 * What travels over the connection. Messages are JSON, with their byte arrays behind it in a binary frame
 * when they have any. Pieces of long texts go as bytes to the host, which keeps them so. To the page they
 * go as text, some of them behind one frame that announces them: the browser then hands them on without a
 * copy. It is fresh memory that makes large texts slow.
 */
export type Frame = string | Uint8Array<ArrayBuffer>;

/** Binary frames begin with their kind in one byte and a number in four. */
export const HEAD_BYTES = 5;
export const MESSAGE = 1;
export const PIECE = 2;
export const RECEIPT = 3;
/** A socket's first frame: how many frames of the stream lie before its next one. */
export const BEGIN = 4;
/** How many frames of the stream have arrived. */
export const ARRIVED = 5;
/** Frames of a port, whose number they have: a piece of a message, the ports that go with it, and its last piece. */
export const PORT_PART = 6;
export const PORT_ALONG = 7;
export const PORT_LAST = 8;
/** How many further bytes of the port have arrived. */
export const PORT_RECEIPT = 9;
export const PORT_CLOSED = 10;

/** JSON never begins with this letter. */
const ANNOUNCEMENT = 'T';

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

/** A frame with a count that may outgrow the head's number. */
export function countFrame(kind: number, count: number): Uint8Array<ArrayBuffer> {
  return binaryFrame(kind, count % 2 ** 32, [Uint8Array.of(Math.floor(count / 2 ** 32))]);
}

export function readCount(frame: Uint8Array): number {
  return readHead(frame).number + (frame[HEAD_BYTES] ?? 0) * 2 ** 32;
}

/** Says that the next frames, `count` of them, are nothing but pieces of this text. */
export interface Announcement {
  readonly text: number;
  readonly count: number;
  /** Whether the sender waits for a receipt of them. */
  readonly isConfirmed: boolean;
}

export function announcePieces({ text, count, isConfirmed }: Announcement): string {
  return `${ANNOUNCEMENT}${text} ${count} ${isConfirmed ? 1 : 0}`;
}

export function readAnnouncement(frame: string): Announcement | null {
  if (!frame.startsWith(ANNOUNCEMENT)) return null;
  const [text, count, confirmed] = frame.slice(1).split(' ').map(Number) as [number, number, number];
  return { text, count, isConfirmed: confirmed === 1 };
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
