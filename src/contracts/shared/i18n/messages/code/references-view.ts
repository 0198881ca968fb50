/*
 * Texts for a view of found references: its summary, its list of recent searches, its kinds of
 * reference and its hints, in both languages. The sourceClosed text ties a repeated search to the
 * file in which it began, which has to be open.
 */
import type { Messages } from '../../catalogue.ts';

/**
 * emptyDetail quotes the label of findAll word for word in each language, so a new label has to be
 * changed in both entries. count has the same wording as referencesSummary in the peek texts. In
 * historyEntry the number stands in brackets and needs no plural: a symbol “load” with 12 hits
 * reads “load (12)”.
 */
export const referencesView = {
  count: {
    en: '{count, plural, one {# reference} other {# references}} in {files, plural, one {# file} other {# files}}',
    ru: '{count, plural, one {# использование} few {# использования} many {# использований} other {# использования}} в {files, plural, one {# файле} few {# файлах} many {# файлах} other {# файла}}',
  },
  findAll: { en: 'Find all references', ru: 'Найти все использования' },
  emptyDetail: {
    en: 'Put the cursor on a name and run “Find all references”.',
    ru: 'Поставьте курсор на имя и выполните «Найти все использования».',
  },
  truncated: { en: 'Only the first {{count}} are shown', ru: 'Показаны только первые {{count}}' },
  historyEntry: { en: '{{symbol}} ({{count}})', ru: '{{symbol}} ({{count}})' },
  noSymbol: { en: 'No name', ru: 'Без имени' },
  history: { en: 'Recent searches', ru: 'Недавние поиски' },
  filter: { en: 'Kinds of reference', ru: 'Виды использований' },
  mode: { en: 'What to show', ru: 'Что показывать' },
  refresh: { en: 'Refresh', ru: 'Обновить' },
  collapseAll: { en: 'Collapse all', ru: 'Свернуть всё' },
  clear: { en: 'Clear', ru: 'Очистить' },
  sourceClosed: {
    en: 'The file in which this search began is closed. Open it and search again.',
    ru: 'Файл, в котором начат поиск, закрыт. Откройте его и повторите поиск.',
  },
  kind: {
    declaration: { en: 'Declaration', ru: 'Объявление' },
    write: { en: 'Writes', ru: 'Запись' },
    read: { en: 'Reads', ru: 'Чтение' },
    import: { en: 'Imports', ru: 'Импорт' },
    tests: { en: 'Tests', ru: 'Тесты' },
  },
} satisfies Messages;
