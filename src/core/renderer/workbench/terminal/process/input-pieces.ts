import { MAX_PTY_WRITE_CHARS } from '#contracts/shared/channels/terminal.ts';

/** Cuts input into pieces that fit into one write each, never between the halves of a character. */
export function* inputPieces(text: string, most = MAX_PTY_WRITE_CHARS): Generator<string, void> {
  for (let start = 0; start < text.length;) {
    let end = Math.min(start + most, text.length);
    // A code point that begins on the last unit and does not fit there takes two units.
    if (end < text.length && text.codePointAt(end - 1)! > 0xff_ff) end -= 1;
    yield text.slice(start, end);
    start = end;
  }
}
