/*
 * Drives the view against a store whose files each test replaces, in a page with real layout,
 * since scrolling, focus and row positions are what several tests check. A test sets files, awaits
 * whenReady instead of counting frames, and then reads the rows from the panel. Every test gets a
 * new store, view and panel; the view is disposed of before its panel is removed.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { setLanguage } from '#contracts/shared/i18n/translation.ts';
import { failOnLeaks } from '#core/shared/lifecycle/testing.ts';
import '../../kit/styles.ts';
import { element } from '../../kit/element.ts';
import '../panels.css';
import { ProblemsView } from './problems-view.ts';
import { problemAt, TestProblemStore } from './testing.ts';

failOnLeaks();

let store: TestProblemStore;
let view: ProblemsView;
let panel: HTMLElement;
const open = vi.fn();
const assistant = vi.fn();

beforeEach(() => {
  setLanguage('en');
  store = new TestProblemStore();
  view = new ProblemsView(store, {
    displayPath: (path) => path.replace('/p/', ''),
    open,
    diagnosticAssistant: assistant,
    // Only the assistant's action that is not a fix is on offer, which is why the rows below show
    // just 'Explain'.
    diagnosticAssistantAvailable: (fix) => !fix,
  });
  panel = element('div', {}, view.el);
  // The fixed height makes the list scroll, so that only some of many rows are mounted.
  panel.style.cssText = 'display: flex; height: 240px; width: 700px';
  document.body.append(panel);
});
afterEach(() => {
  view.dispose();
  panel.remove();
  vi.clearAllMocks();
});

const list = () => panel.querySelector('.problems-list') as HTMLElement;
const rows = () =>
  Array.from(panel.querySelectorAll<HTMLElement>('[data-problem-key]'), (row) => row.innerText.replaceAll(/\s+/g, ' '));
const messages = () => Array.from(panel.querySelectorAll('.problems-message'), ({ textContent }) => textContent);
const emptyLine = () => panel.querySelector<HTMLElement>('.problems-empty')?.innerText;
const summary = () => panel.querySelector('.problems-summary');
const filterBy = (text: string) => {
  const input = panel.querySelector('input') as HTMLInputElement;
  // Assigning a value fires no input event, so the view hears of it only through the one sent
  // next.
  input.value = text;
  input.dispatchEvent(new Event('input'));
};
const many = (count: number) => Array.from({ length: count }, (_, at) => problemAt(at + 1, `m${at}`));
/**
 * The viewport asks for its frame only when the scroll event arrives, so its rendering may come
 * after the first frame awaited here; hence two.
 */
const frames = async (count = 2) => {
  for (let frame = 0; frame < count; frame += 1) await new Promise(requestAnimationFrame);
};

test('problems stand under their files, with what is known of them', async () => {
  store.set({
    '/p/a.ts': [problemAt(27, 'no angel', { source: 'ts', code: 2552 }), problemAt(3, 'unused', { severity: 2 })],
    '/p/b.ts': [problemAt(1, 'odd', { severity: 4 })],
  });
  await view.whenReady();
  expect(rows()).toEqual([
    'a.ts 2',
    '● no angel ts · 2552 · Ln 27, Col 1',
    '▲ unused Ln 3, Col 1',
    'b.ts 1',
    '• odd Ln 1, Col 1',
  ]);
  // The hint, severity 4, is told as a note.
  expect(summary()?.textContent).toBe('1 error, 1 warning, 1 note');
  panel.querySelector<HTMLElement>('.problems-row')?.click();
  expect(open).toHaveBeenCalledWith('/p/a.ts', expect.objectContaining({ code: 2552 }));
  const actions = [...panel.querySelectorAll<HTMLElement>('.problems-assistant')];
  expect(actions.map(({ textContent }) => textContent)).toEqual(['Explain', 'Explain', 'Explain']);
  actions[0]?.click();
  expect(assistant).toHaveBeenCalledWith('/p/a.ts', expect.anything(), false);
});

test('the filter looks at path, message, code and source', async () => {
  await view.whenReady();
  expect(emptyLine()).toBe('No problems found');
  store.set({
    '/p/Cache.ts': [problemAt(1, 'one'), problemAt(2, 'two')],
    '/p/b.ts': [problemAt(1, 'ONE'), problemAt(2, 'x', { code: 10 }), problemAt(3, 'y', { source: 'Lint' })],
  });
  // 'cache' matches a path and so lets through both problems of that file. ' One ' is trimmed and
  // put in lower case, and finds 'ONE' too. '10' matches a numeric code.
  for (const [filter, expected] of [
    ['cache', ['one', 'two']],
    [' One ', ['one', 'ONE']],
    ['10', ['x']],
    ['lint', ['y']],
    ['nothing', []],
  ] as const) {
    filterBy(filter);
    await view.whenReady();
    expect(messages()).toEqual(expected);
  }
  expect(emptyLine()).toBe('Nothing matches the filter');
});

