/*
 * Checks that a file URI becomes the path its platform would write, and that foreign, malformed or
 * wrongly escaped URIs give null.
 */
import { expect, test } from 'vitest';
import { pathOfFileUri } from './file-uri.ts';

test.each([
  ['file:///C:/src/a%20b.ts', 'win32', 'C:\\src\\a b.ts'],
  ['file:///C:/src/a%20b.ts', 'linux', '/C:/src/a b.ts'],
  ['https://x/y', 'linux', null],
  ['no uri', 'linux', null],
  ['file:///a%2Fb', 'linux', null],
  ['file:///a%zz', 'linux', null],
])('%s on %s is the path %s', (uri, platform, path) => expect(pathOfFileUri(uri, platform)).toBe(path));
