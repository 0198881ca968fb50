/** The built loader and runtimes in a real container, with a bundled sample. */
import { createHash, randomUUID } from 'node:crypto';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest';
import { isPluginContainerLoaderToMain } from '#contracts/plugin-api/workers/container-messages.ts';
import { PLUGIN_CONTAINER_SCHEME } from '#contracts/plugin-api/workers/runtime-graph.ts';
import type { Port } from '#contracts/shared/shell/index.ts';
import { PluginContainerPages } from '#core/main/plugin-host/runtime/containers/pages/container-pages.ts';
import { spawnSpec } from '#core/main/plugin-host/runtime/containers/pages/testing.ts';
import { readPluginLocale } from '#core/renderer/plugin-host/activation/locale-catalogues.ts';
import { pluginWorkerDeclarations } from '#core/renderer/plugin-host/workers/runtime/declarations.ts';
import { createChannel } from '#shell/ports/host-port.ts';
import { startTestDesktop, type TestDesktop } from '#shell/testing/test-desktop.ts';
import { buildRuntimeScripts } from '../../bin/runtime-scripts.mjs';
import { type BundledSample, bundleSamplePlugin } from './bundle.ts';
import { windowSide } from './window-side.ts';

const grants = { toHost: 2 ** 20, toWorker: 2 ** 20 };
const folder = mkdtempSync(join(tmpdir(), 'vorn-container-'));
let application: TestDesktop;
let pages: PluginContainerPages;
let sample: BundledSample;

beforeAll(async () => {
  sample = await bundleSamplePlugin('commands', folder);
  const runtimes = await buildRuntimeScripts(folder);
  application = await startTestDesktop({ schemes: [PLUGIN_CONTAINER_SCHEME] });
  await application.open();
  const { desktop } = application;
  pages = new PluginContainerPages({
    shell: {
      info: { name: 'Test', version: '1', packaged: false, engine: '', runtime: '' },
      session: (partition) => desktop.sessions.get(partition),
      createPage: (options) => desktop.createPage(options),
      channel: createChannel,
    },
    loader: join(folder, 'container-loader.js'),
    runtimeDirectory: folder,
    runtimes,
    linkageViolation: () => null,
  });
});
afterAll(async () => {
  await application.end();
  rmSync(folder, { recursive: true });
});

const read = (path: string): string => readFileSync(join(sample.folder, path), 'utf8');
const localeFor = (language: string) =>
  readPluginLocale(sample.manifest, language, { read: async (path) => read(path) });

function sourceOf(path: string) {
  const bytes = new TextEncoder().encode(read(path));
  return { bytes, length: bytes.length, digest: createHash('sha256').update(bytes).digest('hex') };
}

function asPagePort(port: Port) {
  const adapter = {
    onmessage: null as ((event: { data: unknown }) => void) | null,
    postMessage: (message: unknown) => port.post(message),
    start: () => port.start(),
    close: () => port.close(),
  };
  port.onMessage((data) => adapter.onmessage?.({ data }));
  return adapter;
}

async function startSample() {
  const { manifest } = sample;
  const container = pages.spawn(spawnSpec());
  onTestFinished(() => container.kill());
  container.onMessage((message) => {
    if (!isPluginContainerLoaderToMain(message) || message.type !== 'compute-request') return;
    container.post({ ...message, type: 'compute-source', ok: true, ...sourceOf('workers/sum.js') });
  });
  async function open(generation: string) {
    await container.ready;
    const session = { sessionId: randomUUID(), generation };
    const features = { ids: ['shout'], readSource: () => read('features/shout.js') };
    container.publishSession({ ...session, source: read('main.js'), features });
    const [data, control] = [createChannel(), createChannel()];
    const opening = { type: 'session-open', ...session, pluginId: manifest.id, grants, features: features.ids };
    container.post({ ...opening, ...sourceOf('main.js') }, [data[1], control[1]]);
    return { ...session, grants, lanes: [asPagePort(data[0]), asPagePort(control[0])] };
  }
  const options = {
    plugin: manifest,
    ...pluginWorkerDeclarations(manifest),
    language: 'ru',
    locale: await localeFor('ru'),
  };
  const side = windowSide(open, options, manifest);
  await side.runtime.activate();
  return side;
}

test('a sample calls, logs in the language of the moment, loads a feature and uses a compute worker', async () => {
  const { runtime, seen, ended } = await startSample();
  await runtime.ready(30_000);
  expect(await runtime.invoke('commands.greet')).toBe('Привет от примера');
  runtime.setLanguage('en', undefined, await localeFor('en'));
  expect(await runtime.invoke('commands.feature')).toBe('HELLO FROM THE SAMPLE');
  expect([await runtime.invoke('commands.sum'), await runtime.invoke('commands.sum')]).toEqual([42, 42]);
  await expect(runtime.invoke('commands.fail')).rejects.toThrow('The sample fails on purpose');
  expect(seen.notices).toEqual(['Привет от примера']);
  expect(seen.logs[0]).toBe('info: Привет от примера');
  await runtime.deactivateOnce();
  expect(await ended).toBeUndefined();
});

test('an uncaught error puts the plugin in quarantine', async () => {
  const { runtime, ended } = await startSample();
  await runtime.invoke('commands.crash').catch(() => null);
  expect(await ended).toMatchObject({ quarantine: true, message: expect.stringContaining('crashes on purpose') });
});
