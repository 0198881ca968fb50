/*
 * Finds the benches below this folder, runs those named on the command line, or all of them, and
 * stores their figures. They run one after the other, so that none disturbs the measurement of
 * another.
 */
import { globSync } from 'node:fs';
import { basename, join } from 'node:path';
import { type Bench, compare, type Outcome } from './support/harness.ts';
import { describeOutcome, writeResults } from './results.ts';

const wanted = process.argv.slice(2);
/**
 * The key is the file name without its folder or ending, so `plugins/plugin-values.bench.ts` is
 * asked for as `plugin-values`. Names must differ across folders, or the later file replaces the
 * earlier.
 */
const files = new Map(
  globSync('**/*.bench.ts', { cwd: import.meta.dirname }).map((file) => [basename(file, '.bench.ts'), file]),
);
const names = [...files.keys()].toSorted();
const chosen = names.filter((name) => wanted.length === 0 || wanted.includes(name));
if (chosen.length === 0) throw new Error(`There is no such bench, but: ${names.join(', ')}`);

for (const name of chosen) {
  const outcomes: Outcome[] = [];
  const { default: bench } = (await import(join(import.meta.dirname, files.get(name)!))) as { default: Bench };
  console.log(`\n${name}`);
  try {
    // Wraps `compare` to note and print each outcome at once, so those before a failure are not
    // lost.
    await bench(async (contest) => {
      const outcome = await compare(contest);
      outcomes.push(outcome);
      console.log(describeOutcome(outcome));
      return outcome;
    });
  } catch (error) {
    // The others are measured all the same.
    console.error(error);
    process.exitCode = 1;
  }
  // What a bench could not measure keeps its last figures.
  if (outcomes.length > 0) writeResults(join(import.meta.dirname, 'results.md'), name, outcomes);
}
