import { MAX_HEADER_BYTES, PROTOCOL_FRAME_BYTES } from './limits.ts';

/** The content of one message, in the pieces in which it came. */
export interface ProtocolFrame {
  readonly chunks: readonly Uint8Array[];
  readonly bytes: number;
}

const HEADER_END = '\r\n\r\n';

/** A message as it goes to a language server or a debug adapter. */
export function encodeLspMessage(message: unknown): Buffer {
  const content = JSON.stringify(message);
  return Buffer.from(`Content-Length: ${Buffer.byteLength(content)}${HEADER_END}${content}`);
}

/** Parses a frame on the calling thread. Bytes that are no UTF-8 become replacement characters. */
export function decodeProtocolJson({ chunks, bytes }: ProtocolFrame): unknown {
  return JSON.parse(Buffer.concat(chunks, bytes).toString('utf8'));
}

/** Cuts a byte stream into Content-Length frames. After an error nothing further can be read from it. */
export class ContentLengthFrames {
  readonly #label: string;
  readonly #allocate: (size: number) => Uint8Array;
  #chunks: Uint8Array[] = [];
  #buffered = 0;
  /** The header that was read and whose content is still to come. */
  #header: { readonly bytes: number; readonly contentBytes: number } | null = null;

  /** The label names the stream in errors. */
  constructor(label: 'LSP' | 'DAP', allocate: (size: number) => Uint8Array = Buffer.allocUnsafe) {
    this.#label = label;
    this.#allocate = allocate;
  }

  get pendingBytes(): number {
    return this.#buffered + (this.#header?.bytes ?? 0);
  }

  append(bytes: Uint8Array): void {
    if (bytes.length === 0) return;
    this.#chunks.push(bytes);
    this.#buffered += bytes.length;
  }

  next(): ProtocolFrame | undefined {
    this.#header ??= this.#readHeader();
    if (this.#header === null || this.#buffered < this.#header.contentBytes) return undefined;
    const bytes = this.#header.contentBytes;
    this.#header = null;
    return { chunks: this.#take(bytes), bytes };
  }

  clear(): void {
    this.#chunks = [];
    this.#buffered = 0;
    this.#header = null;
  }

  #readHeader(): { bytes: number; contentBytes: number } | null {
    const front = this.#front(MAX_HEADER_BYTES);
    const end = front.indexOf(HEADER_END);
    if (end < 0) {
      if (front.length < MAX_HEADER_BYTES) return null;
      throw new Error(`${this.#label} header is longer than ${MAX_HEADER_BYTES} bytes`);
    }
    const contentBytes = this.#contentLength(front.toString('latin1', 0, end));
    this.#take(end + HEADER_END.length);
    return { bytes: end + HEADER_END.length, contentBytes };
  }

  #contentLength(header: string): number {
    const lengths = header.split(/\r?\n/).flatMap((line) => /^content-length:(.*)$/i.exec(line)?.[1]?.trim() ?? []);
    if (lengths.length !== 1 || !/^\d+$/.test(lengths[0]!))
      throw new Error(`${this.#label} header must hold one valid Content-Length`);
    const length = Number(lengths[0]);
    if (length > PROTOCOL_FRAME_BYTES)
      throw new Error(`${this.#label} message is larger than ${PROTOCOL_FRAME_BYTES} bytes`);
    return length;
  }

  /** The first buffered bytes in one piece; they stay buffered. */
  #front(maxBytes: number): Buffer {
    const size = Math.min(maxBytes, this.#buffered);
    let front = this.#chunks[0] ?? new Uint8Array();
    if (front.length < size) {
      front = this.#allocate(size);
      for (let index = 0, offset = 0; offset < size; offset += this.#chunks[index++]!.length)
        front.set(this.#chunks[index]!.subarray(0, size - offset), offset);
    }
    return Buffer.from(front.buffer, front.byteOffset, size);
  }

  #take(bytes: number): Uint8Array[] {
    let whole = 0;
    let rest = bytes;
    while (rest > 0 && this.#chunks[whole]!.length <= rest) rest -= this.#chunks[whole++]!.length;
    const taken = this.#chunks.splice(0, whole);
    if (rest > 0) {
      const shared = this.#chunks[0]!;
      taken.push(shared.subarray(0, rest));
      this.#chunks[0] = shared.subarray(rest);
    }
    this.#buffered -= bytes;
    return taken;
  }
}
