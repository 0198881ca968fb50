import { execFile } from 'node:child_process';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { expect, test } from 'vitest';
import { startApplication } from '../../../driver/application.ts';
import { Editing } from '../../../driver/editing.ts';
import { makeFolder } from '../../../driver/fixture.ts';
import { openPanel } from '../../../driver/plugins.ts';
import { startOnce } from '../../../driver/start-once.ts';
import { bundleSamplePlugin } from '../../../plugins/bundle.ts';
import { program } from '../../../program.ts';

const patience = { timeout: 30_000 };

const running = startOnce(async () => {
  const samples = await Promise.all(['signals', 'logbook'].map((name) => bundleSamplePlugin(name, makeFolder({}))));
  return startApplication({
    folder: makeFolder({ 'notes.md': '# Notes\n\n```flag\nteal\n```\n\n```loud\nall hands\n```\n' }),
    settings: { languageServers: [] },
    builtinPackages: samples.map(({ folder }) => folder),
  });
});

test("a preview shows a plugin's fence, and a preview and a view its rule once the person chose it", async () => {
  const application = await running();
  const { page } = application;
  await new Editing(application).open('notes.md');
  await page.getByRole('button', { name: /preview/i }).click();
  const preview = page.locator('.markdown-preview');
  await preview.locator('rect[fill=teal]').waitFor(patience);
  // The drawing's style rule reaches nothing outside it.
  expect(await preview.getByRole('heading', { name: 'Notes' }).isVisible()).toBe(true);
  await page.getByRole('button', { name: 'Enable for this project' }).click(patience);
  await preview.locator('strong', { hasText: 'ALL HANDS' }).waitFor(patience);

  const panel = page.locator('[data-plugin-view="sample.logbook"]');
  await openPanel(page.locator('[data-panel-key="sample.logbook:logbook"]'), panel);
  await panel.getByRole('button', { name: 'Use this rule' }).click(patience);
  await panel.locator('strong', { hasText: 'LAND HO' }).waitFor(patience);
  await application.takePicture('plugin-markdown');
});

test('a view copies a drawing, takes a paste and a drop without a path, and has rows to move', async () => {
  const xclip = program('xclip');
  const outside = makeFolder({ 'note.txt': 'fair winds', 'charts/inside.txt': 'deep water' });
  const application = await running();
  const { page, person } = application;
  const panel = page.locator('[data-plugin-view="sample.logbook"]');
  await openPanel(page.locator('[data-panel-key="sample.logbook:logbook"]'), panel);
  const received = () => panel.getByRole('status').last().textContent();

  await panel.getByRole('button', { name: 'Copy the buoy' }).click(patience);
  await expect.poll(received, patience).toBe('Copied');
  const { stdout: png } = await promisify(execFile)(xclip, ['-selection', 'clipboard', '-t', 'image/png', '-o'], {
    env: { ...process.env, DISPLAY: person.display },
    encoding: 'buffer',
  });
  expect([png.readUInt32BE(16), png.readUInt32BE(20)]).toEqual([48, 48]);

  const inbox = panel.getByRole('textbox', { name: 'Inbox' });
  await inbox.click();
  await page.keyboard.press('Control+v');
  await expect.poll(received, patience).toMatch(/^image: \{/);

  const box = (await inbox.boundingBox())!;
  const session = await page.context().newCDPSession(page);
  const data = { items: [], files: ['note.txt', 'charts'].map((name) => join(outside, name)), dragOperationsMask: 1 };
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
    await session.send('Input.dispatchDragEvent', { type, x: box.x + 8, y: box.y + 8, data });
  }
  await expect.poll(received, patience).toMatch(/^note.txt: .*fair winds.*; charts: .*deep water/);
  await expect.poll(() => panel.locator('.last-event').textContent()).toContain('RootRef');
  expect(await panel.locator('.last-event').textContent()).not.toContain(outside);

  const crew = (name: string) => panel.getByRole('list', { name }).getByRole('listitem').allTextContents();
  await panel.getByText('Ann', { exact: true }).focus();
  await page.keyboard.press('Alt+ArrowDown');
  await expect.poll(() => crew('Port'), patience).toEqual(['Bo', 'Ann']);
  await page.keyboard.press('Alt+ArrowRight');
  await expect.poll(() => crew('Starboard'), patience).toEqual(['Ann']);
  const target = { targetPosition: { x: 20, y: 2 } };
  await panel.getByText('Bo', { exact: true }).dragTo(panel.getByText('Ann', { exact: true }), target);
  await expect.poll(() => crew('Starboard'), patience).toEqual(['Bo', 'Ann']);
});
