/*
 * Takes two measures from one generated text. First a session of 200 tabs goes straight into a
 * store, without a window, and the host's longest hold is taken. Then a window opens 20 large
 * files, each changed by one key, and the longest page task is taken while more keys follow.
 */
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { makeFolder } from '#test/driver/fixture.ts';
import type { Bench } from './support/harness.ts';
import { longestHold } from './support/loop.ts';
import { openStore, storeSession } from './support/stored-session.ts';
import { programLines } from './support/texts.ts';
import { startWindow } from './support/window.ts';

const TABS = 200;
const DRAFTS_BYTES = 50 * 1024 * 1024;
const LARGE_FILES = 20;
const LARGE_FILE_BYTES = 2 * 1024 * 1024;

/** What keeping every unsaved text costs host and page. */
const bench: Bench = async (compare) => {
  const text = programLines(100_000).join('\n');
  const large = text.slice(0, LARGE_FILE_BYTES);
  const names = Array.from({ length: LARGE_FILES }, (_, index) => `part-${index}.ts`);
  const folder = makeFolder(Object.fromEntries(names.map((name) => [name, large])));
  const home = makeFolder();
  try {
    // 52,428,800 / 200 gives 262,144 characters for each tab, and as many bytes, since the
    // generated lines are pure ASCII.
    const unsaved = text.slice(0, DRAFTS_BYTES / TABS);
    const files = Array.from({ length: TABS }, (_, index) => ({ path: join(folder, `file-${index}.ts`), unsaved }));
    const store = openStore(home);
    await compare({
      name: 'longest hold of the host while 200 tabs with 50 MB of unsaved text are stored',
      run: () => longestHold(() => storeSession(store, folder, files)),
      rounds: 7,
      atMost: { value: 50 },
    });

    await using window = await startWindow({ folder });
    for (const name of names) {
      await window.openFile(join(folder, name));
      await window.press('x');
    }
    await compare({
      name: 'longest task of the page while one types among 20 unsaved files of 2 MB',
      async run() {
        await window.rest();
        const tasks = await window.tasksDuring(async () => {
          // Three letters and three Backspaces cancel out, so each round starts from the same
          // text.
          for (const key of ['a', 'b', 'c', 'Backspace', 'Backspace', 'Backspace']) {
            await window.press(key);
            await window.rest();
          }
        });
        return Math.max(...tasks);
      },
      rounds: 7,
      atMost: { value: 16 },
    });
  } finally {
    // The window is disposed of when the `try` block is left, before its folder goes.
    rmSync(folder, { recursive: true, force: true });
    rmSync(home, { recursive: true, force: true });
  }
};
export default bench;
