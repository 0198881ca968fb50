import type { Messages } from '../catalogue.ts';

export const editor = {
  startupFailed: { en: 'Vorn could not start: {{error}}', ru: 'Не удалось запустить Vorn: {{error}}' },
  plainText: { en: 'Plain text', ru: 'Простой текст' },
} satisfies Messages;
