/*
 * Labels what the editor draws from a language server's answers: folded regions, pages of
 * diagnostics, the colour picker and links.
 */
import type { Messages } from '../../catalogue.ts';

/**
 * foldedLines takes its number under the name lines, not count, and the argument passed must
 * match: 1 gives "1 line", 12 gives "12 lines".
 */
export const lspPresentation = {
  foldedLines: {
    en: '{lines, plural, one {# line} other {# lines}}',
    ru: '{lines, plural, one {# строка} few {# строки} many {# строк} other {# строки}}',
  },
  foldedErrors: { en: 'Has errors', ru: 'Есть ошибки' },
  foldedWarnings: { en: 'Has warnings', ru: 'Есть предупреждения' },
  unfold: { en: 'Unfold', ru: 'Развернуть' },
  previousDiagnostics: { en: 'Previous', ru: 'Назад' },
  nextDiagnostics: { en: 'Next', ru: 'Далее' },
  diagnosticsPage: { en: 'Page {{page}}', ru: 'Страница {{page}}' },
  pickColor: { en: 'Pick a colour', ru: 'Выбрать цвет' },
  opacity: { en: 'Opacity', ru: 'Непрозрачность' },
  noColorFormats: { en: 'No way to write this colour is offered', ru: 'Нет вариантов записи этого цвета' },
  linkUnsupported: { en: 'This link can’t be opened: {{target}}', ru: 'Эту ссылку нельзя открыть: {{target}}' },
} satisfies Messages;
