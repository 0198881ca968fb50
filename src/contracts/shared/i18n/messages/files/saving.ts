import type { Messages } from '../../catalogue.ts';

/** What the window says and asks when a document is saved. */
export const saving = {
  failed: { en: '“{{name}}” could not be saved: {{error}}', ru: 'Не удалось сохранить «{{name}}»: {{error}}' },
  noText: {
    en: '“{{name}}” was not saved: some of it is no text in this encoding and would be lost. Reopen it with another one',
    ru: 'Файл «{{name}}» не сохранён: часть его в этой кодировке не текст и пропала бы. Откройте его в другой кодировке',
  },
  running: { en: 'Saving {{name}}…', ru: '{{name}} сохраняется…' },
  conflictTitle: {
    en: '“{{name}}” changed on disk since you opened it',
    ru: 'Файл «{{name}}» изменился на диске с тех пор, как вы его открыли',
  },
  conflictHint: {
    en: 'Your text and the file differ. Save yours under another name, or keep only one of them.',
    ru: 'Ваш текст и файл различаются. Сохраните свой под другим именем или оставьте только один из них.',
  },
  overwrite: { en: 'Overwrite with my text', ru: 'Записать мой текст поверх' },
  reload: { en: 'Discard my text', ru: 'Отбросить мой текст' },
  comparisonTitle: { en: '{{name}}: differences', ru: '{{name}}: различия' },
  onDisk: { en: 'On disk', ru: 'На диске' },
  inEditor: { en: 'Your text', ru: 'Ваш текст' },
  compare: { en: 'Compare', ru: 'Сравнить' },
  folderGoneTitle: {
    en: 'The folder of “{{name}}” is not there any more',
    ru: 'Папки, в которой лежал файл «{{name}}», больше нет',
  },
  folderGoneHint: {
    en: 'Your text is not saved yet. Save it in another place.',
    ru: 'Ваш текст ещё не сохранён. Сохраните его в другом месте.',
  },
  encodingTitle: {
    en: 'The encoding {{encoding}} lacks some characters of “{{name}}”',
    ru: 'В кодировке {{encoding}} нет некоторых знаков из «{{name}}»',
  },
  encodingHint: {
    en: 'In UTF-8 nothing is lost; other programs may then read the file differently.',
    ru: 'В UTF-8 ничего не пропадёт, но другие программы могут прочесть файл иначе.',
  },
  encodingUtf8: { en: 'Save as UTF-8', ru: 'Сохранить в UTF-8' },
  encodingReplace: { en: 'Put “?” in their place', ru: 'Поставить «?» вместо них' },
  openUnsaved: {
    en: '“{{name}}” is open in another tab with unsaved changes. Save or close it first.',
    ru: '«{{name}}» открыт в другой вкладке с несохранёнными изменениями. Сначала сохраните или закройте её.',
  },
} satisfies Messages;
