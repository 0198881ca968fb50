/**
 * Takes a picture of every view in both languages, two widths and two themes, or only of those that are named:
 *
 *     node test/views/take-pictures.ts FOLDER [en|ru] [dark|light] [900|1440] [parts of views' names]
 */
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { type Application, startApplication } from '../driver/application.ts';
import { paint } from './theme.ts';
import {
  DEVELOPER_VIEWS,
  dismissPopups,
  PLUGIN_VIEWS,
  withCode,
  withSamplePlugins,
  WORKBENCH_VIEWS,
  type WorkbenchView,
} from './workbench-views.ts';

const THEMES = { dark: 'vorn-dark', light: 'light-modern' };
const LANGUAGES = ['en', 'ru'];
const WIDTHS = ['900', '1440'];
/** Popups, fonts and colours settle within it. */
const SETTLE_MS = 400;
/** For one step of a view on a machine that runs much else. */
const STEP_TIMEOUT_MS = 60_000;

const [folder = '.', ...words] = process.argv.slice(2);
/** Those that the command names, or all when it names none. */
const chosenOf = (all: readonly string[]): string[] => {
  const named = all.filter((each) => words.includes(each));
  return named.length > 0 ? named : [...all];
};
const choices = [...LANGUAGES, ...WIDTHS, ...Object.keys(THEMES)];
const names = words.filter((word) => !choices.includes(word));
const isChosen = ({ name }: WorkbenchView): boolean => names.length === 0 || names.some((part) => name.includes(part));

mkdirSync(folder, { recursive: true });
for (const [prepare, views] of [
  [withSamplePlugins, [...WORKBENCH_VIEWS, ...PLUGIN_VIEWS]],
  [withCode, DEVELOPER_VIEWS],
] as const) {
  if (views.some(isChosen)) await takePictures(await prepare(), views);
}

/** Starts the application anew with other settings. */
async function startWith(application: Application, settings: object): Promise<Page> {
  await application.page.evaluate(`vorn.patchSettings(${JSON.stringify(settings)})`);
  await application.kill();
  await application.start();
  const { page } = application;
  page.setDefaultTimeout(STEP_TIMEOUT_MS);
  await page.locator('#file-tree .tree-row').first().waitFor();
  return page;
}

async function takePictures(
  options: { folder: string; builtinPackages: string[] },
  views: readonly WorkbenchView[],
): Promise<void> {
  await using application = await startApplication(options);
  // A view may need the one before it, and all need the files that the first ones open.
  const opened = views.filter((view, at) => at < 2 || isChosen(view) || (views[at + 1] && isChosen(views[at + 1]!)));
  const themes = chosenOf(Object.keys(THEMES)).map((theme) => ({ theme, id: THEMES[theme as keyof typeof THEMES] }));
  for (const language of chosenOf(LANGUAGES)) {
    for (const width of chosenOf(WIDTHS)) {
      const page = await startWith(application, { language, theme: themes[0]?.id, restoreSession: false });
      await page.setViewportSize({ width: Number(width), height: 900 });
      for (const view of opened) {
        const picture = join(folder, `${view.name}-${language}-${width}`);
        try {
          await dismissPopups(page);
          await view.open(page, options.folder);
        } catch (error) {
          console.error(`${picture}: ${String(error).split('\n', 3).join(' ')}`);
        }
        for (const { theme, id } of isChosen(view) ? themes : []) {
          await paint(page, id);
          await pause(SETTLE_MS);
          await page.screenshot({ path: `${picture}-${theme}.png`, timeout: STEP_TIMEOUT_MS });
        }
        // Another theme closes some popups, so the next view begins with the one that is on.
        if (isChosen(view)) themes.reverse();
      }
    }
  }
}
