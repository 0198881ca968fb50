/*
 * Changes the language in the settings file while a window is open and reads from the browser's
 * list of loaded resources which text files it fetched, so that only the needed ones are loaded.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { startApplication } from '../driver/application.ts';
import { makeFolder, makeProject } from '../driver/fixture.ts';

test('a window loads the texts of its language, and those of another when it changes to that', async () => {
  const home = makeFolder({ '.config/Vorn/settings.json': '{}' });
  await using application = await startApplication({ folder: makeProject({ 'a.txt': '' }), home });
  const { page } = application;
  const speak = (language: string): void =>
    writeFileSync(join(application.userData, 'settings.json'), JSON.stringify({ language }));
  // Takes the language from the name of the resource: an address with texts/ru.json gives "ru",
  // and others give nothing.
  const loaded = (): Promise<readonly string[]> =>
    page.evaluate(() =>
      performance.getEntriesByType('resource').flatMap(({ name }) => /texts\/(\w+)\.json/.exec(name)?.[1] ?? []),
    );
  await page.getByText('Open folder').first().waitFor();
  expect(await loaded()).toEqual(['en']);
  speak('ru');
  await page.getByText('Открыть папку').first().waitFor();
  expect(await page.getByText('Open folder').count()).toBe(0);
  speak('en');
  await page.getByText('Open folder').first().waitFor();
  // Still two entries after the return to English: its texts weren't fetched a second time.
  expect(await loaded()).toEqual(['en', 'ru']);
});
