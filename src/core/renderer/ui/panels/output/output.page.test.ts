/*
 * Runs the view with a real store and the style sheets in a page, because following, scrolling and
 * visibility depend on real layout. The tests put text into the store, wait some frames for the
 * scheduled drawing, and compare the rows that lie within the visible part of the body.
 */
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import { setLanguage } from '#contracts/shared/i18n/translation.ts';
import { failOnLeaks } from '#core/shared/lifecycle/testing.ts';
import '../../kit/styles.ts';
import { element } from '../../kit/element.ts';
import '../panels.css';
import { OutputStore } from './output-store.ts';
import { OutputView } from './output-view.ts';

failOnLeaks();

let scrollback = 10_000;
let store: OutputStore;
let view: OutputView;
let panel: HTMLElement;

beforeEach(() => {
  setLanguage('en');
  scrollback = 10_000;
  store = new OutputStore(() => scrollback);
  view = new OutputView(store);
  panel = element('div', {}, view.el);
  // At 18 px a line, this height has room for eleven whole lines at most, so long channels must
  // scroll.
  panel.style.cssText = 'display: flex; height: 214px; width: 700px';
  document.body.append(panel);
});
afterEach(() => {
  view.dispose();
  store.dispose();
  panel.remove();
});

/**
 * Resize reports come after the callbacks of their frame, so the drawing they ask for falls in the
 * next one; a scroll that it causes takes one more.
 */
const frames = async (count = 3) => {
  for (let frame = 0; frame < count; frame += 1) await new Promise(requestAnimationFrame);
};
const body = () => panel.querySelector('.output-body') as HTMLElement;
const inSight = () => {
  const { top, bottom } = body().getBoundingClientRect();
  const lines = Array.from(panel.querySelectorAll('.output-line'));
  // A row that reaches into view by a pixel or less does not count, so rounding adds no line.
  return lines
    .filter((line) => line.getBoundingClientRect().bottom > top + 1 && line.getBoundingClientRect().top < bottom - 1)
    .map(({ textContent }) => textContent);
};
const numbered = (from: number, to: number) =>
  Array.from({ length: to - from }, (_, at) => `line ${from + at}`).join('\n');
const isShown = (selector: string) => panel.querySelector(selector)?.checkVisibility();

test('text arrives as clean lines, errors apart', async () => {
  expect([isShown('.output-empty'), isShown('select')]).toEqual([true, false]);
  store.open('ts', 'TypeScript');
  // Colour codes, the carriage return and the direction mark must go, while the tab stays. Of the
  // two breaks at the end, one closes the second line and the other leaves one empty line.
  store.append('ts', '\u001b[31mred\u001b[0m\r\n\u202Etab\there\n\n');
  // One character over the limit: it becomes a line of 4000 and a line of 1, both marked as
  // errors.
  store.append('ts', 'x'.repeat(4001), true);
  await frames();
  expect([isShown('.output-empty'), panel.querySelector('select')?.selectedOptions[0]?.text]).toEqual([
    false,
    'TypeScript',
  ]);
  expect(inSight()).toEqual(['red', 'tab\there', '', 'x'.repeat(4000), 'x']);
  expect(panel.querySelectorAll('.output-error').length).toBe(2);
});

describe('a growing channel', () => {
  beforeEach(async () => {
    store.open('ts', 'TypeScript');
    store.append('ts', numbered(0, 5000));
    await frames();
  });

  test('shows its end, and follows it', async () => {
    // At most a dozen lines in sight and 20 on either side stay well below 80.
    expect([inSight().at(-1), panel.querySelectorAll('.output-line').length < 80]).toEqual(['line 4999', true]);
    store.append('ts', numbered(5000, 7000));
    await frames();
    expect(inSight().at(-1)).toBe('line 6999');
  });

  test('stays where the person reads, although older lines go', async () => {
    body().scrollTop = 3000 * 18 + 5;
    await frames();
    const before = inSight();
    expect([before[0], isShown('.output-backlog-notice')]).toEqual(['line 3000', false]);
    store.append('ts', numbered(5000, 12_500));
    await frames();
    expect([inSight(), isShown('.output-backlog-notice')]).toEqual([before, true]);
    // Now 4000 is the oldest line. The one being read is gone, so the view goes on at the nearest
    // that is left.
    store.append('ts', numbered(12_500, 14_000));
    await frames();
    expect(inSight()[0]).toBe('line 4000');
  });

  test('starts over when it is cleared or another one is chosen', async () => {
    store.open('other', 'Other');
    store.append('other', 'hello');
    await frames();
    const select = panel.querySelector('select') as HTMLSelectElement;
    select.value = 'other';
    select.dispatchEvent(new Event('change'));
    // No frame is awaited, since choosing a channel draws at once.
    expect(inSight()).toEqual(['hello']);
    panel.querySelector<HTMLElement>('.output-clear')?.click();
    store.append('other', 'again');
    await frames();
    expect(inSight()).toEqual(['again']);
    // The view falls back to the remaining channel and shows its end, not an earlier reading
    // place.
    store.close('other');
    await frames();
    expect([select.options.length, inSight().at(-1)]).toEqual([1, 'line 4999']);
  });

  test('gives the clipboard all selected lines, also those out of sight', async () => {
    body().focus();
    body().dispatchEvent(
      new KeyboardEvent('keydown', { code: 'KeyA', ctrlKey: true, bubbles: true, cancelable: true }),
    );
    await frames();
    const copy = () => {
      const clipboardData = new DataTransfer();
      body().dispatchEvent(new ClipboardEvent('copy', { clipboardData, bubbles: true, cancelable: true }));
      return clipboardData.getData('text/plain');
    };
    // Few of the 5000 rows are mounted, so the text must come from the store.
    expect(copy()).toBe(numbered(0, 5000));

    body().scrollTop = 100 * 18;
    await frames();
    const textOf = (line: number) => panel.querySelector(`[data-line="${line}"]`)?.firstChild as Text;
    const start = textOf(101);
    body().scrollTop = 200 * 18;
    document.getSelection()?.setBaseAndExtent(start, 5, start, 8);
    await frames();
    document.getSelection()?.extend(textOf(202), 4);
    await frames();
    const lines = copy().split('\n');
    expect([lines[0], lines.length, lines.at(-1)]).toEqual(['101', 102, 'line']);
  });
});

test('what came while the view was put away is there when it is shown', async () => {
  panel.classList.add('hidden');
  store.open('ts', 'TypeScript');
  store.append('ts', numbered(0, 100));
  // The hidden ancestor keeps any drawing from being scheduled, so these frames must leave the
  // page without rows.
  await frames();
  expect(panel.querySelectorAll('.output-line').length).toBe(0);
  panel.classList.remove('hidden');
  view.refresh();
  await frames();
  expect(inSight().at(-1)).toBe('line 99');
});
