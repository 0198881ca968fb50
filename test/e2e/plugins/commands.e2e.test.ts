import { expect, test } from 'vitest';
import { startApplication } from '../../driver/application.ts';
import { Editing } from '../../driver/editing.ts';
import { makeProject } from '../../driver/fixture.ts';
import { bundleSamplePlugin } from '../../plugins/bundle.ts';

test("a plugin's commands run from the palette: a notice, a compute worker, a log, a failure", async () => {
  const sample = await bundleSamplePlugin('commands', makeProject());
  await using application = await startApplication({ folder: makeProject(), builtinPackages: [sample.folder] });
  const { page } = application;
  const editing = new Editing(application);

  await editing.run('Sample: Greet');
  await page.getByText('Hello from the sample').filter({ visible: true }).first().waitFor();
  await editing.run('Sample: Sum in a compute worker');
  await editing.run('Sample: Fail');
  const failure = page.getByText('The command commands.fail failed: The sample fails on purpose');
  await failure.filter({ visible: true }).first().waitFor();
  await failure.and(page.locator('.environment-detail')).waitFor({ state: 'attached' });

  await editing.run('Toggle problems');
  await page.getByRole('tab', { name: 'Plugin log' }).click();
  const log = page.locator('.plugin-log-body');
  await expect.poll(() => log.textContent()).toContain('The sum is 42');
  expect(await log.textContent()).toContain('Hello from the sample');
});

test('three commands that never answer close their plugin, and the next command starts it anew', async () => {
  const sample = await bundleSamplePlugin('commands', makeProject());
  await using application = await startApplication({ folder: makeProject(), builtinPackages: [sample.folder] });
  const editing = new Editing(application);
  const shown = (text: string) => application.page.getByText(text).filter({ visible: true }).first();

  await application.page.locator('[data-pinned=plugins]').click();
  await editing.run('Sample: Fail');
  await shown('The sample fails on purpose').waitFor();
  for (let count = 0; count < 3; count++) await editing.run('Sample: Never answer');
  await shown('left 3 calls unanswered').waitFor({ timeout: 100_000 });
  await application.takePicture('plugin-closed');
  await editing.run('Sample: Greet');
  await shown('Hello from the sample').waitFor();
}, 300_000);
