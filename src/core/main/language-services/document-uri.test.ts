/*
 * Checks the strictly encoded file URIs of a POSIX path, a Windows drive path and a network share.
 */
import { expect, test } from 'vitest';
import { vscodeFileUri } from './document-uri.ts';

test.each([
  ['/w é(1)+@/a~_.md', 'linux', 'file:///w%20%C3%A9%281%29%2B%40/a~_.md'],
  ['C:\\Dir\\a.md', 'win32', 'file:///c%3A/Dir/a.md'],
  ['\\\\Host\\Share\\a.md', 'win32', 'file://host/Share/a.md'],
] as const)('%s on %s is %s', (path, platform, uri) => {
  expect(vscodeFileUri(path, platform)).toBe(uri);
});
