import type { Messages } from '../catalogue.ts';

export const menu = {
  about: { en: 'About Vorn', ru: 'О программе Vorn' },
} satisfies Messages;
