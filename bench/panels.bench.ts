import type { Bench } from './support/harness.ts';
import { openBenchPage } from './support/page-tasks.ts';

/** A frame at 60 a second. */
const MOST_MS = 16;

/** The longest task while long lists are used, beside an editor component that scrolls as many lines. */
const bench: Bench = async (compare) => {
  const page = await openBenchPage('panels');
  const peer = { name: 'CodeMirror scrolls 100,000 lines', run: () => page.longestTask('scrollEditor') };
  const cases = [
    ['scrolling 100,000 problems, longest task', 'scrollProblems'],
    ['filtering 100,000 problems, longest task', 'filterProblems'],
    ['scrolling 1,000,000 lines of output, longest task', 'scrollOutput'],
    ['2,000 lines of output a frame, longest task', 'writeOutput'],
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
