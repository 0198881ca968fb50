/*
 * Checks how versions are ordered, which versions a range admits and which texts are refused as
 * ranges. A row of the second test lists versions inside and outside its range, and filtering both
 * lists must give back just the inside ones, in their order.
 */
import { expect, test } from 'vitest';
import { compareSemver, parseEngineRange, parseSemver, satisfiesEngineRange } from './engines.ts';

test('versions are ordered as Semantic Versioning orders them', () => {
  const texts = '1.0.0-2 1.0.0-10 1.0.0-a 1.0.0-alpha 1.0.0-alpha.1 1.0.0-beta 1.0.0 1.0.1 1.2.0 1.10.0 2.0.0';
  const versions = texts.split(' ').map((text) => parseSemver(text)!);
  // The place in the list is the expected order: 1.0.0-2 at 0 against 1.0.0-10 at 1 must give -1,
  // and a version against itself 0.
  versions.forEach((a, i) => versions.forEach((b, j) => expect(compareSemver(a, b)).toBe(Math.sign(i - j))));
});

test.each([
  ['*', '0.0.0-a 9.9.9', '1.2 9007199254740992.0.0'],
  ['1.2.3', '1.2.3+build.5', '1.2.4 1.2.3-a'],
  ['<1.2.3', '1.2.2', '1.2.3-rc.1 1.2.3'],
  ['<1.2.3-beta', '1.2.3-alpha', '1.2.3-beta'],
  ['^1.2.3', '1.2.3 1.9.0', '1.2.2 2.0.0-alpha 2.0.0'],
  ['^0.2.3', '0.2.9', '0.3.0'],
  ['^0.0.3', '0.0.3', '0.0.4'],
  ['~1.2.3', '1.2.9', '1.3.0-rc.1'],
  ['>1.0.0  <=2.0.0 || 3.0.0', '2.0.0 3.0.0', '1.0.0 2.0.1'],
])('%s admits %s and not %s', (range, inside, outside) => {
  const all = `${inside} ${outside}`.split(' ');
  expect(all.filter((version) => satisfiesEngineRange(version, range)).join(' ')).toBe(inside);
});

test.each([
  '',
  ' *',
  '*\t',
  '* 1.0.0',
  '1.0.0 ||',
  '>=1.2.3+build',
  '>= 1.0.0',
  '^9007199254740991.0.0',
  '1.0.0 '.repeat(9).trim(),
])('%j is no range', (text) => expect(parseEngineRange(text)).toBeNull());
