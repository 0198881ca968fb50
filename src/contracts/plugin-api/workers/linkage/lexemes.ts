/** The pieces of JavaScript that the linkage scan steps over whole. Each takes the index at which its piece begins. */

const BACKSLASH = 0x5c;
const ESCAPE = /\\u(?:\{([0-9a-fA-F]{1,6})\}|([0-9a-fA-F]{4}))/y;
const IDENTIFIER_PART = /[\p{ID_Continue}$\u200c\u200d]/uy;
/** JavaScript also takes an escape that is padded with zeros, though never in a keyword. */
const PADDED_ESCAPE = /\\u\{[0-9a-fA-F]+\}/y;
const NUMBER = /0[xXoObB][0-9a-fA-F_]*n?|(?:[0-9][0-9_]*\.?|\.)[0-9_]*(?:[eE][+-]?[0-9_]+)?n?/y;
const REST_OF_LINE = /.*/y;

export const LINE_BREAK = /[\n\r\u2028\u2029]/;

/** Where a sticky pattern that matches at `start` ends; `start` when it does not. */
function endOf(pattern: RegExp, source: string, start: number): number {
  pattern.lastIndex = start;
  return pattern.test(source) ? pattern.lastIndex : start;
}

export function unicodeEscape(source: string, index: number): { readonly text: string; readonly next: number } | null {
  ESCAPE.lastIndex = index;
  const [, braced, plain] = ESCAPE.exec(source) ?? [];
  const point = Number.parseInt(braced ?? plain ?? '', 16);
  return point <= 0x10ffff ? { text: String.fromCodePoint(point), next: ESCAPE.lastIndex } : null;
}

/** How many units the character at the index takes when it can continue an identifier, else 0. */
export function identifierPart(source: string, index: number): number {
  const unit = source.charCodeAt(index);
  if (unit >= 0x80) return endOf(IDENTIFIER_PART, source, index) - index;
  const letter = unit | 0x20;
  return (letter >= 0x61 && letter <= 0x7a) || (unit >= 0x30 && unit <= 0x39) || unit === 0x5f || unit === 0x24 ? 1 : 0;
}

function skipIdentifierParts(source: string, start: number): number {
  let next = start;
  for (let width = identifierPart(source, next); width > 0; width = identifierPart(source, next)) next += width;
  return next;
}

/** The name with its escapes decoded. Where no identifier begins, `next` is `start`. */
export function readIdentifier(source: string, start: number): { readonly name: string; readonly next: number } {
  let name = '';
  for (let from = start; ;) {
    const next = skipIdentifierParts(source, from);
    name += source.slice(from, next);
    if (source.charCodeAt(next) !== BACKSLASH) return { name, next };
    const escape = unicodeEscape(source, next);
    from = escape?.next ?? endOf(PADDED_ESCAPE, source, next);
    if (from === next) return { name, next };
    name += escape?.text ?? source.slice(next, from);
  }
}

export function skipNumber(source: string, start: number): number {
  return endOf(NUMBER, source, start);
}

/** To the next line break, of which JavaScript has four. */
export function skipLine(source: string, start: number): number {
  return endOf(REST_OF_LINE, source, start);
}

/** How far a literal was read, and whether its end was there. */
export interface Literal {
  readonly next: number;
  readonly closed: boolean;
}

export function skipString(source: string, start: number): Literal {
  const quote = source[start];
  let at = start + 1;
  for (; at < source.length && source[at] !== '\n' && source[at] !== '\r'; at += 1) {
    if (source[at] === quote) return { next: at + 1, closed: true };
    if (source[at] === '\\') at += source.startsWith('\r\n', at + 1) ? 2 : 1;
  }
  return { next: at, closed: false };
}

/** One that is not closed on its line is no literal. */
export function skipRegex(source: string, start: number): Literal {
  let inClass = false;
  let at = start + 1;
  for (; at < source.length && source[at] !== '\n' && source[at] !== '\r'; at += 1) {
    const char = source[at];
    if (char === '/' && !inClass) return { next: skipIdentifierParts(source, at + 1), closed: true };
    if (char === '\\') at += 1;
    else if (char === '[' || char === ']') inClass = char === '[';
  }
  return { next: at, closed: false };
}

/** The text of a template, from its backtick or from the brace that ends an embedded expression, to the next of either. */
export function scanTemplate(source: string, start: number): { readonly next: number; readonly embeds: boolean } {
  for (let at = start + 1; at < source.length; at += 1) {
    const char = source[at];
    if (char === '`') return { next: at + 1, embeds: false };
    if (char === '$' && source[at + 1] === '{') return { next: at + 2, embeds: true };
    if (char === '\\') at += 1;
  }
  return { next: source.length, embeds: false };
}
