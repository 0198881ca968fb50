import path from 'node:path';
import { expect, onTestFinished, vi } from 'vitest';
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import { startBridge } from '#core/bridge/start.ts';
import type { FakePage } from '#shell/fake/fake-page.ts';
import { FakeShell } from '#shell/fake/fake-shell.ts';
import { temporaryFolder } from '../filesystem/testing/temporary-folder.ts';
import type { HostServices } from './feature.ts';
import type { HostFeatures } from './host-features.ts';
import { startHost, type HostProduct } from './host.ts';
import type { PluginFeatures } from './plugins/feature.ts';
import { MainStartupMetrics } from './start/startup-metrics.ts';

/** The host API object of the page's present document. Expected failures reject as plain records. */
export function apiOf(page: FakePage): HostApi {
  startBridge(page.bridge);
  return (page.exposed.get('__vornClaim') as () => HostApi)();
}

/**
 * The whole host on the in-memory shell, with one window on a fresh folder. It quits with the test. `built` is needed
 * only for builtin packages, or for programs that the host starts. `lastHome` is one that an application has left: the
 * host goes on with what is stored there.
 */
export async function startTestHost(
  commandLine: readonly string[] = [],
  product: Pick<HostProduct, 'pluginHost'> = {},
  built?: string,
  lastHome?: string,
) {
  const home = lastHome ?? temporaryFolder();
  const folder = temporaryFolder();
  const shell = new FakeShell({ home });
  if (lastHome === undefined) shell.setPath('userData', path.join(home, 'data'));
  shell.setPath('home', home);
  const joined = Promise.withResolvers<{
    features: HostFeatures;
    host: HostServices;
    pluginFeatures: PluginFeatures;
  }>();
  const { createWindow } = await startHost({
    shell,
    built: built ?? path.join(home, 'built'),
    commandLine: [`--vorn-open-folder=${folder}`, ...commandLine],
    environment: { ...process.env, HOME: home, VORN_E2E: '1' },
    metrics: new MainStartupMetrics(undefined, () => {}),
    product: {
      ...product,
      joinFeatures: (features, host, pluginFeatures) => joined.resolve({ features, host, pluginFeatures }),
    },
  });
  const { features, host, pluginFeatures } = await joined.promise;
  const quit = async (): Promise<void> => {
    if (!shell.ended) shell.quit();
    await vi.waitFor(() => expect(shell.ended).toBe(true), 30_000);
  };
  onTestFinished(quit);
  return {
    shell,
    features,
    pluginFeatures,
    host,
    home,
    folder,
    page: shell.windows()[0]!.page,
    openWindow(at: string | null = null): FakePage {
      createWindow(at);
      return shell.windows().at(-1)!.page;
    },
    /** The diagnostic events so far, oldest first. */
    events(): { code: string; ownerId: string; message: string }[] {
      const { json } = host.diagnostics.buildSupportBundle({ application: {}, plugins: {}, resources: {} });
      return (JSON.parse(json) as { events: never[] }).events.toReversed();
    },
    quit,
  };
}
