/*
 * Runs the file search end to end through its worker script, on a fresh temporary folder for each
 * test. One search object serves all tests, so a search that was cancelled or timed out must leave
 * it usable for the next. The tests cover finding, ending early, replacing and listing, and mostly
 * compare short "path:line:column+length" strings or the answer's fields. Failures are expected as
 * fields of the answer, not as rejections.
 */
import { chmod, mkdir, mkdtemp, readFile, realpath, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join, relative } from 'node:path';
import { initI18n, setLanguage, t } from '#contracts/shared/i18n/translation.ts';
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, onTestFinished, test } from 'vitest';
import type { SearchAnswer, SearchOptions } from '#contracts/shared/channels/search.ts';
import { FileSearch } from './file-search.ts';
import { createLatestWorkspaceSearch } from './latest-search.ts';
import { BATCHES_BEFORE_THREADS, FILES_PER_BATCH, MAX_FILE_BYTES } from './limits.ts';
import type { WalkPolicy } from './walk-exclusions.ts';

let search: FileSearch;
let root: string;

beforeAll(() => {
  search = new FileSearch(new URL('search.worker.ts', import.meta.url));
});
afterAll(() => search.dispose());
beforeEach(async () => {
  // Hits are compared with paths built from the root, so a temporary folder that is itself reached
  // through a link has to be resolved first.
  root = await realpath(await mkdtemp(join(tmpdir(), 'file-search-')));
});
afterEach(() => rm(root, { recursive: true }));

async function write(files: Readonly<Record<string, string | Uint8Array>>): Promise<void> {
  for (const [path, content] of Object.entries(files)) {
    await mkdir(dirname(join(root, path)), { recursive: true });
    await writeFile(join(root, path), content);
  }
}

/** "path:line:column+length" of each hit. */
function places({ hits, error }: SearchAnswer): string[] {
  // An error takes the place of the hits, so a failed search shows its message in the comparison
  // instead of an empty list.
  if (error !== undefined) return [error];
  return hits.map((hit) => `${relative(root, hit.path)}:${hit.line}:${hit.column}+${hit.matchLength}`);
}

async function find(query: string, opts: SearchOptions = {}, policy?: WalkPolicy): Promise<string[]> {
  return places(await search.searchInFilesGuarded(root, query, opts, { policy }));
}

