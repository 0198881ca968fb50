/*
 * Labels the list of problems, its filter and its states, and words the count of errors and
 * warnings.
 */
import type { Messages } from '../catalogue.ts';

/**
 * `summary` takes numbers in single braces, unlike `{{line}}`, and picks a form for each: 1 and 3
 * give “1 error, 3 warnings”. Russian needs `few` for 3 and `many` for 5; `other` serves
 * fractions.
 */
export const problems = {
  title: { en: 'Problems', ru: 'Проблемы' },
  position: { en: 'Ln {{line}}, Col {{column}}', ru: 'Стр. {{line}}, стлб. {{column}}' },
  summary: {
    en: '{errors, plural, one {# error} other {# errors}}, {warnings, plural, one {# warning} other {# warnings}}',
    ru: '{errors, plural, one {# ошибка} few {# ошибки} many {# ошибок} other {# ошибки}}, {warnings, plural, one {# предупреждение} few {# предупреждения} many {# предупреждений} other {# предупреждения}}',
  },
  filterPlaceholder: { en: 'Filter', ru: 'Фильтр' },
  none: { en: 'No problems found', ru: 'Проблем не найдено' },
  noMatches: { en: 'Nothing matches the filter', ru: 'Фильтру ничего не соответствует' },
  preparing: { en: 'Collecting problems…', ru: 'Проблемы собираются…' },
  failed: { en: 'The list of problems could not be updated', ru: 'Не удалось обновить список проблем' },
} satisfies Messages;
