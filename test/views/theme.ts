import { readFileSync, renameSync, writeFileSync } from 'node:fs';
import type { Page } from 'playwright-core';

const IS_DRAWN = `new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve)))`;

/** Changes the theme as a person does who edits the settings file: whatever is open stays open. */
export async function paint(page: Page, theme: string): Promise<void> {
  const file = (await page.evaluate('vorn.getSettingsPath()')) as string;
  const settings = { ...JSON.parse(readFileSync(file, 'utf8')), theme };
  // In one step: half a file would be told of.
  writeFileSync(`${file}.new`, JSON.stringify(settings));
  renameSync(`${file}.new`, file);
  await page.locator(`html[data-theme-id=${JSON.stringify(theme)}]`).waitFor();
  await page.evaluate(IS_DRAWN);
}
