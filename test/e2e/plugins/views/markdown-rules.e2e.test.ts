/*
 * Checks what a plugin adds to the Markdown preview: drawn blocks, pictures, a task that it hears
 * and a hover that it fills. The same checks run twice, once after the person has enabled the
 * plugin for the project and once after the application was closed and started again. The second
 * run doesn't press that button, so the consent has to outlast the restart.
 */
import { symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { PNG } from 'pngjs';
import { expect, test } from 'vitest';
import { startApplication } from '../../../driver/application.ts';
import { Editing } from '../../../driver/editing.ts';
import { makeFolder } from '../../../driver/fixture.ts';
import { bundleSamplePlugin } from '../../../plugins/bundle.ts';

const patience = { timeout: 40_000 };

test(
  "a plugin's rule draws, hears its task and fills a hover, also after a restart",
  { timeout: 300_000 },
  async () => {
    const samples = await Promise.all(['signals', 'margins'].map((name) => bundleSamplePlugin(name, makeFolder({}))));
    const folder = makeFolder({ 'notes.md': '# Notes\n\n```margin\nnote\n```\n\n```flag\nteal\n```\n' });
    const outside = makeFolder();
    const picture = new PNG({ width: 40, height: 30 });
    picture.data.fill(200);
    for (const parent of [folder, outside]) writeFileSync(join(parent, 'chart.png'), PNG.sync.write(picture));
    // The link lies in the project but leads out of it. Its target has the same bytes as
    // chart.png, so the refusal expected below can be due only to where the file really is.
    symlinkSync(join(outside, 'chart.png'), join(folder, 'linked.png'));
    await using application = await startApplication({
      folder,
      settings: { languageServers: [] },
      builtinPackages: samples.map((sample) => sample.folder),
    });

    async function expectAllToWork(): Promise<void> {
      const { page } = application;
      const preview = page.locator('.markdown-preview');
      const popup = page.locator('#md-hover-preview');
      const link = preview.getByText('The harbour');
      await preview.locator('[data-callout=note] math').waitFor(patience);
      await preview.locator('rect[fill=teal]').waitFor(patience);
      await preview.locator('img[alt=Chart][data-md-image-state=drawn]').waitFor(patience);
      await preview.locator('img[alt=Linked][data-md-image-state=refused]').waitFor(patience);
      // The hover's text ends in "Done: sails", so the task has to be ticked before the link is
      // pointed at.
      await preview.getByRole('checkbox', { name: 'Mend the sails' }).click();

      async function hover(): Promise<void> {
        // An answer that comes late on a busy machine shows nothing.
        await expect
          .poll(async () => {
            // The pointer leaves the link first, because resting on it would start no new hover. A
            // popup that doesn't come within five seconds gives null, and the next round tries
            // again.
            await page.mouse.move(5, 300);
            await link.hover();
            return await popup.textContent({ timeout: 5000 }).catch(() => null);
          }, patience)
          .toBe('About the harbour. Done: sails');
      }
      await hover();
      await page.mouse.move(5, 300);
      await popup.waitFor({ state: 'detached' });
      await hover();
      // A popup that was merely hovered goes when the pointer leaves, as checked above. After a
      // click on the link it must stay until Escape.
      await link.click();
      await page.mouse.move(5, 300);
      await application.takePicture('markdown-rule');
      expect(await popup.isVisible()).toBe(true);
      await page.keyboard.press('Escape');
      await popup.waitFor({ state: 'detached' });
    }

    async function openPreview(): Promise<void> {
      await new Editing(application).open('notes.md');
      await application.page
        .getByRole('button', { name: /preview/i })
        .first()
        .click();
    }

    await openPreview();
    await application.page.getByRole('button', { name: 'Enable for this project' }).click(patience);
    await expectAllToWork();

    await application.person.close((await application.person.windows())[0]!);
    // The old process must be gone before the next start.
    await application.ended();
    await application.start();
    await openPreview();
    await expectAllToWork();
  },
);
