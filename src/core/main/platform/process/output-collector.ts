/** Keeps the beginning of a stream, up to a number of bytes and never half a UTF-8 character. */
export class OutputCollector {
  readonly #maxBytes: number;
  readonly #chunks: Uint8Array[] = [];
  #length = 0;

  constructor(maxBytes: number) {
    this.#maxBytes = maxBytes;
  }

  /** Answers whether all of the chunk was kept. */
  add(chunk: Uint8Array): boolean {
    const room = this.#maxBytes - this.#length;
    const kept = chunk.length <= room ? chunk : chunk.subarray(0, characterStart(chunk, room));
    if (kept.length > 0) this.#chunks.push(kept);
    this.#length += kept.length;
    return kept.length === chunk.length;
  }

  bytes(): Uint8Array {
    return Buffer.concat(this.#chunks, this.#length);
  }
}

/** The end of the last whole character before an offset; the offset itself outside UTF-8. */
function characterStart(bytes: Uint8Array, offset: number): number {
  let start = offset;
  while (start > 0 && offset - start < 4 && isContinuation(bytes[start])) start -= 1;
  return isContinuation(bytes[start]) ? offset : start;
}

function isContinuation(byte: number | undefined): boolean {
  return byte !== undefined && (byte & 0xc0) === 0x80;
}
