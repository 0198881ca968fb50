/**
 * A long text on its way between a page and the host, kept as the pieces of its UTF-8 form so that
 * nobody holds the event loop over it: check, digest, encode and write it piece by piece.
 * No piece ends inside a character. The page itself sends and receives ordinary strings.
 */
export class BulkText {
  readonly pieces: readonly Uint8Array[];
  readonly byteLength: number;

  constructor(pieces: readonly Uint8Array[]) {
    this.pieces = pieces;
    this.byteLength = pieces.reduce((sum, piece) => sum + piece.byteLength, 0);
  }
}
