/*
 * Offers the recent folders and the project commands in one quick pick and carries out the choice.
 * `recentItem` and `commandItems` turn both sources into items that hold their own action, so
 * `switchProject` runs the picked one without knowing its kind.
 */
import { t } from '#contracts/shared/i18n/translation.ts';
import { COMMAND_LABEL_KEYS, type MenuAction } from '#core/shared/settings/commands.ts';
import type { IconName } from '../kit/icon.ts';
import type { QuickPickItem } from '../quick-pick/contract.ts';
import { showQuickPick } from '../quick-pick/quick-pick.ts';
import type { CommandPorts, FolderPorts } from './contract.ts';
import { folderLabel } from './folder-label.ts';

interface ProjectItem extends QuickPickItem {
  readonly choose: () => void;
}

/** Lets a person go to a recent folder, open another one or close the project. */
export async function switchProject(folders: FolderPorts, commands: CommandPorts): Promise<void> {
  // A failed read costs only the recent folders: it is logged, and the commands are still offered.
  const recent = await folders.recentFolders().catch((error: unknown) => {
    console.error('[titlebar] the recent folders could not be read:', error);
    return [];
  });
  // Read after the wait, so that the folder left out of the list is the one open when the list
  // appears.
  const current = folders.currentFolder();
  const items: readonly ProjectItem[] = [
    ...recent.filter((path) => path !== current).map((path) => recentItem(path, folders)),
    ...commandItems(current === null ? ['open-folder'] : ['open-folder', 'close-project'], commands),
  ];
  const picked = await showQuickPick({ placeholder: t('titlebar.switchProject'), items });
  // Without a pick nothing happens.
  picked?.choose();
}

function recentItem(path: string, folders: FolderPorts): ProjectItem {
  // Folders in different places can share a name: the parent tells them apart for the reader, and
  // the full path serves as the id.
  const { name, parent } = folderLabel(path, folders.homeDir);
  return {
    id: path,
    label: name,
    description: parent,
    icon: 'folder',
    group: t('welcome.recent'),
    choose: () => folders.openRecentFolder(path),
  };
}

const COMMAND_ICONS: { readonly [Action in MenuAction]?: IconName } = {
  'open-folder': 'folder-open',
  'close-project': 'close',
};

function commandItems(actions: readonly MenuAction[], commands: CommandPorts): readonly ProjectItem[] {
  // An action that this window does not offer is dropped, so the group can be empty.
  return actions
    .filter((action) => commands.isOffered(action))
    .map((action) => ({
      id: action,
      label: t(COMMAND_LABEL_KEYS[action]),
      keybinding: commands.keybinding(action),
      icon: COMMAND_ICONS[action],
      group: t('titlebar.projectActions'),
      choose: () => commands.run(action),
    }));
}
