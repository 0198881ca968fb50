import type { MessageKey } from '#contracts/shared/i18n/catalogue.ts';

/** The menu or palette heading under which a command stands. */
export type CommandCategory = 'file' | 'edit' | 'view' | 'navigate' | 'refactor' | 'debug' | 'terminal' | 'help';

/** The workbench's own commands in the order of palette and keybindings editor: heading and keys. */
const COMMANDS = {
  'new-file': ['file', 'CmdOrCtrl+N'],
  'open-file': ['file', 'CmdOrCtrl+O'],
  'open-folder': ['file', 'CmdOrCtrl+Shift+O'],
  'close-project': ['file', ''],
  save: ['file', 'CmdOrCtrl+S'],
  'save-as': ['file', 'CmdOrCtrl+Shift+S'],
  'save-all': ['file', 'CmdOrCtrl+Alt+S'],
  'reload-from-disk': ['file', ''],
  'compare-with': ['file', ''],
  'close-tab': ['file', 'CmdOrCtrl+W'],
  'close-all-tabs': ['file', ''],
  settings: ['file', 'CmdOrCtrl+,'],
  'open-config': ['file', ''],
  'open-project-config': ['file', ''],
  plugins: ['file', 'CmdOrCtrl+Shift+X'],

  undo: ['edit', 'CmdOrCtrl+Z'],
  redo: ['edit', 'CmdOrCtrl+Shift+Z'],
  find: ['edit', 'CmdOrCtrl+F'],
  replace: ['edit', 'CmdOrCtrl+H'],
  'find-in-files': ['edit', 'CmdOrCtrl+Shift+F'],
  'replace-in-files': ['edit', 'CmdOrCtrl+Shift+H'],
  'toggle-line-comment': ['edit', 'CmdOrCtrl+/'],
  'toggle-block-comment': ['edit', 'CmdOrCtrl+Shift+/'],
  'format-document': ['edit', 'Alt+Shift+F'],
  'select-next-occurrence': ['edit', 'CmdOrCtrl+D'],
  'select-all-occurrences': ['edit', 'CmdOrCtrl+Shift+L'],
  'expand-selection': ['edit', ''],
  'shrink-selection': ['edit', ''],
  'emmet-wrap-with-abbreviation': ['edit', ''],
  'emmet-balance-outward': ['edit', ''],
  'emmet-balance-inward': ['edit', ''],
  'emmet-remove-tag': ['edit', ''],

  'command-palette': ['view', 'CmdOrCtrl+Shift+P'],
  'toggle-sidebar': ['view', 'CmdOrCtrl+B'],
  'toggle-preview': ['view', 'CmdOrCtrl+Shift+V'],
  'toggle-problems': ['view', 'CmdOrCtrl+Shift+M'],
  'toggle-timeline': ['view', ''],
  'split-right': ['view', 'CmdOrCtrl+\\'],
  'split-down': ['view', ''],
  'toggle-word-wrap': ['view', 'Alt+Z'],
  'toggle-minimap': ['view', ''],
  'toggle-theme': ['view', ''],
  'fold-all': ['view', ''],
  'unfold-all': ['view', ''],
  'fold-level-1': ['view', ''],
  'fold-level-2': ['view', ''],
  'fold-level-3': ['view', ''],
  'fold-level-4': ['view', ''],
  'fold-level-5': ['view', ''],
  'fold-level-6': ['view', ''],
  'fold-level-7': ['view', ''],
  'fold-all-comments': ['view', ''],
  'fold-all-imports': ['view', ''],
  'fold-all-regions': ['view', ''],

  'quick-open': ['navigate', 'CmdOrCtrl+P'],
  'go-to-symbol': ['navigate', 'CmdOrCtrl+F12'],
  'go-to-symbol-workspace': ['navigate', 'CmdOrCtrl+T'],
  'go-to-line': ['navigate', 'Control+G'],
  'go-to-definition': ['navigate', 'F12'],
  'go-to-declaration': ['navigate', ''],
  'go-to-type-definition': ['navigate', ''],
  'go-to-references': ['navigate', 'Shift+F12'],
  'find-all-references': ['navigate', 'Alt+Shift+F12'],
  'show-call-hierarchy': ['navigate', 'Alt+Shift+H'],
  'show-type-hierarchy': ['navigate', ''],
  'peek-definition': ['navigate', 'Alt+F12'],
  'peek-references': ['navigate', ''],
  'peek-implementations': ['navigate', 'CmdOrCtrl+Shift+F12'],
  'peek-type-definition': ['navigate', ''],
  'next-problem': ['navigate', 'F8'],
  'prev-problem': ['navigate', 'Shift+F8'],

  'rename-symbol': ['refactor', 'F2'],
  'quick-fix': ['refactor', 'CmdOrCtrl+.'],
  refactor: ['refactor', 'Control+Shift+R'],
  'source-action': ['refactor', ''],
  'organize-imports': ['refactor', 'Alt+Shift+O'],
  'extract-method': ['refactor', ''],
  'extract-variable': ['refactor', ''],
  'extract-constant': ['refactor', ''],
  inline: ['refactor', ''],
  'change-signature': ['refactor', ''],
  'move-to-file': ['refactor', ''],
  'move-to-new-file': ['refactor', ''],
  'undo-refactoring': ['refactor', ''],

  'debug-start': ['debug', 'F5'],
  'run-without-debug': ['debug', 'CmdOrCtrl+F5'],
  'run-configuration': ['debug', ''],
  'debug-stop': ['debug', 'Shift+F5'],
  'debug-restart': ['debug', 'CmdOrCtrl+Shift+F5'],
  'debug-pause': ['debug', 'F6'],
  'debug-step-over': ['debug', 'F10'],
  'debug-step-into': ['debug', 'F11'],
  'debug-step-out': ['debug', 'Shift+F11'],
  'debug-toggle-breakpoint': ['debug', 'F9'],
  'debug-profile-cpu': ['debug', ''],
  'debug-profile-heap': ['debug', ''],
  'debug-profile-finish': ['debug', ''],
  'debug-record-statements': ['debug', ''],
  'create-launch-file': ['debug', ''],
  'toggle-debug-panel': ['debug', 'CmdOrCtrl+Shift+D'],
  'run-tests-in-file': ['debug', ''],
  'run-test-at-cursor': ['debug', ''],
  'debug-test-at-cursor': ['debug', ''],
  'repeat-failed-test': ['debug', ''],
  'debug-investigate-here': ['debug', ''],
  'import-coverage': ['debug', ''],
  'profile-current-file': ['debug', ''],
  'profile-stop': ['debug', ''],
  'profile-reveal': ['debug', ''],
  'profile-open': ['debug', ''],
  'select-py-spy': ['debug', ''],

  'new-terminal': ['terminal', 'Control+`'],
  'run-task': ['terminal', ''],
  'run-build-task': ['terminal', ''],
  'configure-task': ['terminal', ''],
  'run-npm-script': ['terminal', ''],

  'check-updates': ['help', ''],
  'save-support-bundle': ['help', ''],
  about: ['help', ''],
} as const satisfies Record<string, readonly [CommandCategory, string]>;

