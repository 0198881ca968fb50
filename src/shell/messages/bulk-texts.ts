import { BulkText } from '#contracts/shared/shell/index.ts';
import type { TextStore } from '../wire/link.ts';
import { PIECE_BYTES } from '../wire/limits.ts';

/** Long texts in the host: never one string, always their UTF-8 pieces. */
export const bulkTexts: TextStore = {
  isText: (value) => value instanceof BulkText,
  whole: (text) => Buffer.concat((text as BulkText).pieces).toString(),
  *pieces(text) {
    for (const piece of (text as BulkText).pieces) {
      for (let at = 0; at < piece.byteLength; at += PIECE_BYTES) yield piece.subarray(at, at + PIECE_BYTES);
    }
  },
  collect() {
    const pieces: Uint8Array[] = [];
    return { add: (piece) => pieces.push(new Uint8Array(piece)), finish: () => new BulkText(pieces) };
  },
};
