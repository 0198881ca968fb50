/*
 * Finds the top-level blocks of a Markdown source, matches every selector against them and packs
 * the ranges into flat arrays of numbers. The blocks are parsed once and shared by all selectors.
 * Regions keep the selectors' order, because the offsets are all that tells them apart afterwards.
 */
import { loadMarkdownEngine } from '../render/markdown-parser.ts';
import type { MarkdownSegment } from '../render/render-request.ts';
import { MARKDOWN_REGION_LIMITS } from './limits.ts';
import { matchPluginMarkdownRegions, pluginMarkdownFenceLanguages } from './regions.ts';
import {
  markdownStructureCost,
  type MarkdownStructureInput,
  type PackedMarkdownStructure,
} from './structure-messages.ts';

/** Parses a source to find each selector's regions; for the structure worker. */
export async function prepareMarkdownStructure(request: unknown): Promise<PackedMarkdownStructure> {
  // Called for its checks alone: it throws unless the request has the shape that the cast below
  // takes for granted.
  markdownStructureCost(request);
  const { source, blocks: wantsBlocks, selectors } = request as MarkdownStructureInput;
  const blocks = await topLevelBlocks(source);
  const regions = selectors.map((selector) =>
    matchPluginMarkdownRegions(source, selector, MARKDOWN_REGION_LIMITS, blocks),
  );
  const offsets = new Int32Array(selectors.length + 1);
  // A running sum: 2 regions and then 1 give 0, 2, 3.
  for (const [index, { length }] of regions.entries()) offsets[index + 1] = offsets[index]! + length;
  return {
    blocks: packed(wantsBlocks ? blocks : []),
    regions: packed(regions.flat()),
    offsets,
    fenceLanguages: pluginMarkdownFenceLanguages(source),
  };
}

function packed(ranges: readonly MarkdownSegment[]): Int32Array<ArrayBuffer> {
  return Int32Array.from(ranges.flatMap(({ from, to }) => [from, to]));
}

async function topLevelBlocks(source: string): Promise<MarkdownSegment[]> {
  const Engine = await loadMarkdownEngine();
  const parser = new Engine({ html: false });
  // What stands inside the blocks is of no use here, and takes most of the time.
  parser.core.ruler.enableOnly(['normalize', 'block']);
  // The parser also ends a line at a carriage return.
  const starts = [0, ...Array.from(source.matchAll(/\r\n?|\n/g), (found) => found.index + found[0].length)];
  const blocks: MarkdownSegment[] = [];
  for (const { level, map, nesting } of parser.parse(source, {})) {
    // Closing tokens and those without lines are passed over, so each block counts once, by its
    // opening or only token.
    if (level !== 0 || !map || nesting < 0) continue;
    const from = starts[map[0]] ?? source.length;
    // `map[1]` is the line after the block, and the 1 taken off leaves out the line break. In
    // "a\n\nb" the first block is 0 to 1; the last has no line after it and ends at 5 - 1 = 4, the
    // length.
    const to = Math.max(from, (starts[map[1]] ?? source.length + 1) - 1);
    // Keeps the blocks in order and apart, as `adoptRanges` demands.
    if (from >= (blocks.at(-1)?.to ?? 0)) blocks.push({ from, to });
  }
  return blocks;
}