describe('searching', () => {
  test('hits come file by file in the order of names, with their lines', async () => {
    await write({ 'b.txt': 'one\r\ntwo One\n', 'a/z.txt': '\ufeffone', 'c.bin': 'one\0', 'a/b/c.txt': 'none' });
    // Lines and columns count from zero, and the byte order mark takes no column. A folder's own
    // files come before those of its subfolders, hence `a/z.txt` before `a/b/c.txt`. The file with
    // a zero byte gives no hit.
    expect(await find('one')).toEqual(['b.txt:0:0+3', 'b.txt:1:4+3', 'a/z.txt:0:0+3', 'a/b/c.txt:0:1+3']);
    expect(await find('one', { caseSensitive: true, include: ['*.txt'], exclude: ['a'] })).toEqual(['b.txt:0:0+3']);
    // Four scanned files include `c.bin`, and the text comes without its line ending.
    expect(await search.searchInFilesGuarded(root, 'two', {})).toEqual({
      hits: [{ path: join(root, 'b.txt'), line: 1, column: 0, matchLength: 3, text: 'two One' }],
      scannedFiles: 4,
      truncated: false,
    });
    expect(await search.searchInFilesGuarded(root, '', {})).toEqual({ hits: [], scannedFiles: 0, truncated: false });
  });

  test('a search ends at its limit, within a line', async () => {
    await write({ 'a.txt': 'xxxx\nxxxx' });
    const answer = await search.searchInFilesGuarded(root, 'x', { maxHits: 3 });
    expect(answer).toMatchObject({ hits: { length: 3 }, truncated: true });
    // A limit below one still yields one hit.
    expect(await find('x', { maxHits: -5 })).toHaveLength(1);
  });

  test('links are not followed, and what is too large is counted', async () => {
    await write({
      'large.txt': Buffer.alloc(MAX_FILE_BYTES + 1, 'x'),
      'fits.txt': Buffer.alloc(MAX_FILE_BYTES, 'x\n'),
    });
    await symlink('/etc', join(root, 'outside'));
    await symlink('/etc/passwd', join(root, 'passwd'));
    const answer = await search.searchInFilesGuarded(root, 'root|^x', { regex: true, maxHits: 1 });
    expect(answer.hits[0]?.path).toBe(join(root, 'fits.txt'));
    // `/etc/passwd` normally contains "root:", so an empty answer shows that neither link was
    // followed.
    expect(await search.searchInFilesGuarded(root, 'root:', {})).toMatchObject({ hits: [], skippedLargeFiles: 1 });
  });

  test('a pattern that does not compile says so', async () => {
    const answer = { hits: [], errorCode: 'invalid_pattern', error: expect.any(String) };
    expect(await search.searchInFilesGuarded(root, '(', { regex: true })).toMatchObject(answer);
    // A reversed range in a file pattern is reported the same way as a broken query.
    expect(await search.searchInFilesGuarded(root, 'x', { include: ['[z-a]'] })).toMatchObject(answer);
  });

  test('a large folder is searched by several threads, still in order', async () => {
    // Five batches more than the threshold, and a last one of only 3 files.
    const count = FILES_PER_BATCH * (BATCHES_BEFORE_THREADS + 5) + 3;
    // Padding makes the order of the names the order of the numbers; without it "10" would sort
    // before "2".
    const names = Array.from({ length: count }, (_, index) => `${String(index).padStart(5, '0')}.txt`);
    await write(Object.fromEntries(names.map((name) => [name, `has ${name}`])));
    // The full search is repeated after one that stopped at 700, so anything left over from the
    // early end would disturb it.
    for (const maxHits of [count, 700, count]) {
      const answer = await search.searchInFilesGuarded(root, 'has', { maxHits });
      expect(answer.hits.map(({ path }) => relative(root, path))).toEqual(names.slice(0, maxHits));
      // True in all three rounds: reaching the limit counts as truncated, even when the limit
      // equals the number of hits.
      expect(answer.truncated).toBe(maxHits <= count);
    }
    expect((await search.searchInFilesGuarded(root, 'nothing', {})).scannedFiles).toBe(count);
  });

  test("the project's settings and ignore files keep files out", async () => {
    await write({
      '.gitignore': 'out\n*.log\n!keep.log',
      'out/a.ts': 'x',
      'a.log': 'x',
      'keep.log': 'x',
      'src/.gitignore': '!b.log',
      'src/b.log': 'x',
      'src/hidden.ts': 'x',
      'node_modules/m.js': 'x',
      '.cache/c.ts': 'x',
      '.github/ci.yml': 'x',
    });
    // An exclusion set to false neither hides `keep.log` nor brings back `a.log`.
    const policy = {
      root,
      filesExclude: { 'src/hidden.*': true, '*.log': false },
      searchExclude: { '**/node_modules': true },
      useIgnoreFiles: true,
    };
    // The nested ignore file overrides the outer one, so `src/b.log` is found although `*.log` is
    // ignored above it.
    expect(await find('x', {}, policy)).toEqual(['keep.log:0:0+1', 'src/b.log:0:0+1']);
    // Naming the dotted folder in `include` brings in what the search before left out.
    expect(await find('x', { include: ['.github/**'] }, policy)).toEqual(['.github/ci.yml:0:0+1']);
    // Without ignore files `out/a.ts` returns, while `src/hidden.ts` stays out through the
    // settings and `.cache/c.ts` although `*.ts` fits it.
    expect(await find('x', { include: ['*.ts'] }, { ...policy, useIgnoreFiles: false })).toEqual(['out/a.ts:0:0+1']);
    // Even without a policy, `node_modules` is left out.
    expect(await find('x', { include: ['*.js', '*.yml'] })).toEqual(['.github/ci.yml:0:0+1']);
  });

  test('a linked folder is searched under the name it was opened by', async () => {
    await write({ 'real/a/b.txt': 'x' });
    // Links met inside a folder are not followed, but the folder to be searched may itself be one.
    await symlink('real', join(root, 'link'));
    const { hits } = await search.searchInFilesGuarded(join(root, 'link'), 'x', {});
    expect(hits.map(({ path }) => path)).toEqual([join(root, 'link/a/b.txt')]);
  });
});

