/** What the window asks of the structure worker, and the packed form in which it answers. */
import {
  MAX_PLUGIN_MARKDOWN_FENCES,
  MAX_PLUGIN_MARKDOWN_TRIGGERS,
} from '#contracts/plugin-api/views/markdown/limits.ts';
import { MAX_PLUGIN_MARKDOWN_SOURCE_LANGUAGES } from '#contracts/plugin-api/views/markdown/pipeline-admission.ts';
import {
  isPluginMarkdownFenceLanguage,
  PLUGIN_MARKDOWN_SPAN_KINDS,
} from '#contracts/plugin-api/views/markdown/rules.ts';
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import type { Steps } from '#core/shared/lifecycle/steps.ts';
import { MAX_ERROR_UNITS } from '../limits.ts';
import type { MarkdownSegment } from '../render/render-request.ts';
import {
  MARKDOWN_STRUCTURE_BUDGET,
  MARKDOWN_STRUCTURE_REGIONS,
  MARKDOWN_STRUCTURE_SELECTORS,
  MARKDOWN_STRUCTURE_SOURCE_LIMIT,
  MAX_SELECTOR_VALUE_UNITS,
} from './limits.ts';
import type { MarkdownSelector } from './regions.ts';

/**
 * Sent to the worker, and also kept by the window, which measures the reply against it.
 */
export interface MarkdownStructureInput {
  readonly source: string;
  /** The answer is to have the top-level blocks. */
  readonly blocks: boolean;
  /**
   * Their order counts: the answer names a selector only by its position.
   */
  readonly selectors: readonly MarkdownSelector[];
}

/** Ranges as pairs of numbers. Entries i and i + 1 of `offsets` bound the pairs of selector i in `regions`. */
export interface PackedMarkdownStructure {
  /**
   * Empty unless the request asked for `blocks`.
   */
  readonly blocks: Int32Array<ArrayBuffer>;
  readonly regions: Int32Array<ArrayBuffer>;
  /**
   * Counts pairs, not numbers: two selectors with 2 and 1 regions give 0, 2, 3, so the second
   * one's pair is at 4 and 5 in `regions`. There is one entry more than selectors.
   */
  readonly offsets: Int32Array<ArrayBuffer>;
  /**
   * Left unknown until `adoptStructure` has looked at each entry.
   */
  readonly fenceLanguages: readonly unknown[];
}

/**
 * The form after checking, frozen. Within each list the ranges are in order, don't overlap and lie
 * inside the source.
 */
export interface MarkdownStructure {
  readonly blocks: readonly MarkdownSegment[];
  /** For each selector. */
  readonly regions: readonly (readonly MarkdownSegment[])[];
  readonly fenceLanguages: readonly string[];
}

/**
 * The lists a selector may have, each with its greatest length and the test for one value. A
 * trigger needs at least two units.
 */
const SELECTOR_LISTS: readonly (readonly [name: string, max: number, isValue: (value: string) => boolean])[] = [
  ['fences', MAX_PLUGIN_MARKDOWN_FENCES, isPluginMarkdownFenceLanguage],
  ['triggers', MAX_PLUGIN_MARKDOWN_TRIGGERS, (value) => value.length >= 2],
  ['spans', PLUGIN_MARKDOWN_SPAN_KINDS.length, (value) => PLUGIN_MARKDOWN_SPAN_KINDS.some((kind) => kind === value)],
];

/** Throws for a request that no worker may be started for. */
export function markdownStructureCost(input: unknown): number {
  // Anything but a plain record leaves all three undefined and fails the checks below.
  const { source, blocks, selectors } = isPlainRecord(input) ? input : {};
  const isSource = typeof source === 'string' && source.length <= MARKDOWN_STRUCTURE_SOURCE_LIMIT;
  const areSelectors = Array.isArray(selectors) && selectors.length <= MARKDOWN_STRUCTURE_SELECTORS;
  if (!isSource || !areSelectors || typeof blocks !== 'boolean')
    throw new Error('Markdown structure exceeds its source limit');
  // Reserves room for the fullest answer: 8 bytes for a pair of 32-bit numbers, for as many
  // regions as each selector may have, and 4 for each offset. A source of 100 units without
  // selectors costs 1600 + 0 + 4 + 64 = 1668.
  let cost = 16 * source.length + selectors.length * MARKDOWN_STRUCTURE_REGIONS * 8 + (selectors.length + 1) * 4 + 64;
  for (const selector of selectors) {
    for (const [name, max, isValue] of SELECTOR_LISTS) {
      // A list that is left out counts as empty, while a selector that is no record gives null and
      // is refused below.
      const values: unknown = isPlainRecord(selector) ? (selector[name] ?? []) : null;
      // The length is tested before `isValue`, which thus sees only short strings.
      const fits = (value: unknown): value is string =>
        typeof value === 'string' && value.length <= MAX_SELECTOR_VALUE_UNITS && isValue(value);
      if (!Array.isArray(values) || values.length > max || !values.every(fits))
        throw new Error('Invalid Markdown selector');
      // Two bytes for each UTF-16 unit and 8 more: "dot" adds 14.
      for (const value of values) cost += 2 * value.length + 8;
    }
  }
  if (cost > MARKDOWN_STRUCTURE_BUDGET) throw new Error('Markdown structure exceeds its projection limit');
  return cost;
}

