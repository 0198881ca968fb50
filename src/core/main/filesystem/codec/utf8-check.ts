import { isUtf8 } from 'node:buffer';

import { characterLength, cutCharacterLength } from './detect-encoding.ts';

/** Tells whether a file that comes in chunks is UTF-8. Several times quicker than to decode it. */
export class Utf8Check {
  /** The beginning of a character whose rest comes with the next chunk. */
  #cut: Uint8Array = new Uint8Array();

  accepts(chunk: Uint8Array): boolean {
    const missing = this.#cut.length > 0 ? characterLength(this.#cut[0] ?? 0) - this.#cut.length : 0;
    const joint = Buffer.concat([this.#cut, chunk.subarray(0, missing)]);
    const rest = chunk.subarray(missing);
    const whole = rest.length - cutCharacterLength(rest);
    // A copy, since the chunk's memory may serve the next one too.
    this.#cut = chunk.length < missing ? joint : Uint8Array.from(rest.subarray(whole));
    return (chunk.length < missing || isUtf8(joint)) && isUtf8(rest.subarray(0, whole));
  }

  /** Whether the file did not end inside a character. */
  finish(): boolean {
    return this.#cut.length === 0;
  }
}
