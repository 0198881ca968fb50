/*
 * Supplies the hints for an empty input line of the palette and the texts for a list with nothing
 * to show, in English and Russian.
 */
import type { Messages } from '../catalogue.ts';

/**
 * Two hints teach an input syntax: `>` switches from files to commands, and a line is given as 12
 * or as 12:7. If that syntax changes, both languages must change with it. An empty result and a
 * folder that is not open have separate texts, because only the second tells the user what to do.
 */
export const palette = {
  commandPlaceholder: { en: 'Type the name of a command', ru: 'Введите название команды' },
  filePlaceholder: { en: 'Find a file by name; > for commands', ru: 'Найдите файл по имени; > для команд' },
  linePlaceholder: { en: 'Type a line number, such as 12 or 12:7', ru: 'Введите номер строки, например 12 или 12:7' },
  noFiles: { en: 'Nothing found', ru: 'Ничего не найдено' },
  noSymbols: { en: 'No symbols found', ru: 'Символы не найдены' },
  openFolderFirst: { en: 'Open a folder to find its files', ru: 'Откройте папку, чтобы искать в ней файлы' },
  recent: { en: 'Recently used', ru: 'Недавние' },
} satisfies Messages;
