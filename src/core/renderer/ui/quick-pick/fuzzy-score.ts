export interface FuzzyMatch {
  readonly score: number;
  readonly matches: readonly number[];
}

const SEPARATORS = '/\\_-. ';

/**
 * How well a candidate contains the letters of a query in their order, null if it does not. Runs, beginnings of words
 * and short candidates count more. The query is trimmed and in lower case; its blanks match nothing.
 */
export function fuzzyScore(lowerQuery: string, candidate: string): FuzzyMatch | null {
  if (lowerQuery === '') return { score: 0, matches: [] };
  const lower = candidate.toLowerCase();
  const matches: number[] = [];
  let score = 0;
  let from = 0;
  let previous = -2;
  for (const letter of lowerQuery) {
    if (letter === ' ') continue;
    const position = lower.indexOf(letter, from);
    if (position < 0) return null;
    score += 1 + (position === previous + 1 ? 6 : 0) + startBonus(candidate, lower, position);
    matches.push(position);
    previous = position;
    from = position + letter.length;
  }
  return { score: score + Math.max(0, 12 - candidate.length / 8), matches };
}

function startBonus(candidate: string, lower: string, position: number): number {
  if (position === 0) return 8;
  const before = candidate.charAt(position - 1);
  if (SEPARATORS.includes(before)) return 5;
  const letter = candidate.charAt(position);
  return letter >= 'A' && letter <= 'Z' && before === lower.charAt(position - 1) ? 4 : 0;
}
