import type { Messages } from '../catalogue.ts';

export const plugins = {
  title: { en: 'Plugins', ru: 'Плагины' },
} satisfies Messages;
