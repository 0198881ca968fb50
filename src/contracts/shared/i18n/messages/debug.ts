import type { Messages } from '../catalogue.ts';

export const debug = {
  runToCursor: { en: 'Run to cursor', ru: 'Выполнить до курсора' },
  jumpToCursor: { en: 'Jump to cursor', ru: 'Перейти к курсору без выполнения' },
  openFileFirst: { en: 'Open a file first', ru: 'Сначала откройте файл' },
} satisfies Messages;
