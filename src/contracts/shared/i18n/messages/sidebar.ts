import type { Messages } from '../catalogue.ts';

export const sidebar = {
  title: { en: 'Explorer', ru: 'Проводник' },
  search: { en: 'Find in files', ru: 'Найти в файлах' },
  expandAll: { en: 'Expand all', ru: 'Развернуть всё' },
  collapseAll: { en: 'Collapse all', ru: 'Свернуть всё' },
  refresh: { en: 'Refresh', ru: 'Обновить' },
  close: { en: 'Close panel', ru: 'Закрыть панель' },
  noFolderOpened: { en: 'No folder is open', ru: 'Папка не открыта' },
  openFolderHint: { en: 'Open a folder to see its files here.', ru: 'Откройте папку, чтобы увидеть её файлы.' },
} satisfies Messages;
