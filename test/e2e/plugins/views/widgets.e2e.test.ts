import { expect, test } from 'vitest';
import { startApplication } from '../../../driver/application.ts';
import { makeFolder } from '../../../driver/fixture.ts';
import { startOnce } from '../../../driver/start-once.ts';
import { bundleSamplePlugin } from '../../../plugins/bundle.ts';

const patience = { timeout: 120_000 };
const plank = (index: number) => `\x1b[1;32mok\x1b[m plank ${index} of \x1b[36mthe hull\x1b[m is in its place\r\n`;

/** In a light and Russian window. */
const running = startOnce(async () => {
  const { folder } = await bundleSamplePlugin('shipyard', makeFolder({}));
  const application = await startApplication({
    folder: makeFolder({
      'src/hull.ts': '',
      'build.log': Array.from({ length: 200 }, (_, index) => plank(index)).join(''),
      'hull.diff': `--- a/hull.ts\n+++ b/hull.ts\n@@ -1 +1 @@\n-const draught = 2;\n+const draught = 3;\n${' keel\n'.repeat(5000)}`,
      'notes.md': 'Launch at **high water**.\n',
    }),
    settings: { languageServers: [], theme: 'light-modern', language: 'ru' },
    builtinPackages: [folder],
  });
  const { page } = application;
  const panel = page.locator('[data-plugin-view="sample.shipyard"]:visible');
  return {
    application,
    page,
    panel,
    async open(title: string): Promise<void> {
      await page.locator('.activity-group', { hasText: 'Shipyard' }).hover(patience);
      await page.locator('.activity-flyout-item', { hasText: title }).click(patience);
    },
    says: (text: string) => expect.poll(() => panel.locator('p[role=status]').textContent(), patience).toBe(text),
    async press(...keys: readonly string[]): Promise<void> {
      for (const key of keys) await page.keyboard.press(key);
    },
    [Symbol.asyncDispose]: () => application[Symbol.asyncDispose](),
  };
});

test('a list, a tree, a separator, suggestions, a diff and a review work by keys', async () => {
  const { application, page, panel, open, says, press } = await running();
  await open('History');
  await panel.getByRole('option', { name: 'Commit 2 Ann' }).click(patience);
  await press('End');
  await panel.getByText('Commit 50000').waitFor(patience);
  await press('Enter');
  await says('Chose c50000');
  await press('Tab', 'ArrowDown', 'ArrowDown');
  await panel.getByRole('treeitem', { name: 'src' }).waitFor(patience);
  await press('Tab', 'Home', 'ArrowRight');
  await panel.getByRole('treeitem', { name: 'hull.ts' }).waitFor(patience);
  await press('ArrowRight', 'Enter');
  await says('Chose src/hull.ts');
  expect(await panel.getByRole('separator').getAttribute('aria-valuenow')).toBe('54');
  await application.takePicture('plugin-widgets-history');

  await open('Changes');
  await panel.getByRole('textbox', { name: 'Reviewer' }).pressSequentially('An', patience);
  await panel.getByRole('option', { name: 'Anders' }).waitFor(patience);
  await application.takePicture('plugin-widgets-suggestions');
  await panel.getByRole('option', { name: 'Anders' }).click();
  await says('Asked Anders');
  await press('Tab', 'Enter');
  await says('Row 3');
  await press('Tab', 'Tab', 'Enter');
  await panel.getByText('Принято').waitFor(patience);
  await application.takePicture('plugin-widgets-changes');
  await panel.locator('.cm-line').click();
  await press('Control+Space');
  await page.getByRole('option', { name: 'fathoms' }).waitFor(patience);
});

test('a log shows colours, is searched and follows a flood, beside the texts of resources', async () => {
  const { application, panel, open, says, press } = await running();
  await open('Output');
  await says('0 of 200');
  const log = panel.locator('[data-view-widget=log]');
  const isInSight = (text: string) =>
    log.evaluate((element, wanted) => {
      const { top, bottom } = element.getBoundingClientRect();
      const line = [...element.querySelectorAll('.cm-line')].find(({ textContent }) => textContent.includes(wanted));
      return line !== undefined && line.getBoundingClientRect().top >= top && line.getBoundingClientRect().top < bottom;
    }, text);
  await expect.poll(() => isInSight('plank 199'), patience).toBe(true);
  await panel.locator('.plugin-diff-added').waitFor(patience);
  await panel.locator('strong', { hasText: 'high water' }).waitFor(patience);

  await panel.getByRole('textbox', { name: 'Find' }).fill('PLANK 7');
  await says('11 of 200');
  await log.getByRole('textbox').focus();
  await press('Enter', 'Enter');
  await expect.poll(() => isInSight('plank 70 '), patience).toBe(true);
  await application.takePicture('plugin-widgets-output');

  await panel.getByRole('textbox', { name: 'Find' }).fill('Launched');
  await says('0 of 200');
  await log.hover();
  await application.page.mouse.wheel(0, 100_000);
  await expect.poll(() => isInSight('plank 199'), patience).toBe(true);
  await panel.getByRole('button', { name: 'Spill' }).click();
  await says('1 of 100000');
  await expect.poll(() => isInSight('Launched'), patience).toBe(true);
});
