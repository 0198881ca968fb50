const isLineBreak = (unit: string): boolean => unit === '\n' || unit === '\r';

/** The index behind a text that begins with the quote at `start`; the end of the input when it never closes. */
function textEnd(source: string, start: number): number {
  let index = start + 1;
  while (index < source.length && source[index] !== '"') index += source[index] === '\\' ? 2 : 1;
  return Math.min(index + 1, source.length);
}

/** The index behind the comment at `start`, or `start` when none begins there. */
function commentEnd(source: string, start: number): number {
  if (source[start] !== '/') return start;
  if (source[start + 1] === '/') {
    let index = start + 2;
    while (index < source.length && !isLineBreak(source[index]!)) index += 1;
    return index;
  }
  if (source[start + 1] !== '*') return start;
  const close = source.indexOf('*/', start + 2);
  return close === -1 ? source.length : close + 2;
}

/** The index behind the comma at `start`, or `start` when there is none or something follows it. */
function trailingCommaEnd(source: string, start: number): number {
  if (source[start] !== ',') return start;
  let next = start + 1;
  while (next < source.length && /\s/.test(source[next]!)) next += 1;
  return source[next] === '}' || source[next] === ']' ? start + 1 : start;
}

/** Blanks what `endOf` finds outside of texts. */
function blank(source: string, endOf: (source: string, start: number) => number): string {
  const parts: string[] = [];
  let copied = 0;
  let index = 0;
  while (index < source.length) {
    if (source[index] === '"') {
      index = textEnd(source, index);
      continue;
    }
    const end = endOf(source, index);
    if (end === index) {
      index += 1;
      continue;
    }
    parts.push(source.slice(copied, index), source.slice(index, end).replace(/[^\r\n]/g, ' '));
    copied = end;
    index = end;
  }
  return parts.join('') + source.slice(copied);
}

/**
 * Blanks comments, a leading byte-order mark and commas before a closing bracket. Length and line
 * breaks stay, so that a parser's offsets point into the text that the person wrote.
 */
export function stripJsonComments(text: string): string {
  const source = text.startsWith('\uFEFF') ? ` ${text.slice(1)}` : text;
  return blank(blank(source, commentEnd), trailingCommaEnd);
}

/** Reads JSON that people write: with comments and trailing commas. Throws the parser's own error. */
export function parseJsonWithComments(text: string): unknown {
  return JSON.parse(stripJsonComments(text));
}
