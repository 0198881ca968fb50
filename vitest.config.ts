import { existsSync, globSync, readFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { playwright } from '@vitest/browser-playwright';
import { defineConfig } from 'vitest/config';
import { LongestFirst } from './test/longest-first.ts';
import { pageTests } from './test/page-tests.ts';
import { nodeBundles } from './test/node-bundles.ts';
import { workerBundles } from './test/worker-bundles.ts';

/** The installed browser: page tests run in the one that people use. */
function installedBrowser(): string | undefined {
  const folders = (process.env['PATH'] ?? '').split(delimiter);
  const names = ['chromium', 'chromium-browser', 'google-chrome', 'microsoft-edge'];
  return names.flatMap((name) => folders.map((folder) => join(folder, name))).find((path) => existsSync(path));
}

const executablePath = installedBrowser();
const switches = ['--no-first-run', '--disable-background-networking', '--disable-component-update', '--disable-sync'];

const withApplication = ['**/*.page.test.ts', '**/*.e2e.test.ts'];
const unitTests = ['src/**/*.test.ts', 'test/**/*.test.ts', 'bench/**/*.test.ts'];

/**
 * Tests that start programs, or the host that does, run in processes of their own, and so do those that load a native
 * module or change what threads share: the time zone, signals. All others run in threads, which start in less than half
 * the processor time.
 */
const needsProcess = [
  /child_process|\bprogram\(|\bstart\w*(?:Host|IdeTools)\(|runGit|Test(?:Origin|Leases|Reviews)|trySession|SmallDisk/,
  /folder-watch|\/watch\/|'TZ'|process\.(?:kill|umask)/,
];
const inProcesses = globSync(unitTests, { cwd: import.meta.dirname, exclude: withApplication }).filter((file) => {
  const code = readFileSync(join(import.meta.dirname, file), 'utf8');
  return needsProcess.some((pattern) => pattern.test(code));
});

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
        plugins: [nodeBundles()],
        test: {
          name: 'node',
          globalSetup: ['test/bundled.ts'],
          setupFiles: ['test/patience.ts'],
          include: inProcesses,
          environment: 'node',
          testTimeout: 60_000,
        },
      },
      {
        plugins: [nodeBundles()],
        test: {
          name: 'threads',
          pool: 'threads',
          globalSetup: ['test/bundled.ts'],
          setupFiles: ['test/patience.ts', 'test/threads.ts'],
          include: unitTests,
          exclude: [...withApplication, ...inProcesses],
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
        plugins: [nodeBundles()],
        test: {
          ...endToEnd,
          name: 'e2e',
          include: ['{src,test}/**/*.e2e.test.ts'],
          exclude: ['**/*.alone.e2e.test.ts'],
        },
      },
      // Tests that need the machine to themselves.
      {
        plugins: [nodeBundles()],
        test: { ...endToEnd, name: 'alone', include: ['{src,test}/**/*.alone.e2e.test.ts'], fileParallelism: false },
      },
    ],
  },
});
