/*
 * Takes one theme through its life on a real temporary folder, with real archives and a real
 * watch, and checks what bad input leaves behind.
 */
import { existsSync, mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test, vi } from 'vitest';
import { temporaryFolder } from '../filesystem/testing/temporary-folder.ts';
import { zipFixture } from '../platform/zip/testing.ts';
import { UserThemes } from './user-themes.ts';

const theme = (id: string) => JSON.stringify({ id, name: 'Sea', type: 'dark', colors: { bg: '#001122' } });

test('a theme is installed from an archive, listed, replaced and removed', async () => {
  const folder = temporaryFolder();
  const themes = new UserThemes(path.join(folder, 'themes'));
  const archive = (name: string, files: Record<string, string>): string => {
    const file = path.join(folder, name);
    writeFileSync(file, zipFixture(Object.entries(files).map(([name, content]) => ({ name, content }))));
    return file;
  };
  const changed = vi.fn();
  const endWatch = themes.watch(changed);
  // Used as a path, this id would lead out of the themes folder. The directory listing below and
  // the last check show that nothing was created beside it.
  const sea = archive('sea.zip', { 'sea/theme.json': theme('../sea'), 'sea/LICENSE': 'free' });
  expect(await themes.install(sea)).toEqual({});
  // The same archive again replaces the first copy, so the list below still holds one theme.
  expect(await themes.install(sea)).toEqual({});
  expect((await themes.list()).map(({ id }) => id)).toEqual(['../sea']);
  expect(readdirSync(folder).sort()).toEqual(['sea.zip', 'themes']);
  await vi.waitFor(() => expect(changed).toHaveBeenCalled(), 5000);
  endWatch();

  // Three refusals: no marker file, a theme lacking its other fields, and an id that is reserved.
  for (const files of [{ 'readme.txt': '' }, { 'theme.json': '{"id":"x"}' }, { 'theme.json': theme('vorn-dark') }])
    expect((await themes.install(archive('bad.zip', files as Record<string, string>))).error).toBeTruthy();
  // A folder with broken JSON is passed over and doesn't make the listing fail.
  mkdirSync(path.join(themes.directory, 'half'));
  writeFileSync(path.join(themes.directory, 'half/theme.json'), '{');
  expect(await themes.list()).toHaveLength(1);

  expect(await themes.uninstall('../sea')).toEqual({});
  expect((await themes.uninstall('../sea')).error).toBeTruthy();
  expect(existsSync(path.join(folder, 'sea'))).toBe(false);
});
