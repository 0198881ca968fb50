import { expect, test } from 'vitest';
import { BROWSER_SHORTCUTS, pressInBrowser } from '../testing/browser-shortcuts.ts';
import { startTestDesktop } from '../testing/test-desktop.ts';

test.each([
  ['leaves them alone', ''],
  ['stops them on their way', `document.body.addEventListener('keydown', (event) => event.stopPropagation());`],
])('none of the browser’s shortcuts does anything in a page that %s', async (_, listener) => {
  const application = await startTestDesktop();
  try {
    const { window, run } = await application.open();
    let closes = 0;
    const allowClose = window.onClose((attempt) => {
      closes++;
      attempt.preventDefault();
    });
    await run(`
      globalThis.seen = [];
      addEventListener('keydown', ({ key, ctrlKey, altKey }) => ctrlKey || altKey || seen.push(key), { capture: true });
      ${listener}
    `);
    const look = (): Promise<unknown> => run('return [innerWidth, innerHeight, devicePixelRatio, location.href]');
    await expect.poll(() => window.focused()).toBe(true);
    const before = await look();

    const shown = await pressInBrowser(BROWSER_SHORTCUTS, () => run(`return seen.splice(0).includes('q')`));

    expect(shown).toEqual([]);
    expect(await look()).toEqual(before);
    expect(closes).toBe(0);
    allowClose();
  } finally {
    await application.end();
  }
});
