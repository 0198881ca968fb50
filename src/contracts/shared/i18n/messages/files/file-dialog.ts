import type { Messages } from '../../catalogue.ts';

/** The dialogs that choose files and folders. */
export const fileDialog = {
  open: { en: 'Open', ru: 'Открыть' },
  choose: { en: 'Choose folder', ru: 'Выбрать папку' },
  save: { en: 'Save', ru: 'Сохранить' },
  cancel: { en: 'Cancel', ru: 'Отмена' },
  up: { en: 'Parent folder', ru: 'На уровень выше' },
  path: { en: 'Folder or path', ru: 'Папка или путь' },
  name: { en: 'Name', ru: 'Имя' },
  size: { en: 'Size', ru: 'Размер' },
  modified: { en: 'Modified', ru: 'Изменён' },
  places: { en: 'Places', ru: 'Места' },
  fileType: { en: 'File type', ru: 'Тип файлов' },
  allFiles: { en: 'All files', ru: 'Все файлы' },
  hidden: { en: 'Hidden files', ru: 'Скрытые файлы' },
  newFolder: { en: 'New folder', ru: 'Новая папка' },
  newFolderName: { en: 'Name of the new folder', ru: 'Имя новой папки' },
  create: { en: 'Create', ru: 'Создать' },
  empty: { en: 'Nothing to choose here', ru: 'Здесь нечего выбрать' },
  tooMany: {
    en: 'Only {{count}} items are shown. Type the path of any other.',
    ru: 'Показано элементов: {{count}}. Путь к остальным можно ввести.',
  },
  replace: { en: 'Replace', ru: 'Заменить' },
  replaceAsk: { en: '“{{name}}” exists already. Replace it?', ru: '«{{name}}» уже существует. Заменить?' },
  missing: { en: 'There is no “{{name}}”.', ru: '«{{name}}» не существует.' },
  notFolder: { en: '“{{name}}” is not a folder.', ru: '«{{name}}» — не папка.' },
  nameWrong: { en: 'This name is not possible here.', ru: 'Такое имя здесь невозможно.' },
  refused: { en: '“{{name}}” can’t be opened.', ru: 'Не удалось открыть «{{name}}».' },
  home: { en: 'Home', ru: 'Домашняя папка' },
  computer: { en: 'Computer', ru: 'Компьютер' },
} satisfies Messages;
