/*
 * Texts for looking at definitions, references and implementations in place, in both languages.
 * The top-level entries name commands, summaries and failures, while the nested kind group holds
 * bare nouns for what a result is. The two sets differ: kind has a declaration without a peek
 * command of its own, and references has a command but no kind.
 */
import type { Messages } from '../../catalogue.ts';

/**
 * The summaries choose a plural form for count and for files separately, since the two numbers
 * vary on their own, and # prints the number. Russian needs more branches: 3 and 2 give “3
 * использования в 2 файлах”, 5 and 1 give “5 использований в 1 файле”, and 21 takes the one branch
 * again. openFailed states that the change was not made, so it fits only a failure that comes
 * before anything is written.
 */
export const peek = {
  title: { en: 'Peek', ru: 'Показать на месте' },
  goToReferences: { en: 'Go to references', ru: 'Перейти к использованиям' },
  definition: { en: 'Peek definition', ru: 'Показать определение' },
  references: { en: 'Peek references', ru: 'Показать использования' },
  typeDefinition: { en: 'Peek type definition', ru: 'Показать определение типа' },
  implementations: { en: 'Peek implementations', ru: 'Показать реализации' },
  referencesSummary: {
    en: '{count, plural, one {# reference} other {# references}} in {files, plural, one {# file} other {# files}}',
    ru: '{count, plural, one {# использование} few {# использования} many {# использований} other {# использования}} в {files, plural, one {# файле} few {# файлах} many {# файлах} other {# файла}}',
  },
  resultsSummary: {
    en: '{count, plural, one {# result} other {# results}} in {files, plural, one {# file} other {# files}}',
    ru: '{count, plural, one {# результат} few {# результата} many {# результатов} other {# результата}} в {files, plural, one {# файле} few {# файлах} many {# файлах} other {# файла}}',
  },
  close: { en: 'Close', ru: 'Закрыть' },
  results: { en: 'Results', ru: 'Результаты' },
  unreadable: { en: 'Could not read {{path}}', ru: 'Не удалось прочитать {{path}}' },
  openFailed: {
    en: 'Could not open {{path}} for editing, so the change was not made',
    ru: 'Не удалось открыть {{path}} для правки, поэтому изменение не внесено',
  },
  kind: {
    definition: { en: 'Definition', ru: 'Определение' },
    declaration: { en: 'Declaration', ru: 'Объявление' },
    typeDefinition: { en: 'Type definition', ru: 'Определение типа' },
    implementations: { en: 'Implementations', ru: 'Реализации' },
  },
} satisfies Messages;
