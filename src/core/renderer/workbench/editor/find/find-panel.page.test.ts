/*
 * Runs the find panel in a real page against files held in memory, and checks what a person would
 * see and press. A test opens a panel through openPanel, starts a search with focus, and waits on
 * the status line, since typing is debounced and answers come asynchronously. Only then does it
 * touch rows or ask for a replacement. Passing a port replaces its default, and the returned
 * search mock lets a test answer single calls by hand. Texts to be replaced are read from the same
 * record that the search reads, so changing it afterwards plays an edit made after the search.
 */
import { beforeAll, expect, it, onTestFinished, vi } from 'vitest';
import type { SearchAnswer, SearchHit } from '#contracts/shared/channels/search.ts';
import { setLanguage } from '#contracts/shared/i18n/translation.ts';
import type { FileTextEdits } from '#core/shared/text/text-edits.ts';
import '../../../ui/kit/styles.ts';
import { FindInFilesPanel, type FindInFilesPorts, type Replacement } from './find-panel.ts';

// The expectations compare English status lines, labels and messages word for word.
beforeAll(() => setLanguage('en'));

/** A panel over files that the test holds; the host's part is played by plain text search. */
function openPanel(
  files: Record<string, string>,
  ports: Partial<FindInFilesPorts> = {},
  review: Replacement['review'] = () => Promise.resolve('cancelled'),
) {
  // The folder and the options are ignored: two folders would both report the same hits, and
  // neither a regular expression nor a hit limit has an effect here.
  const search = vi.fn((_folder: string, query: string): Promise<SearchAnswer> => {
    const hits = Object.entries(files).flatMap(([path, content]) =>
      content.split('\n').flatMap((text, line): SearchHit[] => {
        // Gives at most one hit for a line, its first. Lines count from 0 here, while the rows
        // show them from 1.
        const column = text.indexOf(query);
        return column < 0 ? [] : [{ path, line, column, matchLength: query.length, text }];
      }),
    );
    return Promise.resolve({ hits, scannedFiles: Object.keys(files).length, truncated: false });
  });
  const open = vi.fn();
  const panel = new FindInFilesPanel({
    workspaceFolders: () => ['/work'],
    search,
    cancel: () => undefined,
    // Cuts the six characters of "/work/", so "/work/src/b.ts" becomes "src/b.ts".
    displayPath: (path) => path.slice(6),
    open,
    maxResults: () => 1000,
    // Looks the text up when it is asked for, not when the panel opens; a path that is gone reads
    // as null.
    startReplacement: () => ({ readText: (path) => Promise.resolve(files[path] ?? null), review }),
    notify: () => undefined,
    createReplacementWorker: () => new Worker(new URL('./replacement.worker.ts', import.meta.url), { type: 'module' }),
    ...ports,
  });
  // The height bounds how many rows the list draws, which the test of the long list depends on.
  panel.el.style.cssText = 'width: 280px; height: 400px';
  document.body.append(panel.el);
  // Also runs after a failed test, so that no leftover panel holds the focus or its timers in the
  // next one.
  onTestFinished(() => panel.dispose());
  return {
    panel,
    open,
    search,
    status: () => panel.el.querySelector('.fif-status')!.textContent,
    rows: () => [...panel.el.querySelectorAll<HTMLElement>('[data-row]')].map((row) => row.textContent),
    // Goes to whatever has the focus, so a test must focus something first. A synthetic key has no
    // default action of its own: the focus moves only if a handler moves it.
    press: (key: string) =>
      document.activeElement!.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true })),
    // The row's key is the file's index and the hit's index in it; -1 stands for the file's
    // heading.
    focused: () => document.activeElement?.getAttribute('data-row'),
  };
}

const files = { '/work/a.ts': 'one\ntwo one\n', '/work/src/b.ts': '  one = 1', '/work/c.ts': 'two' };

