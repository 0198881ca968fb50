/*
 * Pins down how paths with backslashes compare and move: below a root that begins with a slash the
 * backslash is part of a name, while on a Windows drive it parts folders.
 */
import { expect, test } from 'vitest';
import { pathComparison } from '../platform/path-comparison.ts';
import { retargetPath } from './moved-path.ts';

test('a backslash parts folders on Windows only', () => {
  expect(pathComparison('linux').isSame('/work/a\\b', '/work/a/b')).toBe(false);
  expect(pathComparison('win32').isSame('C:\\work\\a\\b', 'c:/work/a/b')).toBe(true);
});

test.each([
  ['/work/a', '/work/a', '/work/\\', '/work/\\'],
  ['/work/\\/a\\b', '/work/\\', '/work/c', '/work/c/a\\b'],
  ['C:\\work\\a\\b', 'C:/work/a/', 'C:\\work\\c\\', 'C:\\work\\c\\b'],
])('%s, when %s becomes %s, is at %s', (file, from, to, moved) => {
  expect(retargetPath(file, from, to)).toBe(moved);
});
