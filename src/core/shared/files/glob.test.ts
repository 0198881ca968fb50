/*
 * Tests globs against paths that they must cover and paths that they must not. Globs with few runs
 * and choices are answered by an expression and the others by the automaton, so the rows hold both
 * to the same meaning.
 */
import { expect, test } from 'vitest';
import { type GlobOptions, globToRegExp } from './glob.ts';

// Each row gives a glob, the paths it matches, the paths it doesn't and its options. The last four
// rows exceed a limit: seven pairs of braces, for example, make 2^7 = 128 combinations where 64
// are allowed.
test.each<[string, string[], string[], (GlobOptions & { forceRoot?: boolean })?]>([
  ['vendor', ['vendor', 'src/vendor', 'vendor/x/y'], ['vendors', 'src/xvendor']],
  ['*.log', ['a.log', 'logs/a.log'], ['a.log/x', 'a.logs']],
  ['*.log', ['a.log/x'], ['a.logs/x'], { descendants: 'always' }],
  ['src/*.md', ['src/a.md', 'src/.md'], ['x/src/a.md', 'src/sub/a.md']],
  [String.raw` src\*.md `, ['src/a.md'], []],
  ['**/*.md', ['a.md', 'x/y/a.md'], ['a.md/x']],
  ['a**b', ['a/x/b', 'ab'], ['a/x/c']],
  ['a/**', ['a/', 'a/b/c'], ['a', 'b']],
  ['build/', ['build/x', 'a/build/x', 'build/'], ['build', 'rebuild/x']],
  ['{src,test}/**', ['src/a', 'test/b/c'], ['a/src/b', 'src']],
  ['a{,b}c', ['ac', 'abc'], ['abbc']],
  ['file{', ['file{'], ['file']],
  ['[!a]bc', ['xbc'], ['abc']],
  ['[!]x', ['!x'], ['ax']],
  ['[[x]1', ['[1', 'x1'], ['a1']],
  ['[]', ['[]'], ['x']],
  ['f?.c', ['fo.c', 'f😀.c'], ['f/.c', 'f.c', 'foo.c']],
  ['a+(b).$^|c', ['a+(b).$^|c'], ['aab.c']],
  ['README', ['readme', 'docs/ReadMe'], []],
  ['README', ['README'], ['readme'], { caseSensitive: true }],
  ['dist', ['dist', 'dist/a'], ['src/dist'], { forceRoot: true }],
  // More wildcards than an expression is trusted with.
  ['**/a*b/**/*.{c,d}', ['a1b/x.c', 'x/ab/y/z/x.D'], ['x/a/b/x.c', 'x/ab/x.e']],
  ['*-*-*-*', ['a-b-c-d', 'x/---'], ['a-b-c', 'a-b/c-d-e']],
  ['*-*-*-[0-9]?/', ['a-b-c-1x/y'], ['a-b-c-1x', 'a-b-c-xx/y']],
  ['{a,b}{a,b}{a,b}{a,b}{a,b}{a,b}{a,b}c', ['abababac', 'x/bbbbbbbC'], ['abababc']],
])('%s', (pattern, matching, others, options = {}) => {
  const glob = globToRegExp(pattern, options.forceRoot, options);
  for (const path of matching) expect([path, glob.test(path)]).toEqual([path, true]);
  for (const path of others) expect([path, glob.test(path)]).toEqual([path, false]);
});

// Callers that read settings or ignore files catch this error to drop one pattern and keep the
// rest.
test('a malformed class does not compile', () => {
  expect(() => globToRegExp('[z-a]')).toThrow(SyntaxError);
});

// Every path fails only at the final "b", so a backtracking matcher would try each way to split it
// first: 2^60 for the alternatives.
test.each([
  ['stars', `${'*a'.repeat(40)}b`, 'a'.repeat(250)],
  ['directories', `${'**/'.repeat(30)}${'**/a/'.repeat(20)}b`, 'a/'.repeat(1000)],
  ['alternatives', `${'{a,a}'.repeat(60)}b`, 'a'.repeat(250)],
])('no glob can hang on its %s', (_, pattern, path) => {
  expect(globToRegExp(pattern).test(path)).toBe(false);
});