it('lists the hits of all files and walks them by keyboard', async () => {
  const { panel, open, status, rows, press, focused } = openPanel(files);
  panel.focus('one');
  await vi.waitFor(() => expect(status()).toBe('3 matches in 2 files'));
  // A heading runs name, folder and count together: "b.tssrc1" is b.ts in src with 1 hit. Hit rows
  // begin with the line number, and the indentation of "  one = 1" is not shown.
  expect(rows()).toEqual(['a.ts2', '1one', '2two one', 'b.tssrc1', '1one = 1']);
  expect(panel.el.querySelectorAll('.fif-match').length).toBe(3);
  press('ArrowDown');
  expect(focused()).toBe('0:-1');
  panel.el.querySelector<HTMLElement>('[data-row="0:0"]')!.click();
  expect(open.mock.lastCall![0]).toMatchObject({ path: '/work/a.ts', line: 0 });
  panel.el.querySelector<HTMLElement>('[data-row="0:0"]')!.focus();
  press('ArrowDown');
  expect(focused()).toBe('0:1');
  press('ArrowRight');
  expect(focused()).toBe('0:0');
  press('ArrowLeft');
  press('ArrowLeft');
  expect(rows()).toEqual(['a.ts2', 'b.tssrc1', '1one = 1']);
  press('End');
  expect(focused()).toBe('1:0');
  // The new search takes over the folded paths of the last result, so a.ts stays folded, but the
  // focus starts again at the top.
  await panel.runSearch();
  expect(rows()).toEqual(['a.ts2', 'b.tssrc1', '1one = 1']);
  expect(focused()).toBe('0:-1');
});

it('leads from the text to find to its replacement where that shows', () => {
  const { panel, press } = openPanel(files);
  const focused = (): string | null | undefined => document.activeElement?.getAttribute('aria-label');
  panel.focus('one');
  press('Tab');
  expect(focused()).toBe('Find');
  panel.focus('one', true);
  press('Tab');
  expect(focused()).toBe('Replace with');
});

it('ignores results on their way out, and searches again after another view took over', async () => {
  let answer: (answer: SearchAnswer) => void = () => undefined;
  const { panel, search, open, status } = openPanel(files);
  panel.focus('one');
  await vi.waitFor(() => expect(status()).toContain('3 matches'));
  // Holds back one answer only; later searches get the usual one. The search is called before
  // runSearch first waits, so answer is already set when the test uses it.
  search.mockImplementationOnce(() => new Promise((resolve) => (answer = resolve)));
  const searching = panel.runSearch();
  panel.el.querySelector<HTMLElement>('[data-row="0:0"]')!.click();
  expect(open).not.toHaveBeenCalled();
  answer({ hits: [], scannedFiles: 0, truncated: false, errorCode: 'cancelled', error: 'search cancelled' });
  await searching;
  expect(status()).toBe('The search was interrupted');
  // No query is given: the panel searches again just because it remembers the interruption.
  panel.focus();
  await vi.waitFor(() => expect(status()).toContain('3 matches'));
});

it('follows the files on disk, in the place where the person is', async () => {
  const present: Record<string, string> = { ...files };
  const { panel, search, status, rows, focused } = openPanel(present, { mayRenew: () => true });
  panel.focus('one');
  await vi.waitFor(() => expect(status()).toBe('3 matches in 2 files'));
  panel.el.querySelector<HTMLElement>('[data-row="1:0"]')!.click();
  panel.el.querySelector<HTMLElement>('[data-row="1:0"]')!.focus();
  // With a.ts gone, b.ts moves from group 1 to group 0, so the focused hit is the same one under
  // the key 0:0.
  delete present['/work/a.ts'];
  present['/work/z.ts'] = 'one more';
  panel.filesChanged();
  // The second call finds the renewal already planned, hence two searches in total and not three.
  panel.filesChanged();
  await vi.waitFor(() => expect(rows()).toEqual(['b.tssrc1', '1one = 1', 'z.ts1', '1one more']), 5000);
  expect([status(), focused(), search.mock.calls.length]).toEqual(['2 matches in 2 files', '0:0', 2]);
});

it('shows no list, and replaces nothing, when one folder failed', async () => {
  const review = vi.fn();
  const { panel, search, status, rows } = openPanel(files, { workspaceFolders: () => ['/work', '/other'] }, review);
  // Only the first folder fails; the second still answers with hits, which must not be listed.
  search.mockResolvedValueOnce({
    hits: [],
    scannedFiles: 0,
    truncated: false,
    errorCode: 'invalid_pattern',
    error: 'Invalid regular expression: /a(/gim: Unterminated group',
  });
  panel.focus('one');
  await vi.waitFor(() => expect(status()).toBe('Invalid pattern: Unterminated group'));
  expect(rows()).toEqual([]);
  await panel.replaceAllMatches();
  expect(review).not.toHaveBeenCalled();
});

it('hands replacements in the listed files, as they are now, to the review', async () => {
  const now: Record<string, string> = { ...files };
  const reviewed: FileTextEdits[] = [];
  const { panel, search, status } = openPanel(now, {}, (edits) => {
    reviewed.push(...edits);
    return Promise.resolve('applied');
  });
  panel.focus('one', true);
  await vi.waitFor(() => expect(status()).toContain('3 matches'));
  now['/work/a.ts'] = 'unsaved\none';
  const [, replacement] = panel.el.querySelectorAll('input');
  replacement!.value = 'two';
  await panel.replaceAllMatches();
  expect(reviewed.map(({ filePath, edits }) => [filePath, edits.map(({ range }) => range.start.line)])).toEqual([
    ['/work/a.ts', [1]],
    ['/work/src/b.ts', [0]],
  ]);
  // The second search follows the applied review.
  expect(search).toHaveBeenCalledTimes(2);
});

