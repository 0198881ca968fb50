/*
 * Provides the texts of a search across files, from the input fields and the switch between
 * literal text and words to progress, results and the preparation of replacements. Simple values
 * go in double braces, while counts that change a noun use plural forms in single braces. Limits
 * get their own messages, so a shortened result or a skipped large file is not mistaken for a
 * complete search.
 */
import type { Messages } from '../../catalogue.ts';

/**
 * `results` needs both `hits` and `files`, and each picks its plural form independently. In
 * Russian, 3 hits in 2 files give “3 совпадения в 2 файлах”, and 5 hits in 1 file give “5
 * совпадений в 1 файле”. The file part lists just `one` and `other`, because the noun after “в”
 * has the same form for 2 and for 5. Keep the `other` branch in every plural, since it catches
 * numbers that match no listed form.
 */
export const findInFiles = {
  title: { en: 'Find in files', ru: 'Поиск в файлах' },
  query: { en: 'Find', ru: 'Найти' },
  replacement: { en: 'Replace with', ru: 'Заменить на' },
  showReplace: { en: 'Show replacement', ru: 'Показать замену' },
  hideReplace: { en: 'Hide replacement', ru: 'Скрыть замену' },
  replaceAll: { en: 'Review replacements', ru: 'Проверить замены' },
  replaceLabel: { en: 'Replace “{{query}}” with “{{replacement}}”', ru: 'Замена «{{query}}» на «{{replacement}}»' },
  include: { en: 'Only in: src, *.ts', ru: 'Только в: src, *.ts' },
  exclude: { en: 'Except: dist, *.min.js', ru: 'Кроме: dist, *.min.js' },
  literal: { en: 'Text', ru: 'Текст' },
  literalHint: {
    en: 'Finds the text as typed. Click to find lines by words',
    ru: 'Ищет текст как введён. Нажмите, чтобы искать по словам',
  },
  fullText: { en: 'Words', ru: 'Слова' },
  fullTextHint: {
    en: 'Finds files with all these words. Click to find the text as typed',
    ru: 'Ищет файлы со всеми этими словами. Нажмите, чтобы искать текст как введён',
  },
  searching: { en: 'Searching…', ru: 'Поиск…' },
  interrupted: { en: 'The search was interrupted', ru: 'Поиск прерван' },
  badPattern: { en: 'Invalid pattern: {{error}}', ru: 'Ошибка в выражении: {{error}}' },
  searchFailed: { en: 'The search failed: {{error}}', ru: 'Не удалось выполнить поиск: {{error}}' },
  noResults: { en: 'Nothing found', ru: 'Ничего не найдено' },
  results: {
    en: '{hits, plural, one {# match} other {# matches}} in {files, plural, one {# file} other {# files}}',
    ru: '{hits, plural, one {# совпадение} few {# совпадения} many {# совпадений} other {# совпадений}} в {files, plural, one {# файле} other {# файлах}}',
  },
  truncated: { en: 'The first {{hits}} matches', ru: 'Первые совпадения: {{hits}}' },
  skippedLargeFiles: {
    en: '{files, plural, one {# large file} other {# large files}} skipped',
    ru: 'пропущено больших файлов: {{files}}',
  },
  preparingReplace: { en: 'Preparing replacements…', ru: 'Подготовка замен…' },
  replaceFailed: {
    en: 'Could not prepare the replacements: {{error}}',
    ru: 'Не удалось подготовить замены: {{error}}',
  },
  replacementTooLong: {
    en: 'The replacement is longer than {{bytes}} bytes',
    ru: 'Текст замены длиннее {{bytes}} байт',
  },
  replaceLeftOut: {
    en: '{files, plural, one {# file} other {# files}} can’t be rewritten and will stay unchanged',
    ru: 'Останутся без изменений файлы, которые нельзя перезаписать: {{files}}',
  },
  nothingToReplace: { en: 'Nothing to replace', ru: 'Заменять нечего' },
} satisfies Messages;
