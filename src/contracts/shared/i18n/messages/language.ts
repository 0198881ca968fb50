/*
 * Holds the texts for language features in the editor: code actions, imports, symbols, renaming,
 * moving files and formatting. Most entries are flat, but the lightbulb hints and the reasons for
 * failed formatting sit in nested groups, so their keys need one more step. Several messages state
 * that nothing was changed or offered, which keeps an action without effect from looking like a
 * success.
 */
import type { Messages } from '../catalogue.ts';

/**
 * The texts in `formatReason` start in lower case and have no full stop because they are worded to
 * follow the colon of `formatFailed`: “Could not format: the file is too large”. A new reason
 * should keep that shape in both languages. In the Russian `moveFiles` the noun depends on
 * “Перемещение”, so its forms differ from those of a plain count: 1 gives “1 файла”, while 2 and 5
 * give “2 файлов” and “5 файлов”. `editedFiles` avoids this in Russian by placing the number after
 * a colon.
 */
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
  unavailable: { en: 'This is not available for this file', ru: 'Для этого файла это недоступно' },
  serverEdit: { en: 'Edit from a language server', ru: 'Правка от языкового сервера' },
  renameLabel: { en: 'Rename {{name}} to {{newName}}', ru: 'Переименование {{name}} в {{newName}}' },
  renameUnavailable: { en: 'There is nothing to rename here', ru: 'Здесь нечего переименовать' },
  renameStale: {
    en: 'The text has changed, so nothing was renamed. Rename again.',
    ru: 'Текст изменился, поэтому ничего не переименовано. Повторите переименование.',
  },
  moveFile: { en: 'Move {{name}} and update imports', ru: 'Перемещение {{name}} с обновлением импортов' },
  moveFiles: {
    en: 'Move {count, plural, one {# file} other {# files}} and update imports',
    ru: 'Перемещение {count, plural, one {# файла} few {# файлов} many {# файлов} other {# файла}} с обновлением импортов',
  },
  importsNotUpdated: { en: 'Imports were not updated: {{error}}', ru: 'Импорты не обновлены: {{error}}' },
  lightbulb: {
    fix: { en: 'Show quick fixes', ru: 'Показать быстрые исправления' },
    refactor: { en: 'Show refactorings', ru: 'Показать рефакторинги' },
    ai: { en: 'Ask an assistant', ru: 'Спросить ассистента' },
  },
  formatted: { en: 'Formatted', ru: 'Отформатировано' },
  formatNoChanges: { en: 'Already formatted', ru: 'Форматирование не требуется' },
  formatFailed: { en: 'Could not format: {{reason}}', ru: 'Не удалось отформатировать: {{reason}}' },
  formatReason: {
    noFormatter: { en: 'there is no formatter for this file', ru: 'для этого файла нет средства форматирования' },
    outside: { en: 'the file lies outside the open folders', ru: 'файл находится вне открытых папок' },
    tooLarge: { en: 'the file is too large', ru: 'файл слишком велик' },
    failed: { en: 'the formatter failed', ru: 'средство форматирования завершилось с ошибкой' },
    plugin: { en: 'a plugin of the formatter is missing', ru: 'не найден плагин средства форматирования' },
    syntax: { en: 'the file has a syntax error', ru: 'в файле есть синтаксическая ошибка' },
    configuration: { en: 'the formatter’s configuration is invalid', ru: 'настройки средства форматирования неверны' },
    timeout: { en: 'the formatter took too long', ru: 'средство форматирования не ответило вовремя' },
    cancelled: { en: 'it was cancelled', ru: 'операция отменена' },
    invalidEdits: {
      en: 'the formatter’s edits do not fit the text',
      ru: 'правки средства форматирования не подходят к тексту',
    },
  },
} satisfies Messages;
