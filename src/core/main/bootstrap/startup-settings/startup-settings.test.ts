/*
 * Runs `createStartupSettingsStore` on real files in temporary folders and checks the chosen
 * workspace, the migrated keys and the defaults. The helper `start` writes the person's settings
 * first, because the store reads and migrates them while it is being made.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../../filesystem/testing/temporary-folder.ts';
import { createStartupSettingsStore, type StartupSettingsPorts } from './startup-settings.ts';

function start(
  settings: object,
  ports: Partial<StartupSettingsPorts> = {},
): ReturnType<typeof createStartupSettingsStore> {
  const userDataDirectory = temporaryFolder();
  mkdirSync(userDataDirectory, { recursive: true });
  writeFileSync(path.join(userDataDirectory, 'settings.json'), JSON.stringify(settings));
  // The given ports are spread last and so replace these defaults: with `openFolder: '/asked'` the
  // last folder `/last` no longer matters.
  return createStartupSettingsStore({
    userDataDirectory,
    openFolder: null,
    workspaces: {
      settingsFileFor: (folder) => path.join(userDataDirectory, folder === null ? 'none' : 'some', 'settings.json'),
      lastFolder: () => '/last',
    },
    policy: { panels: { panelOrder: ['a:b'], leftPanelOrder: [] }, packageFolds: [] },
    language: 'ru',
    ...ports,
  });
}

test('the first window shows the folder asked for, else the last one if the person wants that', () => {
  expect(start({ 'window.restoreLastFolder': false }, { openFolder: '/asked' }).activeWorkspace).toBe('/asked');
  // Empty settings lead to `/last`, so restoring the last folder is on unless the person turns it
  // off.
  expect(start({}).activeWorkspace).toBe('/last');
  expect(start({ 'window.restoreLastFolder': false }).activeWorkspace).toBeNull();
});

test('a start keeps the person’s keys, and has the defaults of product and computer', () => {
  const store = start({ keybindings: { save: 'F9' } });
  // Read from the disk, not from the store: the start itself has rewritten `save` as
  // `builtin.save` and added the version, but stored no defaults.
  expect(JSON.parse(readFileSync(store.userFile, 'utf8'))).toEqual({
    version: 1,
    keybindings: { 'builtin.save': 'F9' },
  });
  expect(store.get()).toMatchObject({ language: 'ru', panelOrder: ['a:b'], leftPanelOrder: [] });
});
