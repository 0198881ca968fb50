import type { FileTextForm } from '#contracts/shared/files/file-records.ts';

import { BYTE_ORDER_MARKS, cutCharacterLength, startsWith } from './detect-encoding.ts';
import { PieceDecoder } from './piece-decoder.ts';

/**
 * Turns a file that comes in chunks into UTF-8 pieces, none of which ends inside a character: the form in which texts
 * travel to a window. A file that is UTF-8 itself is cut but not copied.
 */
export class Utf8Pieces {
  readonly #decoder: PieceDecoder | null;
  readonly #mark: Uint8Array | undefined;
  /** The beginning of a character whose rest comes with the next chunk. */
  #cut: Uint8Array = new Uint8Array();
  #atStart = true;

  constructor({ encoding, lossy }: Pick<FileTextForm, 'encoding' | 'lossy'>) {
    const keepsBytes = !lossy && (encoding === 'utf8' || encoding === 'utf8bom');
    this.#decoder = keepsBytes ? null : new PieceDecoder(encoding, 'lenient');
    this.#mark = BYTE_ORDER_MARKS[encoding];
  }

  /** The chunk's pieces, which share its memory. */
  *add(chunk: Uint8Array): Generator<Uint8Array, void> {
    if (this.#decoder !== null) {
      for (const piece of this.#decoder.decode(chunk)) yield Buffer.from(piece, 'utf8');
      return;
    }
    const start = this.#atStart && this.#mark !== undefined && startsWith(chunk, this.#mark) ? this.#mark.length : 0;
    this.#atStart = false;
    let bytes = chunk.subarray(start);

    if (this.#cut.length > 0) bytes = Buffer.concat([this.#cut, bytes]);
    const whole = bytes.length - cutCharacterLength(bytes);
    // A copy, since the chunk's memory may serve the next one too.
    this.#cut = Uint8Array.from(bytes.subarray(whole));
    if (whole > 0) yield bytes.subarray(0, whole);
  }

  *finish(): Generator<Uint8Array, void> {
    const rest = this.#decoder?.finish() ?? '';
    if (rest !== '') yield Buffer.from(rest, 'utf8');
  }
}
