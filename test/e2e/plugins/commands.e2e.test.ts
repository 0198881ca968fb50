/*
 * Runs the commands of a sample plugin from the palette and looks for their traces: a notice on
 * the page, a failure message, and lines in the plugin log. The log is read last, because it
 * gathers what the earlier commands wrote.
 */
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
  // Its result is not awaited here; it shows up in the log at the end.
  await editing.run('Sample: Sum in a compute worker');
  await editing.run('Sample: Fail');
  const failure = page.getByText('The command commands.fail failed: The sample fails on purpose');
  await failure.filter({ visible: true }).first().waitFor();
  // Waits for attached only, since the detail need not be visible.
  await failure.and(page.locator('.environment-detail')).waitFor({ state: 'attached' });

  await editing.run('Toggle problems');
  await page.getByRole('tab', { name: 'Plugin log' }).click();
  const log = page.locator('.plugin-log-body');
  await expect.poll(() => log.textContent()).toContain('The sum is 42');
  // The greeting was logged before the sum, so one reading is enough.
  expect(await log.textContent()).toContain('Hello from the sample');
});
