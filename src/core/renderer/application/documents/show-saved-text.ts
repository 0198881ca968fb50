import type { PageSide } from '#contracts/shared/channels/long-text.ts';
import type { FileSnapshot } from '#contracts/shared/files/file-records.ts';
import { editorTextOf } from '../../workbench/editor/contract.ts';
import type { Tabs } from '../tabs/compose-tabs.ts';

/** Tells the tabs of a file what it holds, so that those that show exactly that count as saved. */
export function showSavedText(
  { groups, sync }: Pick<Tabs, 'groups' | 'sync'>,
  path: string,
  { content, ...form }: PageSide<FileSnapshot>,
): void {
  for (const { tab } of groups.allTabs()) {
    if (!groups.showsFile(tab, path)) continue;
    const { fileSize: size = content.length, external = false } = tab;
    sync.observed(tab.id, {
      status: 'read',
      content: { ...form, ...editorTextOf(content, form.eol), size, external },
    });
  }
}
