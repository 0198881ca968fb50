/** A file's line ending. Text in a page has line feeds only; the ending is part of the document's record. */
export type LineEnding = 'lf' | 'crlf';

/** Line breaks that tell a file's ending; more would only cost time. */
const SAMPLED_BREAKS = 10_000;

/** Turns every line break into the given one. A carriage return without a line feed is text and stays. */
export function normalizeEol(text: string, eol: LineEnding): string {
  if (eol === 'crlf') return text.includes('\n') ? text.replaceAll(/\r?\n/g, '\r\n') : text;
  return text.includes('\r\n') ? text.replaceAll('\r\n', '\n') : text;
}

/** The commoner line ending of a text, "lf" when neither is. */
export function detectEol(text: string): LineEnding {
  let balance = 0;
  let at = text.indexOf('\n');
  for (let count = 0; at >= 0 && count < SAMPLED_BREAKS; count++, at = text.indexOf('\n', at + 1)) {
    balance += text[at - 1] === '\r' ? 1 : -1;
  }
  return balance > 0 ? 'crlf' : 'lf';
}

/** A file's text as an editor shows it: with line feeds only, and without a byte-order mark. */
export function editorText(text: string): string {
  return normalizeEol(text.replace(/^\uFEFF/, ''), 'lf');
}
