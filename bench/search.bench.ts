/*
 * Compares the application's file search with ripgrep on a generated tree, for a plain word, the
 * same word with its case, and a pattern. The tree is written once and both sides search it with
 * the same query and options. One `FileSearch` serves all cases and is disposed of before the tree
 * is removed.
 */
import { execFile } from 'node:child_process';
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import type { SearchOptions } from '#contracts/shared/channels/search.ts';
import { FileSearch } from '#core/main/filesystem/search/file-search.ts';
import { requireProgram } from '#test/programs.mjs';
import type { Bench } from './support/harness.ts';

const FILES = 20_000;
const FOLDERS = 400;

/**
 * The search thread is loaded from `dist`, so a build has to come first.
 */
const threadScript = new URL('../dist/host/workers/search.js', import.meta.url);

const cases: readonly (readonly [name: string, query: string, options: SearchOptions])[] = [
  ['a rare word', 'Zebrafish', {}],
  ['the same in its own case', 'Zebrafish', { caseSensitive: true }],
  ['a pattern', '[a-z]+fish', { regex: true }],
];

/** Searches 20,000 files of together 450 MB, side by side with ripgrep. */
const bench: Bench = async (compare) => {
  const root = await mkdtemp(join(tmpdir(), 'search-bench-'));
  const search = new FileSearch(threadScript);
  try {
    await writeTree(root);
    for (const [name, query, options] of cases) {
      await compare({
        name: `searching 20,000 files for ${name}`,
        async run() {
          await search.searchInFilesGuarded(root, query, options);
        },
        peer: { name: 'ripgrep', run: () => ripgrep(root, query, options) },
        atMost: { ratio: 3 },
      });
    }
  } finally {
    await search.dispose();
    await rm(root, { recursive: true });
  }
};
export default bench;

async function ripgrep(root: string, query: string, options: SearchOptions): Promise<void> {
  // `-i` stands in unless the case counts, to match the options of the other side, and
  // `--no-config` keeps personal settings out.
  const argv = ['--no-config', '-n', ...(options.caseSensitive ? [] : ['-i']), '-e', query, root];
  // The default buffer of 1 MiB would end ripgrep on longer output. It also exits with an error
  // when nothing matches, so the tree has to contain a hit.
  await promisify(execFile)(requireProgram('rg'), argv, { maxBuffer: 1e9 });
}

/** Lines like those of programs, the same in every run. */
async function writeTree(root: string): Promise<void> {
  let seed = 1;
  // A multiplicative generator with a fixed seed. The first call makes the seed 48,271, so
  // `random(9)` gives 4 and the first line has 7 words. Products stay far below 2^53 and thus
  // exact. One more call anywhere changes everything after it.
  const random = (below: number): number => (seed = (seed * 48_271) % 2_147_483_647) % below;
  // No word contains `fish`, so all three queries hit just the lines added below.
  const words = 'const return import export async await string number value window editor buffer lazy fox'.split(' ');
  const line = (): string => Array.from({ length: 3 + random(9) }, () => words[random(words.length)]).join(' ');
  const lines = Array.from({ length: 5000 }, line);
  for (let folder = 0; folder < FOLDERS; folder += 1) {
    const directory = join(root, `part${folder % 20}`, `folder${folder}`);
    await mkdir(directory, { recursive: true });
    // 20,000 files in 400 folders make 50 each.
    for (let file = 0; file < FILES / FOLDERS; file += 1) {
      const text = Array.from({ length: random(1000) }, () => lines[random(lines.length)]);
      // About one file in 1,000 gets the word, so some 20 in all. It is the last line, behind up
      // to 999 others.
      if (random(1000) === 0) text.push('a Zebrafish');
      await writeFile(join(directory, `file${file}.ts`), text.join('\n'));
    }
  }
}
