/** Where in a source a rule has something to do. */
import { utf8Length } from '#contracts/shared/json/utf8.ts';
import type { MarkdownSegment } from '../render/render-request.ts';
import { MARKDOWN_REGION_LIMITS } from './limits.ts';

export interface MarkdownSelector {
  readonly fences?: readonly string[] | undefined;
  readonly triggers?: readonly string[] | undefined;
  readonly spans?: readonly string[] | undefined;
}

type Limits = typeof MARKDOWN_REGION_LIMITS;

/** `blocks` are the top-level ones, in order. A hit that none holds stays as it is. */
export function matchPluginMarkdownRegions(
  source: string,
  { fences = [], triggers = [], spans = [] }: MarkdownSelector,
  limits: Limits = MARKDOWN_REGION_LIMITS,
  blocks?: readonly MarkdownSegment[],
): MarkdownSegment[] {
  // A UTF-16 unit takes at least one byte in UTF-8, so a length above the limit is too many bytes
  // without any encoding.
  if (source.length > limits.sourceBytes) return [];
  const inline = [
    spans.includes('inline-math') ? matchInlineMath(source) : [],
    ...triggers.map((each) => matchTriggers(source, each)),
  ];
  const hits = inline.flat().map((hit) => grown(hit, blocks ?? []));
  if (fences.length > 0)
    scanFences(source, (language, from, to) => !fences.includes(language) || hits.push({ from, to }) > 0);
  hits.sort((one, other) => one.from - other.from || one.to - other.to);

  const regions: { from: number; to: number }[] = [];
  // Of the last region, so that a long run is not measured again with each hit.
  let bytes = 0;
  for (const { from, to } of hits) {
    const last = regions.at(-1);
    if (last && to <= last.to) continue;
    const added = utf8Length(source.slice(last?.to ?? to, to));
    // Overlapping hits are joined whatever their size. Neighbours are joined only if blocks were
    // given, nothing but white space lies between, and the run stays within its bytes: 0–10 and
    // 11–20 with a line break between become 0–20.
    const isRun = last && blocks && bytes + added <= limits.runBytes && source.slice(last.to, from).trim() === '';
    if (last && (from < last.to || isRun)) {
      last.to = to;
      bytes += added;
    } else {
      bytes = utf8Length(source.slice(from, to));
      // At the limit the later hits are dropped, and the first regions in the document stay.
      if (regions.push({ from, to }) >= limits.nodes) break;
    }
  }
  return regions;
}

function grown(hit: MarkdownSegment, blocks: readonly MarkdownSegment[]): MarkdownSegment {
  // A binary search for the first block that ends behind the offset, so the blocks must be in
  // order. An offset between two blocks has no holder.
  const holding = (offset: number): MarkdownSegment | undefined => {
    let [low, high] = [0, blocks.length];
    while (low < high) {
      const middle = (low + high) >> 1;
      if (blocks[middle]!.to <= offset) low = middle + 1;
      else high = middle;
    }
    return (blocks[low]?.from ?? Infinity) <= offset ? blocks[low] : undefined;
  };
  // The end is exclusive, so the last character is looked up: a hit that ends at 10 belongs to
  // block 0–10, not to one that starts at 10.
  return { from: holding(hit.from)?.from ?? hit.from, to: holding(hit.to - 1)?.to ?? hit.to };
}

/** Visits each fence, from its opening line to the end of its closing line, until `visit` answers false. */
export function scanFences(text: string, visit: (language: string, from: number, to: number) => boolean): void {
  const opening = /(?<=^|\n)[ \t]*(`{3,}(?!`)|~{3,}(?!~))([^\n]*)\n/g;
  const closing = /(?<=\n)[ \t]*(`{3,}|~{3,})[ \t]*(?=\n|$)/g;
  for (let found; (found = opening.exec(text));) {
    const [, marker, rest] = found;
    let end = text.length;
    closing.lastIndex = opening.lastIndex;
    for (let line; (line = closing.exec(text));) {
      // The closing marker must use the same character and be at least as long: three backticks do
      // not close a fence of four, five do.
      if (!line[1]!.startsWith(marker!)) continue;
      end = closing.lastIndex;
      break;
    }
    // An opening line with TS title=x behind its marker gives ts, so a selector's language matches
    // only in lower case.
    if (!visit(rest!.trim().split(/\s/, 1)[0]!.toLowerCase(), found.index, end)) return;
    // Goes on behind the fence, so that a line inside it does not open another.
    opening.lastIndex = end;
  }
}

export function pluginMarkdownFenceLanguages(source: string, limits: Limits = MARKDOWN_REGION_LIMITS): string[] {
  const languages = new Set<string>();
  if (source.length <= limits.sourceBytes) {
    scanFences(source, (language) => language === '' || languages.add(language).size < limits.batches * 4);
  }
  return [...languages];
}

export function matchInlineMath(text: string): MarkdownSegment[] {
  const hits: MarkdownSegment[] = [];
  for (let from = text.indexOf('$'); from >= 0 && hits.length < MARKDOWN_REGION_LIMITS.nodes;) {
    const to = text[from - 1] === '\\' || text[from + 1] === '$' ? -1 : formulaEnd(text, from);
    if (to >= 0) hits.push({ from, to });
    from = text.indexOf('$', Math.max(to, from + 1));
  }
  return hits;
}

/** Just behind the closing sign, or -1. "$5 and $10" are sums of money. */
function formulaEnd(text: string, opening: number): number {
  for (let at = opening + 1; at < text.length && text[at] !== '\n'; at += text[at] === '\\' ? 2 : 1) {
    if (text[at] !== '$') continue;
    // The first unescaped sign decides. White space just inside either sign, or a digit behind the
    // second, means no formula: $x$ at 0 answers 3, while the sums above fail on the space before
    // their second sign.
    return /\s/.test(text[opening + 1]! + text[at - 1]!) || /\d/.test(text[at + 1] ?? '') ? -1 : at + 1;
  }
  return -1;
}

export function matchTriggers(text: string, trigger: string): MarkdownSegment[] {
  const hits: MarkdownSegment[] = [];
  // The search steps on by the trigger's length, so hits never overlap. An empty trigger would be
  // found at the same place again until the list was full.
  for (
    let from = trigger === '' ? -1 : text.indexOf(trigger);
    from >= 0;
    from = text.indexOf(trigger, from + trigger.length)
  ) {
    if (hits.push({ from, to: from + trigger.length }) >= MARKDOWN_REGION_LIMITS.nodes) break;
  }
  return hits;
}
