/*
 * Types a query into quick open and deletes it again, in a window on a project of 100,000 empty
 * files. A script in the page notes how long the list takes to settle after each key, while the
 * window records the page's tasks. The first comparison does this work and keeps the longest task
 * of each round; the second merely reports those.
 */
import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { makeFolder } from '#test/driver/fixture.ts';
import type { Bench } from './support/harness.ts';
import { startWindow } from './support/window.ts';

const FOLDERS = 1000;
const FILES_PER_FOLDER = 100;
/**
 * Written without the hyphen of the file names, such as `part-7-of-12.ts`, so no name contains it
 * in one piece.
 */
const QUERY = 'part7';

/** Quick open in a project of 100,000 files: how long each key waits for its rows, and what that costs the page. */
const bench: Bench = async (compare) => {
  const folder = makeFolder();
  for (let each = 0; each < FOLDERS; each += 1) {
    // Spreads 1,000 modules over 20 packages: module 47 lies in `package-7`, as 47 % 20 is 7.
    const path = join(folder, `package-${each % 20}`, `module-${each}`);
    mkdirSync(path, { recursive: true });
    for (let file = 0; file < FILES_PER_FOLDER; file += 1) writeFileSync(join(path, `part-${file}-of-${each}.ts`), '');
  }
  await using window = await startWindow({ folder });
  const rows = '.quick-pick-list[aria-busy="false"] .quick-pick-item';
  try {
    await window.press('Control+p');
    await window.waitFor(rows);
    const tasks: number[] = [];
    await compare({
      name: 'from a key to the rows in a project of 100,000 files',
      async run() {
        // Installed anew in each round, with an empty `waits`. The clock starts at the event's own
        // `timeStamp`, so time spent before its handlers run counts too, and stops when the list
        // is no longer busy.
        await window.evaluate(`
          globalThis.waits = [];
          {
            const input = document.querySelector('.quick-pick-input');
            const list = document.querySelector('.quick-pick-list');
            let typed = 0;
            input.addEventListener('input', ({ timeStamp }) => (typed = timeStamp), { capture: true });
            const drawn = new MutationObserver(() => {
              if (list.ariaBusy === 'false') waits.push(performance.now() - typed);
            });
            drawn.observe(list, { attributeFilter: ['aria-busy'] });
            globalThis.stopWaits = () => drawn.disconnect();
          }
        `);
        // Five letters and five Backspaces make ten keys and leave the input empty for the next
        // round.
        const keys = [...QUERY.split(''), ...Array<string>(QUERY.length).fill('Backspace')];
        const costs = await window.tasksDuring(async () => {
          for (const [index, key] of keys.entries()) {
            await window.press(key);
            // The key at index 0 needs one entry in `waits`, the one at index 9 needs ten. So no
            // key is pressed before the rows of the last one are there.
            while (((await window.evaluate('waits.length')) as number) <= index) await window.frames(1);
          }
        });
        tasks.push(Math.max(...costs));
        return (await window.evaluate('stopWaits(); Math.max(...waits)')) as number;
      },
      rounds: 7,
      atMost: { value: 150 },
    });
    // Walks through `tasks` in the order of the rounds above, so both comparisons need the same
    // number of them.
    let next = 0;
    await compare({
      name: 'the longest task meanwhile',
      run: () => tasks[next++] as number,
      rounds: 7,
      atMost: { value: 16 },
    });
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
};
export default bench;
