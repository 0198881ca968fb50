/*
 * Gives the search popup its texts, including the states of its file preview. The result count is
 * borrowed from `findInFiles`, while the remaining texts are written here.
 */
import type { Messages } from '../../catalogue.ts';
import { findInFiles } from './find-in-files.ts';

/**
 * `results` is the same object as in `findInFiles`, so rewording it there changes both places, and
 * callers must pass `hits` and `files` here too.
 */
export const findPopup = {
  title: { en: 'Find in files', ru: 'Поиск в файлах' },
  close: { en: 'Close', ru: 'Закрыть' },
  openInPanel: { en: 'Open in the panel', ru: 'Открыть на панели' },
  searching: { en: 'Searching…', ru: 'Поиск…' },
  noResults: { en: 'Nothing found', ru: 'Ничего не найдено' },
  results: findInFiles.results,
  preview: { en: 'Preview of the file', ru: 'Просмотр файла' },
  previewLoading: { en: 'Reading the file…', ru: 'Чтение файла…' },
  previewTooLarge: { en: 'This file is too large for a preview', ru: 'Файл слишком велик для просмотра' },
  previewUnavailable: { en: 'This file can’t be shown', ru: 'Не удалось показать файл' },
  previewWindowed: {
    en: 'Long lines: scroll sideways to see the rest',
    ru: 'Длинные строки: прокрутите вбок, чтобы увидеть остальное',
  },
} satisfies Messages;
