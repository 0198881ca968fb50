/** No compiler's message or server's address needs more, and every pattern reads the whole line. */
export const MAX_SCANNED_LINE_CHARS = 4096;

/** Titles and links, colours and movements, and the short sequences; each also where the line was cut inside it. */
// oxlint-disable-next-line no-control-regex
const ESCAPE_SEQUENCE = /\x1b(?:[\]PX^_][^\x07\x1b]*(?:\x07|\x1b\\)?|\[[0-?]*[ -/]*[@-~]?|[ -/]*[0-~]?)/g;

/** Cuts what a program writes into plain lines for patterns to read. To keep output for people, normalize it instead. */
export class BoundedLineReader {
  readonly #maxLineChars: number;
  #partial = '';
  #pendingCarriageReturn = false;

  constructor(maxLineChars = MAX_SCANNED_LINE_CHARS) {
    this.#maxLineChars = maxLineChars;
  }

  /** The lines that this piece completes. A carriage return ends one as a line feed does, and both together one. */
  push(chunk: string): string[] {
    if (chunk === '') return [];
    const text = this.#pendingCarriageReturn && chunk.startsWith('\n') ? chunk.slice(1) : chunk;
    this.#pendingCarriageReturn = chunk.endsWith('\r');
    const lines = (this.#partial + text).split(/\r\n?|\n/).map((line) => line.slice(0, this.#maxLineChars));
    this.#partial = lines.pop() ?? '';
    return lines.map(stripEscapeSequences);
  }

  /** The last line of a program that ended without ending it. */
  flush(): string[] {
    this.#pendingCarriageReturn = false;
    return this.#partial === '' ? [] : this.push('\n');
  }
}

export function stripEscapeSequences(line: string): string {
  return line.includes('\x1b') ? line.replace(ESCAPE_SEQUENCE, '') : line;
}
