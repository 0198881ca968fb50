/** A sample plugin in the whole application: listed by the host, started by its command, run in a container. */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import { startApplication } from '../driver/application.ts';
import { Editing } from '../driver/editing.ts';
import { makeProject } from '../driver/fixture.ts';
import { switchPlugin } from '../driver/plugins.ts';
import { bundleSamplePlugin } from './bundle.ts';

function bundled(changes?: Parameters<typeof bundleSamplePlugin>[2]) {
  const packages = mkdtempSync(join(tmpdir(), 'vorn-samples-'));
  onTestFinished(() => rmSync(packages, { recursive: true }));
  return bundleSamplePlugin('commands', packages, changes);
}

type Bridged = { readonly vorn: HostApi };

test('commands from the palette start their plugin: a notice, a compute worker, a log, a failure; the window closes', async () => {
  const sample = await bundled();
  await using application = await startApplication({
    folder: makeProject({ 'a.txt': 'one\n' }),
    builtinPackages: [sample.folder],
  });
  const { page } = application;
  const editing = new Editing(application);
  const notice = (text: string) => page.locator('.status-notice', { hasText: text }).waitFor();
  await page.getByRole('treeitem', { name: 'a.txt' }).waitFor();

  await editing.run('Sample: Greet');
  await notice('Commands: Hello from the sample');
  await editing.run('Sample: Sum in a compute worker');
  await editing.run('Sample: Fail');
  await notice('The sample fails on purpose');
  const failure = page.getByText('The command commands.fail failed: The sample fails on purpose');
  await failure.filter({ visible: true }).first().waitFor();
  await failure.and(page.locator('.environment-detail')).waitFor({ state: 'attached' });

  await editing.run('Toggle problems');
  await page.getByRole('tab', { name: 'Plugin log' }).click();
  const log = page.locator('.plugin-log-body');
  await expect.poll(() => log.textContent()).toContain('The sum is 42');
  expect(await log.textContent()).toContain('Hello from the sample');

  await application.person.close((await application.person.windows())[0] as string);
  expect(await application.ended()).toBe(0);
});

test('an installed plugin starts when it is switched on, survives the loss of its page, and ends with its project', async () => {
  const { activationEvents = [] } = (await bundled()).manifest;
  const sample = await bundled({ activationEvents: [...activationEvents, 'onStartup'] });
  await using application = await startApplication({
    folder: makeProject({ 'a.txt': 'one\n' }),
    installedPackages: [sample.folder],
  });
  const { page } = application;
  const editing = new Editing(application);
  const switchTo = (isOn: boolean) => switchPlugin(application, 'sample.commands', isOn);
  async function processId(): Promise<number | null> {
    const { containers } = await page.evaluate(() => (globalThis as unknown as Bridged).vorn.pluginContainerCapacity());
    return containers.find(({ plugins }) => plugins.length > 0)?.pid ?? null;
  }
  await page.getByRole('treeitem', { name: 'a.txt' }).waitFor();
  await switchTo(true);
  await expect.poll(processId).not.toBeNull();
  await editing.run('Sample: Fail');
  await page.locator('.status-notice', { hasText: 'fails on purpose' }).click();

  process.kill((await processId())!, 'SIGKILL');
  await expect.poll(processId).toBeNull();
  await editing.run('Sample: Greet');
  await page.locator('.status-notice', { hasText: 'Hello from the sample' }).waitFor();
  await application.takePicture('plugin-command');

  await switchTo(false);
  await expect.poll(processId).toBeNull();
  await switchTo(true);
  await expect.poll(processId).not.toBeNull();

  await editing.run('Open folder');
  await application.choose(makeProject({ 'b.txt': 'two\n' }));
  await page.getByRole('dialog').getByRole('button', { name: 'In its place' }).click();
  await page.getByRole('treeitem', { name: 'b.txt' }).waitFor();
  await expect.poll(processId).toBeNull();
  await switchTo(true);
  await expect.poll(processId).not.toBeNull();
});
