import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import type { TestProject } from 'vitest/node';
import { leasePath } from '../src/core/main/filesystem/durable/lease-file.ts';
import { removeFolder } from '../src/core/main/filesystem/testing/temporary-folder.ts';

/** No run takes as long. */
const OLD_MS = 2 * 3_600_000;

/**
 * Runs once, before the first test. What `makeFolder` makes goes when all tests have ended, since many folders serve a
 * whole file. After a failure they stay, for whoever looks for its reason.
 */
export default function setup({ vitest }: TestProject): () => void {
  const folder = mkdtempSync(join(tmpdir(), 'vorn-'));
  const list = join(folder, 'list');
  process.env['VORN_MADE_FOLDERS'] = list;
  return () => {
    const made = existsSync(list) ? readFileSync(list, 'utf8').trimEnd().split('\n') : [];
    for (const one of vitest.state.getCountOfFailedTests() === 0 ? [...made, folder] : [folder]) {
      try {
        removeFolder(one);
      } catch {
        // A program that outlived its test still writes there.
      }
    }
    removeOldLeases(dirname(leasePath(folder)));
  };
}

/** Tests that name no folder for their leases share one with other runs. The application has its own. */
function removeOldLeases(folder: string): void {
  for (const name of readdirSync(folder)) {
    const lease = join(folder, name);
    const madeMs = statSync(lease, { throwIfNoEntry: false })?.mtimeMs ?? Infinity;
    if (madeMs < Date.now() - OLD_MS) rmSync(lease, { force: true });
  }
}
