/*
 * Opens menus in a browser page, sends them pointer and keyboard events, and checks which menus
 * remain, where they stand and what has the focus. A button outside the menus has the focus before
 * each test and must have it again once the menu is closed. Entries are found by their text and
 * menus by their order in the document, so a submenu, appended after its menu, is the second.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { failOnLeaks } from '#core/shared/lifecycle/testing.ts';
import { element } from '../kit/element.ts';
import '../kit/styles.ts';
import { closeContextMenu, showContextMenu, type MenuEntry } from './context-menu.ts';

failOnLeaks();

const before = element('button', {}, 'before');
beforeEach(() => {
  document.body.append(before);
  before.focus();
});
// A test that closed its menu itself makes the first call do nothing; the focus check then judges
// that test's own way of closing.
afterEach(() => {
  closeContextMenu();
  expect(document.activeElement).toBe(before);
  before.remove();
});

const menus = () => [...document.querySelectorAll<HTMLElement>('.ctx-menu')];
/**
 * Compares the entry's whole text: a keybinding drawn beside the label would count as part of it.
 */
const item = (label: string) =>
  [...document.querySelectorAll<HTMLElement>('.ctx-item')].find((found) => found.textContent === label)!;
const point = (target: Element, type = 'pointerenter') => target.dispatchEvent(new PointerEvent(type));

function entries(log: string[]): MenuEntry[] {
  const command = (label: string, more = {}): MenuEntry => ({ label, action: () => log.push(label), ...more });
  return [
    command('Close'),
    command('Close all', { disabled: true, title: 'Nothing is open' }),
    'sep',
    { label: 'Copy', submenu: [command('Path'), command('Name')] },
    command('Rename'),
  ];
}

test('a command runs after its menu is gone, and a disabled one does nothing', () => {
  const log: string[] = [];
  showContextMenu(10, 10, entries(log));
  item('Close all').click();
  expect([menus().length, item('Close all').title]).toEqual([1, 'Nothing is open']);
  // This action opens another menu, which survives only because the old one is closed before the
  // action runs. The left edge of 20 below proves that the second menu is the one left.
  showContextMenu(10, 10, [{ label: 'Next', action: () => showContextMenu(20, 20, entries(log)) }]);
  item('Next').click();
  expect([menus().length, menus()[0]?.offsetLeft]).toEqual([1, 20]);
  item('Close').click();
  expect([log, menus().length]).toEqual([['Close'], 0]);
});

test.each([
  ['a press outside', () => before.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }))],
  [
    'Escape',
    () => document.activeElement?.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true })),
  ],
  ['the window losing the focus', () => window.dispatchEvent(new Event('blur'))],
])('%s closes it with its submenu', (_, act) => {
  showContextMenu(10, 10, entries([]));
  point(item('Copy'));
  // The submenu is no descendant of the main menu's element, yet a press in it must not count as
  // one outside.
  item('Path').dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }));
  expect(menus()).toHaveLength(2);
  act();
  expect(menus()).toHaveLength(0);
});

test('the keyboard reaches every command', async () => {
  const log: string[] = [];
  // An earlier test's pointer may rest where the menu opens, and choose an entry.
  await userEvent.hover(before);
  showContextMenu(200, 200, entries(log));
  // With no entry focused, up goes to the last, `Rename`, and again to `Copy`; right opens its
  // submenu on `Path`, and down reaches `Name`.
  await userEvent.keyboard('{ArrowUp}{ArrowUp}{ArrowRight}{ArrowDown}');
  expect(document.activeElement?.textContent).toBe('Name');
  await userEvent.keyboard('{ArrowLeft}');
  expect([document.activeElement?.textContent, menus().length]).toEqual(['Copy', 1]);
  await userEvent.keyboard('{ArrowRight}{Enter}');
  expect(log).toEqual(['Path']);
});

describe('a submenu', () => {
  test('stays while the pointer is on its way into it', () => {
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    showContextMenu(10, 10, entries([]));
    point(item('Copy'));
    point(item('Rename'));
    // Entering `Rename` started the delay for closing; entering the submenu before it ends cancels
    // it.
    point(menus()[1]!);
    vi.advanceTimersByTime(1000);
    expect(menus()).toHaveLength(2);
    point(item('Rename'));
    vi.advanceTimersByTime(1000);
    expect(menus()).toHaveLength(1);
    vi.useRealTimers();
  });

  test('opens to the left where the window ends, and menus stay inside it', () => {
    showContextMenu(window.innerWidth, window.innerHeight, entries([]));
    const [menu] = menus().map((one) => one.getBoundingClientRect());
    // Opened in the corner, the menu is moved back by its own size and the margin of 4.
    expect([menu?.right, menu?.bottom]).toEqual([window.innerWidth - 4, window.innerHeight - 4]);
    point(item('Copy'));
    expect(menus()[1]?.getBoundingClientRect().right).toBe(item('Copy').getBoundingClientRect().left);
  });
});
