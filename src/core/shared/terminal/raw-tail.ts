const encoder = new TextEncoder();
const isHighSurrogate = (unit: number): boolean => unit >= 0xd8_00 && unit <= 0xdb_ff;

/** The last bytes of an endless output. */
export class RawTail {
  readonly #maxBytes: number;
  readonly #sliceUnits: number;
  #slices: Uint8Array[] = [];
  #kept = 0;
  #total = 0;

  /** The output is encoded in slices of so many UTF-16 units, so that a huge one never lies there twice. */
  constructor(maxBytes: number, sliceUnits: number) {
    this.#maxBytes = maxBytes;
    this.#sliceUnits = sliceUnits;
  }

  /** Bytes that were dropped from the front. */
  get dropped(): number {
    return Math.max(0, this.#total - this.#maxBytes);
  }

  push(text: string): void {
    for (let start = 0; start < text.length;) {
      let end = Math.min(text.length, start + this.#sliceUnits);
      if (end < text.length && isHighSurrogate(text.charCodeAt(end - 1))) end -= 1;
      this.#append(encoder.encode(text.slice(start, end)));
      start = end;
    }
  }

  bytes(): Uint8Array {
    const all = new Uint8Array(this.#kept);
    let at = 0;
    for (const slice of this.#slices) {
      all.set(slice, at);
      at += slice.length;
    }
    return all.slice(Math.max(0, this.#kept - this.#maxBytes));
  }

  #append(slice: Uint8Array): void {
    this.#slices.push(slice);
    this.#kept += slice.length;
    this.#total += slice.length;
    // Dropping whole slices now and then costs less than moving the tail with every one.
    if (this.#kept < 2 * this.#maxBytes) return;
    const tail = this.bytes();
    this.#slices = [tail];
    this.#kept = tail.length;
  }
}
