/*
 * Compares the whole map that `distinguishingFolders` returns for plain lists of paths, without a
 * page.
 */
import { expect, test } from 'vitest';
import { distinguishingFolders } from './tab-places.ts';

// In the last row both folders end in `p`, so `/p/x.md` needs one part more, the empty root, and
// reads `/p`.
test.each([
  [['/p/a.ts', '/p/b.ts', '/p/a.ts'], {}],
  [['/p/ui/index.ts', '/p/host/index.ts', '/p/a.ts'], { '/p/ui/index.ts': 'ui', '/p/host/index.ts': 'host' }],
  [
    ['/p/one/src/index.ts', '/p/two/src/index.ts', '/p/lib/index.ts'],
    { '/p/one/src/index.ts': 'one/src', '/p/two/src/index.ts': 'two/src', '/p/lib/index.ts': 'lib' },
  ],
  [['C:\\a\\x.md', 'C:\\b\\x.md'], { 'C:\\a\\x.md': 'a', 'C:\\b\\x.md': 'b' }],
  [['/p/x.md', '/p/q/p/x.md'], { '/p/x.md': '/p', '/p/q/p/x.md': 'q/p' }],
])('files of one name are told apart by their folders: %j', (paths, folders) => {
  expect(Object.fromEntries(distinguishingFolders(paths))).toEqual(folders);
});
