/*
 * Supplies English and Russian wording for an install prompt that announces the terminal command
 * to be run.
 */
import type { Messages } from '../../catalogue.ts';

export const tools = {
  installTitle: { en: 'Install {{tool}}?', ru: 'Установить {{tool}}?' },
  installHint: { en: 'This will run in a terminal: {{command}}', ru: 'В терминале будет выполнено: {{command}}' },
  install: { en: 'Install', ru: 'Установить' },
} satisfies Messages;
