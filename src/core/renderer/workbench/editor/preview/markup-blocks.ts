const VOID_ELEMENTS: ReadonlySet<string> = new Set(
  'area base br col embed hr img input link meta source track wbr'.split(' '),
);

/** Tags between two steps: some hundredths of a millisecond. */
const TAGS_PER_STEP = 256;

interface Tag {
  readonly start: number;
  /** Where the text after the tag starts. */
  readonly end: number;
  /** The whole opening tag; undefined for a closing one. */
  readonly opening: string | undefined;
  readonly isVoid: boolean;
}

/** Cuts markup between its outermost elements. Runs in steps, so that a long document leaves the page time. */
export function* markupBlocks(markup: string): Generator<undefined, string[]> {
  const blocks: string[] = [];
  let start = 0;
  let depth = 0;
  let count = 0;
  for (const tag of tagsOf(markup)) {
    count++;
    if (count % TAGS_PER_STEP === 0) yield;
    if (!tag.isVoid) depth = Math.max(0, depth + (tag.opening === undefined ? -1 : 1));
    if (depth > 0) continue;
    const end = markup[tag.end] === '\n' ? tag.end + 1 : tag.end;
    blocks.push(markup.slice(start, end));
    start = end;
  }
  if (markup.slice(start).trim() !== '') blocks.push(markup.slice(start));
  return blocks;
}

/** Elements whose children stand below each other: each piece of them can be laid out on its own. */
const GROUPS: ReadonlySet<string> = new Set('ul ol dl table thead tbody blockquote div'.split(' '));

/** Whether a block, or an element by its opening tag, is a list, a table or another group. */
export function isGroup(markup: string): boolean {
  return GROUPS.has(nameOf(markup) ?? '');
}

/** A piece of a block, with the tags that were open where it starts. */
export interface MarkupPiece {
  readonly open: readonly string[];
  readonly markup: string;
}

/** Cuts one block into pieces of about `size`: groups between their items, texts between elements, lines or words. */
export function* markupPieces(block: string, size: number): Generator<MarkupPiece, void> {
  const open: string[] = [];
  let opened: string[] = [];
  let start = 0;
  const cut = (end: number): MarkupPiece => {
    const piece = { open: opened, markup: block.slice(start, end) };
    opened = [...open];
    start = end;
    return piece;
  };
  const isList = isGroup(block);
  const isCode = nameOf(block) === 'pre';
  let textStart = 0;
  for (const tag of tagsOf(block)) {
    // Code is cut between its lines only, and not within what is coloured as one.
    while (!isList && tag.start - start > size && !(isCode && open.length > 2)) {
      const end = textCut(block, Math.max(textStart, start + size), tag.start, size);
      if (end === undefined) break;
      yield cut(end);
    }
    textStart = tag.end;
    const isOpening = tag.opening !== undefined && !tag.isVoid;
    if (isOpening) open.push(tag.opening);
    else if (!tag.isVoid) open.pop();
    const isBetween = isList ? isGroup(open.at(-1) ?? '') : !isCode && open.length > 0;
    if (isBetween && !isOpening && tag.end - start >= size) yield cut(tag.end);
  }
  if (start < block.length) yield cut(block.length);
}

/** Where to cut a text that goes from `from` to `to`; undefined when it is better left whole. */
function textCut(block: string, from: number, to: number, size: number): number | undefined {
  const line = block.indexOf('\n', from) + 1;
  if (line > 0 && line <= to && line - from <= size) return line;
  if (to - from <= size) return undefined;
  const word = block.indexOf(' ', from) + 1;
  if (word > 0 && word <= to && word - from <= size) return word;
  // Neither within a character nor within its name.
  const reference = /&[^;&\s]{0,31}$/.exec(block.slice(from, from + size));
  const end = from + (reference?.index ?? size);
  return /[\uDC00-\uDFFF]/.test(block[end]!) ? end + 1 : end;
}

function* tagsOf(markup: string): Generator<Tag, void> {
  for (let start = markup.indexOf('<'); start >= 0;) {
    const close = markup.indexOf('>', start);
    const end = close < 0 ? markup.length : close + 1;
    if (markup[start + 1] === '/') yield { start, end, opening: undefined, isVoid: false };
    else {
      const opening = markup.slice(start, end);
      const name = nameOf(opening);
      const isVoid = name === undefined || opening.endsWith('/>') || VOID_ELEMENTS.has(name);
      yield { start, end, opening, isVoid };
    }
    start = markup.indexOf('<', end);
  }
}

function nameOf(opening: string): string | undefined {
  return /^<([a-z][\w-]*)/i.exec(opening)?.[1];
}
