/*
 * Shows the sample plugin's visuals, each in a frame of its own, and acts on them both from inside
 * the frame and as a person would. The first test checks what a frame can reach, how a click
 * differs from a script's, and that the rest keeps working while one frame loops; it then reloads
 * the page. The second has a visual rendered as a picture and as a drawing. Both read the outcome
 * from the level in a frame and the status line in the panel.
 */
import type { Frame } from 'playwright-core';
import { expect, test } from 'vitest';
import { startApplication } from '../driver/application.ts';
import { Editing } from '../driver/editing.ts';
import { makeFolder } from '../driver/fixture.ts';
import { startLocalService } from '../driver/local-service.ts';
import { bundleSamplePlugin } from '../plugins/bundle.ts';

/**
 * For single waits; the longer one below is for a whole test.
 */
const patience = { timeout: 60_000 };
const long = { timeout: 300_000 };

async function start() {
  const { folder } = await bundleSamplePlugin('charts', makeFolder({}));
  const application = await startApplication({ folder: makeFolder({ 'notes.txt': '' }), builtinPackages: [folder] });
  const panel = application.page.locator('[data-plugin-view="sample.charts"]');
  const icon = () => application.page.locator('[data-panel-key="sample.charts:charts"]');
  // Looks the frame up anew on each call, by the title of its element, so it also finds the new
  // frame after a reload. It throws while there is none, which expect.poll takes as a reason to
  // try again.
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
    // Clicks the icon only if it is not marked as open, so it can be called again after the
    // reload, whichever state the panel is in.
    async show() {
      const isOpen = await icon().evaluate((button) =>
        button.matches('[aria-pressed=true], [aria-selected=true], .active'),
      );
      if (!isOpen) await icon().click();
    },
    // Returns a function for expect.poll. The short timeout ends an attempt on a frame that is not
    // ready, so that the next can look it up again.
    level: (name: string) => async () => (await frameOf(name)).locator('output').textContent({ timeout: 2000 }),
    status: () => panel.locator('p[role=status]').textContent(),
  };
}

test('visuals are walled off, tell a click from a script, and one that loops holds up nothing', long, async () => {
  const { application: started, show, frameOf, level, status } = await start();
  await using application = started;
  const { page } = application;
  await show();
  for (const name of ['Fuel', 'Water']) await expect.poll(level(name), patience).toBe('Level 1');
  const [fuel, water] = [await frameOf('Fuel'), await frameOf('Water')];

  // A click made by script carries no user gesture, while the later one is sent as real input.
  // Both raise the level, but only the second may copy.
  await fuel.evaluate(`document.querySelector('#pick').click()`);
  await expect.poll(status, patience).toBe('Fuel picked by script, not copied');
  await expect.poll(level('Fuel'), patience).toBe('Level 2');
  await fuel.click('#pick');
  await expect.poll(status, patience).toBe('Fuel picked by hand, copied');
  await application.takePicture('plugin-visuals');

  const isShown = async () => (await fuel.frameElement()).isVisible();
  // The click moves the focus out of the frames, so that the shortcut goes to the application
  // itself.
  await page.locator('[data-plugin-view] p[role=status]').click();
  await page.keyboard.press('Control+Shift+P');
  // The frame has to be out of sight while the shortcut's overlay is open, and back once Escape
  // closes it.
  await expect.poll(isShown, patience).toBe(false);
  await page.keyboard.press('Escape');
  await expect.poll(isShown, patience).toBe(true);

  const service = await startLocalService();
  // Left in one visual so that the other can look for it; finding null there shows that their
  // storage is separate.
  await fuel.evaluate(`localStorage.setItem('mine', 'fuel')`);
  // Runs inside the frame. Each attempt to load answers true or false instead of throwing, so one
  // refusal does not hide the results after it.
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
  // In order: three loads refused, no stored value from the other visual, one matching global,
  // three messages refused (one of them 300,000 characters long), the scroll layer present, and a
  // backdrop value of seven characters.
  expect(seen).toEqual([false, false, false, null, ['vornVisual'], [false, false, false], true, 7]);
  // A load can fail after it has connected, so the refusals alone would not show that nothing
  // reached the service.
  expect(service.connections()).toBe(0);

  // From here on this frame is busy without end. Typing in the editor and a click in the other
  // visual must still work.
  await fuel.click('#spin');
  const editing = new Editing(application);
  await page.locator('[data-plugin-view] p[role=status]').click();
  await editing.open('notes.txt');
  await editing.type('still here');
  expect(await editing.text.textContent()).toBe('still here');
  await water.click('#pick');
  await expect.poll(level('Water'), patience).toBe('Level 2');

  // Both instances are free again, also that of the page that loops.
  await page.evaluate('void setTimeout(() => location.reload())');
  // The old frame must be gone first, or the checks below could still read the page from before
  // the reload.
  await expect.poll(() => water.isDetached() || page.isClosed(), patience).toBe(true);
  await application.join();
  await show();
  // Both had been picked, so Level 1 shows that they started afresh.
  for (const name of ['Fuel', 'Water']) await expect.poll(level(name), patience).toBe('Level 1');
});

test('a visual renders to a picture that fills a slot, and to a drawing without its script', long, async () => {
  const { application: started, show, panel, status, level, frameOf } = await start();
  await using _application = started;
  await show();
  await expect.poll(level('Water'), patience).toBe('Level 1');
  await panel.getByRole('button', { name: 'Render png' }).click(patience);
  await expect.poll(status, patience).toBe('image/png');
  // Looks the frame up at each attempt and reads the picture's own width, not the width at which
  // it is laid out.
  const width = async () => (await frameOf('Water')).evaluate(`document.querySelector('img').naturalWidth`);
  await expect.poll(width, patience).toBe(40);
  await panel.getByRole('button', { name: 'Render svg' }).click();
  await expect.poll(status, patience).toContain('<rect');
  // The drawing arrives as text, so script left in it would show up here.
  expect(await status()).not.toContain('steal');
});