it('tells which texts are too long to be replaced, and replaces the others', async () => {
  const notify = vi.fn();
  const reviewed: string[] = [];
  const long = `one\n${'x'.repeat(8 * 1024 * 1024)}`;
  const { panel, status } = openPanel({ '/work/long': long, '/work/short': 'one' }, { notify }, (edits) => {
    reviewed.push(...edits.map(({ filePath }) => filePath));
    return Promise.resolve('cancelled');
  });
  panel.focus('one', true);
  await vi.waitFor(() => expect(status()).toContain('2 matches'), { timeout: 10_000 });
  const [, replacement] = panel.el.querySelectorAll('input');
  // Each letter takes two bytes in UTF-8: 8193 of them make 16386, over the limit of 16384, while
  // the 8192 below meet it exactly and pass.
  replacement!.value = 'я'.repeat(8 * 1024 + 1);
  await panel.replaceAllMatches();
  expect(notify.mock.calls).toEqual([['The replacement is longer than 16384 bytes', true]]);
  expect(reviewed).toEqual([]);
  replacement!.value = 'я'.repeat(8 * 1024);
  await panel.replaceAllMatches();
  expect(notify.mock.calls.slice(1)).toEqual([['1 file can’t be rewritten and will stay unchanged', true]]);
  expect(reviewed).toEqual(['/work/short']);
});

it('reviews the query and the files as they are now, however early it is asked', async () => {
  let revision = 1;
  const labels: string[] = [];
  const { panel, status } = openPanel(files, { workspaceRevision: () => revision }, (_edits, label) => {
    labels.push(label);
    return Promise.resolve('cancelled');
  });
  panel.focus('one', true);
  await vi.waitFor(() => expect(status()).toContain('3 matches'));
  // The search for "on" is still waiting for its pause; replacing runs it at once instead of using
  // the hits of "one".
  panel.focus('on');
  await panel.replaceAllMatches();
  // A new revision makes the listed result outdated, so the second call must search again before
  // it reaches the review.
  revision += 1;
  await panel.replaceAllMatches();
  expect(labels).toEqual(['Replace “on” with “”', 'Replace “on” with “”']);
});

it('ends a replacement that an expensive expression holds up', async () => {
  const notify = vi.fn();
  const { panel, search, status } = openPanel({ '/work/a': `${'a'.repeat(40)}!` }, { notify });
  // Plain text search would not find the pattern in the file, so the hit is planted to get the
  // file into the list.
  search.mockResolvedValue({
    hits: [{ path: '/work/a', line: 0, column: 0, matchLength: 1, text: 'a' }],
    scannedFiles: 1,
    truncated: false,
  });
  panel.el.querySelectorAll<HTMLElement>('.search-toggle')[2]!.click();
  // The closing "!" makes the match fail only after the nested repetition has tried a vast number
  // of ways to split forty letters.
  panel.focus('^(a+)+$');
  await vi.waitFor(() => expect(status()).toContain('1 match'));
  const replacing = panel.replaceAllMatches();
  // Gives the worker time to get into the expression. The wait for replacing can then end only
  // because disposing aborts it.
  await new Promise((resolve) => setTimeout(resolve, 50));
  panel.dispose();
  await replacing;
  expect(notify).not.toHaveBeenCalled();
});

it('keeps a list of any length in a small document', async () => {
  // Splitting leaves an empty last line without a match, so there are 400000 hits and the last has
  // index 399999.
  const text = 'one\n'.repeat(400_000);
  const { panel, status, rows, press, focused } = openPanel({ '/work/long': text });
  panel.focus('one');
  await vi.waitFor(() => expect(status()).toContain('400000 matches'), 10_000);
  expect(rows().length).toBeLessThan(30);
  panel.el.querySelector<HTMLElement>('[data-row]')!.focus();
  press('End');
  expect(focused()).toBe('0:399999');
  const list = panel.el.querySelector('.fif-results')!.getBoundingClientRect();
  const last = document.activeElement!.getBoundingClientRect();
  // Focus alone is not enough: the row must also be scrolled into the visible list, give or take a
  // pixel at the bottom.
  expect(last.bottom).toBeLessThanOrEqual(list.bottom + 1);
  expect(last.top).toBeGreaterThan(list.top);
});
