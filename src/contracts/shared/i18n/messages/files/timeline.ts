/*
 * Words the history of a file: its empty states, comparison with an earlier version, and restoring
 * one. There are two sets of restore questions, one for replacing the editor's text and one for
 * changing the file itself.
 */
import type { Messages } from '../../catalogue.ts';

/**
 * The two hints promise different ways back, so they can't be swapped: `restoreHint` offers undo
 * in the editor, while `restoreFileHint` says the current version is saved in Timeline.
 * `deleteFileTitle` covers a version in which the file did not exist, where restoring means
 * deleting.
 */
export const timeline = {
  title: { en: 'Timeline', ru: 'История файла' },
  refresh: { en: 'Refresh', ru: 'Обновить' },
  noFile: { en: 'Open a file to see its earlier versions', ru: 'Откройте файл, чтобы увидеть его прежние версии' },
  empty: { en: 'No earlier versions are kept of this file', ru: 'Прежних версий этого файла нет' },
  compare: { en: 'Compare', ru: 'Сравнить' },
  restore: { en: 'Restore', ru: 'Восстановить' },
  readFailed: { en: 'The history of this file could not be read', ru: 'Не удалось прочитать историю этого файла' },
  sameContent: { en: 'The file has this text already', ru: 'В файле уже этот текст' },
  restoreConfirm: { en: 'Restore the version of {{time}}?', ru: 'Восстановить версию от {{time}}?' },
  restoreHint: {
    en: 'It replaces the text in the editor. You can undo that.',
    ru: 'Она заменит текст в редакторе. Это можно отменить.',
  },
  restoreFailed: {
    en: '“{{name}}” could not be restored. The file is as it was.',
    ru: 'Не удалось восстановить «{{name}}». Файл остался прежним.',
  },
  deleteFileTitle: {
    en: 'This version had no file. Delete the current file?',
    ru: 'В этой версии файла не было. Удалить текущий файл?',
  },
  restoreFileTitle: { en: 'Restore the saved file version?', ru: 'Восстановить сохранённую версию файла?' },
  restoreFileHint: {
    en: 'The current version will be saved in Timeline. A conflict leaves the file unchanged.',
    ru: 'Текущая версия сохранится в Timeline. При конфликте файл останется без изменений.',
  },
} satisfies Messages;
