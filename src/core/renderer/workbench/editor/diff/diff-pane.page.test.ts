/*
 * Drives `DiffPane` in a real page and reads the results back from its DOM. `openPane` mounts a
 * pane of fixed height and returns readers for its summary and rows. The first test sends its
 * texts through `DiffJobs` and a real worker; the others compare on the page's own thread or hold
 * answers back to test failures and late arrivals. Since a comparison starts in the constructor,
 * tests await `whenReady` before they read rows.
 */
import { beforeAll, expect, it, onTestFinished } from 'vitest';
import { setLanguage } from '#contracts/shared/i18n/translation.ts';
import '../../../ui/kit/styles.ts';
import { computePackedDiff } from './compute.ts';
import { DiffJobs, type ComputeDiff } from './diff-jobs.ts';
import { DiffPane, type DiffPaneOptions } from './diff-pane.ts';
import { DiffComputeError } from './packed-diff.ts';

beforeAll(() => setLanguage('en'));

function openPane(options: Partial<DiffPaneOptions>, compute: ComputeDiff = computeHere) {
  const pane = new DiffPane(
    {
      leftText: '',
      rightText: '',
      titles: ['Saved', 'Now'],
      fontFamily: 'monospace',
      fontSize: 13,
      ...options,
    },
    compute,
  );
  // Only rows near the visible part are built, so the tests need a known height.
  pane.el.style.height = '400px';
  document.body.append(pane.el);
  onTestFinished(() => pane.dispose());
  const find = <Found extends HTMLElement>(selector: string) => pane.el.querySelector<Found>(selector)!;
  return {
    pane,
    find,
    summary: () => find('.diff-summary').textContent,
    rows: () => [...pane.el.querySelectorAll('.diff-row')].map((row) => `${row.className} ${row.textContent}`),
    scroller: find('.diff-scroller'),
  };
}

/**
 * Stands below `openPane`, whose default reads it only when a test calls.
 */
const computeHere: ComputeDiff = (input) =>
  Promise.resolve({ data: computePackedDiff(input), release: () => undefined });

/**
 * Texts count from 0 but line numbers from 1, so the line with text 900 is shown as 901.
 */
const lines = (count: number, change: (line: number) => string = String) =>
  Array.from({ length: count }, (_, line) => change(line)).join('\n');

it('compares in a worker and shows both layouts of one answer', async () => {
  const jobs = new DiffJobs(() => new Worker(new URL('./diff.worker.ts', import.meta.url), { type: 'module' }));
  // `compute` is an arrow function in a field, so it keeps its instance when passed on alone.
  const { pane, rows, summary, find } = openPane({ leftText: 'a\nb', rightText: 'a\nc\nd' }, jobs.compute);
  expect(summary()).toBe('Comparing…');
  await pane.whenReady();
  expect(summary()).toBe('1 added, 0 removed, 1 changed');
  expect(rows()).toEqual(['diff-row diff-equal 1a1a', 'diff-row diff-changed 2b2c', 'diff-row diff-added 3d']);
  expect(find('.diff-side-empty').textContent).toBe('');
  // Both layouts come from the same answer, so the rows can be read at once, without waiting. The
  // changed row becomes a removed and an added one.
  pane.applyLayout({ sideBySide: false });
  expect(rows()).toEqual([
    'diff-row diff-equal 11a',
    'diff-row diff-removed 2b',
    'diff-row diff-added 2c',
    'diff-row diff-added 3d',
  ]);
});

it('marks what differs within a changed line, in whole characters', async () => {
  // The two faces share their first code unit, so a cut by units alone would fall inside them.
  const long = (end: string) => `${'word '.repeat(300)}${end}${' word'.repeat(300)}`;
  const texts = {
    leftText: `const count = one(a);\n${long('😀')}\nnothing alike`,
    rightText: `const total = one(ab);\n${long('😁')}\nXYZ`,
  };
  const { pane } = openPane(texts);
  await pane.whenReady();
  const marks = () => [...pane.el.querySelectorAll('mark')].map((mark) => mark.textContent);
  // The last pair of lines has too little in common and gets no marks.
  expect(marks()).toEqual(['count', 'a', 'total', 'ab', '😀', '😁']);
  pane.applyLayout({ sideBySide: false });
  expect(marks()).toEqual(['count', 'a', 'total', 'ab', '😀', '😁']);
});

