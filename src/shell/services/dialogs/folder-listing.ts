import { lstat, readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { t } from '#contracts/shared/i18n/translation.ts';
import { currentLanguage } from '#contracts/shared/i18n/translation.ts';
import type { FolderEntry, FolderListing } from './dialog-data.ts';

/** Reading and drawing more would take seconds, and nobody looks through more. */
const MAX_ENTRIES = 20_000;
const READ_AT_ONCE = 64;

/** The entries of a folder as the file dialogs show them: folders first, names in the order of the language. */
export async function listFolder(folder: string): Promise<FolderListing> {
  const names = await readdir(folder);
  const order = new Intl.Collator(currentLanguage(), { numeric: true });
  const shown = names.slice(0, MAX_ENTRIES);
  const entries: FolderEntry[] = [];
  for (let start = 0; start < shown.length; start += READ_AT_ONCE)
    entries.push(
      ...(await Promise.all(shown.slice(start, start + READ_AT_ONCE).map((name) => readEntry(folder, name)))),
    );
  return {
    folder,
    entries: entries.toSorted((a, b) => Number(b.isFolder) - Number(a.isFolder) || order.compare(a.name, b.name)),
    note: names.length > shown.length ? t('fileDialog.tooMany', { count: MAX_ENTRIES }) : '',
  };
}

async function readEntry(folder: string, name: string): Promise<FolderEntry> {
  const path = join(folder, name);
  // A link is what it leads to; one that leads nowhere is shown all the same.
  const facts = await stat(path)
    .catch(() => lstat(path))
    .catch(() => null);
  return {
    name,
    isFolder: facts?.isDirectory() ?? false,
    isHidden: name.startsWith('.'),
    size: facts?.size ?? 0,
    modified: facts?.mtimeMs ?? 0,
  };
}
