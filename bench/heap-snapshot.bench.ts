/*
 * Lets a Node process load two packages and write a heap snapshot, then times how long a window
 * takes to show it, beside parsing the same text as JSON. The snapshot is made once and reopened
 * each round.
 */
import { execFileSync } from 'node:child_process';
import { readFileSync, rmSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { makeFolder } from '#test/driver/fixture.ts';
import type { Bench } from './support/harness.ts';
import { startWindow } from './support/window.ts';

const ROUNDS = 3;
const SCRIPT = `for (const name of process.argv.slice(1)) require(name);
require('node:v8').writeHeapSnapshot('a.heapsnapshot');`;

/** From the click on the snapshot of a Node process that loaded two test runners until its table is drawn. */
const bench: Bench = async (compare) => {
  const folder = makeFolder({ 'home/.config/Vorn/settings.json': '{ "languageServers": [] }' });
  const loaded = ['jest', '@playwright/test'].map((name) => resolve('node_modules', name));
  // The script runs in the temporary folder, so the snapshot lands there, and the packages need
  // absolute paths. After -e, process.argv holds the executable and then the arguments, hence
  // slice(1).
  execFileSync(process.execPath, ['-e', SCRIPT, ...loaded], { cwd: folder });
  const text = readFileSync(join(folder, 'a.heapsnapshot'), 'utf8');
  await using window = await startWindow({ folder, home: join(folder, 'home') });
  try {
    await compare({
      name: 'opening a heap snapshot',
      async run() {
        await window.waitFor('[role="treeitem"]');
        await window.rest();
        const start = performance.now();
        await window.evaluate(
          `[...document.querySelectorAll('[role="treeitem"]')].find((row) => row.textContent.includes('a.heap')).click()`,
        );
        await window.waitFor('.profile-table tbody tr');
        const took = performance.now() - start;
        // Without closing the tab, the next round would find this table at once and measure
        // nothing.
        await window.evaluate(`document.querySelector('.editor-group .tab-close').click()`);
        return took;
      },
      peer: { name: 'a bare JSON.parse', run: () => void JSON.parse(text) },
      rounds: ROUNDS,
      atMost: { ratio: 10 },
    });
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
};
export default bench;
