import { expect, test } from 'vitest';
import { startApplication } from '../driver/application.ts';
import { makeProject } from '../driver/fixture.ts';

test('a window in one language changes to the other and back, with everything in it', async () => {
  await using application = await startApplication({ folder: makeProject({ 'a.txt': '' }) });
  const { page } = application;
  const speak = (language: string): Promise<unknown> =>
    page.evaluate(
      (wanted) =>
        (window as unknown as { vorn: { patchSettings(patch: object): Promise<unknown> } }).vorn.patchSettings({
          language: wanted,
        }),
      language,
    );
  const loaded = (): Promise<readonly string[]> =>
    page.evaluate(() =>
      performance.getEntriesByType('resource').flatMap(({ name }) => /texts\/(\w+)\.json/.exec(name)?.[1] ?? []),
    );
  const menu = (name: string): Promise<void> => page.getByRole('menuitem', { name, exact: true }).first().waitFor();
  await menu('File');
  expect(await loaded()).toEqual(['en']);
  await speak('ru');
  await menu('Файл');
  expect(await page.getByRole('menuitem', { name: 'File', exact: true }).count()).toBe(0);
  await speak('en');
  await menu('File');
  expect(await loaded()).toEqual(['en', 'ru']);
});
