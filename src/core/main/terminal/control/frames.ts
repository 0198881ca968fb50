import { MAX_TERMINAL_CONTROL_FRAME_BYTES } from './limits.ts';

export const FRAME_HEADER_BYTES = 4;

type DecodeFault =
  | 'invalid_length'
  | 'frame_too_large'
  | 'invalid_utf8'
  | 'invalid_json'
  | 'truncated_frame'
  | 'decoder_failed';

export class TerminalControlDecodeError extends Error {
  override readonly name = 'TerminalControlDecodeError';
  readonly code: DecodeFault;

  constructor(code: DecodeFault) {
    super(code);
    this.code = code;
  }
}

/** A body behind its length, as four bytes with the highest first. */
export function framed(body: Uint8Array): Buffer {
  const header = Buffer.alloc(FRAME_HEADER_BYTES);
  header.writeUInt32BE(body.length);
  return Buffer.concat([header, body]);
}

function lengthFault(length: number): DecodeFault | null {
  if (length === 0) return 'invalid_length';
  return length > MAX_TERMINAL_CONTROL_FRAME_BYTES ? 'frame_too_large' : null;
}

export function encodeTerminalControlFrame(value: unknown): Buffer {
  const body = Buffer.from((JSON.stringify(value) as string | undefined) ?? '');
  const fault = lengthFault(body.length);
  if (fault) throw new TerminalControlDecodeError(fault);
  return framed(body);
}

/** Reads the frames of one connection. It holds one frame at most, and its first failure is final. */
export class TerminalControlFrameDecoder {
  readonly #header = Buffer.alloc(FRAME_HEADER_BYTES);
  readonly #utf8 = new TextDecoder('utf-8', { fatal: true });
  /** The header, or the body that it announced. */
  #part = this.#header;
  #filled = 0;
  #failed = false;

  /** The values of the frames that these bytes complete. */
  push(chunk: Uint8Array): unknown[] {
    if (this.#failed) this.#fail('decoder_failed');
    const values: unknown[] = [];
    for (let at = 0; at < chunk.length;) {
      const piece = chunk.subarray(at, at + this.#part.length - this.#filled);
      this.#part.set(piece, this.#filled);
      this.#filled += piece.length;
      at += piece.length;
      if (this.#filled < this.#part.length) break;
      this.#filled = 0;
      if (this.#part === this.#header) {
        const length = this.#header.readUInt32BE();
        const fault = lengthFault(length);
        if (fault) this.#fail(fault);
        this.#part = Buffer.alloc(length);
      } else {
        values.push(this.#parse(this.#part));
        this.#part = this.#header;
      }
    }
    return values;
  }

  end(): void {
    if (this.#failed) this.#fail('decoder_failed');
    if (this.#filled > 0 || this.#part !== this.#header) this.#fail('truncated_frame');
  }

  #parse(body: Uint8Array): unknown {
    let fault: DecodeFault = 'invalid_utf8';
    try {
      const text = this.#utf8.decode(body);
      fault = 'invalid_json';
      return JSON.parse(text);
    } catch {
      return this.#fail(fault);
    }
  }

  #fail(code: DecodeFault): never {
    this.#failed = true;
    this.#part = this.#header;
    throw new TerminalControlDecodeError(code);
  }
}
