/*
 * Builds the entries for a tree row and hands them to the shared context menu. What is offered
 * depends on the row (root, folder or file) and on what the actions hold when the menu opens:
 * whether something can be pasted and which path was chosen for comparison. Each tree entry calls
 * back into the actions with the row the menu was opened on.
 */
import { formatAccelerator } from '#contracts/shared/settings/accelerators.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { baseName } from '#core/shared/files/base-name.ts';
import { showContextMenu, type MenuEntry } from '../../menus/context-menu.ts';
import { treeAccelerators, type TreeActions, type TreeCommand } from './actions.ts';
import type { TreeRow } from './rows.ts';

/** Shows the menu of a row at a point of the window. */
export function showTreeMenu(
  actions: TreeActions,
  row: TreeRow,
  platform: string,
  x: number,
  y: number,
  more: readonly MenuEntry[] = [],
): void {
  const accelerators = treeAccelerators(platform);
  const keys = (command: TreeCommand): string => formatAccelerator(accelerators[command], platform === 'darwin');
  // One entry serves both kinds of row below. When nothing can be pasted it stays in the menu,
  // disabled, and its title says why.
  const paste: MenuEntry = {
    label: t('explorer.paste'),
    keybinding: keys('paste'),
    disabled: !actions.canPaste,
    title: actions.canPaste ? undefined : t('explorer.nothingToPaste'),
    action: () => actions.paste(row),
  };
  // A root can only be pasted into; it gets an entry that closes it further down instead.
  const ofEntry: readonly MenuEntry[] = row.isRoot
    ? [paste]
    : [
        { label: t('explorer.cut'), keybinding: keys('cut'), action: () => actions.copy(row, true) },
        { label: t('explorer.copy'), keybinding: keys('copy'), action: () => actions.copy(row, false) },
        paste,
        'sep',
        { label: t('explorer.rename'), keybinding: keys('rename'), action: () => actions.rename(row) },
        { label: t('dialogs.moveToTrash'), keybinding: keys('trash'), action: () => actions.trash(row) },
      ];
  const { compared } = actions;
  // Folders can't be compared. A file gets the second entry only once another path is chosen: with
  // "/a/x" chosen, the row of "/a/x" offers no comparison with itself.
  const comparison: readonly MenuEntry[] =
    row.entry.type === 'directory'
      ? []
      : [
          'sep',
          { label: t('explorer.chooseForComparison'), action: () => actions.chooseForComparison(row) },
          ...(compared === undefined || compared === row.entry.path
            ? []
            : [
                {
                  label: t('explorer.compareWith', { name: baseName(compared) }),
                  action: () => actions.compare(row),
                },
              ]),
        ];
  showContextMenu(x, y, [
    { label: t('explorer.newFile'), action: () => actions.create(row, 'file') },
    { label: t('explorer.newFolder'), action: () => actions.create(row, 'folder') },
    'sep',
    ...ofEntry,
    ...comparison,
    'sep',
    { label: t('explorer.copyPath'), action: () => actions.copyPath(row, false) },
    // That of a root is empty.
    ...(row.isRoot ? [] : [{ label: t('explorer.copyRelativePath'), action: () => actions.copyPath(row, true) }]),
    'sep',
    { label: t('explorer.findInFolder'), action: () => actions.findInFolder(row) },
    { label: t('explorer.showInFileManager'), action: () => actions.showInFileManager(row) },
    ...(row.isRoot
      ? (['sep', { label: t('explorer.closeFolder'), action: () => actions.closeFolder(row) }] as const)
      : []),
    ...more,
  ]);
}
