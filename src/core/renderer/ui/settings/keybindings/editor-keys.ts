import type { MessageKey } from '#contracts/shared/i18n/catalogue.ts';

/** What the text editor does by itself, with keys that a command may take from it. */
export const EDITOR_KEYS: readonly (readonly [accelerator: string, label: MessageKey])[] = [
  ['Alt+Up', 'settings.editorKeys.moveLineUp'],
  ['Alt+Down', 'settings.editorKeys.moveLineDown'],
  ['Alt+Shift+Up', 'settings.editorKeys.copyLineUp'],
  ['Alt+Shift+Down', 'settings.editorKeys.copyLineDown'],
  ['CmdOrCtrl+Shift+K', 'settings.editorKeys.deleteLine'],
  ['CmdOrCtrl+Enter', 'settings.editorKeys.insertLine'],
  ['CmdOrCtrl+]', 'settings.editorKeys.indent'],
  ['CmdOrCtrl+[', 'settings.editorKeys.outdent'],
  ['CmdOrCtrl+A', 'settings.editorKeys.selectAll'],
  ['CmdOrCtrl+C', 'settings.editorKeys.copy'],
  ['CmdOrCtrl+X', 'settings.editorKeys.cut'],
  ['CmdOrCtrl+V', 'settings.editorKeys.paste'],
  ['CmdOrCtrl+Z', 'commands.undo'],
  ['CmdOrCtrl+Shift+Z', 'commands.redo'],
];
