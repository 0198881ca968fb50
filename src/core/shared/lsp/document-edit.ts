/** The span of a text that is replaced, and what replaces it. Offsets count UTF-16 units. */
export interface DocumentEdit {
  readonly start: number;
  readonly end: number;
  readonly text: string;
}

/** So many units are compared at once: one by one, a long text would hold the page at every pause in typing. */
const BLOCK_UNITS = 4096;

/** The one replacement that turns `base` into `next`. Equal texts give an empty one at their end. */
export function documentEdit(base: string, next: string): DocumentEdit {
  const shortest = Math.min(base.length, next.length);
  let start = 0;
  const isSameBlock = (from: number, nextFrom: number): boolean =>
    base.slice(from, from + BLOCK_UNITS) === next.slice(nextFrom, nextFrom + BLOCK_UNITS);
  while (start + BLOCK_UNITS <= shortest && isSameBlock(start, start)) start += BLOCK_UNITS;
  while (start < shortest && base.charCodeAt(start) === next.charCodeAt(start)) start++;
  let tail = 0;
  const longestTail = shortest - start;
  while (
    tail + BLOCK_UNITS <= longestTail &&
    isSameBlock(base.length - tail - BLOCK_UNITS, next.length - tail - BLOCK_UNITS)
  )
    tail += BLOCK_UNITS;
  while (tail < longestTail && base.charCodeAt(base.length - 1 - tail) === next.charCodeAt(next.length - 1 - tail))
    tail++;
  // Half a character is no text: a server that keeps UTF-8 would store a replacement sign for it.
  if (start < Math.max(base.length, next.length) && isLeadSurrogate(base.charCodeAt(start - 1))) start--;
  if (tail > 0 && isTrailSurrogate(base.charCodeAt(base.length - tail))) tail--;
  return { start, end: base.length - tail, text: next.slice(start, next.length - tail) };
}

function isLeadSurrogate(unit: number): boolean {
  return unit >= 0xd800 && unit <= 0xdbff;
}

function isTrailSurrogate(unit: number): boolean {
  return unit >= 0xdc00 && unit <= 0xdfff;
}
