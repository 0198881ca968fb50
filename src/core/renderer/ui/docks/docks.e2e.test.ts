/*
 * Drives the started application with real mouse and keyboard input and checks the outcome on
 * disk, in the page and after a restart. Both tests take the application from `running` and work
 * in the same folder. The second one closes the window and starts the application again, so a test
 * placed after it would meet the restarted page and the moved explorer.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { startApplication } from '#test/driver/application.ts';
import { makeFolder } from '#test/driver/fixture.ts';
import { startOnce } from '#test/driver/start-once.ts';

const patience = { timeout: 30_000, interval: 100 };
const folder = makeFolder();
const running = startOnce(() => startApplication({ folder }));

test('an earlier version of a file is compared with its text and brought back', async () => {
  const file = join(folder, 'notes.txt');
  writeFileSync(file, 'first\n');
  const application = await running();
  const { page } = application;
  await page.getByRole('treeitem', { name: 'notes.txt' }).dblclick();
  const editor = page.locator('.cm-content');
  // Each round replaces the whole text and waits until the disk holds it, so that the second save
  // can't overtake the first.
  for (const text of ['second', 'third']) {
    await editor.click();
    await page.keyboard.press('Control+A');
    await page.keyboard.type(text);
    await page.keyboard.press('Control+S');
    await vi.waitFor(() => expect(readFileSync(file, 'utf8')).toContain(text), patience);
  }
  await page.keyboard.press('Control+Shift+M');
  await page.getByRole('tab', { name: 'Timeline' }).click();
  const versions = page.locator('.timeline-row');
  await vi.waitFor(async () => expect(await versions.count()).toBeGreaterThan(0), patience);
  await application.takePicture('timeline');
  // The button in the row only opens a dialog; the button of the same name in there confirms.
  await versions.last().getByRole('button', { name: 'Restore' }).click();
  await page.getByRole('dialog').getByRole('button', { name: 'Restore' }).click();
  // Only the absence of the last text is checked, so it doesn't matter which earlier version the
  // last row holds.
  await vi.waitFor(async () => expect(await editor.textContent()).not.toContain('third'), patience);
  await versions.first().getByRole('button', { name: 'Compare' }).click();
  await page.locator('.diff-text', { hasText: 'third' }).waitFor();
  await application.takePicture('comparison');
});

test('panels keep their size and place over a restart', async () => {
  const application = await running();
  const widthOf = async () => (await application.page.locator('#sidebar').boundingBox())?.width;
  const box = await application.page.locator('#sidebar-resizer').boundingBox();
  const { mouse } = application.page;
  await mouse.move(box!.x + 3, 300);
  await mouse.down();
  // The edge travels 60 px, from x + 3 to x + 63.
  await mouse.move(box!.x + 63, 300, { steps: 4 });
  await mouse.up();
  const width = await widthOf();
  expect(width).toBeGreaterThan(300);
  const icon = await application.page.locator('[data-panel-key="workbench:explorer"]').boundingBox();
  await mouse.move(icon!.x + 10, icon!.y + 10);
  await mouse.down();
  // The first move takes the icon past the drag threshold; the next one enters the right half of
  // the window, which decides the side.
  await mouse.move(icon!.x + 600, 200, { steps: 3 });
  const { width: windowWidth } = (await application.page.locator('body').boundingBox())!;
  await mouse.move(windowWidth - 10, 100, { steps: 3 });
  await mouse.up();
  await application.takePicture('explorer-right');
  const [window] = await application.person.windows();
  await application.person.close(window!);
  expect(await application.ended()).toBe(0);
  await application.kill();
  await application.start();
  // The width must equal the one measured before closing, and the left bar keeps one button now
  // that the explorer's icon is gone.
  expect([await widthOf(), await application.page.locator('#activitybar .activity-btn').count()]).toEqual([width, 1]);
});
