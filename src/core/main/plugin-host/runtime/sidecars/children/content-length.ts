/*
 * Cuts a byte stream into frames by turns: a header block is gathered until its blank line, then a
 * body of the length it gave, whose text goes to `accept`. Frames may be split or joined in any
 * way across chunks. The first bad input disposes the reader and calls `refuse` once.
 */
import { PLUGIN_NATIVE_CHILD_LIMITS as LIMITS } from '#contracts/plugin-api/native/children.ts';

const HEADER_END = '\r\n\r\n';
const strict = new TextDecoder('utf-8', { fatal: true });

/**
 * A second length header, a zero or a missing blank after the colon is refused. With no match the
 * length is NaN, which fails the comparison.
 */
function lengthOf(header: string): number | null {
  const [line, ...others] = header.split('\r\n').filter((one) => /^content-length:/i.test(one));
  const length = Number(/^content-length: ([1-9]\d*)$/i.exec(line ?? '')?.[1]);
  return others.length === 0 && length <= LIMITS.frameBytes ? length : null;
}

/** Reads frames behind a Content-Length header, never holding more than one header block or one body. */
export function createNativeChildContentLengthReader(accept: (text: string) => void, refuse: () => void) {
  let header = '';
  let body: Buffer | null = null;
  let filled = 0;
  let isOver = false;

  function dispose(): void {
    isOver = true;
    header = '';
    body = null;
  }

  /** Both answer how many bytes they took, or null for bad input. */
  function readHeader(bytes: Buffer): number | null {
    const before = header.length;
    header += bytes.toString('latin1', 0, LIMITS.headerBytes - before);
    const end = header.indexOf(HEADER_END);
    if (end < 0) return header.length < LIMITS.headerBytes ? header.length - before : null;
    const length = lengthOf(header.slice(0, end));
    if (length === null) return null;
    [header, body, filled] = ['', Buffer.allocUnsafe(length), 0];
    // Counts only this chunk's share. If `Content-Le` came earlier, the end of `Content-Length: 5`
    // is at 17, so 17 + 4 - 10 = 11 bytes are taken and the body stays.
    return end + HEADER_END.length - before;
  }

  function readBody(bytes: Buffer, target: Buffer): number | null {
    const taken = bytes.copy(target, filled);
    filled += taken;
    if (filled < target.length) return taken;
    body = null;
    let text: string;
    try {
      text = strict.decode(target);
    } catch {
      return null;
    }
    accept(text);
    return taken;
  }

  function push(chunk: Uint8Array): void {
    let bytes = Buffer.from(chunk.buffer, chunk.byteOffset, chunk.byteLength);
    while (bytes.length > 0) {
      // `accept` may dispose the reader in the middle of a chunk; the rest is then dropped.
      if (isOver) return;
      const taken = body ? readBody(bytes, body) : readHeader(bytes);
      if (taken === null) {
        dispose();
        return refuse();
      }
      bytes = bytes.subarray(taken);
    }
  }

  return { push, dispose };
}