describe('ending a search', () => {
  const endless = { regex: true } as const;

  test('an expensive pattern is stopped by its deadline and by a cancel', async () => {
    await write({ 'a.txt': 'a'.repeat(60) });
    // Nothing can follow the end of the text, so the pattern fails only after trying the ways to
    // split 60 letters into groups, about doubling with each letter. The 600 ms are told as 1s.
    expect(await search.searchInFilesGuarded(root, '(a+)+$!', endless, { deadlineMs: 600 })).toMatchObject({
      errorCode: 'timed_out',
      error: 'search stopped after 1s: the pattern is too expensive',
    });
    const controller = new AbortController();
    const cancelled = search.searchInFilesGuarded(root, '(a+)+$!', endless, { signal: controller.signal });
    controller.abort();
    expect(await cancelled).toMatchObject({ errorCode: 'cancelled', error: 'search cancelled' });
    // An ordinary search has to work right after two that were broken off.
    expect(await find('a', { maxHits: 1 })).toEqual(['a.txt:0:0+1']);
  });

  test('a newer search of the same folder by the same window cancels the older', async () => {
    await write({ 'a.txt': 'a'.repeat(60) });
    const latest = createLatestWorkspaceSearch((...request) => search.searchInFilesGuarded(...request));
    const gone = new AbortController();
    // The two windows share a signal but have different `page` objects, and that alone tells them
    // apart.
    const window = { page: {}, signal: gone.signal };
    const other = { page: {}, signal: gone.signal };
    const first = latest.search(window, root, '(a+)+$!', endless);
    const unrelated = latest.search(other, root, '(a+)+$!', endless);
    // Same window and same root as the first search, which this one therefore cancels; the search
    // of the other window goes on.
    const second = latest.search(window, root, 'aa', { maxHits: 1 });
    expect(await first).toMatchObject({ errorCode: 'cancelled' });
    expect(await second).toMatchObject({ hits: { length: 1 } });
    // The shared signal ends the search that no newer one had replaced.
    gone.abort();
    expect(await unrelated).toMatchObject({ errorCode: 'cancelled' });
  });
});

