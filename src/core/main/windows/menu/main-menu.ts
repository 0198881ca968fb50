import { t } from '#contracts/shared/i18n/translation.ts';
import type { KeybindingOverrides } from '#contracts/shared/settings/snapshot.ts';
import type { MenuItem } from '#contracts/shared/shell/index.ts';
import {
  COMMAND_CATEGORIES,
  COMMAND_CATEGORY_KEYS,
  COMMAND_LABEL_KEYS,
  CONFIGURABLE_COMMANDS,
  menuActionCommandId,
  type MenuAction,
} from '#core/shared/settings/commands.ts';
import { keybindingFor } from '#core/shared/settings/keybindings.ts';
import { recentProjectLabel } from './recent-project-label.ts';

/**
 * The application menu: every command under its heading, with the keys that a person gave it. The page
 * draws its own menu; this one gives commands the keys that a page never sees.
 */
export function buildMenuTemplate(
  settings: { readonly keybindings: KeybindingOverrides },
  run: (action: MenuAction) => void,
): readonly MenuItem[] {
  const byCategory = Object.groupBy(CONFIGURABLE_COMMANDS, (action) => COMMAND_CATEGORIES[action]);
  return Object.values(byCategory).map((actions) => ({
    label: t(COMMAND_CATEGORY_KEYS[actions[0]!]),
    submenu: actions.map((action): MenuItem => {
      const accelerator = keybindingFor(settings, action);
      return {
        id: menuActionCommandId(action),
        label: t(COMMAND_LABEL_KEYS[action]),
        ...(accelerator === '' ? {} : { accelerator }),
        click: () => run(action),
      };
    }),
  }));
}

/** The heading with the folders opened last; none while there are none. */
export function recentProjectsMenu(
  folders: readonly string[],
  homeDirectory: string,
  open: (folder: string) => void,
): readonly MenuItem[] {
  const submenu = folders.map((folder) => ({
    label: recentProjectLabel(folder, homeDirectory),
    click: () => open(folder),
  }));
  return submenu.length === 0 ? [] : [{ label: t('welcome.recent'), submenu }];
}
