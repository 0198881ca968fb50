/*
 * Words the search and replace controls for a single text, with their options, key hints and match
 * counts. An invalid pattern and one that takes too long have separate messages.
 */
import type { Messages } from '../../catalogue.ts';

/**
 * The keys in the hints are plain text, so a changed shortcut must be repeated in both languages.
 * `matches` shows a position, as “3 of 12”, and `count` a total. The Russian total follows the
 * last digits: 21 takes “совпадение”, 22 “совпадения” and 25 “совпадений”.
 */
export const search = {
  find: { en: 'Find', ru: 'Найти' },
  replace: { en: 'Replace with', ru: 'Заменить на' },
  caseSensitive: { en: 'Match case', ru: 'С учётом регистра' },
  regexp: { en: 'Regular expression', ru: 'Регулярное выражение' },
  wholeWord: { en: 'Whole words', ru: 'Слова целиком' },
  previousHint: { en: 'Previous match (Shift+Enter)', ru: 'Предыдущее совпадение (Shift+Enter)' },
  nextHint: { en: 'Next match (Enter)', ru: 'Следующее совпадение (Enter)' },
  selectAll: { en: 'Select all matches', ru: 'Выделить все совпадения' },
  closeHint: { en: 'Close (Esc)', ru: 'Закрыть (Esc)' },
  replaceOne: { en: 'Replace', ru: 'Заменить' },
  replaceAll: { en: 'Replace all', ru: 'Заменить все' },
  showReplace: { en: 'Show replacement', ru: 'Показать замену' },
  hideReplace: { en: 'Hide replacement', ru: 'Скрыть замену' },
  badPattern: { en: 'Invalid pattern', ru: 'Ошибка в выражении' },
  slowPattern: { en: 'Pattern takes too long', ru: 'Выражение ищется слишком долго' },
  noMatches: { en: 'No matches', ru: 'Нет совпадений' },
  matches: { en: '{{index}} of {{total}}', ru: '{{index}} из {{total}}' },
  count: {
    en: '{count, plural, one {# match} other {# matches}}',
    ru: '{count, plural, one {# совпадение} few {# совпадения} many {# совпадений} other {# совпадений}}',
  },
} satisfies Messages;
