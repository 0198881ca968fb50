import { expect, test } from 'vitest';
import type { PluginContainerCapacityReport } from '#contracts/plugin-api/workers/container-reports.ts';
import { startApplication } from '../../driver/application.ts';
import { Editing } from '../../driver/editing.ts';
import { makeFolder } from '../../driver/fixture.ts';
import { startOnce } from '../../driver/start-once.ts';
import { bundleSamplePlugin } from '../../plugins/bundle.ts';

/** The provider has a process of its own, which can be killed alone. */
const running = startOnce(async () => {
  const packages = [
    bundleSamplePlugin('lexicon', makeFolder(), { processIsolation: 'dedicated' }),
    bundleSamplePlugin('reader', makeFolder()),
  ];
  const builtinPackages = (await Promise.all(packages)).map(({ folder }) => folder);
  return startApplication({ folder: makeFolder(), builtinPackages });
});

test('one plugin uses what another provides, through the host', async () => {
  const application = await running();
  const { page } = application;
  const editing = new Editing(application);
  const shown = (text: string) => page.getByText(text).filter({ visible: true }).first().waitFor();

  // From its activation: an answer, a failure that the contract names, and an event.
  await shown('reader activated: {"text":"the tide going out","by":"sample.lexicon"}');
  await shown('reader unknown: failed: word_unknown');
  await shown('reader heard: "dune"');
  await editing.run('Reader: Read an entry');
  await shown('reader entry: "the tide coming in"');
  await editing.run('Reader: Add');
  await shown('reader add: [1,1,2]');

  // The consumer stops with its provider, and comes back with it.
  await page.locator('[data-pinned=plugins]').click();
  const card = (name: string) => page.locator('.plugin-card', { hasText: name });
  const state = async () => Promise.all(['Lexicon', 'Reader'].map((name) => card(name).getByText('Running').count()));
  await expect.poll(state, { timeout: 60_000 }).toEqual([1, 1]);
  const lexicon = page.getByRole('switch', { name: 'Enable Lexicon' });
  await lexicon.uncheck();
  await expect.poll(state, { timeout: 60_000 }).toEqual([0, 0]);
  await lexicon.check();
  await expect.poll(state, { timeout: 60_000 }).toEqual([1, 1]);
  await editing.run('Reader: Read an entry');
  await shown('reader entry: "the tide coming in"');
}, 180_000);

test('a provider that is killed in the middle of a call costs that call, and starts again for the next', async () => {
  const application = await running();
  const { page } = application;
  const editing = new Editing(application);
  const shown = (text: string) => page.getByText(text).filter({ visible: true }).first().waitFor();
  await shown('reader activated: {"text":"the tide going out","by":"sample.lexicon"}');
  await editing.run('Reader: Read an entry');
  await shown('reader entry: "the tide coming in"');

  await editing.run('Reader: Wait');
  await shown('reader heard: "slack water"');
  const { containers } = await page.evaluate<PluginContainerCapacityReport>('vorn.pluginContainerCapacity()');
  const provider = containers.find(({ plugins }) => JSON.stringify(plugins).includes('sample.lexicon'));
  process.kill(provider!.pid!, 'SIGKILL');
  await shown('reader wait: failed: service_provider_unavailable');
  await editing.run('Reader: Define');
  await shown('reader define: {"text":"the tide going out","by":"sample.lexicon"}');
  await editing.run('Reader: Read an entry');
  await shown('reader entry: failed: service_handle_invalid');
}, 180_000);