it('steps through blocks, round at both ends, and builds only what is in view', async () => {
  const changed = new Set([50, 400, 900]);
  const right = lines(1000, (line) => (changed.has(line) ? 'x' : String(line)));
  const { pane, rows, scroller } = openPane({ leftText: lines(1000), rightText: right });
  await pane.whenReady();
  // At 20 pixels a row, 400 pixels show at most 20 of the 1000 rows; the rest of the allowance is
  // for rows built beyond the edges.
  expect(rows().length).toBeLessThan(60);
  const shownChange = () => rows().find((row) => row.startsWith('diff-row diff-changed'));
  // With no block stepped to yet, going back starts at the last one; the next step forward then
  // wraps round to the first.
  pane.stepBlock(-1);
  expect(shownChange()).toContain('901');
  pane.stepBlock(1);
  expect(shownChange()).toContain('51');
  pane.stepBlock(1);
  expect(shownChange()).toMatch(/ current\b.*401/);
  // Doubling the font size doubles the row height from 20 to 40 pixels, and the same row should
  // stay at the top.
  const firstRow = scroller.scrollTop / 20;
  pane.applyFont('monospace', 26);
  expect(scroller.scrollTop / 40).toBeCloseTo(firstRow, 1);
});

it('keeps the earlier result beside a failure and tries again', async () => {
  let failure: Error | null = null;
  let runs = 0;
  const { pane, rows, summary, find } = openPane({ leftText: 'a', rightText: 'b' }, (input, signal) => {
    runs++;
    return failure ? Promise.reject(failure) : computeHere(input, signal);
  });
  await pane.whenReady();
  pane.update('a', 'b');
  // The same texts after a success are only painted again, so no second run starts.
  expect(runs).toBe(1);
  failure = new DiffComputeError('row-limit');
  pane.update('a', 'c');
  await pane.whenReady();
  expect(summary()).toBe('These texts are too large to compare. This is the previous result.');
  expect(rows()).toEqual(['diff-row diff-changed 1a1b']);
  failure = null;
  const retry = [...pane.el.querySelectorAll('button')].find((button) => button.textContent === 'Try again')!;
  expect(retry.hidden).toBe(false);
  // The retry takes the texts of the failed update, `a` and `c`, not those of the result on show.
  retry.click();
  await pane.whenReady();
  expect(rows()).toEqual(['diff-row diff-changed 1a1c']);
  expect(find('.diff-summary').role).toBe('status');
});

it('drops late answers and gives their memory back', async () => {
  const waiting: Array<() => void> = [];
  let released = 0;
  const { pane, rows } = openPane({ leftText: 'a', rightText: 'b' }, async (input) => {
    await new Promise<void>((resolve) => waiting.push(resolve));
    return { data: computePackedDiff(input), release: () => (released += 1) };
  });
  // This replaces the first comparison while it is still open. `waiting` holds the answers in the
  // order of the calls, so index 1 belongs to this one.
  pane.update('a', 'c');
  waiting[1]!();
  await pane.whenReady();
  // The replaced comparison answers last and must not overwrite the newer rows.
  waiting[0]!();
  await Promise.resolve();
  expect(rows()).toEqual(['diff-row diff-changed 1a1c']);
  pane.update('a', 'd');
  pane.dispose();
  waiting[2]!();
  await pane.whenReady();
  // All three leases come back: the one shown, the one replaced and the one that arrived after
  // disposal.
  expect(released).toBe(3);
});

it('scrolls long lines sideways without moving the columns', async () => {
  const { pane, find, scroller } = openPane({ leftText: 'x'.repeat(500), rightText: `${'x'.repeat(500)}y` });
  await pane.whenReady();
  const gutter = find('.diff-gutter').getBoundingClientRect().left;
  // The browser cuts this down to the furthest position there is.
  scroller.scrollLeft = 1e6;
  expect(scroller.scrollLeft).toBeGreaterThan(1000);
  // Painting again at the new position must not shift the gutter either.
  pane.onShow();
  expect(find('.diff-gutter').getBoundingClientRect().left).toBe(gutter);
});
