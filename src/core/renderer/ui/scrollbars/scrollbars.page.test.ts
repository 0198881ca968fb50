/*
 * Exercises the installed scrollbars in a real page by dispatching pointer and scroll events and
 * measuring the visible thumbs. Every test starts with a fresh installation and ends with its
 * disposal. Most build their element with `scroller`, whose fixed box yields the pixel values
 * expected. Where time matters, timers are faked, in some tests without the animation frames.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { failOnLeaks } from '#core/shared/lifecycle/testing.ts';
import { element } from '../kit/element.ts';
import '../kit/styles.ts';
import { installCustomScrollbars } from './custom-scrollbars.ts';
import { HIDE_DELAY } from './limits.ts';

failOnLeaks();

beforeEach(() => void installCustomScrollbars());
afterEach(() => {
  vi.useRealTimers();
  // Answers the handle in use; after a test that has disposed it, this installs once more and
  // disposes that, which leaves the page just as empty.
  installCustomScrollbars().dispose();
  document.body.replaceChildren();
});

/**
 * The box spans 100 to 300 across and 50 to 450 down. The default point of `pointAt` lies inside
 * it.
 */
function scroller(contentHeight: number, contentWidth = 10, style = 'overflow: auto'): HTMLElement {
  const made = element('div', {}, element('div', {}));
  made.style.cssText = `position: fixed; left: 100px; top: 50px; width: 200px; height: 400px; ${style}`;
  made.firstElementChild?.setAttribute('style', `height: ${contentHeight}px; width: ${contentWidth}px`);
  document.body.append(made);
  return made;
}

function pointAt(target: Element, type = 'pointerover', x = 150, y = 100): void {
  target.dispatchEvent(new PointerEvent(type, { bubbles: true, clientX: x, clientY: y }));
}

const thumbs = () => [...document.querySelectorAll<HTMLElement>('.cscroll-thumb.visible')];
const boxes = () => thumbs().map((thumb) => thumb.getBoundingClientRect());

test.each([
  ['longer by one pixel', 401, 10, 'overflow: auto', 0],
  ['longer by two', 402, 10, 'overflow: auto', 1],
  ['longer and wider', 2000, 2000, 'overflow: auto', 2],
  ['hidden', 2000, 10, 'overflow: hidden', 0],
])('content that is %s', (_, height, width, style, count) => {
  pointAt(scroller(height, width, style));
  expect(thumbs()).toHaveLength(count);
});

test('a thumb shows where the content is scrolled to, and stays short of the corner', () => {
  const list = scroller(1_000_000, 2000);
  pointAt(list);
  list.scrollTop = 1_000_000;
  // Dispatched by hand, since the browser sends its own scroll event only later.
  list.dispatchEvent(new Event('scroll'));
  const [vertical, horizontal] = boxes();
  // The thumb has its least size of 28 on a track of 400 - 8 = 392. Scrolled to the end it begins
  // at 50 + 364 = 414 and so ends at 442; its right edge is 300 - 2.
  expect(vertical).toMatchObject({ height: 28, bottom: 442, right: 298 });
  expect(horizontal).toMatchObject({ left: 100, bottom: 448 });
});

test('dragging the thumb scrolls, with the primary button only, until the pointer is lost', () => {
  const list = scroller(4000);
  pointAt(list);
  const [thumb] = thumbs() as [HTMLElement];
  const press = (button: number) =>
    thumb.dispatchEvent(new PointerEvent('pointerdown', { button, clientY: 60, cancelable: true }));
  const move = (y: number) => window.dispatchEvent(new PointerEvent('pointermove', { clientY: y }));
  // The secondary button must not start a drag, so the move after it scrolls nothing.
  press(2);
  move(240);
  expect(list.scrollTop).toBe(0);
  press(0);
  move(240);
  // The thumb is 40 long and travels 360 for a range of 3600, so 180 pixels down scroll by 1800.
  expect(list.scrollTop).toBe(1800);
  window.dispatchEvent(new PointerEvent('pointercancel'));
  move(60);
  expect(list.scrollTop).toBe(1800);
});

test('thumbs follow content that grows, and hardly read the layout of an element that rests', () => {
  vi.useFakeTimers();
  const list = scroller(4000);
  pointAt(list);
  // Gives the loop time to find the element at rest before the readings are counted.
  vi.advanceTimersByTime(HIDE_DELAY / 4);
  const read = vi.spyOn(list, 'getBoundingClientRect');
  vi.advanceTimersByTime(HIDE_DELAY / 2);
  // At one look every 100 ms and a frame, half a second holds about five; a reading in each frame
  // would make some thirty.
  expect(read.mock.calls.length).toBeLessThan(8);
  expect(boxes()[0]?.height).toBe(40);
  list.firstElementChild?.setAttribute('style', 'height: 2000px');
  vi.advanceTimersByTime(HIDE_DELAY / 5);
  // With the content halved, 400 / 2000 of a track of 400 is 80. The 200 ms before are enough for
  // one calm look.
  expect(boxes()[0]?.height).toBe(80);
});

test('thumbs hide a while after the pointer has left', () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const list = scroller(4000);
  pointAt(list);
  vi.advanceTimersByTime(2 * HIDE_DELAY);
  // Two delays have passed, but the pointer still rests on the element.
  expect(thumbs()).toHaveLength(1);
  pointAt(document.body, 'pointermove', 5, 5);
  vi.advanceTimersByTime(HIDE_DELAY);
  expect(thumbs()).toHaveLength(0);
});

test('thumbs go at once with an element that is hidden under a pointer that rests', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const list = scroller(4000);
  pointAt(list);
  vi.advanceTimersByTime(HIDE_DELAY);
  expect(thumbs()).toHaveLength(1);
  list.hidden = true;
  // Polled, because the resize observer reports in the browser's own time, which is not faked
  // here.
  await expect.poll(thumbs, { timeout: 10_000 }).toHaveLength(0);
});

test('thumbs of a dialog are drawn above it, those of a folded section not at all', () => {
  const inDialog = scroller(4000);
  element('div', { 'aria-modal': true }).append(inDialog);
  document.body.append(inDialog.parentElement as Element);
  pointAt(inDialog);
  expect(thumbs()[0]?.parentElement?.id).toBe('cscroll-layer-floating');

  const section = element('details', { open: true }, element('summary', {}));
  // Clears the dialog away but keeps the layers, which are children of the body as well.
  document.body.replaceChildren(...document.querySelectorAll('[id^=cscroll]'), section);
  const folded = scroller(4000);
  section.append(folded);
  pointAt(folded);
  // One belongs to the element in the section, the other still to the dialog's, which has not been
  // swept yet.
  expect(thumbs()).toHaveLength(2);
  section.open = false;
  pointAt(folded);
  // The browser sends its own toggle event later, so the test does not wait for it.
  section.dispatchEvent(new Event('toggle'));
  expect(thumbs().filter((thumb) => thumb.parentElement?.id === 'cscroll-layer')).toEqual([]);
});

test('there is one installation, and it leaves nothing behind', () => {
  document.documentElement.setAttribute('data-vorn-scrollbars', 'true');
  const handle = installCustomScrollbars();
  expect(installCustomScrollbars()).toBe(handle);
  pointAt(scroller(4000));
  handle.dispose();
  expect(document.querySelectorAll('[id^=cscroll], .cscroll-thumb')).toHaveLength(0);
  // The installation before the test found no attribute, so disposal removes it, although the test
  // has set it meanwhile.
  expect(document.documentElement.hasAttribute('data-vorn-scrollbars')).toBe(false);
  handle.dispose();
});
