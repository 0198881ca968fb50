import type { Messages } from '../catalogue.ts';

export const menu = {
  selectPySpy: { en: 'Select py-spy', ru: 'Выбрать py-spy' },
  about: { en: 'About Vorn', ru: 'О программе Vorn' },
} satisfies Messages;
