import { existsSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { playwright } from '@vitest/browser-playwright';
import { defineConfig } from 'vitest/config';
import { LongestFirst } from './test/longest-first.ts';
import { pageTests } from './test/page-tests.ts';
import { unitBundles } from './test/unit-bundles.ts';
import { workerBundles } from './test/worker-bundles.ts';

/** The installed browser: page tests run in the one that people use. */
function installedBrowser(): string | undefined {
  const folders = (process.env['PATH'] ?? '').split(delimiter);
  const names = ['chromium', 'chromium-browser', 'google-chrome', 'microsoft-edge'];
  return names.flatMap((name) => folders.map((folder) => join(folder, name))).find((path) => existsSync(path));
}

const executablePath = installedBrowser();
const switches = ['--no-first-run', '--disable-background-networking', '--disable-component-update', '--disable-sync'];

/**
 * Folders whose tests run in threads, which start in less than half the processor time of a process. They load no native
 * module, start hardly any program and leave alone what threads share: the working folder, the time zone, signals.
 */
const inThreads = [
  'contracts',
  'core/{bridge,renderer,shared}',
  'core/main/{reporting,settings,themes,updates,windows}',
  'core/main/agents/{automations,content,ledger,mcp-registry,metrics,productivity,skills-registry}',
  'core/main/filesystem/{access,codec,effects,listing,search}',
  'core/main/plugin-host/{contributions,permissions,secrets,storage}',
  'core/main/plugin-host/runtime/{broker,containers,decoder,listeners,visuals}',
  'core/main/plugin-host/services/{authority,calls,control,plugin-services,subscriptions}',
  'core/main/plugin-host/transfers/{sidecar,staging}',
  'core/main/workspace/store',
  'product/shared',
  'runtime',
  'shell/{browser,fake,messages,ports,windows,wire}',
].map((folder) => `src/${folder}/**/*.test.ts`);
const withApplication = ['**/*.page.test.ts', '**/*.e2e.test.ts'];

const endToEnd = {
  globalSetup: ['test/bundled.ts'],
  setupFiles: ['test/patience.ts', 'test/displays.ts'],
  environment: 'node',
  testTimeout: 180_000,
  hookTimeout: 120_000,
  expect: { poll: { timeout: 30_000, interval: 100 } },
};

export default defineConfig({
  test: {
    expect: { poll: { timeout: 20_000 } },
    sequence: { sequencer: LongestFirst },
    projects: [
      {
        plugins: [unitBundles()],
        test: {
          name: 'node',
          globalSetup: ['test/bundled.ts'],
          setupFiles: ['test/patience.ts'],
          include: ['src/**/*.test.ts', 'test/**/*.test.ts', 'bench/**/*.test.ts'],
          exclude: [...withApplication, ...inThreads],
          environment: 'node',
          testTimeout: 60_000,
        },
      },
      {
        plugins: [unitBundles()],
        test: {
          name: 'threads',
          pool: 'threads',
          setupFiles: ['test/patience.ts', 'test/threads.ts'],
          include: inThreads,
          exclude: withApplication,
          environment: 'node',
          testTimeout: 60_000,
        },
      },
      {
        plugins: [pageTests(), workerBundles()],
        test: {
          name: 'page',
          setupFiles: ['test/patience.ts'],
          include: ['src/**/*.page.test.ts'],
          testTimeout: 120_000,
          browser: {
            enabled: true,
            headless: true,
            provider: playwright({ launchOptions: { ...(executablePath ? { executablePath } : {}), args: switches } }),
            instances: [{ browser: 'chromium', viewport: { width: 1440, height: 900 } }],
            screenshotFailures: false,
          },
        },
      },
      {
        test: {
          ...endToEnd,
          name: 'e2e',
          include: ['{src,test}/**/*.e2e.test.ts'],
          exclude: ['**/*.alone.e2e.test.ts'],
        },
      },
      // Tests that need the machine to themselves.
      {
        test: { ...endToEnd, name: 'alone', include: ['{src,test}/**/*.alone.e2e.test.ts'], fileParallelism: false },
      },
    ],
  },
});
