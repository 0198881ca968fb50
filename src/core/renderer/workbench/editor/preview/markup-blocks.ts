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

/** A piece of a block, with the tags that were open where it starts. */
export interface MarkupPiece {
  readonly open: readonly string[];
  readonly markup: string;
}

/** Cuts one block into pieces of about `size`, between its tags and at line ends. */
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
  let textStart = 0;
  for (const tag of tagsOf(block)) {
    while (tag.start - start > size) {
      const line = block.indexOf('\n', Math.max(textStart, start + size));
      if (line < 0 || line >= tag.start) break;
      yield cut(line + 1);
    }
    textStart = tag.end;
    if (!tag.isVoid && tag.opening !== undefined) open.push(tag.opening);
    else if (!tag.isVoid) open.pop();
    if (tag.end - start >= size && open.length > 0) yield cut(tag.end);
  }
  if (start < block.length) yield cut(block.length);
}

function* tagsOf(markup: string): Generator<Tag, void> {
  for (let start = markup.indexOf('<'); start >= 0;) {
    const close = markup.indexOf('>', start);
    const end = close < 0 ? markup.length : close + 1;
    if (markup[start + 1] === '/') yield { start, end, opening: undefined, isVoid: false };
    else {
      const opening = markup.slice(start, end);
      const name = /^<([a-z][\w-]*)/i.exec(opening)?.[1];
      const isVoid = name === undefined || opening.endsWith('/>') || VOID_ELEMENTS.has(name);
      yield { start, end, opening, isVoid };
    }
    start = markup.indexOf('<', end);
  }
}
