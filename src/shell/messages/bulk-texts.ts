import { isUtf8 } from 'node:buffer';
import { BulkText } from '#contracts/shared/shell/index.ts';
import { announcePieces } from '../wire/frames.ts';
import type { Batch, TextStore } from '../wire/link.ts';
import { PIECE_BYTES, PIECES_A_RECEIPT, PIECES_AHEAD } from '../wire/limits.ts';

/** What the cuts between characters may leave of a text: too little for a piece of its own. */
const CRUMB_BYTES = 64;

/** Long texts in the host: never one string, always their UTF-8 pieces. */
export const bulkTexts: TextStore = {
  isText: (value) => value instanceof BulkText,
  whole: (text) => Buffer.concat((text as BulkText).pieces).toString(),
  *pieces(text, number) {
    const next: Uint8Array<ArrayBuffer>[] = [];
    const batch = (isConfirmed: boolean): Batch => {
      const pieces = next.splice(0, PIECES_A_RECEIPT);
      return { pieces, announcement: announcePieces({ text: number, count: pieces.length, isConfirmed }) };
    };
    for (const piece of cut(text as BulkText)) {
      next.push(piece);
      if (next.length > PIECES_AHEAD) yield batch(true);
    }
    // Nothing waits for the last ones to arrive.
    while (next.length > 0) yield batch(false);
  },
  collect() {
    const pieces: Uint8Array[] = [];
    return {
      add: (piece) => pieces.push(typeof piece === 'string' ? Buffer.from(piece) : piece),
      finish: () => new BulkText(pieces),
    };
  },
};

function* cut(text: BulkText): Generator<Uint8Array<ArrayBuffer>, void> {
  for (const given of text.pieces) {
    // A page closes its connection over bytes that are no text, so those become replacement characters here.
    const piece = isUtf8(given) ? given : Buffer.from(Buffer.from(given).toString());
    for (let from = 0, to = 0; from < piece.byteLength; from = to) {
      to =
        piece.byteLength - from < PIECE_BYTES + CRUMB_BYTES
          ? piece.byteLength
          : endOfCharacter(piece, from + PIECE_BYTES);
      yield piece.subarray(from, to) as Uint8Array<ArrayBuffer>;
    }
  }
}

/** The last place, at most `end`, that lies between two characters. */
function endOfCharacter(piece: Uint8Array, end: number): number {
  let at = end;
  while (at < piece.byteLength && ((piece[at] as number) & 0xc0) === 0x80) at--;
  return Math.min(at, piece.byteLength);
}
