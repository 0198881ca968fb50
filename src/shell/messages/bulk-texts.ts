import { isUtf8 } from 'node:buffer';
import { BulkText } from '#contracts/shared/shell/index.ts';
import { announcePiece } from '../wire/frames.ts';
import type { TextStore } from '../wire/link.ts';
import { PIECE_BYTES } from '../wire/limits.ts';

/** Long texts in the host: never one string, always their UTF-8 pieces. */
export const bulkTexts: TextStore = {
  isText: (value) => value instanceof BulkText,
  whole: (text) => Buffer.concat((text as BulkText).pieces).toString(),
  *pieces(text, number) {
    const announcement = announcePiece(number);
    for (const piece of readable(text as BulkText)) {
      for (let from = 0, to = 0; from < piece.byteLength; from = to) {
        to = endOfCharacter(piece, from + PIECE_BYTES);
        yield { announcement, bytes: piece.subarray(from, to) as Uint8Array<ArrayBuffer> };
      }
    }
  },
  collect() {
    const pieces: Uint8Array[] = [];
    return {
      add: (piece) => pieces.push(typeof piece === 'string' ? Buffer.from(piece) : piece),
      finish: () => new BulkText(pieces),
    };
  },
};

/** A page closes its connection over bytes that are no text, so those become replacement characters here. */
function* readable(text: BulkText): Generator<Uint8Array, void> {
  for (const piece of text.pieces) yield isUtf8(piece) ? piece : Buffer.from(Buffer.from(piece).toString());
}

/** The last place, at most `end`, that lies between two characters. */
function endOfCharacter(piece: Uint8Array, end: number): number {
  let at = end;
  while (at < piece.byteLength && ((piece[at] as number) & 0xc0) === 0x80) at--;
  return Math.min(at, piece.byteLength);
}
