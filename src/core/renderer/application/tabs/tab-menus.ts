/*
 * Builds the context menus of a tab and of a group, and closes several tabs in sequence. Which
 * rows appear is decided when the menu opens, from the group's tabs, the number of groups and the
 * optional ports. Every closing row ends in the same loop, which hands one tab at a time to the
 * close request it was given.
 */
import { t } from '#contracts/shared/i18n/translation.ts';
import type { MenuEntry, showContextMenu } from '../../ui/menus/context-menu.ts';
import type { EditorGroup, GroupManager, MenuPoint, Tab } from '../../workbench/tabs/contract.ts';

export type ShowMenu = typeof showContextMenu;

export interface TabMenuPorts {
  readonly showMenu: ShowMenu;
  readonly groups: GroupManager;
  readonly requestClose: (tab: Tab) => Promise<void>;
  readonly compareWith?: ((tab: Tab) => void) | undefined;
  /** Rows of features, for the end of the menu. */
  readonly tabMenu?: ((tabId: string) => readonly MenuEntry[]) | undefined;
}

/** The menu of one tab. Several tabs close one after another, so that their questions come one at a time. */
export function showTabCloseContextMenu(
  { showMenu, groups, requestClose, compareWith, tabMenu }: TabMenuPorts,
  group: EditorGroup,
  tab: Tab,
  at: MenuPoint,
): void {
  const tabs = group.tabManager.all();
  // With tabs A, B, C and the menu on B, the position is 1, so left is [A] and right is [C]. The
  // tab itself is in neither.
  const position = tabs.indexOf(tab);
  const [left, right] = [tabs.slice(0, position), tabs.slice(position + 1)];
  // Returns the action instead of running it, so nothing closes until the row is chosen.
  const close = (closing: readonly Tab[]) => () => void closeInTurn(closing, requestClose);
  // A side without tabs keeps its row, disabled and with a title that gives the reason, so the
  // menu's layout stays the same.
  const closeSide = (label: string, side: readonly Tab[]): MenuEntry => {
    const disabled = side.length === 0;
    return { label, action: close(side), disabled, title: disabled ? t('tabs.noneThere') : undefined };
  };
  // Rows that do not apply are spread in as an empty list together with their separator, so no
  // stray line remains. Comparing is offered for file tabs only.
  showMenu(at.x, at.y, [
    { label: t('tabs.closeMenu'), action: close([tab]) },
    'sep',
    { label: t('tabs.closeAll'), action: close(tabs) },
    closeSide(t('tabs.closeRight'), right),
    closeSide(t('tabs.closeLeft'), left),
    ...(groups.count > 1
      ? (['sep', { label: t('tabs.moveToNextGroup'), action: () => groups.moveToNextGroup(tab.id) }] as const)
      : []),
    ...(compareWith && tab.kind === 'file'
      ? (['sep', { label: t('commands.compare-with'), action: () => compareWith(tab) }] as const)
      : []),
    ...(tabMenu?.(tab.id) ?? []),
  ]);
}

export interface GroupMenuPorts {
  readonly showMenu: ShowMenu;
  readonly split: (group: EditorGroup) => void;
  readonly requestClose: (tab: Tab) => Promise<void>;
}

export function showGroupMenu(
  { showMenu, split, requestClose }: GroupMenuPorts,
  group: EditorGroup,
  at: MenuPoint,
): void {
  const tabs = group.tabManager.all();
  showMenu(at.x, at.y, [
    { label: t('tabs.splitDown'), action: () => split(group) },
    'sep',
    { label: t('tabs.closeAll'), action: () => void closeInTurn(tabs, requestClose), disabled: tabs.length === 0 },
  ]);
}

/** A cancelled question keeps its tab and goes on with the next. */
export async function closeInTurn(tabs: readonly Tab[], requestClose: (tab: Tab) => Promise<void>): Promise<void> {
  // Each request has to settle before the next starts, and a rejection would end the loop with the
  // remaining tabs still open.
  for (const tab of tabs) await requestClose(tab);
}