describe('replacing', () => {
  test('only what matches changes, in the files that may', async () => {
    const mode = 0o640;
    await write({ 'a.txt': '\ufeffone two\r\nONE', 'b.txt': 'one', 'c.txt': 'none', 'd.txt': 'xyz' });
    await chmod(join(root, 'a.txt'), mode);
    // `d.txt` may change but has no match, and `b.txt` has a match but may not change, so one
    // changed file is expected.
    const onlyPaths = ['a.txt', 'd.txt'].map((name) => join(root, name));
    const answer = await search.replaceInFilesGuarded(root, '(o)ne', '$1$1', { regex: true, onlyPaths });
    expect(answer).toEqual({ changedFiles: 1, replacements: 2, failures: [] });
    // Each `$1` takes the letter as it was found, so "ONE" becomes "OO"; the byte order mark and
    // the line ending survive.
    expect(await readFile(join(root, 'a.txt'), 'utf8')).toBe('\ufeffoo two\r\nOO');
    expect(await readFile(join(root, 'b.txt'), 'utf8')).toBe('one');
    // Without `regex` the replacement is literal text. The two files are `b.txt` and `c.txt`,
    // whose "none" contains the query.
    expect(await search.replaceInFilesGuarded(root, 'one', '$1', {})).toMatchObject({ changedFiles: 2 });
    expect(await readFile(join(root, 'b.txt'), 'utf8')).toBe('$1');
  });

  test('a file that is not UTF-8 or write-protected is left as it is and told in the language of the host', async () => {
    setLanguage('en');
    // The language is shared by the whole module, so it is reset even when an expectation fails.
    onTestFinished(() => initI18n(undefined));
    // "one " and then 0xCF, which needs a continuation byte between 0x80 and 0xBF; 0xF0 is none.
    // The query does occur in the file, so only its encoding stops the replacement.
    const bytes = Buffer.from([0x6f, 0x6e, 0x65, 0x20, 0xcf, 0xf0]);
    await write({ 'ansi.txt': bytes, 'fixed.txt': 'one', 'plain.txt': 'one' });
    await chmod(join(root, 'fixed.txt'), 0o444);
    expect(await search.replaceInFilesGuarded(root, 'one', 'two', {})).toEqual({
      changedFiles: 1,
      replacements: 1,
      failures: [
        { path: join(root, 'ansi.txt'), error: 'The file is not UTF-8 text' },
        { path: join(root, 'fixed.txt'), error: t('ipcErrors.fileForbidden', { path: join(root, 'fixed.txt') }) },
      ],
    });
    expect(await readFile(join(root, 'fixed.txt'), 'utf8')).toBe('one');
    expect(await readFile(join(root, 'ansi.txt'))).toEqual(bytes);
  });

  test('files that are too large to be looked at are told', async () => {
    await write({ 'large.txt': Buffer.alloc(MAX_FILE_BYTES + 1, 'one'), 'small.txt': 'one' });
    // A file over the limit is counted apart and is no failure, although it is full of matches.
    expect(await search.replaceInFilesGuarded(root, 'one', 'two', {})).toEqual({
      changedFiles: 1,
      replacements: 1,
      failures: [],
      skippedLargeFiles: 1,
    });
  });

  test('a folder that can’t be read is told', async () => {
    const gone = join(root, 'gone');
    const answer = await search.replaceInFilesGuarded(gone, 'one', 'two', {});
    // The unreadable root is itself the failed path; the call doesn't reject.
    expect(answer).toMatchObject({ changedFiles: 0, failures: [{ path: gone }] });
  });

  test('a deadline tells what was changed before it', async () => {
    // The first file matches as a whole at once and becomes "x". The second has no "b", so the
    // pattern backtracks until the deadline, and the failure names the root instead of that file.
    await write({ 'a.txt': 'aab', 'b.txt': 'a'.repeat(60) });
    expect(await search.replaceInFilesGuarded(root, '(a+)+b', 'x', endlessOptions, { deadlineMs: 1500 })).toEqual({
      changedFiles: 1,
      replacements: 1,
      failures: [{ path: root, error: 'search stopped after 2s: the pattern is too expensive' }],
    });
    expect(await readFile(join(root, 'a.txt'), 'utf8')).toBe('x');
  });
  // Declared after the test that uses it, which works because test bodies run once the `describe`
  // callback has finished.
  const endlessOptions = { regex: true } as const;
});

test('a list of files begins with the last changed', async () => {
  await write({ 'a.txt': '', 'src/b.txt': '', 'node_modules/c.js': '', '.git/d': '' });
  // Gives the last file a clearly later modification time; files written in the same instant would
  // have no certain order.
  await new Promise((resolve) => setTimeout(resolve, 20));
  await write({ 'src/new.txt': '' });
  const files = await search.listWorkspaceFiles(root);
  expect(files[0]).toBe(join(root, 'src/new.txt'));
  // `node_modules` and `.git` are left out though no policy was given.
  expect(files.map((path) => relative(root, path)).toSorted()).toEqual(['a.txt', 'src/b.txt', 'src/new.txt']);
  expect(await search.listWorkspaceFiles(root, 2)).toHaveLength(2);
});

test('a list of sources has neither links nor what ignore files leave out', async () => {
  await write({ 'src/a.txt': '', 'made/b.txt': '', '.gitignore': 'made/\n' });
  await symlink('src/a.txt', join(root, 'link'));
  const files = await search.listSourceFiles(root, { policy: { root, useIgnoreFiles: true } });
  // The ignore file is itself among the sources.
  expect(files.map((path) => relative(root, path)).toSorted()).toEqual(['.gitignore', 'src/a.txt']);
});

test('a list of files has the links that lead to one of them, and no others', async () => {
  await write({ 'src/a.txt': '' });
  // `circle` points to itself and can't be resolved; `outside` leads to a real file, but not to
  // one in the list.
  const links = { file: 'src/a.txt', folder: 'src', nowhere: 'none', circle: 'circle', outside: '/etc/passwd' };
  for (const [name, target] of Object.entries(links)) await symlink(target, join(root, name));
  const files = await search.listWorkspaceFiles(root);
  expect(files.map((path) => relative(root, path)).toSorted()).toEqual(['file', 'src/a.txt']);
});
