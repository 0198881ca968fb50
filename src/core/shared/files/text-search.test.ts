import { expect, test } from 'vitest';
import type { SearchOptions } from '#contracts/shared/channels/search.ts';
import { expandReplacement } from './text-replacement.ts';
import { buildSearchPlan, parseFullTextTerms } from './text-search.ts';

function found(query: string, text: string, options: SearchOptions = {}, limit = 100): string[] {
  const plan = buildSearchPlan(query, options);
  if (!plan.matchesText(text)) return [];
  return plan.matchesIn(text, limit).map(({ offset, length }) => `${offset}:${text.slice(offset, offset + length)}`);
}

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
  expect(found('a b', 'a b a b', { mode: 'fullText' }, 3)).toEqual(['0:a', '2:b', '4:a']);
});

test('terms are quoted runs and words, each once', () => {
  expect(parseFullTextTerms('foo "a  b" FOO ""', false)).toEqual(['foo', 'a  b']);
  expect(parseFullTextTerms('foo FOO', true)).toEqual(['foo', 'FOO']);
  expect(parseFullTextTerms(' -> ', false)).toEqual(['->']);
  expect(parseFullTextTerms('  ', false)).toEqual([]);
});

test('parts of a match stand in its replacement', () => {
  const match = /(?<first>a)(b)?/.exec('a')!;
  expect(expandReplacement('[$<first>$01$2$9$$$&$x$]', match)).toBe('[aa$a$x$]');
});
