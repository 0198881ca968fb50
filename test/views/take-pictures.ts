/**
 * Takes a picture of every view in both languages, two widths and two themes:
 *
 *     node test/views/take-pictures.ts FOLDER [part of a view's name] [en|ru] [dark|light] [900|1440]
 */
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { type Application, startApplication } from '../driver/application.ts';
import {
  DEVELOPER_VIEWS,
  dismissPopups,
  paint,
  PLUGIN_VIEWS,
  withCode,
  withSamplePlugins,
  WORKBENCH_VIEWS,
  type WorkbenchView,
} from './workbench-views.ts';

const THEMES = { dark: 'vorn-dark', light: 'light-modern' };
/** Popups, fonts and colours settle within it. */
const SETTLE_MS = 400;

const [folder = '.', wanted = '', ...only] = process.argv.slice(2);
const isWanted = (value: string, all: readonly string[]): boolean =>
  !only.some((each) => all.includes(each)) || only.includes(value);

mkdirSync(folder, { recursive: true });
for (const [prepare, views] of [
  [withSamplePlugins, [...WORKBENCH_VIEWS, ...PLUGIN_VIEWS]],
  [withCode, DEVELOPER_VIEWS],
] as const) {
  const chosen = views.filter(({ name }) => name.includes(wanted));
  if (chosen.length > 0) await takePictures(await prepare(), chosen);
}

/** Starts the application anew with other settings. */
async function startWith(application: Application, settings: object): Promise<Page> {
  await application.page.evaluate(`vorn.patchSettings(${JSON.stringify(settings)})`);
  await application.kill();
  await application.start();
  const { page } = application;
  page.setDefaultTimeout(10_000);
  await page.locator('#file-tree .tree-row').first().waitFor();
  return page;
}

async function takePictures(
  options: { folder: string; builtinPackages: string[] },
  views: readonly WorkbenchView[],
): Promise<void> {
  await using application = await startApplication(options);
  const themes = Object.entries(THEMES).filter(([each]) => isWanted(each, Object.keys(THEMES)));
  for (const language of ['en', 'ru'].filter((each, _, all) => isWanted(each, all))) {
    const page = await startWith(application, { language, theme: THEMES.dark });
    for (const width of ['900', '1440'].filter((each, _, all) => isWanted(each, all))) {
      await page.setViewportSize({ width: Number(width), height: 900 });
      for (const view of views) {
        const picture = join(folder, `${view.name}-${language}-${width}`);
        try {
          await dismissPopups(page);
          await view.open(page, options.folder);
        } catch (error) {
          console.error(`${picture}: ${String(error).split('\n', 2).join(' ')}`);
        }
        for (const [name, theme] of themes) {
          await paint(page, theme);
          await pause(SETTLE_MS);
          await page.screenshot({ path: `${picture}-${name}.png` });
        }
      }
    }
  }
}
