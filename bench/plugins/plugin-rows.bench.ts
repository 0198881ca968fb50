import type { Bench } from '../support/harness.ts';
import { openBenchPage } from '../support/page-tasks.ts';

/** What the window's slicing and checks add to drawing a large view whose operations have arrived. */
const bench: Bench = async (compare) => {
  const page = await openBenchPage('plugin-rows');
  try {
    await compare({
      name: '5,000 rows from their submission until painted',
      run: () => page.measure('submitted'),
      peer: { name: 'one bare loop', run: () => page.measure('bare') },
      rounds: 7,
      atMost: { ratio: 2 },
    });
  } finally {
    await page.close();
  }
};
export default bench;
