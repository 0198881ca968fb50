/*
 * Holds down how exclusion patterns, toggle maps and path relations behave at their edges:
 * malformed patterns, letter case, separators and empty paths.
 */
import { expect, test } from 'vitest';
import { compileExclusions, isGlobToggleMap } from './exclusions.ts';
import { MAX_EXCLUDE_PATTERN_LENGTH, MAX_EXCLUDE_PATTERNS } from './limits.ts';
import { relativeWithin, withinIncludedDirectory } from './path-relation.ts';

test('an exclusion covers what lies below a match, and a malformed pattern excludes nothing', () => {
  // `[z-a]` is a reversed range and so the malformed one; the patterns after it must still work.
  const exclusions = compileExclusions(['[z-a]', '**/.git', '*.tmp']);
  expect(exclusions.matches(String.raw`src\.git\config`)).toBe(true);
  expect(exclusions.matches('a.tmp/inside')).toBe(true);
  expect(exclusions.matches('src/main.ts')).toBe(false);
  expect(exclusions.matches('')).toBe(false);
  expect(exclusions.matches('a.TMP')).toBe(true);
});

test('a long list of patterns is tried in steps', () => {
  const names = Array.from({ length: MAX_EXCLUDE_PATTERNS }, (_, index) => `name${index}`);
  const exclusions = compileExclusions(names);
  for (const path of ['src/main.ts', `src/${names.at(-1)}/x`, names[0]!, '']) {
    const steps = exclusions.matchSteps(path);
    let taken = 0;
    let step = steps.next();
    // The last step is not counted: it is done and carries the answer.
    for (; !step.done; step = steps.next()) taken += 1;
    expect(step.value).toBe(exclusions.matches(path));
    // The two paths under `src` match nothing or only the last name, so they go through the long
    // list and pause more than four times. The first name and the empty path are settled sooner.
    expect(taken > 4).toBe(path.startsWith('src'));
  }
});

test('a toggle map is a plain record of patterns and switches', () => {
  expect(isGlobToggleMap({ '**/.git': true, '*.log': false })).toBe(true);
  for (const value of [
    null,
    ['a'],
    { ' ': true },
    { 'a\0': true },
    { a: 1 },
    { ['a'.repeat(MAX_EXCLUDE_PATTERN_LENGTH + 1)]: true },
    Object.create({ inherited: true }),
  ]) {
    expect(isGlobToggleMap(value)).toBe(false);
  }
});

// Below a drive the letter case is ignored but kept in the result, as `A/b` shows.
test.each([
  [String.raw`C:\Work`, 'c:/work/A/b', 'A/b'],
  ['C:/', String.raw`c:\a`, 'a'],
  ['/work', '/workspace/a', null],
  ['/work/', '/work', ''],
  ['/', '/a/b', 'a/b'],
  ['/work', '/Work/a', null],
  ['/work', '/work/\\', '\\'],
  ['/work/a', String.raw`/work/a\b`, null],
  [String.raw`\\server\share`, '//server/share/a\\b', 'a/b'],
])('%s holds %s as %s', (root, target, relative) => {
  expect(relativeWithin(root, target)).toBe(relative);
});

// The empty entry among the directories takes in nothing, as `lib` and the empty path show.
test('an included directory takes in the way to it and everything inside', () => {
  const directories = [['src', 'App'], []];
  expect(
    ['src', 'SRC/app', 'src/app/x/y', 'src/lib', 'lib', ''].map((path) => withinIncludedDirectory(path, directories)),
  ).toEqual([true, true, true, false, false, false]);
});
