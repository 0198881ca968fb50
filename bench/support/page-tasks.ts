import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { build } from 'esbuild';
import { chromium, type Browser, type Page } from 'playwright-core';
import { findBrowser } from '#shell/browser/find-browser.ts';
import type { Bench } from './harness.ts';
import { TRACE_CATEGORIES, tasksOf, type TraceEvent } from './trace.ts';

const ADDRESS = 'https://bench.invalid/';

/** A page of `bench/pages` in a browser, with the actions that it offers. */
export interface BenchPage {
  /** The processor time of the longest task on the page's main thread during an action, in milliseconds. */
  longestTask(action: string): Promise<number>;
  /** The figure that an action answers. */
  measure(action: string): Promise<number>;
  close(): Promise<void>;
}

export async function openBenchPage(name: string): Promise<BenchPage> {
  const executablePath = findBrowser({ environment: process.env, platform: process.platform });
  if (!executablePath) throw new Error('There is no browser.');
  const browser = await chromium.launch({ executablePath, handleSIGTERM: false });
  const page = await browser.newPage({ viewport: { width: 1440, height: 900 } });
  await servePage(page);
  await fillBenchPage(page, name);
  return {
    longestTask: (action) => longestTask(browser, page, action),
    measure: (action) =>
      page.evaluate(
        (wanted) => (window as unknown as { actions: Record<string, () => Promise<number>> }).actions[wanted]!(),
        action,
      ),
    close: () => browser.close(),
  };
}

/** A frame at 60 a second. */
const MOST_MS = 16;

/** The longest task of each action of a page, beside an editor component that scrolls 100,000 lines. */
export const longestTasksOf =
  (pageName: string, cases: readonly (readonly [name: string, action: string])[]): Bench =>
  async (compare) => {
    const page = await openBenchPage(pageName);
    const peer = { name: 'CodeMirror scrolls 100,000 lines', run: () => page.longestTask('scrollEditor') };
    try {
      for (const [name, action] of cases) {
        await compare({ name, run: () => page.longestTask(action), peer, rounds: 7, atMost: { value: MOST_MS } });
      }
    } finally {
      await page.close();
    }
  };

/** Puts a page of `bench/pages` into an empty one. */
async function fillBenchPage(page: Page, name: string): Promise<void> {
  const { script, style } = await bundle(name);
  await page.setContent('<!doctype html><html data-theme="dark" data-islands="on"><body></body></html>');
  await page.addStyleTag({ content: style });
  await page.addScriptTag({ content: script, type: 'module' });
  await page.waitForFunction(() => 'actions' in window);
}

/** Gives the page an address of its own, and there what the application's page has: its workers. */
async function servePage(page: Page): Promise<void> {
  const built = join(import.meta.dirname, '../../dist/page');
  await page.route('**/*', async (route) => {
    const address = route.request().url();
    if (address === ADDRESS) await route.fulfill({ contentType: 'text/html', body: '' });
    else await route.fulfill({ path: join(built, new URL(address).pathname) });
  });
  await page.goto(ADDRESS);
}

/** A page of `bench/pages` as one script and one style sheet. */
export async function bundle(name: string): Promise<{ readonly script: string; readonly style: string }> {
  const folder = mkdtempSync(join(tmpdir(), 'vorn-bench-'));
  try {
    await build({
      entryPoints: { page: join(import.meta.dirname, '../pages', `${name}.ts`) },
      outdir: folder,
      bundle: true,
      minify: true,
      format: 'esm',
      target: 'esnext',
      logLevel: 'warning',
      loader: { '.svg': 'text', '.woff2': 'empty', '.woff': 'empty', '.ttf': 'empty' },
    });
    const read = (file: string): string => readFileSync(join(folder, file), 'utf8');
    return { script: read('page.js'), style: existsSync(join(folder, 'page.css')) ? read('page.css') : '' };
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}

async function longestTask(browser: Browser, page: Page, action: string): Promise<number> {
  await browser.startTracing(page, { categories: TRACE_CATEGORIES });
  await page.evaluate(async (wanted) => {
    const { actions } = window as unknown as { actions: Record<string, () => Promise<void>> };
    performance.mark('action-begin');
    await actions[wanted]?.();
    performance.mark('action-end');
  }, action);
  const trace = JSON.parse((await browser.stopTracing()).toString()) as { traceEvents: readonly TraceEvent[] };
  return Math.max(...tasksOf(trace.traceEvents));
}
