/*
 * Wording for a symbol outline in English and Russian, as plain data that is read by key. The
 * lines for an empty panel are kept apart by cause: no open file, no language server, a server
 * being installed, symbols still being read, no symbols at all, or none left by the filter.
 */
import type { Messages } from '../../catalogue.ts';

/**
 * installing serves when no progress figure is known, installingPercent when there is one. The
 * percent sign and its spacing belong to the text, so {{percent}} takes the bare number: 40 gives
 * “40%” in English and “40 %” in Russian. In errors and warnings the number follows a colon, which
 * spares both languages a plural form.
 */
export const outline = {
  title: { en: 'Outline', ru: 'Структура' },
  filter: { en: 'Filter symbols', ru: 'Фильтр символов' },
  sortPosition: { en: 'Sort by position', ru: 'Сортировать по положению' },
  sortName: { en: 'Sort by name', ru: 'Сортировать по имени' },
  sortKind: { en: 'Sort by kind', ru: 'Сортировать по виду' },
  followCursor: { en: 'Follow the cursor', ru: 'Следовать за курсором' },
  errors: { en: 'Errors inside: {{count}}', ru: 'Ошибок внутри: {{count}}' },
  warnings: { en: 'Warnings inside: {{count}}', ru: 'Предупреждений внутри: {{count}}' },
  noEditor: { en: 'The symbols of an open file show here.', ru: 'Здесь появятся символы открытого файла.' },
  noServer: {
    en: 'No language server tells the symbols of this file.',
    ru: 'Нет языкового сервера, который сообщил бы символы этого файла.',
  },
  installing: { en: 'Installing {{server}}…', ru: 'Установка {{server}}…' },
  installingPercent: { en: 'Installing {{server}}: {{percent}}%', ru: 'Установка {{server}}: {{percent}} %' },
  loading: { en: 'Reading the symbols…', ru: 'Чтение символов…' },
  noSymbols: { en: 'This file has no symbols.', ru: 'В этом файле нет символов.' },
  noMatches: { en: 'No symbol has such a name.', ru: 'Символов с таким именем нет.' },
} satisfies Messages;
