import type { FileEncoding } from '#contracts/shared/files/encodings.ts';

import { DECODER_LABELS } from './code-pages.ts';
import { BYTE_ORDER_MARKS, startsWith } from './detect-encoding.ts';
import { TEXT_PIECE_BYTES } from './limits.ts';

/** Decodes a file that comes in chunks. A byte-order mark that belongs to the encoding is no part of the text. */
export class PieceDecoder {
  readonly #decoder: TextDecoder;
  readonly #mark: Uint8Array | undefined;
  #atStart = true;

  /** A strict decoder throws at the first byte that has no meaning in the encoding. */
  constructor(encoding: FileEncoding, sort: 'strict' | 'lenient') {
    this.#decoder = new TextDecoder(DECODER_LABELS[encoding], { fatal: sort === 'strict', ignoreBOM: true });
    this.#mark = BYTE_ORDER_MARKS[encoding];
  }

  *decode(chunk: Uint8Array): Generator<string, void> {
    let at = this.#atStart && this.#mark !== undefined && startsWith(chunk, this.#mark) ? this.#mark.length : 0;
    if (chunk.length > 0) this.#atStart = false;
    for (; at < chunk.length; at += TEXT_PIECE_BYTES) {
      yield this.#decoder.decode(chunk.subarray(at, at + TEXT_PIECE_BYTES), { stream: true });
    }
  }

  /** What a character cut by the end of the file stands for. */
  finish(): string {
    return this.#decoder.decode();
  }
}
