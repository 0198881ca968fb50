import type { Messages } from '../catalogue.ts';

export const settings = {
  title: { en: 'Settings', ru: 'Настройки' },
} satisfies Messages;
