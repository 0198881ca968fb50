/*
 * Supplies the English and Russian wording for comparing two texts: choosing them, waiting, the
 * outcome and moving between differences. Each entry pairs both languages under one key, and a
 * name in double braces marks where the caller's value goes. Refusals, a timeout and a general
 * failure have separate texts, so the reader learns which of them happened.
 */
import type { Messages } from '../../catalogue.ts';

/**
 * Both languages must use the same value names, since one set of values serves either. With added
 * 2, removed 1 and changed 0, `summary` reads “2 added, 1 removed, 0 changed”.
 */
export const diff = {
  calculating: { en: 'Comparing…', ru: 'Сравнение…' },
  identical: { en: 'No differences', ru: 'Различий нет' },
  summary: {
    en: '{{added}} added, {{removed}} removed, {{changed}} changed',
    ru: 'Добавлено: {{added}}, удалено: {{removed}}, изменено: {{changed}}',
  },
  notText: {
    en: '“{{name}}” is not text, so it can’t be compared.',
    ru: '«{{name}}» — не текстовый файл, поэтому его нельзя сравнить.',
  },
  tooLarge: { en: 'These texts are too large to compare.', ru: 'Тексты слишком велики для сравнения.' },
  busy: {
    en: 'Too many comparisons are running. Close some and try again.',
    ru: 'Выполняется слишком много сравнений. Закройте часть из них и повторите.',
  },
  timedOut: { en: 'The comparison took too long.', ru: 'Сравнение заняло слишком много времени.' },
  failed: { en: 'The comparison failed.', ru: 'Не удалось сравнить тексты.' },
  previousResult: { en: 'This is the previous result.', ru: 'Показан предыдущий результат.' },
  previousChange: { en: 'Previous difference', ru: 'Предыдущее различие' },
  nextChange: { en: 'Next difference', ru: 'Следующее различие' },
  showSideBySide: { en: 'Side by side', ru: 'Рядом' },
  showInline: { en: 'Inline', ru: 'В одной колонке' },
  title: { en: '{{left}} ↔ {{right}}', ru: '{{left}} ↔ {{right}}' },
  chooseFirst: { en: 'Compare which text?', ru: 'Какой текст сравнить?' },
  chooseSecond: { en: 'Compare “{{name}}” with…', ru: 'Сравнить «{{name}}» с…' },
  chooseFile: { en: 'Choose a file…', ru: 'Выбрать файл…' },
  savedFile: { en: 'Its file on disk', ru: 'Его файл на диске' },
  retry: { en: 'Try again', ru: 'Повторить' },
} satisfies Messages;
