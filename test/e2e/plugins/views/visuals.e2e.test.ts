import type { Frame, Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { startApplication } from '../../../driver/application.ts';
import { Editing } from '../../../driver/editing.ts';
import { makeFolder } from '../../../driver/fixture.ts';
import { startLocalService } from '../../../driver/local-service.ts';
import { commandLine } from '../../../driver/processes.ts';
import { startOnce } from '../../../driver/start-once.ts';
import { bundleSamplePlugin } from '../../../plugins/bundle.ts';

const patience = { timeout: 60_000 };
const long = { timeout: 300_000 };

async function start() {
  const { folder } = await bundleSamplePlugin('charts', makeFolder({}));
  const application = await startApplication({ folder: makeFolder({ 'notes.txt': '' }), builtinPackages: [folder] });
  // The page is another after each joining.
  const panel = () => application.page.locator('[data-plugin-view="sample.charts"]');
  const icon = () => application.page.locator('[data-panel-key="sample.charts:charts"]');
  async function frameOf(name: string): Promise<Frame> {
    for (const frame of application.page.mainFrame().childFrames()) {
      if ((await (await frame.frameElement()).getAttribute('title')) === name) return frame;
    }
    throw new Error(`no visual is called ${name}`);
  }
  return {
    application,
    panel,
    frameOf,
    async show() {
      const isOpen = await icon().evaluate((button) =>
        button.matches('[aria-pressed=true], [aria-selected=true], .active'),
      );
      if (!isOpen) await icon().click();
    },
    level: (name: string) => async () => (await frameOf(name)).locator('output').textContent({ timeout: 2000 }),
    status: () => panel().locator('p[role=status]').textContent(),
    [Symbol.asyncDispose]: () => application[Symbol.asyncDispose](),
  };
}

const running = startOnce(start);

test('visuals are walled off, tell a click from a script, and one that loops holds up nothing', long, async () => {
  const { application, show, frameOf, level, status } = await running();
  const { page } = application;
  await show();
  for (const name of ['Fuel', 'Water']) await expect.poll(level(name), patience).toBe('Level 1');
  const [fuel, water] = [await frameOf('Fuel'), await frameOf('Water')];

  await fuel.evaluate(`document.querySelector('#pick').click()`);
  await expect.poll(status, patience).toBe('Fuel picked by script, not copied');
  await expect.poll(level('Fuel'), patience).toBe('Level 2');
  await fuel.click('#pick');
  await expect.poll(status, patience).toBe('Fuel picked by hand, copied');
  await application.takePicture('plugin-visuals');

  const isShown = async () => (await fuel.frameElement()).isVisible();
  await page.locator('[data-plugin-view] p[role=status]').click();
  await page.keyboard.press('Control+Shift+P');
  await expect.poll(isShown, patience).toBe(false);
  await page.keyboard.press('Escape');
  await expect.poll(isShown, patience).toBe(true);

  const service = await startLocalService();
  // No policy governs the connections that a browser opens ahead of a request.
  await water.evaluate(`{
    const address = ${JSON.stringify(service.origin)};
    document.head.append(Object.assign(document.createElement('link'), { rel: 'preconnect', href: address }));
    document.body.append(Object.assign(document.createElement('iframe'), { src: address, hidden: true }));
  }`);
  await fuel.evaluate(`localStorage.setItem('mine', 'fuel')`);
  const seen = await water.evaluate(`(async () => {
    const loads = (tag, src) => new Promise((answer) => document.body.append(
      Object.assign(document.createElement(tag), { src, onload: () => answer(true), onerror: () => answer(false) })));
    return [
      await fetch(${JSON.stringify(service.origin)}, { mode: 'no-cors' }).then(() => true, () => false),
      await loads('img', ${JSON.stringify(service.origin)}),
      await loads('script', 'main.js'),
      localStorage.getItem('mine'),
      Object.getOwnPropertyNames(window).filter((name) => /vorn|host/i.test(name)),
      [vornVisual.post([]), vornVisual.post({ text: "x".repeat(300000) }), vornVisual.emitUser('picked', {})],
      document.querySelector('#cscroll-layer') !== null,
      document.documentElement.style.getPropertyValue('--vorn-host-backdrop').length,
    ];
  })()`);
  expect(seen).toEqual([false, false, false, null, ['vornVisual'], [false, false, false], true, 7]);

  await fuel.click('#spin');
  const editing = new Editing(application);
  await page.locator('[data-plugin-view] p[role=status]').click();
  await editing.open('notes.txt');
  await editing.type('still here');
  expect(await editing.text.textContent()).toBe('still here');
  await water.click('#pick');
  await expect.poll(level('Water'), patience).toBe('Level 2');
  expect(service.connections()).toBe(0);

  // Both instances are free again, also that of the page that loops.
  await page.evaluate('void setTimeout(() => location.reload())');
  await expect.poll(() => water.isDetached() || page.isClosed(), patience).toBe(true);
  await application.join();
  await show();
  for (const name of ['Fuel', 'Water']) await expect.poll(level(name), patience).toBe('Level 1');
});

test('a visual renders to a picture that fills a slot, and to a drawing without its script', long, async () => {
  const { show, panel, status, level, frameOf } = await running();
  await show();
  await expect.poll(level('Water'), patience).toBe('Level 1');
  await panel().getByRole('button', { name: 'Render png' }).click(patience);
  await expect.poll(status, patience).toBe('image/png');
  const width = async () => (await frameOf('Water')).evaluate(`document.querySelector('img').naturalWidth`);
  await expect.poll(width, patience).toBe(40);
  await panel().getByRole('button', { name: 'Render svg' }).click();
  await expect.poll(status, patience).toContain('<rect');
  expect(await status()).not.toContain('steal');
});

/** By the address of each frame of the page. Only a trace names them. */
async function processIdsOf(page: Page): Promise<Map<string, number>> {
  const browser = page.context().browser()!;
  await browser.startTracing(page, { categories: ['disabled-by-default-devtools.timeline'] });
  const { traceEvents } = JSON.parse((await browser.stopTracing()).toString());
  const { frames } = traceEvents.findLast(({ name }: { name: string }) => name === 'TracingStartedInBrowser').args.data;
  return new Map(frames.map(({ url, processId }: { url: string; processId: number }) => [url, processId]));
}

test('the window and two visuals have three processes, and the death of one visual is its own', long, async () => {
  await using started = await start();
  const { application, show, level, frameOf } = started;
  await show();
  for (const name of ['Fuel', 'Water']) await expect.poll(level(name), patience).toBe('Level 1');
  const [fuel, water] = [await frameOf('Fuel'), await frameOf('Water')];
  const byAddress = await processIdsOf(application.page);
  const processIds = [fuel, water, application.page].map((one) => byAddress.get(one.url())!);
  expect(new Set(processIds).size).toBe(3);
  expect(processIds.map(commandLine)).toEqual(Array(3).fill(expect.stringContaining('--type=renderer')));
  expect(await water.evaluate('[typeof RTCPeerConnection, typeof webkitRTCPeerConnection]')).toEqual([
    'undefined',
    'undefined',
  ]);

  process.kill(processIds[0]!, 'SIGKILL');
  // The driver takes the death of a frame for that of its page, also one that it hears of after it has joined anew.
  await expect.poll(() => application.output, patience).toContain('visual_process_gone');
  await application.join();
  await expect.poll(() => application.page.locator('iframe[title=Fuel]').count(), patience).toBe(0);
  await expect.poll(level('Water'), patience).toBe('Level 1');
  await (await frameOf('Water')).click('#pick');
  await expect.poll(level('Water'), patience).toBe('Level 2');
  await application.takePicture('plugin-visual-lost');
  expect(processIds.slice(1).map(commandLine)).not.toContain('');
});
