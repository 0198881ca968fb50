import { isUtf8 } from 'node:buffer';
import { BulkText } from '#contracts/shared/shell/index.ts';
import { announcePieces } from '../wire/frames.ts';
import type { TextStore } from '../wire/link.ts';
import { PIECE_BYTES, PIECES_A_RECEIPT } from '../wire/limits.ts';

/** Long texts in the host: never one string, always their UTF-8 pieces. */
export const bulkTexts: TextStore = {
  isText: (value) => value instanceof BulkText,
  whole: (text) => Buffer.concat((text as BulkText).pieces).toString(),
  *pieces(text, number) {
    let pieces: Uint8Array<ArrayBuffer>[] = [];
    const batch = () => ({ pieces, announcement: announcePieces({ text: number, count: pieces.length }) });
    for (const piece of cut(text as BulkText)) {
      pieces.push(piece);
      if (pieces.length < PIECES_A_RECEIPT) continue;
      yield batch();
      pieces = [];
    }
    if (pieces.length > 0) yield batch();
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
      to = endOfCharacter(piece, from + PIECE_BYTES);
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
