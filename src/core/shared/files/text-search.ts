import type { SearchHit, SearchOptions } from '#contracts/shared/channels/search.ts';
import { MAX_HIT_LINE_LENGTH } from './limits.ts';
import { requiredLiteral } from './required-literal.ts';

/** A match in a text, in UTF-16 units. */
export interface TextMatch {
  readonly offset: number;
  readonly length: number;
}

/** A compiled query. Host and window build the same, so that a hit is found again at its column. */
export interface SearchPlan {
  /** Whether a file's whole text may hold a hit. */
  matchesText(text: string): boolean;
  /** The hits of one line, at most so many. */
  matchesIn(line: string, limit: number): readonly TextMatch[];
}

/** Throws a `SyntaxError` for a regular expression that doesn't compile. */
export function buildSearchPlan(query: string, options: SearchOptions): SearchPlan {
  if (options.mode === 'fullText') return buildFullTextPlan(query, options.caseSensitive ?? false);
  const matcher = literalMatcher(query, options);
  const literal = options.regex ? requiredLiteral(query) : undefined;
  const hint =
    literal === undefined ? undefined : literalMatcher(literal, { ...options, regex: false, wholeWord: false });
  return {
    matchesText: (text) => (!hint || occursIn(hint, text)) && occursIn(matcher, text),
    matchesIn: (line, limit) => collectMatches(matcher, line, limit),
  };
}

/** The hits of a plan in a file's text, at most so many. */
export function findHits(
  { path, text }: { readonly path: string; readonly text: string },
  plan: SearchPlan,
  limit: number,
): SearchHit[] {
  const hits: SearchHit[] = [];
  if (!plan.matchesText(text)) return hits;
  let start = 0;
  for (let line = 0; start <= text.length && hits.length < limit; line += 1) {
    const feed = text.indexOf('\n', start);
    const end = feed < 0 ? text.length : feed;
    const content = text.slice(start, end);
    for (const { offset, length } of plan.matchesIn(content, limit - hits.length)) {
      hits.push({ path, line, column: offset, matchLength: length, text: content.slice(0, MAX_HIT_LINE_LENGTH) });
    }
    start = end + 1;
  }
  return hits;
}

/**
 * The global matcher of a literal or regular-expression query. It reads a text line by line: "^" and
 * "$" stand for the ends of each.
 */
export function literalMatcher(
  query: string,
  { caseSensitive, regex, wholeWord }: Pick<SearchOptions, 'caseSensitive' | 'regex' | 'wholeWord'>,
): RegExp {
  const flags = caseSensitive ? 'gm' : 'gim';
  const source = regex ? query : escapePattern(query);
  if (!wholeWord) return new RegExp(source, flags);
  // An expression's own word boundary knows ASCII letters only and would never find "слово".
  if (!regex && /[^\0-\x7f]/.test(query)) return new RegExp(betweenWords(query), `${flags}u`);
  return new RegExp(`\\b(?:${source})\\b`, flags);
}

function buildFullTextPlan(query: string, caseSensitive: boolean): SearchPlan {
  const matchers = parseFullTextTerms(query, caseSensitive).map((term) => fullTextMatcher(term, caseSensitive));
  return {
    matchesText: (text) => matchers.length > 0 && matchers.every((matcher) => occursIn(matcher, text)),
    matchesIn(line, limit) {
      const matches = matchers
        .flatMap((matcher) => collectMatches(matcher, line, limit))
        .sort((left, right) => left.offset - right.offset || right.length - left.length);
      const isRepeat = (match: TextMatch, before: TextMatch | undefined): boolean =>
        match.offset === before?.offset && match.length === before.length;
      return matches.filter((match, index) => !isRepeat(match, matches[index - 1])).slice(0, Math.max(0, limit));
    },
  };
}

/** The quoted runs and the words of a query; the whole query when it has neither. */
export function parseFullTextTerms(query: string, caseSensitive: boolean): string[] {
  const terms = new Map<string, string>();
  for (const [word, quoted] of query.matchAll(/"([^"]+)"|[\p{L}\p{N}_]+/gu)) {
    const term = (quoted ?? word).trim();
    const key = caseSensitive ? term : term.toLowerCase();
    if (term !== '' && !terms.has(key)) terms.set(key, term);
  }
  const whole = query.trim();
  return terms.size === 0 && whole !== '' ? [whole] : [...terms.values()];
}

/** Finds a term as a whole: not inside a longer word. */
export function fullTextMatcher(term: string, caseSensitive: boolean): RegExp {
  return new RegExp(betweenWords(term), caseSensitive ? 'gu' : 'giu');
}

/** Successive matches, moving on by one unit after an empty one. */
export function collectMatches(matcher: RegExp, text: string, limit: number): TextMatch[] {
  const matches: TextMatch[] = [];
  matcher.lastIndex = 0;
  while (matches.length < limit) {
    const match = matcher.exec(text);
    if (!match) break;
    matches.push({ offset: match.index, length: match[0].length });
    if (match[0] === '') matcher.lastIndex += 1;
  }
  return matches;
}

function occursIn(matcher: RegExp, text: string): boolean {
  matcher.lastIndex = 0;
  return matcher.test(text);
}

function betweenWords(term: string): string {
  const before = /^[\p{L}\p{N}_]/u.test(term) ? String.raw`(?<![\p{L}\p{N}_])` : '';
  const after = /[\p{L}\p{N}_]$/u.test(term) ? String.raw`(?![\p{L}\p{N}_])` : '';
  return before + escapePattern(term) + after;
}

/** Matches itself, in the expressions of JavaScript, Go, PHP and CMake. */
export function escapePattern(text: string): string {
  return text.replaceAll(/[.*+?^${}()|[\]\\]/g, String.raw`\$&`);
}
