import { expect, test } from 'vitest';
import { startApplication } from '../../../driver/application.ts';
import { Editing } from '../../../driver/editing.ts';
import { makeProject } from '../../../driver/fixture.ts';
import { bundleSamplePlugin } from '../../../plugins/bundle.ts';

/** Makes the page count its waiting timers and its object URLs. */
const COUNTING = `{
  const held = (window.held = new Set());
  const { setTimeout, setInterval } = window;
  const { createObjectURL } = URL;
  const hold = (id) => (held.add(id), id);
  window.setTimeout = (work, ...rest) => {
    const id = hold(setTimeout((...given) => (held.delete(id), work(...given)), ...rest));
    return id;
  };
  window.setInterval = (...given) => hold(setInterval(...given));
  URL.createObjectURL = (blob) => hold(createObjectURL(blob));
  for (const [owner, name] of [[window, 'clearTimeout'], [window, 'clearInterval'], [URL, 'revokeObjectURL']]) {
    const release = owner[name];
    owner[name] = (id) => (held.delete(id), release(id));
  }
}`;
/** What the rest of the window may make meanwhile. A leak in each redraw would be fifty. */
const SLACK = 20;

test('fifty redraws of every widget and a close leave no node, listener, timer or object URL', async () => {
  const sample = await bundleSamplePlugin('treadmill', makeProject());
  const folder = makeProject({ 'a.diff': '@@ -1 +1 @@\n-a\n+b\n' });
  await using application = await startApplication({ folder, builtinPackages: [sample.folder] });
  const { page } = application;
  const browser = await page.context().newCDPSession(page);
  await page.evaluate(COUNTING);

  async function count() {
    await browser.send('HeapProfiler.collectGarbage');
    const { nodes, jsEventListeners } = await browser.send('Memory.getDOMCounters');
    return { nodes, listeners: jsEventListeners, held: await page.evaluate<number>('held.size') };
  }
  async function redrawAndClose(button: string): Promise<void> {
    await new Editing(application).run('Treadmill: Open');
    await page.getByRole('button', { name: button }).click();
    const status = () => page.evaluate(`document.querySelector('.mill-status, .plugin-view-failure').textContent`);
    await expect.poll(status, { timeout: 400_000, interval: 500 }).not.toBe('');
    expect(await status()).toBe(`${button} done`);
    await page.keyboard.press('Control+W');
    await page.locator('.mill-status').waitFor({ state: 'detached' });
  }

  await redrawAndClose('Few');
  const before = await count();
  await redrawAndClose('Many');
  for (const kind of ['nodes', 'listeners', 'held'] as const) {
    await expect
      .poll(async () => (await count())[kind], { timeout: 30_000, message: kind })
      .toBeLessThan(before[kind] + SLACK);
  }
}, 500_000);
