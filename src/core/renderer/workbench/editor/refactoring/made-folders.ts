import { baseName } from '#core/shared/files/base-name.ts';
import type { WorkspaceReviewWriter } from './contract.ts';

/** The folders that are missing above a path, the innermost first. Whatever is put there makes them. */
export async function missingFoldersOf(writer: WorkspaceReviewWriter, path: string): Promise<readonly string[]> {
  const missing: string[] = [];
  let folder = folderOf(path);
  // What can't be looked at is none of this window's folders, and stays.
  while (!isRoot(folder) && (await writer.entryAt(folder).catch(() => 'folder')) === null) {
    missing.push(folder);
    folder = folderOf(folder);
  }
  return missing;
}

/** Removes folders that an edit made, the innermost first, unless something else came into them. */
export async function removeMadeFolders(writer: WorkspaceReviewWriter, folders: readonly string[]): Promise<void> {
  try {
    for (const folder of folders) {
      if ((await writer.entryAt(folder)) !== 'folder') return;
      await writer.removeEntry(folder, false);
    }
  } catch (error) {
    if ((error as { code?: unknown }).code === 'ENOTEMPTY') return;
    console.error('[refactoring] an empty folder could not be removed:', error);
  }
}

function folderOf(path: string): string {
  return path.slice(0, -baseName(path).length - 1);
}

function isRoot(folder: string): boolean {
  return folder === '' || /^[a-z]:$/i.test(folder);
}
