import { stat } from 'node:fs/promises';
import path from 'node:path';
import { isSameFsPath } from '../platform/paths/comparable-path.ts';
import type { SettingsStore } from './settings-store.ts';

/** The folders opened last, latest first, as many as the person wants remembered. */
export function recentDirectoriesOf(store: SettingsStore): readonly string[] {
  const { recentDirectories, recentFoldersLimit } = store.get();
  return recentDirectories.slice(0, recentFoldersLimit);
}

export function addRecentDirectory(store: SettingsStore, folder: string): void {
  const opened = path.resolve(folder);
  const { recentFoldersLimit } = store.get();
  store.changePersonal(({ recentDirectories = [] }) => ({
    recentDirectories: [opened, ...recentDirectories.filter((known) => !isSameFsPath(known, opened))].slice(
      0,
      recentFoldersLimit,
    ),
  }));
}

/** Forgets a folder that was deleted or moved. One on a disk that is not there now may come back. */
export async function forgetGoneDirectory(store: SettingsStore, folder: string): Promise<void> {
  const isGone = await stat(folder).then(
    () => false,
    ({ code }: NodeJS.ErrnoException) => code === 'ENOENT',
  );
  const parentStands = await stat(path.dirname(folder)).catch(() => null);
  if (isGone && parentStands) removeRecentDirectory(store, folder);
}

/** Answers the folders that are left. */
export function removeRecentDirectory(store: SettingsStore, folder: string): readonly string[] {
  store.changePersonal(({ recentDirectories = [] }) => ({
    recentDirectories: recentDirectories.filter((known) => !isSameFsPath(known, folder)),
  }));
  return recentDirectoriesOf(store);
}
