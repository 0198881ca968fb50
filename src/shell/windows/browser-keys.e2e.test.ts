/*
 * Presses the listed shortcuts in a real window and expects nothing to come of them: nothing is
 * shown, the page keeps its size, scale and address, and the window is not asked to close.
 */
import { expect, test } from 'vitest';
import { startOnce } from '#test/driver/start-once.ts';
import { BROWSER_SHORTCUTS, pressInBrowser } from '../testing/browser-shortcuts.ts';
import { startTestDesktop } from '../testing/test-desktop.ts';

const running = startOnce(async () => {
  const { open, end } = await startTestDesktop();
  return { ...(await open()), [Symbol.asyncDispose]: end };
});

test.each([
  ['leaves them alone', ''],
  ['stops them on their way', `document.body.addEventListener('keydown', (event) => event.stopPropagation());`],
])('none of the browser’s shortcuts does anything in a page that %s', async (_, listener) => {
  const { window, run } = await running();
  // The capturing listener on the window runs before the one on the body can stop the event. Where
  // the page still has `note` from the row before, adding it again registers nothing, so a key is
  // not noted twice.
  await run(`
    globalThis.seen = [];
    globalThis.note ??= ({ key, ctrlKey, altKey }) => ctrlKey || altKey || seen.push(key);
    addEventListener('keydown', note, { capture: true });
    ${listener}
  `);
  const look = (): Promise<unknown> => run('return [innerWidth, innerHeight, devicePixelRatio, location.href]');
  await expect.poll(() => window.focused()).toBe(true);
  const before = await look();
  let closes = 0;
  // The attempt is counted and prevented, so the window outlives a shortcut that would close it.
  const allowClose = window.onClose((attempt) => {
    closes++;
    attempt.preventDefault();
  });

  const hasSeenQ = () => run(`return seen.splice(0).includes('q')`);
  const shown = await pressInBrowser(BROWSER_SHORTCUTS, hasSeenQ).finally(allowClose);

  expect(shown).toEqual([]);
  expect(await look()).toEqual(before);
  expect(closes).toBe(0);
});
