/*
 * Labels the status bar's items and the menus behind them, such as indentation, encoding and line
 * endings.
 */
import type { Messages } from '../catalogue.ts';

/**
 * The Russian `selected` sets the number after a colon, “(выделено: 5)”, so the word need not
 * agree with it. `spaces` and `tabs` both take `{{size}}`, but one gives a count of spaces and the
 * other the width of a tab.
 */
export const statusbar = {
  selected: { en: '({{count}} selected)', ru: '(выделено: {{count}})' },
  goToLine: { en: 'Go to line', ru: 'Перейти к строке' },
  spaces: { en: 'Spaces: {{size}}', ru: 'Пробелы: {{size}}' },
  tabs: { en: 'Tab size: {{size}}', ru: 'Табуляция: {{size}}' },
  indent: { en: 'Indentation', ru: 'Отступы' },
  encoding: { en: 'Encoding', ru: 'Кодировка' },
  currentEncoding: { en: 'in use', ru: 'используется' },
  reopenWithEncoding: { en: 'Reopen with encoding…', ru: 'Открыть заново в кодировке…' },
  saveWithEncoding: { en: 'Save with encoding…', ru: 'Сохранить в кодировке…' },
  eol: { en: 'Line endings', ru: 'Окончания строк' },
  language: { en: 'Language', ru: 'Язык' },
  dismiss: { en: 'Click to dismiss', ru: 'Нажмите, чтобы убрать' },
  notices: { en: 'Notices', ru: 'Уведомления' },
} satisfies Messages;
