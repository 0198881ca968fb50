import { describe, expect, test, vi } from 'vitest';
import { LOCKED_KEYS, productShortcutAction } from './locked-keys.ts';
import { createOutsideNavigation, isAllowedAppNavigation } from './navigation.ts';
import { fitIntoWorkArea, sanitizeWindowState } from './window-state.ts';

const bounds = { x: 10, y: -20, width: 900, height: 700 };

describe('the saved place of a window', () => {
  test.each([
    ['a whole state', { version: 1, bounds, maximized: true, extra: 1 }, { version: 1, bounds, maximized: true }],
    ['maximized as a text', { version: 1, bounds, maximized: 'true' }, { version: 1, bounds, maximized: false }],
    ['a later version', { version: 2, bounds, maximized: false }, null],
    ['a width below the least', { version: 1, bounds: { ...bounds, width: 20 } }, null],
    ['half a pixel', { version: 1, bounds: { ...bounds, x: 0.5 } }, null],
    ['a place beyond every display', { version: 1, bounds: { ...bounds, x: 1e9 } }, null],
    ['a list', [], null],
  ])('%s', (_name, value, expected) => expect(sanitizeWindowState(value)).toEqual(expected));

  test('is moved onto a display that is still there', () => {
    const area = { x: 0, y: 24, width: 1366, height: 744 };
    expect(fitIntoWorkArea({ x: 2000, y: 900, width: 1600, height: 400 }, area)).toEqual({
      x: 0,
      y: 348,
      width: 1366,
      height: 420,
    });
  });
});

describe('leaving the workbench', () => {
  const app = 'file:///opt/vorn/page/index.html';
  test.each([
    ['file:///opt/vorn/page/index.html?a=1#b', true],
    ['file:///opt/vorn/page/other.html', false],
    ['https://opt/vorn/page/index.html', false],
    ['not an address', false],
  ])('%s', (target, allowed) => expect(isAllowedAppNavigation(target, app)).toBe(allowed));

  test('two links clicked at once give one question, and only web addresses are offered', async () => {
    const asked: string[] = [];
    const opened: string[] = [];
    const offer = createOutsideNavigation({
      askPerson: async (url) => {
        asked.push(url);
        return url.endsWith('a');
      },
      openExternal: async (url) => void opened.push(url),
    });
    for (const url of [
      'file:///etc/passwd',
      'https://me:secret@one.example/',
      'https://one.example/a',
      'https://two.example/b',
    ])
      offer(url);
    await vi.waitFor(() => expect(opened).toEqual(['https://one.example/a']));
    expect(asked).toEqual(['https://one.example/a']);
    offer('https://two.example/b');
    expect(asked).toHaveLength(2);
  });
});

test('a locked key still runs the menu action that lies on it', () => {
  const menu = [
    { label: 'Edit', submenu: [{ id: 'other', label: 'Other', accelerator: 'F5' }] },
    { label: 'Run', submenu: [{ id: 'builtin.run', label: 'Run', accelerator: 'F5' }] },
  ];
  const ports = {
    platform: 'linux' as const,
    actionOf: (id: string) => (id.startsWith('builtin.') ? id.slice(8) : null),
    acceleratorsEqual: (left: string, right: string) => left === right,
    actions: new Set(['run']),
  };
  const press = { key: 'F5', control: false, meta: false, shift: false, alt: false };
  expect(productShortcutAction(menu, press, ports)).toBe('run');
  expect(productShortcutAction(menu, { ...press, shift: true }, ports)).toBeNull();
  expect(LOCKED_KEYS.map(({ key }) => key)).toEqual(['F5', 'R', 'I', 'J']);
});
