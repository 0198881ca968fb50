import { execFile } from 'node:child_process';
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import type { SearchOptions } from '#contracts/shared/channels/search.ts';
import { FileSearch } from '#core/main/filesystem/search/file-search.ts';

const FILES = 20_000;
const FOLDERS = 400;
const ROUNDS = 9;

/** How long our search takes for each second of ripgrep's, in the middle of several rounds. */
export interface SearchMeasure {
  readonly query: string;
  readonly milliseconds: number;
  readonly ripgrepMilliseconds: number;
  readonly ratio: number;
}

const cases: readonly (readonly [string, SearchOptions])[] = [
  ['Zebrafish', {}],
  ['Zebrafish', { caseSensitive: true }],
  ['[a-z]+fish', { regex: true }],
];

/** Searches 20,000 files of together 450 MB for a rare word, side by side with ripgrep. */
export async function measureSearch(threadScript: URL): Promise<SearchMeasure[]> {
  const root = await mkdtemp(join(tmpdir(), 'search-bench-'));
  const search = new FileSearch(threadScript);
  try {
    await writeTree(root);
    const measures: SearchMeasure[] = [];
    for (const [query, options] of cases) {
      const ours: number[] = [];
      const theirs: number[] = [];
      for (let round = 0; round < ROUNDS; round += 1) {
        ours.push(await timeOf(() => search.searchInFilesGuarded(root, query, options)));
        theirs.push(await timeOf(() => ripgrep(root, query, options)));
      }
      const milliseconds = median(ours);
      const ripgrepMilliseconds = median(theirs);
      measures.push({ query, milliseconds, ripgrepMilliseconds, ratio: milliseconds / ripgrepMilliseconds });
    }
    return measures;
  } finally {
    await search.dispose();
    await rm(root, { recursive: true });
  }
}

async function ripgrep(root: string, query: string, options: SearchOptions): Promise<unknown> {
  const argv = ['--no-config', '-n', ...(options.caseSensitive ? [] : ['-i']), '-e', query, root];
  return await promisify(execFile)('rg', argv, { maxBuffer: 1e9 });
}

async function timeOf(run: () => Promise<unknown>): Promise<number> {
  const start = performance.now();
  await run();
  return performance.now() - start;
}

function median(values: readonly number[]): number {
  return values.toSorted((left, right) => left - right)[values.length >> 1] ?? Number.NaN;
}

/** Lines like those of programs, the same in every run. */
async function writeTree(root: string): Promise<void> {
  let seed = 1;
  const random = (below: number): number => (seed = (seed * 48_271) % 2_147_483_647) % below;
  const words = 'const return import export async await string number value window editor buffer lazy fox'.split(' ');
  const line = (): string => Array.from({ length: 3 + random(9) }, () => words[random(words.length)]).join(' ');
  const lines = Array.from({ length: 5000 }, line);
  for (let folder = 0; folder < FOLDERS; folder += 1) {
    const directory = join(root, `part${folder % 20}`, `folder${folder}`);
    await mkdir(directory, { recursive: true });
    for (let file = 0; file < FILES / FOLDERS; file += 1) {
      const text = Array.from({ length: random(1000) }, () => lines[random(lines.length)]);
      if (random(1000) === 0) text.push('a Zebrafish');
      await writeFile(join(directory, `file${file}.ts`), text.join('\n'));
    }
  }
}

if (import.meta.main) {
  console.table(await measureSearch(new URL('../dist/host/workers/search.js', import.meta.url)));
}
