/*
 * Labels the file explorer and its search, and tells the user why a typed file or folder name is
 * not accepted. The four refusals cover an empty name, a path separator, characters or endings
 * that some systems forbid, and a name already taken.
 */
import type { Messages } from '../catalogue.ts';

/**
 * The doubled backslash in `nameSlash` is an escape, so the user sees a single one. Separators
 * have their own message, which is why `nameInvalid` does not list them; a change to the forbidden
 * characters must be made in both languages of the entry that names them.
 */
export const sidebar = {
  title: { en: 'Explorer', ru: 'Проводник' },
  search: { en: 'Find in files', ru: 'Найти в файлах' },
  expandAll: { en: 'Expand all', ru: 'Развернуть всё' },
  collapseAll: { en: 'Collapse all', ru: 'Свернуть всё' },
  refresh: { en: 'Refresh', ru: 'Обновить' },
  close: { en: 'Close panel', ru: 'Закрыть панель' },
  noFolderOpened: { en: 'No folder is open', ru: 'Папка не открыта' },
  openFolderHint: { en: 'Open a folder to see its files here.', ru: 'Откройте папку, чтобы увидеть её файлы.' },
  rootHint: { en: 'Right-click a folder for more', ru: 'Правый щелчок по папке — другие действия' },
  searchPlaceholder: { en: 'Find in “{{name}}”', ru: 'Найти в «{{name}}»' },
  searchClose: { en: 'Close the search', ru: 'Закрыть поиск' },
  searching: { en: 'Searching…', ru: 'Поиск…' },
  searchFailed: { en: 'The search failed: {{error}}', ru: 'Не удалось выполнить поиск: {{error}}' },
  fileName: { en: 'File name', ru: 'Имя файла' },
  folderName: { en: 'Folder name', ru: 'Имя папки' },
  nameEmpty: { en: 'Enter a name', ru: 'Введите имя' },
  nameSlash: { en: 'A name can’t contain / or \\', ru: 'Имя не может содержать / или \\' },
  nameInvalid: {
    en: 'Not every system allows this name: avoid : * ? " < > | and a dot at the end',
    ru: 'Не каждая система допускает такое имя: уберите : * ? " < > | и точку в конце',
  },
  nameExists: { en: 'This name is taken', ru: 'Такое имя уже есть' },
} satisfies Messages;
