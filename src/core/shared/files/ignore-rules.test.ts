/*
 * Checks two nested rule files together, so that rule order, scope depth and skipped lines show in
 * one result.
 */
import { expect, test } from 'vitest';
import { isGitIgnored, parseGitIgnore } from './ignore-rules.ts';

test('the last matching rule of the deepest file decides', () => {
  const root = {
    directory: '',
    rules: parseGitIgnore(
      [
        '# comment',
        '*.tmp',
        '!keep.tmp',
        '/dist',
        'cache/',
        String.raw`\#note`,
        String.raw`\!loud`,
        '[z-a]',
        '/',
        '!',
      ].join('\r\n'),
      true,
    ),
  };
  const deep = { directory: 'src/app', rules: parseGitIgnore('!x.tmp\n/local', true) };
  // A trailing slash in the lists below marks a directory. It is passed on as the flag, which is
  // why "cache/" is ignored while a file named "cache" is not.
  const ignored = (path: string): boolean => isGitIgnored(path.replace(/\/$/, ''), path.endsWith('/'), [root, deep]);

  expect(root.rules.hasNegations).toBe(true);
  for (const path of [
    'x.tmp',
    'a/x.tmp',
    'dist/',
    'dist/a',
    'cache/',
    'a/cache/x',
    '#note',
    '!loud',
    'src/app/local',
  ]) {
    expect([path, ignored(path)]).toEqual([path, true]);
  }
  for (const path of ['keep.tmp', 'src/dist', 'cache', 'src/app/x.tmp', 'X.TMP', 'local', 'src/app/']) {
    expect([path, ignored(path)]).toEqual([path, false]);
  }
});
