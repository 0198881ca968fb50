/*
 * Drives the quick pick in a real browser page, with real key presses, and reads the result from
 * the DOM, the returned promise and the callbacks. Each test starts with the focus on a button
 * outside the pick and ends with the pick closed. Since lists are ranked asynchronously, the tests
 * wait for the list's busy mark to clear before they look at rows. Sources with hand-held promises
 * let a test decide when, and in which order, answers arrive.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { failOnLeaks } from '#core/shared/lifecycle/testing.ts';
import { element } from '../kit/element.ts';
import '../kit/styles.ts';
import type { QuickPickItem } from './contract.ts';
import { closeQuickPick, showQuickPick } from './quick-pick.ts';

failOnLeaks();

/**
 * The pick remembers the focused element when it is created, so this button is where the focus
 * must return.
 */
const before = element('button', {}, 'before');
beforeEach(() => {
  document.body.append(before);
  before.focus();
});
afterEach(() => {
  // Several tests leave their pick open; closing it here ends its listeners before the next test.
  closeQuickPick();
  before.remove();
});

const items = (...labels: readonly string[]): QuickPickItem[] => labels.map((label) => ({ id: label, label }));
const rows = () => [...document.querySelectorAll('.quick-pick-item')].map((row) => row.textContent);
const selected = () => document.querySelector('.quick-pick-item.selected')?.textContent;
/**
 * Typing sets aria-busy to true within the input event itself, so a wait after key presses can't
 * be satisfied by the list of the earlier text.
 */
const settled = () => vi.waitFor(() => expect(document.querySelector('[aria-busy=false]')).not.toBeNull());

test('typing narrows the list, Enter chooses, and the focus goes back', async () => {
  const list = items('Open file', 'Open folder', 'Save');
  const highlighted: (string | undefined)[] = [];
  const picked = showQuickPick({ placeholder: 'Find', items: list, onHighlight: (item) => highlighted.push(item?.id) });
  await settled();
  expect(rows()).toEqual(['Open file', 'Open folder', 'Save']);
  await userEvent.keyboard('ofo');
  await settled();
  // 'Open file' has o and f but no second o after them, so only 'Open folder' holds all three
  // letters in order.
  expect(rows()).toEqual(['Open folder']);
  expect([...document.querySelectorAll('.quick-pick-match')].map((mark) => mark.textContent).join('')).toBe('Ofo');
  await userEvent.keyboard('{Enter}');
  expect(await picked).toBe(list[1]);
  expect(document.activeElement).toBe(before);
  // The lists for 'o' and 'of' still put the shorter 'Open file' first, and an item already
  // announced is not announced again.
  expect(highlighted).toEqual(['Open file', 'Open folder']);
});

test('what wants the keyboard meanwhile gets it afterwards', async () => {
  const editor = element('textarea', {});
  const app = element('div', { id: 'app' }, editor);
  document.body.append(app);
  const picked = showQuickPick({ placeholder: 'Find', items: items('a') });
  // Focus moving into #app is sent back to the input, but the editor replaces the button as the
  // place to return to.
  editor.focus();
  expect(document.activeElement?.className).toBe('quick-pick-input');
  await userEvent.keyboard('{Escape}');
  await picked;
  expect(document.activeElement).toBe(editor);
  app.remove();
});

test.each([
  ['Enter takes the first match of the text, once it is found', '{Enter}', 'b'],
  ['a click takes the row that is seen', '', 'a'],
])('while a list is on its way %s', async (_, keys, chosen) => {
  // The source reads this variable at each call, so the first list comes at once and the one for
  // 'b' waits until the test resolves it.
  let found = Promise.resolve(items('a', 'b'));
  const picked = showQuickPick({ placeholder: 'Find', items: () => found });
  await settled();
  const later = Promise.withResolvers<QuickPickItem[]>();
  found = later.promise;
  await userEvent.keyboard('b');
  if (keys) await userEvent.keyboard(keys);
  else document.querySelector<HTMLElement>('.quick-pick-item')!.click();
  // Enter has only been noted by now and is carried out when this list arrives. The click has
  // already chosen 'a' from the old rows, so the answer comes too late to matter.
  later.resolve(items('a', 'b'));
  expect((await picked)?.id).toBe(chosen);
});

test('a list that typing emptied keeps room for saying so', async () => {
  void showQuickPick({ placeholder: 'Find', items: items('Open file', 'Save') });
  await settled();
  await userEvent.keyboard('qq');
  await vi.waitFor(() => expect(document.querySelector('.quick-pick-empty')).not.toBeNull());
  // Two frames pass before measuring, so that sizes set in a frame callback are in place.
  await new Promise((drawn) => requestAnimationFrame(() => requestAnimationFrame(drawn)));
  const { offsetHeight } = document.querySelector<HTMLElement>('.quick-pick-list')!;
  expect(offsetHeight).toBeGreaterThan(document.querySelector<HTMLElement>('.quick-pick-empty')!.offsetHeight);
});

