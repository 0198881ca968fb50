import { commonItems, NO_PARTNER } from '#contracts/shared/diff/common-items.ts';
import { MAX_WORDWISE_UNITS } from './limits.ts';

/** Start and end of each part of a text, in its order. */
export type TextParts = readonly (readonly [start: number, end: number])[];

/** What differs between the two lines of a changed row. */
export interface ChangedParts {
  readonly left: TextParts;
  readonly right: TextParts;
}

/** The words that differ between two lines; none for lines that have little in common. */
export function changedParts(leftText: string, rightText: string): ChangedParts {
  const isLong = leftText.length + rightText.length > MAX_WORDWISE_UNITS;
  const [left, right] = isLong ? aroundMiddle(leftText, rightText) : [wordsOf(leftText), wordsOf(rightText)];
  const partners = commonItems({
    leftLength: left.length,
    rightLength: right.length,
    isEqual: (i, j) => left[i] === right[j],
    numbered(leftRange, rightRange) {
      const numbers = new Map<string, number>();
      const numberOf = (word: string): number => {
        const number = numbers.get(word) ?? numbers.size;
        numbers.set(word, number);
        return number;
      };
      return {
        left: Int32Array.from(left.slice(leftRange.from, leftRange.to), numberOf),
        right: Int32Array.from(right.slice(rightRange.from, rightRange.to), numberOf),
        count: numbers.size,
      };
    },
  });
  const kept = new Set(partners);
  const common = left.reduce((units, word, index) => units + (partners[index] === NO_PARTNER ? 0 : word.length), 0);
  if (2 * common < Math.min(leftText.length, rightText.length)) return { left: [], right: [] };
  return {
    left: partsOf(left, (index) => partners[index] === NO_PARTNER),
    right: partsOf(right, (index) => !kept.has(index)),
  };
}

function wordsOf(text: string): readonly string[] {
  return text.match(/[\p{L}\p{N}_]+|\s+|./gsu) ?? [];
}

/** Long lines as what they share at both ends, and all between. */
function aroundMiddle(left: string, right: string): readonly [readonly string[], readonly string[]] {
  const shorter = Math.min(left.length, right.length);
  let start = 0;
  while (start < shorter && left[start] === right[start]) start++;
  let tail = 0;
  while (tail < shorter - start && left[left.length - 1 - tail] === right[right.length - 1 - tail]) tail++;
  // Characters of two units stay whole.
  if (/[\ud800-\udbff]/.test(left.charAt(start - 1))) start--;
  if (tail > 0 && /[\udc00-\udfff]/.test(left.charAt(left.length - tail))) tail--;
  const cut = (text: string): string[] => [
    text.slice(0, start),
    text.slice(start, text.length - tail),
    text.slice(text.length - tail),
  ];
  return [cut(left), cut(right)];
}

/** The changed words, neighbours as one part. */
function partsOf(words: readonly string[], isChanged: (index: number) => boolean): TextParts {
  const parts: [number, number][] = [];
  let at = 0;
  for (const [index, word] of words.entries()) {
    const last = parts.at(-1);
    if (isChanged(index) && last?.[1] === at) last[1] += word.length;
    else if (isChanged(index) && word) parts.push([at, at + word.length]);
    at += word.length;
  }
  return parts;
}
