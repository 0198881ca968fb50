/*
 * Compares two generated files in a bench page and sets limits for the time this takes, the
 * longest task during it and the scrolling afterwards. One page and one folder serve the whole
 * run. The first contest fills a list of longest tasks while it measures durations, and the second
 * merely reads that list, so their order matters.
 */
import { execFileSync } from 'node:child_process';
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { makeFolder } from '#test/driver/fixture.ts';
import type { Bench } from './support/harness.ts';
import { openBenchPage } from './support/page-tasks.ts';
import { changedLines, programLines } from './support/texts.ts';

/** Two files of 100,000 lines side by side, with a change every few hundred lines. */
const bench: Bench = async (compare) => {
  const lines = programLines(100_000);
  const folder = makeFolder({ before: lines.join('\n'), after: changedLines(lines).join('\n') });
  const page = await openBenchPage('diff');
  const tasks: number[] = [];
  try {
    await compare({
      name: 'comparing two files of 100,000 lines',
      async run() {
        tasks.push(await page.longestTask('compare'));
        return await page.measure('duration');
      },
      peer: { name: 'diff', run: () => runDiff(folder) },
      rounds: 7,
      atMost: { value: 1000 },
    });
    let next = 0;
    await compare({
      name: 'the longest task meanwhile',
      // Takes the numbers that the first contest stored, one a call, without comparing again.
      // Asking for more than were stored would give undefined, which the cast hides from the
      // compiler.
      run: () => tasks[next++] as number,
      rounds: 7,
      atMost: { value: 16 },
    });
    await compare({
      name: 'scrolling through the comparison, longest task',
      run: () => page.longestTask('scrollDiff'),
      peer: { name: 'CodeMirror scrolls 100,000 lines', run: () => page.longestTask('scrollEditor') },
      rounds: 7,
      atMost: { ratio: 1 },
    });
  } finally {
    await page.close();
    rmSync(folder, { recursive: true, force: true });
  }
};
export default bench;

function runDiff(folder: string): void {
  try {
    // With its output ignored, nothing that it prints is held in memory or has to fit a buffer.
    execFileSync('diff', [join(folder, 'before'), join(folder, 'after')], { stdio: 'ignore' });
  } catch (error) {
    // It found differences.
    if ((error as { status?: number }).status !== 1) throw error;
  }
}
