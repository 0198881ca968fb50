import { cutLongBlock } from './long-blocks.ts';
import { LONG_BLOCK_UNITS } from '../limits.ts';
import { tagsOf } from './markup-tags.ts';

/** Markup of one of a document's outermost elements. */
export interface MarkupBlock {
  /** Of a long block only the element itself, without content. */
  readonly markup: string;
  /** The content of a long block, piece by piece, each an element of its own within the innermost one of `markup`. */
  readonly runs?: readonly string[];
}

/** Cuts a document's markup into blocks that can be cleaned and laid in one after the other. */
export function markupBlocks(markup: string): MarkupBlock[] {
  const blocks: MarkupBlock[] = [];
  let start = 0;
  let depth = 0;
  const cut = (end: number): void => {
    const block = markup.slice(start, end);
    start = end;
    if (block.trim() === '') return;
    blocks.push((block.length > LONG_BLOCK_UNITS ? cutLongBlock(block) : undefined) ?? { markup: block });
  };
  for (const { end, kind } of tagsOf(markup)) {
    if (kind !== 'void') depth = Math.max(0, depth + (kind === 'opening' ? 1 : -1));
    if (depth === 0) cut(markup[end] === '\n' ? end + 1 : end);
  }
  cut(markup.length);
  return blocks;
}
