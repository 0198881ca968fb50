import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { onTestFinished } from 'vitest';
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import type { FakePage } from '#shell/fake/fake-page.ts';
import { bundled } from '#test/bundled.ts';
import { writeFiles } from '#test/driver/fixture.ts';
import { apiOf, startTestHost } from '../../bootstrap/testing.ts';
import { removePrivateTree } from '../packages/admission/cache/storage/private-tree.ts';

/** Puts a package with one module where an installation would leave it. It is not switched on. */
export function placePlugin(
  userData: string,
  id: string,
  manifest: object = {},
  main = 'export function activate() {}',
): void {
  const folder = path.join(userData, 'plugins', id);
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const contributes = { commands: [{ id: 'run', title: 'Run' }] };
  const activationEvents = ['onCommand:run'];
  const whole = { id, name: id, version: '1.0.0', api: 3, main: 'main.js', activationEvents, contributes, ...manifest };
  writeFileSync(path.join(folder, 'plugin.json'), JSON.stringify(whole));
  writeFileSync(path.join(folder, 'main.js'), main);
}

/** The page's API, with a window behind it that notes every quiesce, and acknowledges it unless told not to. */
export function quiescingWindow(page: FakePage, answers = true): { api: HostApi; phases: string[] } {
  const api = apiOf(page);
  const phases: string[] = [];
  api.onPluginsQuiesce(({ opId, phase, order, committed }) => {
    phases.push(`${phase} ${order.join(' ')}${committed === false ? ' (not committed)' : ''}`);
    // Nobody waits for the answer to an update's release, so the test may have ended.
    if (answers && committed !== false) api.pluginsQuiesceAck(opId, phase, {}).catch(() => {});
  });
  return { api, phases };
}

/** The whole host on the in-memory shell, with these packages installed: their manifests' further members by id. */
export async function startPluginTestHost(
  packages: Readonly<Record<string, object>>,
  commandLine?: readonly string[],
  product?: Parameters<typeof startTestHost>[1],
) {
  const started = await startTestHost(commandLine, product);
  const { userDataDirectory, built } = started.host;
  const publisher = bundled(
    new URL('../packages/admission/runtime/plugin-package-publisher.worker.ts', import.meta.url),
  );
  writeFiles(built, { 'host/workers/plugin-package-publisher.js': `import '${publisher.href}';` });
  for (const [id, manifest] of Object.entries(packages)) placePlugin(userDataDirectory, id, manifest);
  onTestFinished(async () => {
    await started.quit();
    const cache = path.join(userDataDirectory, 'plugin-package-cache');
    if (existsSync(cache)) removePrivateTree(cache);
  });
  const core = started.pluginFeatures.lazy([], async (services) => ({ services, release: {} }));
  const pluginHost = async () => (await core.load()).services;
  return { ...started, pluginHost, ...quiescingWindow(started.page) };
}
