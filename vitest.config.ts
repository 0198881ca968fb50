import { existsSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { playwright } from '@vitest/browser-playwright';
import { defineConfig } from 'vitest/config';
import { LongestFirst } from './test/longest-first.ts';
import { nodeBundles } from './test/node-bundles.ts';
import { pageTests } from './test/page-tests.ts';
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
 * Their names tell what these need: a page, the application, or a process of their own. A part belongs to an end-to-end
 * file, which imports it: its tests share that file's application with other parts.
 */
const ofTheirOwn = ['**/*.{page,e2e,part,process}.test.ts'];

const unit = {
  globalSetup: ['test/bundled.ts', 'test/made-folders.ts'],
  environment: 'node',
  testTimeout: 60_000,
};

const endToEnd = {
  // Each file ends its applications, and a process of its own would cost as much as half a start of one.
  isolate: false,
  globalSetup: ['test/bundled.ts', 'test/made-folders.ts'],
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
      // Tests that start many programs, load native modules or change what threads share, such as the working folder.
      {
        plugins: [nodeBundles()],
        test: {
          ...unit,
          name: 'process',
          setupFiles: ['test/patience.ts'],
          include: ['{src,test}/**/*.process.test.ts'],
        },
      },
      // A thread starts in less than half the processor time of a process.
      {
        plugins: [nodeBundles()],
        test: {
          ...unit,
          name: 'threads',
          pool: 'threads',
          setupFiles: ['test/patience.ts', 'test/threads.ts'],
          include: ['{src,test,bench}/**/*.test.ts'],
          exclude: ofTheirOwn,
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
