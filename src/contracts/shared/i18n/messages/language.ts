import type { Messages } from '../catalogue.ts';

export const language = {
  noCodeActions: { en: 'No actions are offered here', ru: 'Здесь нет доступных действий' },
  codeActionFailed: { en: 'Could not apply “{{title}}”', ru: 'Не удалось применить «{{title}}»' },
  organizeImportsUnavailable: {
    en: 'No way to organize this file’s imports is offered',
    ru: 'Упорядочить импорты этого файла нельзя',
  },
  organizeImportsDone: { en: 'Imports organized', ru: 'Импорты упорядочены' },
  renameTitle: { en: 'New name for “{{name}}”', ru: 'Новое имя для «{{name}}»' },
  editedFiles: {
    en: 'Changed {count, plural, one {# file} other {# files}}',
    ru: 'Изменено файлов: {{count}}',
  },
  noSymbols: { en: 'This file has no symbols', ru: 'В этом файле нет символов' },
  symbolPlaceholder: { en: 'Go to a symbol of this file', ru: 'Перейти к символу этого файла' },
  workspaceSymbolHint: { en: 'Type at least two characters', ru: 'Введите хотя бы два символа' },
  workspaceSymbolPlaceholder: { en: 'Find a symbol in the project', ru: 'Найти символ в проекте' },
} satisfies Messages;
