/*
 * Holds the texts for what language tools do to a file: code actions, import sorting, formatting,
 * renaming, symbol search and file moves. Most operations come with a label or a result and with a
 * text for when nothing could be done. Some failures are put together from two entries: a frame
 * with a gap after a colon, and a short phrase that fits the gap. The phrases in formatReasons fit
 * formatFailed this way, and serversSilent has the form that importsNotUpdated takes.
 */
import type { Messages } from '../../catalogue.ts';

/**
 * The keys of formatReasons are reason codes, quoted where they contain a hyphen, so renaming one
 * breaks any lookup by that code. Their phrases have no full stop and start in lower case unless a
 * name comes first: 'read-only' gives "Could not format: the file is read-only". In editedFiles
 * only English has plural branches, since the Russian number follows a colon: "Изменено файлов:
 * 3". The Russian moveFiles needs the genitive after "Перемещение", so 1 gives "1 файла" but 3 and
 * 5 give "3 файлов" and "5 файлов"; forms copied from another message would be wrong here.
 */
export const language = {
  noCodeActions: { en: 'No actions are offered here', ru: 'Здесь нет доступных действий' },
  codeActionFailed: { en: 'Could not apply “{{title}}”', ru: 'Не удалось применить «{{title}}»' },
  organizeImportsUnavailable: {
    en: 'No way to organize this file’s imports is offered',
    ru: 'Упорядочить импорты этого файла нельзя',
  },
  organizeImportsDone: { en: 'Imports organized', ru: 'Импорты упорядочены' },
  formatted: { en: 'Formatted', ru: 'Отформатировано' },
  formatNoChanges: { en: 'Nothing to format', ru: 'Форматировать нечего' },
  formatFailed: { en: 'Could not format: {{reason}}', ru: 'Не удалось отформатировать: {{reason}}' },
  formatReasons: {
    'provider-unavailable': { en: 'no formatter knows this file', ru: 'для этого файла нет форматировщика' },
    'inapplicable-document': { en: 'Prettier does not know this file', ru: 'Prettier не работает с этим файлом' },
    'no-workspace': { en: 'the file’s folder is not open', ru: 'папка этого файла не открыта' },
    'unauthorized-path': { en: 'the file lies outside the project', ru: 'файл лежит вне проекта' },
    'read-only': { en: 'the file is read-only', ru: 'файл доступен только для чтения' },
    'provider-failed': { en: 'the formatter failed', ru: 'сбой форматировщика' },
    'plugin-unavailable': {
      en: 'a package that Prettier needs is not installed',
      ru: 'не установлен пакет, нужный Prettier',
    },
    'project-code': {
      en: 'it would run code of this project',
      ru: 'для этого пришлось бы запустить код этого проекта',
    },
    'config-invalid': { en: 'Prettier’s configuration is invalid', ru: 'ошибка в настройках Prettier' },
    'syntax-error': { en: 'the file has a syntax error', ru: 'в файле синтаксическая ошибка' },
    'document-too-large': { en: 'the file is too large', ru: 'файл слишком велик' },
    'output-too-large': { en: 'the result is too large', ru: 'результат слишком велик' },
    timeout: { en: 'the formatter took too long', ru: 'форматировщик не ответил вовремя' },
    cancelled: { en: 'it was cancelled', ru: 'операция отменена' },
  },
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
  serversSilent: {
    en: 'the language servers did not answer in time',
    ru: 'языковые серверы не ответили вовремя',
  },
  lightbulb: {
    fix: { en: 'Show quick fixes', ru: 'Показать быстрые исправления' },
    refactor: { en: 'Show refactorings', ru: 'Показать рефакторинги' },
    ai: { en: 'Ask an assistant', ru: 'Спросить ассистента' },
  },
} satisfies Messages;
