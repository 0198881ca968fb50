/*
 * Holds the wording of file tree actions and of the reports that follow a move, paste, copy or
 * deletion. Failure texts name the item and mostly append the cause through `{{error}}`, while
 * success texts take a count.
 */
import type { Messages } from '../../catalogue.ts';

/**
 * English counts use a plural form in single braces, where `#` prints the number: count 1 gives “1
 * item moved”, count 3 gives “3 items moved”. Russian puts the number after a colon, as in
 * “Перемещено: 3”, so no noun has to agree with it. `targetExists` takes no `{{error}}` because
 * its sentence already states the cause, a taken name.
 */
export const explorer = {
  newFile: { en: 'New file…', ru: 'Новый файл…' },
  newFolder: { en: 'New folder…', ru: 'Новая папка…' },
  cut: { en: 'Cut', ru: 'Вырезать' },
  copy: { en: 'Copy', ru: 'Копировать' },
  nothingToPaste: { en: 'No file was cut or copied', ru: 'Ни один файл не вырезан и не скопирован' },
  paste: { en: 'Paste', ru: 'Вставить' },
  rename: { en: 'Rename…', ru: 'Переименовать…' },
  copyPath: { en: 'Copy path', ru: 'Копировать путь' },
  copyRelativePath: { en: 'Copy relative path', ru: 'Копировать относительный путь' },
  chooseForComparison: { en: 'Choose for comparison', ru: 'Выбрать для сравнения' },
  compareWith: { en: 'Compare with “{{name}}”', ru: 'Сравнить с «{{name}}»' },
  findInFolder: { en: 'Find in folder…', ru: 'Найти в папке…' },
  showInFileManager: { en: 'Show in file manager', ru: 'Показать в файловом менеджере' },
  closeFolder: { en: 'Close folder', ru: 'Закрыть папку' },
  unreadable: { en: '{{path}} can’t be read', ru: 'Не удалось прочитать {{path}}' },
  targetExists: {
    en: '“{{name}}” was not moved: this name is taken there',
    ru: '«{{name}}» не перемещён: такое имя там уже есть',
  },
  moveFailed: { en: '“{{name}}” could not be moved: {{error}}', ru: 'Не удалось переместить «{{name}}»: {{error}}' },
  moved: {
    en: '{count, plural, one {# item} other {# items}} moved',
    ru: 'Перемещено: {{count}}',
  },
  clipboardEmpty: { en: 'There is nothing to paste', ru: 'Вставлять нечего' },
  pasteFailed: { en: '“{{name}}” could not be pasted: {{error}}', ru: 'Не удалось вставить «{{name}}»: {{error}}' },
  pasted: {
    en: '{count, plural, one {# item} other {# items}} pasted',
    ru: 'Вставлено: {{count}}',
  },
  copied: {
    en: '{count, plural, one {# item} other {# items}} copied',
    ru: 'Скопировано: {{count}}',
  },
  deleteFailed: {
    en: '“{{name}}” could not be moved to the trash: {{error}}',
    ru: 'Не удалось переместить «{{name}}» в корзину: {{error}}',
  },
} satisfies Messages;
