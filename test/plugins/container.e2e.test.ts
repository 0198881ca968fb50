/** The built loader and runtimes in a real container, with a bundled sample, behind the host's supervisor and broker. */
import { randomUUID } from 'node:crypto';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest';
import { PLUGIN_CONTAINER_SCHEME } from '#contracts/plugin-api/workers/runtime-graph.ts';
import type { Page, Port } from '#contracts/shared/shell/index.ts';
import { capturePluginContainerAuthority } from '#core/main/plugin-host/runtime/broker/container-authority.ts';
import { PluginDataPlane } from '#core/main/plugin-host/runtime/broker/data-plane.ts';
import { pluginContainerBudgetProfile } from '#core/main/plugin-host/runtime/containers/pages/budget-profile.ts';
import { PluginContainerPages } from '#core/main/plugin-host/runtime/containers/pages/container-pages.ts';
import { PluginContainerSupervisor } from '#core/main/plugin-host/runtime/containers/supervisor/supervisor.ts';
import { readPluginLocale } from '#core/renderer/plugin-host/activation/locale-catalogues.ts';
import { pluginWorkerDeclarations } from '#core/renderer/plugin-host/workers/runtime/declarations.ts';
import { systemClock as clock } from '#core/shared/lifecycle/clock.ts';
import { createChannel } from '#shell/ports/host-port.ts';
import { startTestDesktop, type TestDesktop } from '#shell/testing/test-desktop.ts';
import { buildRuntimeScripts, CONTAINER_SCRIPTS } from '../../bin/runtime-scripts.mjs';
import { type BundledSample, bundleSamplePlugin } from './bundle.ts';
import { windowSide } from './window-side.ts';

/**
 * The sample and the built scripts share this folder, and all tests read from it.
 */
const folder = mkdtempSync(join(tmpdir(), 'vorn-container-'));
let application: TestDesktop;
let page: Page;
let supervisor: PluginContainerSupervisor;
let sample: BundledSample;

