import { readFileSync, renameSync, writeFileSync } from 'node:fs';
import { setTimeout as wait } from 'node:timers/promises';
import type { Page } from 'playwright-core';

const IS_DRAWN = `new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve)))`;

/** Changes the theme as a person does who edits the settings file: whatever is open stays open. */
export async function paint(page: Page, theme: string): Promise<void> {
  const file = (await page.evaluate('vorn.getSettingsPath()')) as string;
  const settings = { ...JSON.parse(readFileSync(file, 'utf8')), theme };
  // In one step: half a file would be told of.
  writeFileSync(`${file}.new`, JSON.stringify(settings));
  renameSync(`${file}.new`, file);
  const shown = page.locator(`html[data-theme-id=${JSON.stringify(theme)}]`);
  await shown.waitFor().catch(async (cause: unknown) => {
    const stored = JSON.parse(readFileSync(file, 'utf8')).theme;
    const known = page.evaluate('vorn.getSettings().then(({ settings }) => settings.theme)');
    const told = await Promise.race([known, wait(5_000, 'nothing')]);
    throw new Error(`${theme} doesn't show: the file has ${stored}, the host tells ${String(told)}`, { cause });
  });
  await page.evaluate(IS_DRAWN);
}
