/*
 * Labels the welcome page: its opening actions, the recent folders and a list of keyboard
 * shortcuts.
 */
import type { Messages } from '../catalogue.ts';

/**
 * `openFile` and `openFolder` occur twice without a clash, because the nested ones get keys with
 * `shortcuts.` before the name. A rewording at one level leaves the other as it was.
 */
export const welcome = {
  openFile: { en: 'Open file', ru: 'Открыть файл' },
  openFolder: { en: 'Open folder', ru: 'Открыть папку' },
  recent: { en: 'Recent folders', ru: 'Недавние папки' },
  forget: { en: 'Remove {{name}} from the recent folders', ru: 'Убрать {{name}} из недавних папок' },
  shortcuts: {
    title: { en: 'Keyboard shortcuts', ru: 'Сочетания клавиш' },
    newFile: { en: 'New file', ru: 'Новый файл' },
    openFile: { en: 'Open file', ru: 'Открыть файл' },
    openFolder: { en: 'Open folder', ru: 'Открыть папку' },
    save: { en: 'Save', ru: 'Сохранить' },
    preview: { en: 'Preview', ru: 'Предпросмотр' },
    terminal: { en: 'New terminal', ru: 'Новый терминал' },
    settings: { en: 'Settings', ru: 'Настройки' },
  },
} satisfies Messages;
