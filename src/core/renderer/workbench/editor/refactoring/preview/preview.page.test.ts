/*
 * Runs the preview against a disk in memory and drives it as a person would, through real focus,
 * keys, clicks and layout. `open` writes the files, starts a review and waits until it is ready; a
 * test then acts on the drawn rows and ends the review by applying or discarding it. The outcome
 * promise settles only then, so tests await it last. Window, disk and edits are made anew for each
 * test.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { failOnLeaks } from '#core/shared/lifecycle/testing.ts';
import type { TextEdit } from '#core/shared/text/text-edits.ts';
import { closeTestWindows, openTestWindow, TestDisk } from '../../../../application/tabs/testing.ts';
import type { WorkspaceEdits } from '../compose-workspace-edits.ts';
import type { ReviewOptions, ReviewOutcome } from '../contract.ts';
import { openTestEdits } from '../testing.ts';

failOnLeaks();

let disk: TestDisk;
let edits: WorkspaceEdits;
let el: HTMLElement;

beforeEach(() => {
  disk = new TestDisk();
  edits = openTestEdits(disk, openTestWindow({ disk }));
  ({ el } = edits.preview);
  // The tree draws only the rows near its visible part, so the number of rows in the page depends
  // on this size.
  el.style.cssText = 'width: 900px; height: 600px';
});
afterEach(async () => {
  edits.dispose();
  await closeTestWindows();
});

/**
 * Start and end are the same position, so the edit adds text and removes none.
 */
const insert = (line: number, newText: string): TextEdit => ({
  range: { start: { line, character: 0 }, end: { line, character: 0 } },
  newText,
});
/**
 * Finds the rows that are drawn at the moment, which in a large edit are just a part of all rows.
 */
const rows = (): HTMLElement[] => [...el.querySelectorAll<HTMLElement>('.review-row')];
/**
 * One character for each drawn row, header or change: a file with its first of two changes left
 * out reads "-.x".
 */
const marks = (): string =>
  rows()
    .map((row) => ({ true: 'x', mixed: '-', false: '.' })[row.querySelector('input')!.getAttribute('aria-checked')!])
    .join('');
const button = (label: string): HTMLButtonElement =>
  [...el.querySelectorAll('button')].find(({ textContent }) => textContent === label)!;
/**
 * Sends the key to whatever has the focus, as a keyboard would. The result is false when a handler
 * took the key by preventing its default, and true when nobody did.
 */
const press = (key: string, options: KeyboardEventInit = {}): boolean =>
  (document.activeElement ?? el).dispatchEvent(
    new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true, ...options }),
  );

async function open(
  files: number,
  changes: number,
  options: Partial<ReviewOptions> = {},
): Promise<{ outcome: Promise<ReviewOutcome> }> {
  const text = Array.from({ length: changes * 20 }, (_, line) => `line ${line}\n`).join('');
  const edit: Record<string, TextEdit[]> = {};
  for (let file = 0; file < files; file++) {
    disk.files.set(`/p/src/${file}.ts`, text);
    edit[`/p/src/${file}.ts`] = Array.from({ length: changes }, (_, change) => insert(change * 20, 'new '));
  }
  const outcome = edits.review.review({ changes: edit }, { label: 'Replace', forcePreview: true, ...options });
  await vi.waitFor(() => expect(edits.review.current()?.busy).toBe(false), { timeout: 20_000 });
  // The promise is wrapped in an object. Returned bare from an async function it would be awaited
  // with it, and `open` would not come back before the review had ended.
  return { outcome };
}

