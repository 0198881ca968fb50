import { mkdtempSync, realpathSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';

import { onTestFinished } from 'vitest';

import { removePrivateTree } from '../../plugin-host/packages/admission/cache/storage/private-tree.ts';

/** A fresh real directory that goes with the test. */
export function temporaryFolder(): string {
  const folder = realpathSync(mkdtempSync(path.join(tmpdir(), 'vorn-files-')));
  onTestFinished(() => {
    try {
      rmSync(folder, { recursive: true, force: true });
    } catch {
      // Only root can remove a sealed package that way.
      removePrivateTree(folder);
    }
  });
  return folder;
}