// The desktop, its window and the supervisor are started once for all tests, and each test opens a
// container of its own. The scripts have to be built before `PluginContainerPages` is made, as it
// takes their folder and what the build answered.
beforeAll(async () => {
  sample = await bundleSamplePlugin('commands', folder);
  const runtimes = await buildRuntimeScripts(folder, CONTAINER_SCRIPTS);
  application = await startTestDesktop({ schemes: [PLUGIN_CONTAINER_SCHEME] });
  ({ page } = (await application.open()).window);
  const { desktop } = application;
  const pages = new PluginContainerPages({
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
  // The supervisor gets the shell's abilities as functions: containers are spawned through
  // `pages`, and metrics and the window's process come from the running test desktop.
  supervisor = new PluginContainerSupervisor({
    clock,
    profile: pluginContainerBudgetProfile(process.platform),
    spawn: (spec) => pages.spawn(spec),
    channel: createChannel,
    metrics: () => desktop.metrics(),
    // A UUID without its dashes, which leaves 32 hexadecimal digits.
    partitionToken: () => randomUUID().replaceAll('-', ''),
    randomId: randomUUID,
    identifyWindow: () => page.processId(),
  });
});
// The supervisor goes first, while the desktop that holds its pages still runs. The folder goes
// last, when nothing reads from it any more.
afterAll(async () => {
  await supervisor.dispose();
  await application.end();
  rmSync(folder, { recursive: true });
});

const read = (path: string): string => readFileSync(join(sample.folder, path), 'utf8');
const localeFor = (language: string) =>
  readPluginLocale(sample.manifest, language, { read: async (path) => read(path) });

/** Like a page's port, it starts when it gets a handler. */
function asPagePort(port: Port) {
  let handler: ((event: { data: unknown }) => void) | null = null;
  // Attached once, and looks the handler up for each message, so a handler can be replaced, or
  // taken away with null, without a second listener. A message that comes while there is none is
  // dropped.
  port.onMessage((data) => handler?.({ data }));
  return {
    set onmessage(given: typeof handler) {
      handler = given;
      if (given) port.start();
    },
    postMessage: (message: unknown) => port.post(message),
    close: () => port.close(),
  };
}

/**
 * Opens the sample in a new container and activates it in Russian. The authority makes the broker
 * for the window's page, `open` asks the supervisor for a container, and `windowSide` runs the
 * plugin over the ports that come back. `changes` is laid over the options, for instance to
 * shorten the timeout of commands.
 */
async function startSample(changes: { commandTimeoutMs?: number } = {}) {
  const { manifest } = sample;
  // A new package key at each start, so no two tests open the sample under the same one.
  const placement = { product: false, packageKey: randomUUID(), isCurrent: () => true };
  const subject = { ...placement, manifest, installationId: 'installation' };
  const { createBroker } = capturePluginContainerAuthority(page, 'principal', manifest.id, subject as never, {
    clock,
    dataPlane: new PluginDataPlane(() => {}),
    // Runs each effect at once and never finds the project out of date.
    captureProject: () => ({ run: (effect: () => unknown) => effect(), assertCurrent() {} }) as never,
    resolveIssuedPrincipal: () => manifest.id,
    windowOwnerId: () => 'window',
    // Whatever is declared is allowed, so a test that fails here points at the way to the host and
    // not at a permission.
    allowsDeclared: () => true,
    readPackageBytes: async () => null,
    onFenced() {},
    reportFailure() {},
  });
  async function open(claim: string) {
    // `deliver` hands the ports over apart from the answer, so they are read only after
    // `supervisor.open` has resolved.
    let delivered: readonly Port[] = [];
    const answer = await supervisor.open({
      claim,
      placement,
      createBroker,
      pluginId: manifest.id,
      workbench: {
        id: page.id,
        pid: () => page.knownProcessId,
        isDestroyed: () => false,
        deliver: (_delivery, ports) => (delivered = ports),
      },
      features: { ids: ['shout'], readSource: () => read('features/shout.js') },
      // The sources are functions, so a file is read from the sample's folder when it is asked
      // for.
      readSource: async () => read('main.js'),
      readComputeSource: async (name) => read(`workers/${name}.js`),
    });
    // Thrown with the supervisor's own error, so a test stops here and not later at a port that
    // isn't there.
    if (!answer.ok) throw new Error(answer.error);
    return { ...answer, ports: delivered.map(asPagePort) };
  }
  const options = {
    plugin: manifest,
    ...pluginWorkerDeclarations(manifest),
    language: 'ru',
    locale: await localeFor('ru'),
  };
  const side = windowSide(open, { ...options, ...changes }, manifest);
  // Registered before `activate`, so that a sample whose activation fails is finished too.
  onTestFinished(() => side.runtime.finish());
  await side.runtime.activate();
  return side;
}

test('a sample calls, logs in the language of the moment, loads a feature and uses a compute worker', async () => {
  const { runtime, seen, ended } = await startSample();
  await runtime.ready(30_000);
  expect(await runtime.invoke('commands.greet')).toBe('Привет от примера');
  // The language changes while the plugin runs: the greeting before was Russian, and the feature's
  // answer after it is English, without a new activation.
  runtime.setLanguage('en', undefined, await localeFor('en'));
  expect(await runtime.invoke('commands.feature')).toBe('HELLO FROM THE SAMPLE');
  // Asked twice, so a worker that could answer only its first call would fail the test.
  expect([await runtime.invoke('commands.sum'), await runtime.invoke('commands.sum')]).toEqual([42, 42]);
  await expect(runtime.invoke('commands.fail')).rejects.toThrow('The sample fails on purpose');
  expect(seen.notices).toEqual(['Привет от примера']);
  expect(seen.logs[0]).toBe('info: Привет от примера');
  // An ordinary end carries no reason, so `ended` gives undefined here, unlike in the tests below.
  await runtime.deactivateOnce();
  expect(await ended).toBeUndefined();
});

test('an uncaught error puts the plugin in quarantine', async () => {
  const { runtime, ended } = await startSample();
  // How the command itself settles is left open, because the container may be gone before it
  // answers. What counts is `ended`.
  await runtime.invoke('commands.crash').catch(() => null);
  expect(await ended).toMatchObject({ quarantine: true, message: expect.stringContaining('crashes on purpose') });
});

test('three commands that never answer close the plugin, and leave no container', async () => {
  const { runtime, ended } = await startSample({ commandTimeoutMs: 200 });
  // One after the other, so each call has timed out before the next begins. The 200 ms are told as
  // `within 0.2s`, and the third timeout closes the plugin, without the quarantine that an
  // uncaught error brings.
  for (let count = 0; count < 3; count++) await expect(runtime.invoke('commands.hang')).rejects.toThrow('within 0.2s');
  expect(await ended).toMatchObject({ quarantine: false, envelope: { code: 'plugin_circuit_open' } });
  // Polled, since the container may leave the snapshot a little after `ended` has resolved.
  await expect.poll(() => supervisor.snapshot()).toEqual([]);
});
