/*
 * Labels the setting that decides whether renaming a file updates imports, with its three choices:
 * ask, always or never.
 */
import type { Messages } from '../catalogue.ts';

export const refactoring = {
  updateImportsOnRename: {
    en: 'Update imports when files are renamed',
    ru: 'Обновлять импорты при переименовании файлов',
  },
  updatePrompt: { en: 'Ask every time', ru: 'Спрашивать каждый раз' },
  updateAlways: { en: 'Always', ru: 'Всегда' },
  updateNever: { en: 'Never', ru: 'Никогда' },
} satisfies Messages;
