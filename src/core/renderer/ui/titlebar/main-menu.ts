/*
 * Builds the main menu from the command list, with one submenu per category. `mainMenuEntries`
 * finds the categories and `categoryEntries` fills each one, both in the order of `MENU_ACTIONS`.
 * Labels, keys and the disabled state are read while building, so the entries have to be built
 * anew for each opening.
 */
import { t } from '#contracts/shared/i18n/translation.ts';
import {
  COMMAND_CATEGORIES,
  COMMAND_CATEGORY_KEYS,
  COMMAND_LABEL_KEYS,
  MENU_ACTIONS,
  type MenuAction,
} from '#core/shared/settings/commands.ts';
import type { MenuEntry } from '../menus/context-menu.ts';
import { commandNeeds } from './command-needs.ts';
import type { CommandPorts } from './contract.ts';

/** The commands before which a menu draws a line. */
const SECTION_STARTS: ReadonlySet<MenuAction> = new Set<MenuAction>([
  'save',
  'close-tab',
  'settings',
  'find',
  'find-in-files',
  'toggle-line-comment',
  'select-next-occurrence',
  'emmet-wrap-with-abbreviation',
  'toggle-sidebar',
  'split-right',
  'toggle-word-wrap',
  'fold-all',
  'go-to-definition',
  'show-call-hierarchy',
  'peek-definition',
  'next-problem',
  'extract-method',
  'undo-refactoring',
  'debug-step-over',
  'debug-toggle-breakpoint',
  'run-tests-in-file',
  'profile-current-file',
  'about',
]);

/** The main menu: one submenu for each heading under which this window has commands. */
export function mainMenuEntries(commands: CommandPorts): readonly MenuEntry[] {
  const offered = MENU_ACTIONS.filter((action) => commands.isOffered(action));
  // A set keeps the order of insertion, so headings follow the first offered command of each
  // category.
  const categories = new Set(offered.map((action) => COMMAND_CATEGORIES[action]));
  return [...categories].map((category) => {
    // Commands that are not offered stay in here, because one of them may start a section.
    const actions = MENU_ACTIONS.filter((action) => COMMAND_CATEGORIES[action] === category);
    // The cast holds: the category was taken from a command in `MENU_ACTIONS`, so at least one
    // matches.
    const heading = actions[0] as MenuAction;
    return { label: t(COMMAND_CATEGORY_KEYS[heading]), submenu: categoryEntries(actions, commands) };
  });
}

function categoryEntries(actions: readonly MenuAction[], commands: CommandPorts): readonly MenuEntry[] {
  const entries: MenuEntry[] = [];
  let isSectionDue = false;
  for (const action of actions) {
    // A line that is due outlives skipped commands: if 'find' is not offered, the line goes before
    // the next command that is.
    isSectionDue ||= SECTION_STARTS.has(action);
    if (!commands.isOffered(action)) continue;
    // No line opens a submenu, and several section starts skipped in a row still give one line.
    if (isSectionDue && entries.length > 0) entries.push('sep');
    isSectionDue = false;
    const disabled = !commands.isEnabled(action);
    entries.push({
      label: t(COMMAND_LABEL_KEYS[action]),
      keybinding: commands.keybinding(action),
      disabled,
      title: disabled ? commandNeeds(action) : undefined,
      action: () => commands.run(action),
    });
  }
  return entries;
}
