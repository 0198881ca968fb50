import type { Messages } from '../catalogue.ts';

export const menu = {
  selectPySpy: { en: 'Select py-spy', ru: 'Выбрать py-spy' },
  about: { en: 'About Vorn', ru: 'О программе Vorn' },
  codeSubmenu: { en: 'Code', ru: 'Код' },
  findInFile: { en: 'Find in file', ru: 'Найти в файле' },
} satisfies Messages;
