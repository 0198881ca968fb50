import { type LongText, textStrings } from '#contracts/shared/channels/long-text.ts';
import { BASE64_PIECE_BYTES } from './bulk-limits.ts';

const BASE64_PIECE_LENGTH = (BASE64_PIECE_BYTES / 3) * 4;

/** The length of the base64 text of so many bytes. */
export function base64Length(bytes: number): number {
  return Math.ceil(bytes / 3) * 4;
}

/** The bytes of a long base64 text, piece by piece. It may be broken into lines. */
export function* base64Bytes(text: LongText): Generator<Uint8Array, void> {
  let rest = '';
  for (const part of textStrings(text)) {
    for (let at = 0; at < part.length; at += BASE64_PIECE_LENGTH) {
      const digits = rest + part.slice(at, at + BASE64_PIECE_LENGTH).replace(/[^\w+/=-]+/g, '');
      const whole = digits.length - (digits.length % 4);
      rest = digits.slice(whole);
      yield Buffer.from(digits.slice(0, whole), 'base64');
    }
  }
  if (rest !== '') yield Buffer.from(rest, 'base64');
}

/** Writes a file's chunks as one base64 text, without ever holding the host for long. */
export class Base64Writer {
  readonly #parts: string[] = [];
  #rest: Buffer = Buffer.alloc(0);

  add(chunk: Uint8Array): void {
    const bytes = this.#rest.length === 0 ? Buffer.from(chunk) : Buffer.concat([this.#rest, chunk]);
    const whole = bytes.length - (bytes.length % 3);
    this.#parts.push(bytes.toString('base64', 0, whole));
    this.#rest = bytes.subarray(whole);
  }

  finish(): string {
    this.#parts.push(this.#rest.toString('base64'));
    return this.#parts.join('');
  }
}
