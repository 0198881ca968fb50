/*
 * Wording for a list of problems in English and Russian: a singular label for each severity,
 * counted forms for totals, and lines for the states of the list. An info entry is called a note,
 * and its total is under notes; hint has a label here but no counted form.
 */
import type { Messages } from '../../catalogue.ts';

/**
 * The Russian totals need four branches: 1 gives “1 ошибка”, 3 “3 ошибки”, 5 and 11 “ошибок”, and
 * other takes fractions. none means that there are no problems, noMatches that the filter hides
 * them, and preparing that the answer is not known yet, so the three can't stand in for one
 * another.
 */
export const problems = {
  title: { en: 'Problems', ru: 'Проблемы' },
  position: { en: 'Ln {{line}}, Col {{column}}', ru: 'Стр. {{line}}, стлб. {{column}}' },
  error: { en: 'Error', ru: 'Ошибка' },
  warning: { en: 'Warning', ru: 'Предупреждение' },
  info: { en: 'Note', ru: 'Замечание' },
  hint: { en: 'Hint', ru: 'Подсказка' },
  errors: {
    en: '{count, plural, one {# error} other {# errors}}',
    ru: '{count, plural, one {# ошибка} few {# ошибки} many {# ошибок} other {# ошибки}}',
  },
  warnings: {
    en: '{count, plural, one {# warning} other {# warnings}}',
    ru: '{count, plural, one {# предупреждение} few {# предупреждения} many {# предупреждений} other {# предупреждения}}',
  },
  notes: {
    en: '{count, plural, one {# note} other {# notes}}',
    ru: '{count, plural, one {# замечание} few {# замечания} many {# замечаний} other {# замечания}}',
  },
  filterPlaceholder: { en: 'Filter', ru: 'Фильтр' },
  none: { en: 'No problems found', ru: 'Проблем не найдено' },
  noMatches: { en: 'Nothing matches the filter', ru: 'Фильтру ничего не соответствует' },
  preparing: { en: 'Collecting problems…', ru: 'Проблемы собираются…' },
  failed: { en: 'The list of problems could not be updated', ru: 'Не удалось обновить список проблем' },
} satisfies Messages;
