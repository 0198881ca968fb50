import type { Messages } from '../catalogue.ts';

/** What the workbench's own views say while they have nothing to show. */
export const workbenchViews = {
  refactorPreviewEmpty: { en: 'No changes to review', ru: 'Нет изменений для проверки' },
  refactorPreviewEmptyDetail: {
    en: 'Replacements in files and refactorings appear here before anything is written.',
    ru: 'Здесь появятся замены в файлах и рефакторинги, прежде чем что-либо будет записано.',
  },
  references: { en: 'References', ru: 'Использования' },
  referencesEmpty: { en: 'No search yet', ru: 'Поиск ещё не выполнялся' },
} satisfies Messages;
