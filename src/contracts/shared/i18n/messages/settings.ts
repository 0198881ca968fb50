/*
 * Carries the title of the settings, the notice about a missing theme and the texts for importing
 * a keymap. The import entries follow a file inwards: choosing it, reading it, parsing it as JSON
 * or XML, and finding one keymap within a settings archive.
 */
import type { Messages } from '../catalogue.ts';

/**
 * `keysImportInvalidShape` is a lower-case fragment that fits the `{{reason}}` of
 * `keysImportInvalidJson`: “The file is no valid keymap: a list of rules is expected”.
 * `keysImportInvalidXml` has no place for a reason, so a value passed with it would not show. An
 * archive without a keymap and one with several are told apart, because the second can be resolved
 * only if the archive says which is in use.
 */
export const settings = {
  title: { en: 'Settings', ru: 'Настройки' },
  themeMissing: {
    en: 'There is no theme “{{name}}”. The default theme stands in for it.',
    ru: 'Темы «{{name}}» нет. Вместо неё показана тема по умолчанию.',
  },

  keysImportVsCodeTitle: { en: 'Import VS Code keybindings', ru: 'Импорт сочетаний клавиш VS Code' },
  keysImportJetBrainsTitle: { en: 'Import a JetBrains keymap', ru: 'Импорт раскладки клавиш JetBrains' },
  keysImportVsCodeFile: { en: 'VS Code keybindings', ru: 'Сочетания клавиш VS Code' },
  keysImportJetBrainsFile: { en: 'JetBrains keymap or settings archive', ru: 'Раскладка или архив настроек JetBrains' },
  keysImportFileUnreadable: { en: 'The file cannot be read', ru: 'Файл не читается' },
  keysImportFileTooLarge: { en: 'The file is too large for a keymap', ru: 'Файл слишком велик для раскладки клавиш' },
  keysImportInvalidUtf8: { en: 'The file is no UTF-8 text', ru: 'Файл не является текстом UTF-8' },
  keysImportInvalidJson: {
    en: 'The file is no valid keymap: {{reason}}',
    ru: 'Файл не является раскладкой: {{reason}}',
  },
  keysImportInvalidShape: { en: 'a list of rules is expected', ru: 'ожидается список правил' },
  keysImportInvalidXml: { en: 'The file is no valid keymap', ru: 'Файл не является раскладкой клавиш' },
  keysImportArchiveTooLarge: { en: 'The settings archive is too large', ru: 'Архив настроек слишком велик' },
  keysImportArchiveTooMany: {
    en: 'The settings archive holds too many files',
    ru: 'В архиве настроек слишком много файлов',
  },
  keysImportArchiveUnsafe: {
    en: 'The settings archive is damaged or holds unsafe entries',
    ru: 'Архив настроек повреждён или содержит небезопасные записи',
  },
  keysImportArchiveMissing: {
    en: 'The settings archive holds no keymap',
    ru: 'В архиве настроек нет раскладки клавиш',
  },
  keysImportArchiveAmbiguous: {
    en: 'The settings archive holds several keymaps and does not say which one is in use',
    ru: 'В архиве настроек несколько раскладок, и не указано, какая используется',
  },
} satisfies Messages;
