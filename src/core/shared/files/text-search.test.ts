/*
 * Checks searching and replacing on short texts with hits worked out by hand. The search cases go
 * through `found`, which builds a plan, lets it rule the text out as a whole and only then
 * collects hits as "offset:matched text". The replacement cases hand a ready `RegExp` straight to
 * `replaceTextBounded`, which needs no plan.
 */
import { expect, test } from 'vitest';
import type { SearchOptions } from '#contracts/shared/channels/search.ts';
import { MAX_SEARCH_REPLACED_FILE_BYTES } from './limits.ts';
import { replaceTextBounded } from './text-replacement.ts';
import { buildSearchPlan, parseFullTextTerms } from './text-search.ts';

function found(query: string, text: string, options: SearchOptions = {}, limit = 100): string[] {
  const plan = buildSearchPlan(query, options);
  if (!plan.matchesText(text)) return [];
  return plan.matchesIn(text, limit).map(({ offset, length }) => `${offset}:${text.slice(offset, offset + length)}`);
}

// A whole-word expression is grouped before its boundaries are added; ungrouped, "a|b" would also
// hit inside "ab". After an empty match the search moves on by one unit, so "x*" ends with an
// empty hit at 3, behind the last letter. Full-text hits at the same offset stand longest first.
test.each<[string, string, SearchOptions, string[]]>([
  ['a.b', 'axb a.B', {}, ['4:a.B']],
  ['a.b', 'axb a.B', { regex: true }, ['0:axb', '4:a.B']],
  ['a', 'aA', { caseSensitive: true }, ['0:a']],
  ['an', 'an ant plan', { wholeWord: true }, ['0:an']],
  ['a|b', 'a ab b', { wholeWord: true, regex: true }, ['0:a', '5:b']],
  ['слово', 'слово словом Слово', { wholeWord: true }, ['0:слово', '13:Слово']],
  ['^b$', 'a\nb\r\nc', { regex: true }, ['2:b']],
  ['x*', 'axa', { regex: true }, ['0:', '1:x', '2:', '3:']],
  ['two one', 'one, two and One', { mode: 'fullText' }, ['0:one', '5:two', '13:One']],
  ['two one', 'one', { mode: 'fullText' }, []],
  ['one', 'ones', { mode: 'fullText' }, []],
  ['"a b" a', 'a b', { mode: 'fullText' }, ['0:a b', '0:a']],
  ['=>', 'x => y', { mode: 'fullText' }, ['2:=>']],
])('%s in %j with %j', (query, text, options, hits) => {
  expect(found(query, text, options)).toEqual(hits);
});

test('the limit holds for all words of a query together', () => {
  // The words match at 0, 4 and at 2, 6. Hits are sorted by offset before the cut to three, so the
  // first word can't use up the limit.
  expect(found('a b', 'a b a b', { mode: 'fullText' }, 3)).toEqual(['0:a', '2:b', '4:a']);
});

test('terms are quoted runs and words, each once', () => {
  expect(parseFullTextTerms('foo "a  b" FOO ""', false)).toEqual(['foo', 'a  b']);
  expect(parseFullTextTerms('foo FOO', true)).toEqual(['foo', 'FOO']);
  expect(parseFullTextTerms(' -> ', false)).toEqual(['->']);
  expect(parseFullTextTerms('  ', false)).toEqual([]);
});

// A group that is unknown ("$9") or took no part ("$2" in the second match) gives nothing, while
// "$x" and a lone "$" are no tokens and stay as written.
test.each([
  [/(?<first>a)(b)?/g, 'ab-a', '[$<first>$2$9$$$&$x$]', '[ab$ab$x$]-[a$a$x$]'],
  [/(a)/g, 'a', '$01$1', 'aa'],
  [/x*/g, 'ab', '-', '-a-b-'],
])('%s in %s with %s', (matcher, text, replacement, expected) => {
  expect(replaceTextBounded(text, matcher, replacement, true).text).toBe(expected);
});

test('a literal replacement expands nothing, and a huge result is refused', () => {
  expect(replaceTextBounded('aa', /a/g, '$&', false)).toEqual({ text: '$&$&', replacements: 2 });
  // Each letter takes two bytes in UTF-8, so this is half the limit: two copies fill it exactly
  // and pass, a third exceeds it. Without a match nothing is counted.
  const large = 'я'.repeat(MAX_SEARCH_REPLACED_FILE_BYTES / 4);
  expect(replaceTextBounded(`a${large}`, /a/g, large, false).text).toHaveLength(large.length * 2);
  expect(replaceTextBounded(large + large + large, /a/g, '', false).replacements).toBe(0);
  const message = 'Replacement output exceeds 8388608 bytes';
  expect(() => replaceTextBounded(`aa${large}`, /a/g, large, false)).toThrow(message);
  // Forty thousand copies of it would take more memory than there is.
  expect(() => replaceTextBounded(large, /я+/g, '$&'.repeat(40_000), true)).toThrow(message);
});
