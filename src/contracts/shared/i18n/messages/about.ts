import type { Messages } from '../catalogue.ts';

export const about = {
  copy: { en: 'Copy', ru: 'Скопировать' },
  ok: { en: 'OK', ru: 'ОК' },
  system: { en: 'System', ru: 'Система' },
} satisfies Messages;