/** The id of one of the workbench's own commands, as menus and the keymap name it. */
export type MenuAction = keyof typeof COMMANDS;

/** All of them, in the order of menus and palette. */
export const MENU_ACTIONS = Object.keys(COMMANDS) as readonly MenuAction[];

function tableOf<Value>(value: (action: MenuAction) => Value): Readonly<Record<MenuAction, Value>> {
  return Object.fromEntries(MENU_ACTIONS.map((action) => [action, value(action)])) as Record<MenuAction, Value>;
}

/** The keys of each command where a person chose none; empty for a command without keys. */
export const DEFAULT_KEYBINDINGS: Readonly<Record<MenuAction, string>> = tableOf((action) => COMMANDS[action][1]);

export const COMMAND_CATEGORIES: Readonly<Record<MenuAction, CommandCategory>> = tableOf(
  (action) => COMMANDS[action][0],
);

/** Message keys of each command's name and of the heading it stands under. */
export const COMMAND_LABEL_KEYS: Readonly<Record<MenuAction, MessageKey>> = tableOf(
  (action) => `commands.${action}` as const,
);
export const COMMAND_CATEGORY_KEYS: Readonly<Record<MenuAction, MessageKey>> = tableOf(
  (action) => `commands.categories.${COMMANDS[action][0]}` as const,
);

/** Text fields and the editor answer these by themselves, always with the system's own keys. */
const FIXED_ACTIONS: ReadonlySet<MenuAction> = new Set<MenuAction>(['undo', 'redo']);

/** The commands whose keys a person may change, in the order in which lists show them. */
export const CONFIGURABLE_COMMANDS: readonly MenuAction[] = MENU_ACTIONS.filter((action) => !FIXED_ACTIONS.has(action));

export const BUILTIN_COMMAND_NAMESPACE = 'builtin';

export function isMenuActionId(value: unknown): value is MenuAction {
  return typeof value === 'string' && Object.hasOwn(COMMANDS, value);
}

/** The command id of a menu action. Plugins' commands have ids of their own. */
export function menuActionCommandId(action: MenuAction): string {
  return `${BUILTIN_COMMAND_NAMESPACE}.${action}`;
}

export function menuActionFromCommandId(commandId: string): MenuAction | null {
  const prefix = `${BUILTIN_COMMAND_NAMESPACE}.`;
  const action = commandId.slice(prefix.length);
  return commandId.startsWith(prefix) && isMenuActionId(action) ? action : null;
}
