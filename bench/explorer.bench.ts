import type { Bench } from './support/harness.ts';
import { openBenchPage } from './support/page-tasks.ts';

/** A frame at 60 a second. */
const MOST_MS = 16;

/** The longest task while a tree of 100,000 rows is used, beside an editor component that scrolls as many lines. */
const bench: Bench = async (compare) => {
  const page = await openBenchPage('explorer');
  const peer = { name: 'CodeMirror scrolls 100,000 lines', run: () => page.longestTask('scrollEditor') };
  const cases = [
    ['scrolling 100,000 rows of the explorer, longest task', 'scrollTree'],
    ['closing and opening a folder among them, longest task', 'openAndCloseFolder'],
  ] as const;
  try {
    for (const [name, action] of cases) {
      await compare({ name, run: () => page.longestTask(action), peer, rounds: 7, atMost: { value: MOST_MS } });
    }
  } finally {
    await page.close();
  }
};
export default bench;
