import { expect, test } from 'vitest';
import type { PluginContainerCapacityReport } from '#contracts/plugin-api/workers/container-reports.ts';
import { type Application, startApplication } from '../../driver/application.ts';
import { Editing } from '../../driver/editing.ts';
import { makeProject } from '../../driver/fixture.ts';
import { bundleSamplePlugin } from '../../plugins/bundle.ts';

async function start(changes: Readonly<Record<string, object>>): Promise<Application> {
  const samples = Object.entries(changes).map(([name, change]) => bundleSamplePlugin(name, makeProject(), change));
  const builtinPackages = (await Promise.all(samples)).map(({ folder }) => folder);
  return startApplication({ folder: makeProject(), builtinPackages });
}

test('one plugin uses what another provides, through the host', async () => {
  await using application = await start({ lexicon: {}, reader: {} });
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
  await editing.run('Reader: Define');
  await shown('reader define: {"text":"the tide going out","by":"sample.lexicon"}');
}, 180_000);

test('a provider that is killed in the middle of a call costs that call, and starts again for the next', async () => {
  await using application = await start({ lexicon: { processIsolation: 'dedicated' }, reader: {} });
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
