import { baseName } from '#core/shared/files/base-name.ts';
import type { EditorGroup } from './editor-group.ts';

/** Has tabs of files with the same name say where their files lie. */
export function tellTabsApart(groups: readonly EditorGroup[]): void {
  const tabs = groups.flatMap(({ tabManager }) => tabManager.all().map((tab) => ({ tab, tabManager })));
  const folders = distinguishingFolders(
    tabs.flatMap(({ tab: { kind, filePath } }) => (kind === 'file' && filePath) || []),
  );
  for (const { tab, tabManager } of tabs) {
    const folder = tab.kind === 'file' && tab.filePath !== undefined ? folders.get(tab.filePath) : undefined;
    if (tab.folder === folder) continue;
    tab.folder = folder;
    tabManager.refreshTab(tab.id);
  }
}

/** For each file that shares its name with others: as few of the folders above it as tell it apart from them. */
export function distinguishingFolders(paths: readonly string[]): ReadonlyMap<string, string> {
  const found = new Map<string, string>();
  for (const namesakes of Map.groupBy(new Set(paths), baseName).values()) {
    const folders = namesakes.map((path) => path.split(/[\\/]/).slice(0, -1));
    for (const [at, own] of folders.entries()) {
      if (namesakes.length === 1) continue;
      const shared = folders.map((other, index) => (index === at ? 0 : commonEnd(own, other)));
      found.set(namesakes[at]!, own.slice(-Math.max(...shared) - 1).join('/'));
    }
  }
  return found;
}

function commonEnd(one: readonly string[], other: readonly string[]): number {
  let length = 0;
  while (length < one.length && one.at(-length - 1) === other.at(-length - 1)) length += 1;
  return length;
}