/**
 * Looks only at types and lengths, which takes the same short time for any reply. The numbers
 * themselves are checked by `adoptStructure`, in steps. Throws the worker's own error if there is
 * one.
 */
export function packedMarkdownStructure(reply: unknown, input: MarkdownStructureInput): PackedMarkdownStructure {
  const { ok, data, error } = isPlainRecord(reply) ? reply : {};
  const { blocks, regions, offsets, fenceLanguages } = isPlainRecord(data) ? data : {};
  const arePairs = (value: unknown, max: number): boolean =>
    value instanceof Int32Array && value.length % 2 === 0 && value.length <= 2 * max;
  const selectors = input.selectors.length;
  // A source of n units has at most n + 1 lines, and so no more blocks than that. Blocks that were
  // not asked for must be absent.
  const isWhole =
    arePairs(blocks, input.blocks ? input.source.length + 1 : 0) &&
    arePairs(regions, selectors * MARKDOWN_STRUCTURE_REGIONS) &&
    offsets instanceof Int32Array &&
    offsets.length === selectors + 1 &&
    Array.isArray(fenceLanguages) &&
    fenceLanguages.length <= MAX_PLUGIN_MARKDOWN_SOURCE_LANGUAGES;
  if (ok === true && isWhole) return data as PackedMarkdownStructure;
  // The text comes from the worker, so its length is cut before it goes into an error.
  throw new Error(typeof error === 'string' ? error.slice(0, MAX_ERROR_UNITS) : 'Invalid Markdown structure reply');
}

/**
 * Expects data that passed `packedMarkdownStructure`. It yields after each range and each
 * selector, so that the caller can spread a long answer over several turns or give it up.
 */
export function* adoptStructure(
  data: PackedMarkdownStructure,
  { source }: MarkdownStructureInput,
): Steps<MarkdownStructure> {
  const { offsets } = data;
  const blocks = yield* adoptRanges(data.blocks, source.length);
  const regions: (readonly MarkdownSegment[])[] = [];
  // The offsets must start at 0 and end at the number of pairs, so that no region is left without
  // a selector.
  if (offsets[0] !== 0 || offsets.at(-1)! * 2 !== data.regions.length)
    throw new Error('Invalid Markdown selector offsets');
  for (let index = 1; index < offsets.length; index++) {
    const [first, end] = [offsets[index - 1]!, offsets[index]!];
    // A right first and last entry say nothing of those between: 0, 9, 2 would pass the check
    // above, yet 9 points past the data.
    if (end < first || end - first > MARKDOWN_STRUCTURE_REGIONS || end * 2 > data.regions.length) {
      throw new Error('Invalid Markdown selector offsets');
    }
    // A view on the same memory, not a copy. Offsets count pairs, hence the doubling.
    regions.push(yield* adoptRanges(data.regions.subarray(first * 2, end * 2), source.length));
    // A selector without regions takes a step too.
    yield;
  }
  const { fenceLanguages } = data;
  // A language is a piece of the source, so it can't be longer than it.
  if (!fenceLanguages.every((each): each is string => typeof each === 'string' && each.length <= source.length)) {
    throw new Error('Invalid Markdown fence facts');
  }
  return Object.freeze({ blocks, regions: Object.freeze(regions), fenceLanguages: Object.freeze(fenceLanguages) });
}

function* adoptRanges(pairs: Int32Array, length: number): Steps<readonly MarkdownSegment[]> {
  const ranges: MarkdownSegment[] = [];
  for (let index = 0; index < pairs.length; index += 2) {
    const [from, to] = [pairs[index]!, pairs[index + 1]!];
    // Starting from 0 also refuses a negative `from`. Ranges may touch or be empty, but not
    // overlap: after 0 to 2, a range from 1 to 3 throws.
    if (from < (ranges.at(-1)?.to ?? 0) || to < from || to > length)
      throw new Error('Invalid Markdown structure range');
    ranges.push(Object.freeze({ from, to }));
    yield;
  }
  return Object.freeze(ranges);
}
