/*
 * Opens one bench page for a large review and measures in it how long the review takes to open,
 * then the longest tasks of a check mark and of scrolling. The page is closed even when a contest
 * fails.
 */
import type { Bench } from './support/harness.ts';
import { openBenchPage } from './support/page-tasks.ts';

/** The review of the largest edit: 50,000 changes in 2,000 files. */
const bench: Bench = async (compare) => {
  const page = await openBenchPage('edits');
  try {
    await compare({
      name: 'opening the review of 50,000 changes',
      // Drops the number, so that this contest, unlike the next two, does not report the longest
      // task.
      run: async () => {
        await page.longestTask('openReview');
      },
      atMost: { value: 3000 },
    });
    await compare({
      name: 'a check mark among them, longest task',
      run: () => page.longestTask('checkFile'),
      atMost: { value: 50 },
    });
    await compare({
      name: 'scrolling through them, longest task',
      run: () => page.longestTask('scrollReview'),
      peer: { name: 'CodeMirror scrolls 100,000 lines', run: () => page.longestTask('scrollEditor') },
      atMost: { ratio: 1 },
    });
  } finally {
    await page.close();
  }
};
export default bench;