test('a person looks through the changes, keeps some and applies them by keyboard alone', async () => {
  const { outcome } = await open(2, 2);
  // The view itself has the focus, not the tree, so the first key also tests that it is handed on.
  expect(document.activeElement).toBe(el);
  expect(marks()).toBe('xxxxxx');
  expect(rows().map(({ textContent }) => textContent)).toEqual([
    '0.tssrc2',
    '1new line 0',
    '21new line 20',
    '1.tssrc2',
    '1new line 0',
    '21new line 20',
  ]);
  expect(rows().map((row) => row.querySelector('input')!.ariaLabel)).toEqual([
    'src/0.ts',
    'Line 1',
    'Line 21',
    'src/1.ts',
    'Line 1',
    'Line 21',
  ]);
  const tree = el.querySelector<HTMLElement>('[role=tree]')!;
  // The selection starts at the first change, so Space leaves that one out: its file turns mixed,
  // and the focus moves to the tree.
  press(' ');
  expect(document.activeElement).toBe(tree);
  expect(marks()).toBe('-.xxxx');
  // On the header, Space first completes the mixed file and then, pressed again, leaves all of it
  // out.
  press('ArrowUp');
  press(' ');
  expect(marks()).toBe('xxxxxx');
  press(' ');
  expect(marks()).toBe('...xxx');
  expect(el.querySelector('.review-diff')!.textContent).toBe('This changes no text');
  // The first file closes and its two changes vanish, so four rows remain, and ArrowDown lands on
  // the second file.
  press('ArrowLeft');
  press('ArrowDown');
  expect(marks()).toBe('.xxx');
  expect(
    [...el.querySelectorAll('.review-diff-added, .review-diff-gap')].map(({ textContent }) => textContent),
  ).toEqual(['1+new line 0', '…', '21+new line 20']);
  expect(el.querySelector('.review-counts')!.textContent).toBe('2 of 4 changes in 2 files');
  press('Enter', { ctrlKey: true });
  expect(await outcome).toBe('applied');
  // The first file was left out and keeps its text. Only the second got the insertions.
  expect([...disk.files.values()].map((text) => text.slice(0, 8))).toEqual(['line 0\nl', 'new line']);
  expect(el.textContent).toContain('No changes to review');
  // With no review left the view takes no keys, so Escape stays free for others.
  expect(press('Escape')).toBe(true);
});

test.each([
  ['station', 'harbour'],
  ['', 'a long new text that fills any row'],
  ['a long old text that fills any row', 'harbour'],
  ['station', 'a long new text that fills any row'],
])('a narrow panel shows how "%s" becomes "%s", however far into its line', async (removed, newText) => {
  el.style.width = '250px';
  // The changed text starts after 150 characters, far beyond what 250 pixels can show. The row has
  // to shorten the text before it, or the change would be out of sight.
  const before = 'word '.repeat(30);
  disk.files.set('/p/a.ts', `${before}${removed} ${before}\n`);
  const line = 0;
  const range = { start: { line, character: before.length }, end: { line, character: before.length + removed.length } };
  const outcome = edits.review.review(
    { changes: { '/p/a.ts': [{ range, newText }] } },
    { label: 'Replace', forcePreview: true },
  );
  await vi.waitFor(() => expect(el.querySelector('ins')).not.toBeNull());
  const row = el.querySelector('.review-change')!.getBoundingClientRect();
  // An insertion or deletion may have just one side, so the checks run over the sides that exist.
  for (const side of el.querySelectorAll('.review-text > :is(del, ins)')) {
    const { right, width } = side.getBoundingClientRect();
    expect(right).toBeLessThanOrEqual(row.right);
    expect(width).toBeGreaterThan(25);
  }
  edits.review.discard();
  expect(await outcome).toBe('cancelled');
});

test('what did not pass its check is applied only when the person says so', async () => {
  const verification = { status: 'passed', summary: 'All tests passed' } as const;
  const { outcome } = await open(1, 2, { verification });
  expect([button('Apply').disabled, button('Apply without verification').checkVisibility()]).toEqual([false, false]);
  // The check was passed by the whole edit. Leaving out one change makes a selection that nobody
  // has checked, so the plain button goes off.
  rows()[1]!.querySelector('input')!.click();
  expect(button('Apply').disabled).toBe(true);
  expect(el.textContent).toContain('This selection of changes was not verified');
  button('Apply without verification').click();
  // The dialog is looked up in the whole document and by its role, since the preview has a button
  // with the same label. `expect.fail` throws, which makes `waitFor` try again.
  const confirm = await vi.waitFor(() => {
    const found = [...document.querySelectorAll<HTMLElement>('[role=dialog] button, dialog button')];
    return found.find(({ textContent }) => textContent === 'Apply without verification') ?? expect.fail();
  });
  confirm.click();
  expect(await outcome).toBe('applied');
});

test('the largest edit opens, answers and is drawn with few rows', async () => {
  const { outcome } = await open(2000, 25);
  expect(edits.review.counts()).toMatchObject({ files: 2000, changes: 50_000 });
  expect(rows().length).toBeLessThan(80);
  rows()[0]!.querySelector('input')!.click();
  // The first file has 26 rows, its header and 25 changes, enough to fill the drawn part. One
  // click must therefore clear every drawn row.
  expect(marks()).toMatch(/^\.+$/);
  // One file of 2000 and its 25 changes are left out: 50,000 - 25 = 49,975.
  expect(edits.review.counts()).toMatchObject({ checkedFiles: 1999, checkedChanges: 49_975 });
  edits.review.discard();
  expect(await outcome).toBe('cancelled');
}, 60_000);
