/*
 * Finds the two sides of a comparison and hands them to the tabs' document comparisons. A side is
 * an open file tab or the path of a chosen file as a string, while 'disk' as the second answer
 * means the saved file of the first. Cancelling either question ends the command with nothing
 * compared.
 */
import { t } from '#contracts/shared/i18n/translation.ts';
import type { Tabs } from '../application/tabs/compose-tabs.ts';
import { showQuickPick } from '../ui/quick-pick/quick-pick.ts';
import type { Tab } from '../workbench/tabs/contract.ts';

export interface CompareCommandPorts {
  readonly tabs: Tabs;
  readonly chooseFile: () => Promise<string | null>;
}

/** Compares a document with what the person chooses; without a document they choose both texts. */
export async function compareWith(ports: CompareCommandPorts, document: Tab | undefined): Promise<void> {
  const left = document?.kind === 'file' ? document : await chooseText(ports, t('diff.chooseFirst'));
  if (left === null) return;
  const name = typeof left === 'string' ? left : left.title;
  const right = await chooseText(ports, t('diff.chooseSecond', { name }), left);
  if (right === 'disk') await ports.tabs.documentComparisons?.compareWithDisk(left as Tab);
  else if (right !== null) await ports.tabs.documentComparisons?.compare(left, right);
}

async function chooseText(
  { tabs, chooseFile }: CompareCommandPorts,
  placeholder: string,
  other?: Tab | string,
): Promise<Tab | string | null> {
  // The tab already chosen as the first side is left out of the second list.
  const documents = tabs.groups.allTabs().flatMap(({ tab }) => (tab.kind === 'file' && tab !== other ? [tab] : []));
  // The saved file is offered only against a tab with a path and unsaved changes, which is why the
  // caller can treat the left side as a Tab on 'disk'.
  const hasOwnFile = typeof other === 'object' && other.filePath !== undefined && other.dirty;
  const picked = await showQuickPick({
    placeholder,
    items: [
      ...(hasOwnFile ? [{ id: 'disk', label: t('diff.savedFile') }] : []),
      { id: 'file', label: t('diff.chooseFile') },
      ...documents.map((tab) => ({ id: `tab:${tab.id}`, label: tab.title, description: tab.filePath, tab })),
    ],
  });
  if (!picked) return null;
  if ('tab' in picked) return picked.tab;
  return picked.id === 'disk' ? picked.id : chooseFile();
}