describe('while the rows change', () => {
  test('the row at the top edge stays where it is', async () => {
    store.set({ '/p/b.ts': many(500) });
    await view.whenReady();
    list().scrollTop = 4007;
    await frames();
    // The message at the top edge and its distance from that edge, so that a shift by a few pixels
    // fails the test as well.
    const topRow = () => {
      const { left, top } = list().getBoundingClientRect();
      const row = document.elementFromPoint(left + 40, top + 1)?.closest<HTMLElement>('[data-problem-key]');
      return [row?.querySelector('.problems-message')?.textContent, (row?.getBoundingClientRect().top ?? 0) - top];
    };
    const before = topRow();
    expect(before[0]).toBe('m124');
    // Puts 41 rows, a header and 40 problems, above those in sight. The rows of b.ts keep their
    // keys, by which the viewport finds its place again.
    store.set({ '/p/a.ts': many(40), '/p/b.ts': many(500) });
    await view.whenReady();
    expect(topRow()).toEqual(before);
    // Of 542 rows, two of them headers, only those near the visible area are mounted.
    expect(panel.querySelectorAll('[data-problem-key]').length).toBeLessThan(30);
    // The row at the top edge is gone with its file, and the short list leaves nothing to scroll.
    store.set({ '/p/a.ts': many(2) });
    await view.whenReady();
    expect([list().scrollTop, messages()]).toEqual([0, ['m0', 'm1']]);
  });

  test('the focus goes to the problem that took the place of a solved one', async () => {
    const focused = () => document.activeElement?.querySelector('.problems-message')?.textContent;
    store.set({ '/p/a.ts': many(4) });
    await view.whenReady();
    panel.querySelectorAll<HTMLElement>('.problems-row')[2]?.focus();
    // m2 is solved. It was the entry at index 2, where m3 stands now.
    store.set({ '/p/a.ts': [problemAt(1, 'm0'), problemAt(2, 'm1'), problemAt(4, 'm3')] });
    await view.whenReady();
    expect(focused()).toBe('m3');
    // Nothing is left at index 2, so the last entry takes the focus.
    store.set({ '/p/a.ts': [problemAt(1, 'm0')] });
    await view.whenReady();
    expect(focused()).toBe('m0');
    panel.querySelector<HTMLElement>('.problems-row')?.focus();
    // The row is focused before its button, because the actions are there only while the row has
    // the focus. The button must get the focus back although its row has moved down.
    panel.querySelector<HTMLElement>('.problems-assistant')?.focus();
    store.set({ '/p/0.ts': many(1), '/p/a.ts': [problemAt(1, 'm0')] });
    await view.whenReady();
    expect(document.activeElement?.textContent).toBe('Explain');
  });

  test('a focused row stays in the page however far the list is scrolled', async () => {
    store.set({ '/p/a.ts': many(1000) });
    await view.whenReady();
    panel.querySelector<HTMLElement>('.problems-row')?.focus();
    // Scrolls the focused first row far out of sight; it must stay mounted, or the focus would be
    // lost.
    list().scrollTop = 20_000;
    await frames();
    expect(document.activeElement?.querySelector('.problems-message')?.textContent).toBe('m0');
    const press = (key: string) =>
      document.activeElement?.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true }));
    press('End');
    expect(document.activeElement?.querySelector('.problems-message')?.textContent).toBe('m999');
    press('ArrowUp');
    // The viewport scrolls an entry fully into sight when it is selected, so no part may hang
    // below the list.
    expect(document.activeElement?.getBoundingClientRect().bottom).toBeLessThanOrEqual(
      list().getBoundingClientRect().bottom,
    );
  });
});

test('going to the next problem waits for the list, even while it is put away', async () => {
  panel.classList.add('hidden');
  store.set({ '/p/a.ts': many(3) });
  // With no cursor, a step back goes to the last of the three, m2. The waiting step gets the list
  // made although the panel is hidden.
  view.step(-1);
  await view.whenReady();
  expect(open.mock.lastCall?.[1]).toMatchObject({ message: 'm2' });
  // The list is up to date now, so this step is taken at once and wraps round from index 2 to 0.
  view.step(1);
  expect(open.mock.lastCall?.[1]).toMatchObject({ message: 'm0' });
  expect(messages()).toEqual([]);
  panel.classList.remove('hidden');
  // The projection is already there; refresh() only has to paint it, with the cursor's row marked.
  view.refresh();
  expect(messages()).toEqual(['m0', 'm1', 'm2']);
  expect(panel.querySelector('.problems-row.active')?.textContent).toContain('m0');
});

test('a failure is told and keeps the rows; another project empties them', async () => {
  store.set({ '/p/a.ts': many(1) });
  await view.whenReady();
  const log = vi.spyOn(console, 'error').mockImplementation(() => undefined);
  const steps = vi.spyOn(store, 'snapshotSteps').mockImplementation(() => {
    throw new Error('broken');
  });
  // The store has two problems now, but the failed attempt leaves the one old row in place.
  store.set({ '/p/a.ts': many(2) });
  await view.whenReady();
  expect([summary()?.role, summary()?.textContent, messages()]).toEqual([
    'alert',
    'The list of problems could not be updated',
    ['m0'],
  ]);
  steps.mockRestore();
  log.mockRestore();
  store.clear();
  // Checked before anything is awaited: a change of scope empties the rows at once, not when the
  // new list is ready.
  expect(messages()).toEqual([]);
  await view.whenReady();
  expect([summary()?.role, emptyLine()]).toEqual(['status', 'No problems found']);
});
