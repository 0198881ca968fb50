/*
 * Starts a window on the same project from two homes, one with a stored session of 200 tabs and
 * one without. A start yields two times at once, first paint and the end of the restore. The first
 * comparison returns the paint and keeps the other time, which the second then reports without
 * starting anything.
 */
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { makeFolder } from '#test/driver/fixture.ts';
import type { Bench } from './support/harness.ts';
import { openStore, storeSession } from './support/stored-session.ts';
import { programLines } from './support/texts.ts';
import { startWindow } from './support/window.ts';

const TABS = 200;
const UNSAVED = 20;

/** A start that brings back 200 tabs, 20 of them with unsaved text, beside one that brings back nothing. */
const bench: Bench = async (compare) => {
  const text = programLines(500).join('\n');
  const names = Array.from({ length: TABS }, (_, index) => `part-${index}.ts`);
  const folder = makeFolder(Object.fromEntries(names.map((name) => [name, text])));
  const [full, empty] = [makeFolder(), makeFolder()];
  // The files at index 0 to 19 also get unsaved text, which differs from the file on disk by one
  // added line.
  const files = names.map((name, index) => ({
    path: join(folder, name),
    ...(index < UNSAVED ? { unsaved: `${text}\n// Not saved` } : {}),
  }));
  const restored: number[] = [];
  const start = async (home: string): Promise<{ readonly visible: number; readonly restored: number }> => {
    // The window closes when this function ends, so starts do not overlap.
    await using window = await startWindow({ folder, home });
    // Both are times since the page's own start. A missing entry becomes `NaN` instead of a zero
    // that would look fast.
    return await window.run(() => ({
      visible: performance.getEntriesByName('first-contentful-paint')[0]?.startTime ?? Number.NaN,
      restored: performance.getEntriesByName('vorn:session')[0]?.startTime ?? Number.NaN,
    }));
  };
  try {
    await storeSession(openStore(full), folder, files);
    await compare({
      name: 'from the page’s start until it is visible, with 200 tabs',
      async run() {
        const times = await start(full);
        restored.push(times.restored);
        return times.visible;
      },
      peer: { name: 'without tabs', run: async () => (await start(empty)).visible },
      rounds: 7,
      atMost: { value: 500 },
    });
    let next = 0;
    await compare({
      name: 'until all tabs are back',
      // Takes the recorded times in order, one a round, so the number of rounds has to match the
      // one above.
      run: () => restored[next++] as number,
      rounds: 7,
      atMost: { value: 1000 },
    });
  } finally {
    // Tries again while a folder is busy or not empty, as can happen when something still writes
    // into it.
    for (const each of [folder, full, empty]) rmSync(each, { recursive: true, force: true, maxRetries: 20 });
  }
};
export default bench;
