/*
 * Checks the last part of paths from slash roots, drives and shares, trailing separators included.
 */
import { expect, test } from 'vitest';
import { baseName } from './base-name.ts';

test.each([
  ['/p/a.txt', 'a.txt'],
  ['/p/back\\slash', 'back\\slash'],
  ['/p/', 'p'],
  ['/', '/'],
  ['C:\\p\\a.txt', 'a.txt'],
  ['C:\\', 'C:'],
  ['\\\\host\\share\\a/b', 'b'],
])('%s ends in %s', (path, name) => expect(baseName(path)).toBe(name));
