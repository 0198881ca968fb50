import { expect, test } from 'vitest';
import { isWorkspaceRelativePath } from './workspace-relative-path.ts';

test('only a path that stays below its folder is relative to the workspace', () => {
  const inside = ['src/app', 'src\\app', 'a/b.txt', '.env', '..a/b c'];
  const others = ['', '/src', '\\src', 'C:src', './src', 'src/', 'src//app', 'src/../x', 'a\\..\\..', 'a\0b', 1];
  expect([...inside, ...others].filter(isWorkspaceRelativePath)).toEqual(inside);
});
