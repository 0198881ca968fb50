/*
 * Compares the literal found in an expression with what is expected, first on chosen sources and
 * then on generated ones, where real matches are the judge.
 */
import { expect, test } from 'vitest';
import { requiredLiteral } from './required-literal.ts';

test.each([
  ['[a-z]+fish', 'fish'],
  [String.raw`\bfoo\.bar\(\w+`, 'foo.bar('],
  ['(ab(c|d)[)])longer.{2,3}x', 'longer'],
  ['abcd*', 'abc'],
  ['abcde+f', 'abcde'],
  [String.raw`[\]abcd]efg?`, undefined],
  ['abc|def', undefined],
  [String.raw`\u0041bcdef`, undefined],
  ['(?:abcdef)?', undefined],
  ['a{0}bcd', 'bcd'],
])('every match of %s holds %s', (source, literal) => {
  expect(requiredLiteral(source)).toBe(literal);
});

test('it never rules out a text that matches', () => {
  const pieces = [
    'abc',
    'a',
    'b+',
    'c?',
    'd*',
    '(x|y)',
    '(?:abc)?',
    '[a-c]',
    '.',
    '{',
    '}',
    ']',
    'a{2}',
    String.raw`\.`,
    '|',
    '^',
    '$',
  ];
  // A fixed seed repeats the same sources and texts on each run, so a failure can be reproduced.
  // The first draw is 7 * 48271 = 337897, which makes three pieces.
  let seed = 7;
  const random = (below: number): number => (seed = (seed * 48_271) % 2_147_483_647) % below;
  for (let round = 0; round < 20_000; round += 1) {
    const source = Array.from({ length: 1 + random(5) }, () => pieces[random(pieces.length)]).join('');
    const text = Array.from({ length: random(12) }, () => 'abcdxy.{}]'.charAt(random(10))).join('');
    let match: RegExpExecArray | null;
    try {
      match = new RegExp(source).exec(text);
    } catch {
      continue;
    }
    const literal = requiredLiteral(source);
    // Only a match together with a literal can disprove the claim; finding no literal is always
    // allowed.
    if (match && literal !== undefined)
      expect([source, text, match[0].includes(literal)]).toEqual([source, text, true]);
  }
});
