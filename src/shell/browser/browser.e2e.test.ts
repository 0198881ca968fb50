/*
 * Checks on a real desktop that a window requested during the last one's closing still opens, and
 * is then the only one.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startTestDesktop, type TestDesktop } from '../testing/test-desktop.ts';

let application: TestDesktop;

beforeAll(async () => {
  application = await startTestDesktop();
});
afterAll(() => application.end());

test('a window asked for while the last one closes opens in a new browser', async () => {
  // Closing the last window would otherwise let the application quit before the next one is open.
  const forbid = application.desktop.quit.on('before-quit', (quit) => quit.preventDefault());
  const first = await application.open();
  const next = new Promise((resolve) => first.window.on('closed', () => resolve(application.open())));
  first.window.close();
  const second = (await next) as typeof first;
  expect(await second.run('return 1')).toBe(1);
  expect(application.desktop.windows).toEqual([second.window]);
  forbid();
});