test('the arrow keys stop at the ends, and Home and End wait for the caret', async () => {
  void showQuickPick({ placeholder: 'Find', items: items('a1', 'a2', 'a3'), value: 'a' });
  await settled();
  // Presses the keys, then reads the highlighted row.
  const after = async (keys: string) => (await userEvent.keyboard(keys), selected());
  expect(await after('{ArrowUp}')).toBe('a1');
  expect(await after('{ArrowDown}{ArrowDown}{ArrowDown}{ArrowDown}')).toBe('a3');
  // The caret stands behind the 'a', so the first Home only moves it to the start; the second
  // finds it there and moves the highlight. End works the same way at the other side.
  expect(await after('{Home}')).toBe('a3');
  expect(await after('{Home}')).toBe('a1');
  expect(await after('{End}')).toBe('a1');
  expect(await after('{End}')).toBe('a3');
  // Ten rows up from index 2 would be -8, which is held at 0.
  expect(await after('{PageUp}')).toBe('a1');
});

test.each([
  ['Escape', async () => userEvent.keyboard('{Escape}')],
  ['a press beside the box', async () => press('.quick-pick-overlay')],
  ['a second pick', async () => void showQuickPick({ placeholder: 'Other', items: [] })],
])('%s closes it with nothing chosen', async (_, act) => {
  // Listens on the document, below the window where the pick catches Escape and stops it, so a
  // call would mean the key got through to the page.
  const onPage = vi.fn();
  document.addEventListener('keydown', onPage);
  const picked = showQuickPick({ placeholder: 'Find', items: items('a') });
  await settled();
  // A press inside the box bubbles to the overlay too, but must not close the pick: only one whose
  // target is the overlay itself does.
  press('.quick-pick-input');
  await act();
  expect(await picked).toBeNull();
  expect(onPage).not.toHaveBeenCalled();
  document.removeEventListener('keydown', onPage);
});

function press(selector: string): void {
  document.querySelector(selector)?.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }));
}

describe('a source', () => {
  test('is never shown for an earlier text', async () => {
    // Keeps the resolver of each text's request, so that the answer for 'a' can be given before
    // the one for the empty text.
    const answers = new Map<string, (items: QuickPickItem[]) => void>();
    void showQuickPick({
      placeholder: 'Find',
      preFiltered: true,
      items: (text) => new Promise<QuickPickItem[]>((resolve) => answers.set(text, resolve)),
    });
    await userEvent.keyboard('a');
    answers.get('a')?.(items('new'));
    await settled();
    answers.get('')?.(items('old'));
    // A dropped answer leaves nothing to wait for, so a short pause gives it time to appear if it
    // were going to.
    await new Promise((resolve) => setTimeout(resolve, 20));
    expect(rows()).toEqual(['new']);
  });

  test('that fails shows why, and the next letter asks it again', async () => {
    const onHighlight = vi.fn();
    const source = vi.fn().mockRejectedValueOnce(new Error('The index is gone')).mockResolvedValue(items('a'));
    void showQuickPick({ placeholder: 'Find', items: source, onHighlight });
    await settled();
    // The failure is shown as a disabled row, which is neither highlighted nor chosen by Enter;
    // hence the silent onHighlight below.
    expect(rows()).toEqual(['The index is gone']);
    await userEvent.keyboard('{Enter}');
    expect(onHighlight).not.toHaveBeenCalled();
    await userEvent.keyboard('a');
    await settled();
    expect(rows()).toEqual(['a']);
  });
});

test('a long list keeps few rows in the page and shows the highlighted one', async () => {
  // Every third item has a detail and half of each fifty have a group, so row heights differ. With
  // 400 items the list stays under the limit of 500, and item 399 is really there.
  const list = Array.from({ length: 400 }, (_, index) => ({
    id: `${index}`,
    label: `Item ${index}`,
    ...(index % 3 === 0 && { detail: 'Detail' }),
    ...(index % 50 < 25 && { group: `Group ${Math.floor(index / 50)}` }),
  }));
  void showQuickPick({ placeholder: 'Find', items: list });
  await settled();
  // With an empty input the caret is at the end already, so a single End jumps to the last row.
  await userEvent.keyboard('{End}');
  const box = document.querySelector('.quick-pick-list')!.getBoundingClientRect();
  await vi.waitFor(() => {
    const last = document.querySelector('.selected')!.getBoundingClientRect();
    expect(selected()).toBe('Item 399Detail');
    expect(last.bottom).toBeLessThanOrEqual(box.bottom);
    expect(last.bottom).toBeGreaterThan(box.bottom - 10);
  });
  expect(rows().length).toBeLessThan(40);
  // Sorted by place on the screen, because the order of the elements in the page need not be the
  // order in which they are seen.
  const tops = [...document.querySelectorAll('.quick-pick-virtual-row')]
    .map((row) => row.getBoundingClientRect())
    .toSorted((one, other) => one.top - other.top);
  // Each row must begin where the one above ends, to within half a pixel: no gaps and no overlaps.
  for (const [index, row] of tops.slice(1).entries()) expect(row.top).toBeCloseTo(tops[index]!.bottom, 0);
});
