import { markupBlocks } from './render/markup-blocks.ts';

/**
 * A document's markup in blocks, in the form in which a worker hands it over: the page takes a tenth of a second to
 * receive a long text that is not all Latin, and needs only the blocks that changed.
 */
export interface RenderedDocument {
  readonly markup: Uint8Array<ArrayBuffer>;
  /** Of each block its level, where its markup ends and its key. */
  readonly index: Float64Array<ArrayBuffer>;
  /** The source's line of each heading, counted from zero. */
  readonly headingLines: Float64Array<ArrayBuffer>;
}

/** A block of a document, with its markup still packed. */
export interface RenderedBlock {
  /** The same for the same markup, in every version of a document. */
  readonly key: number;
  /** Bytes of markup. */
  readonly size: number;
  /** Not sanitised yet. */
  readonly read: () => string;
  /** The pieces of a long block, each to be drawn within the innermost element of its markup. */
  readonly runs?: readonly RenderedBlock[];
}

const COLUMNS = 3;
const STEP_ROWS = 16_384 * COLUMNS;
const BLOCK = 0;
const LONG_BLOCK = 1;
const RUN = 2;

/** What `markHeadingLines` wrote. The text of a document has no such markup. */
const HEADING_LINE = /(?<=<h[1-6]) data-line="(\d+)"/g;

/** Cuts and packs a document's markup. Lines are no part of a block, which an edit above it leaves as it is. */
export function packDocument(marked: string): RenderedDocument {
  const headingLines = Float64Array.from(marked.matchAll(HEADING_LINE), ([, line]) => Number(line));
  const markup = marked.replace(HEADING_LINE, '');
  const texts: string[] = [];
  const rows: number[] = [];
  const add = (level: number, text: string, key = keyOf(text)): number => {
    rows.push(level, text.length, key);
    texts.push(text);
    return key;
  };
  for (const { markup: block, runs } of markupBlocks(markup)) {
    if (!runs) {
      add(BLOCK, block);
      continue;
    }
    const row = rows.length;
    const keys = [add(LONG_BLOCK, block), ...runs.map((run) => add(RUN, run))];
    rows[row + 2] = keyOf(keys.join());
  }
  return { ...encode(texts, rows), headingLines };
}

/** The blocks of a document, as far as their markup ends within `limit` bytes. Runs in steps of a millisecond or less. */
export function* blocksOf(
  { markup, index }: RenderedDocument,
  limit: number,
): Generator<undefined, readonly RenderedBlock[], void> {
  const decoder = new TextDecoder('utf-8', { ignoreBOM: true });
  const blocks: RenderedBlock[] = [];
  let runs: RenderedBlock[] = [];
  let start = 0;
  for (let row = 0; row < index.length; row += COLUMNS) {
    const [level, end, key] = [index[row]!, index[row + 1]!, index[row + 2]!];
    if (end > limit) break;
    if (row % STEP_ROWS === STEP_ROWS - COLUMNS) yield;
    const from = start;
    const block = { key, size: end - start, read: () => decoder.decode(markup.subarray(from, end)) };
    start = end;
    if (level === RUN) runs.push(block);
    else if (level === BLOCK) blocks.push(block);
    else blocks.push({ ...block, runs: (runs = []) });
  }
  return blocks;
}

function encode(texts: readonly string[], rows: readonly number[]): Omit<RenderedDocument, 'headingLines'> {
  const markup = new TextEncoder().encode(texts.join(''));
  const index = Float64Array.from(rows);
  const isAscii = markup.length === texts.reduce((sum, { length }) => sum + length, 0);
  let end = 0;
  for (const [at, text] of texts.entries()) {
    end += isAscii ? text.length : new TextEncoder().encode(text).length;
    index[at * COLUMNS + 1] = end;
  }
  return { markup, index };
}

/** Two mixes of 32 bits; of them 53 bits are kept. */
function keyOf(text: string): number {
  let left = 0xdeadbeef;
  let right = 0x41c6ce57;
  for (let at = 0; at < text.length; at++) {
    const unit = text.charCodeAt(at);
    left = Math.imul(left ^ unit, 0x9e3779b1);
    right = Math.imul(right ^ unit, 0x5f356495);
  }
  left = Math.imul(left ^ (left >>> 16), 0x85ebca6b) ^ Math.imul(right ^ (right >>> 13), 0xc2b2ae35);
  right = Math.imul(right ^ (right >>> 16), 0x85ebca6b) ^ Math.imul(left ^ (left >>> 13), 0xc2b2ae35);
  return 0x100000000 * (right & 0x1fffff) + (left >>> 0);
}
