import type { Messages } from '../../catalogue.ts';

/** Dialogs of the host about folders and files, and its question about state of a moved project. */
export const workspaceDialogs = {
  openFolder: { en: 'Open folder', ru: 'Открыть папку' },
  openFile: { en: 'Open file', ru: 'Открыть файл' },
  saveAs: { en: 'Save as', ru: 'Сохранить как' },
  pickForPlugin: { en: 'Choose a file for {{plugin}}', ru: 'Выбрать файл для плагина {{plugin}}' },
  saveFromPlugin: { en: 'Save a file from {{plugin}}', ru: 'Сохранить файл из плагина {{plugin}}' },
  adoptTitle: { en: 'Is this the same project?', ru: 'Это тот же проект?' },
  adoptHint: {
    en: 'This folder looks like a project that used to be elsewhere. Its open files, settings and secrets can move here.',
    ru: 'Эта папка похожа на проект, который раньше лежал в другом месте. Его открытые файлы, настройки и секреты можно перенести сюда.',
  },
  adoptYes: { en: 'Yes, take them over', ru: 'Да, перенести' },
  adoptNo: { en: 'No, start afresh', ru: 'Нет, начать заново' },
  knowledgeTitle: { en: 'Context for team memory', ru: 'Контекст для командной памяти' },
  knowledgeHint: {
    en: 'Send the context shown to the chosen knowledge service?',
    ru: 'Передать показанный контекст выбранному сервису знаний?',
  },
  knowledgeOnce: { en: 'Allow once', ru: 'Разрешить один раз' },
  knowledgeCancel: { en: 'Cancel', ru: 'Отмена' },
} satisfies Messages;
