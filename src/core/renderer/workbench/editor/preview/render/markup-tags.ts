const VOID_ELEMENTS: ReadonlySet<string> = new Set(
  'area base br col embed hr img input link meta source track wbr'.split(' '),
);

export interface Tag {
  readonly start: number;
  /** Where the text after the tag starts. */
  readonly end: number;
  readonly name: string;
  readonly kind: 'opening' | 'closing' | 'void';
}

/** The tags of markup that a parser wrote: every sign that is none is written as a reference. */
export function* tagsOf(markup: string): Generator<Tag, void> {
  for (let start = markup.indexOf('<'); start >= 0;) {
    const close = markup.indexOf('>', start);
    const end = close < 0 ? markup.length : close + 1;
    const isClosing = markup[start + 1] === '/';
    const nameStart = isClosing ? start + 2 : start + 1;
    let nameEnd = nameStart;
    while (isNameCode(markup.charCodeAt(nameEnd))) nameEnd++;
    const name = markup.slice(nameStart, nameEnd);
    const isVoid = name === '' || VOID_ELEMENTS.has(name) || markup[end - 2] === '/';
    yield { start, end, name, kind: isClosing ? 'closing' : isVoid ? 'void' : 'opening' };
    start = markup.indexOf('<', end);
  }
}

/** Small letters, and the figures of headings. */
function isNameCode(code: number): boolean {
  return (code >= 97 && code <= 122) || (code >= 48 && code <= 57);
}
