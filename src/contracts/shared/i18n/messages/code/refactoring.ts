/*
 * Wording for refactoring commands in English and Russian: why one can't run here, the headings
 * under which actions are grouped, and the choices for updating imports after a file is renamed.
 */
import type { Messages } from '../../catalogue.ts';

/**
 * unavailableHint opens with “· ” because it is worded to follow another text on the same line,
 * such as unavailable. The Russian unavailable puts “Действие” before the command, so “недоступно”
 * agrees with that noun whatever the gender of the inserted name.
 */
export const refactoring = {
  unavailable: {
    en: '“{{command}}” is not available here ({{language}})',
    ru: 'Действие «{{command}}» здесь недоступно ({{language}})',
  },
  unavailableHint: {
    en: '· Try another selection, or see what “Refactor” offers.',
    ru: '· Выделите другой фрагмент или откройте меню рефакторингов.',
  },
  group: {
    extract: { en: 'Extract', ru: 'Извлечь' },
    inline: { en: 'Inline', ru: 'Встроить' },
    move: { en: 'Move', ru: 'Переместить' },
    rewrite: { en: 'Rewrite', ru: 'Переписать' },
    other: { en: 'Other', ru: 'Другое' },
  },
  updateImportsOnRename: {
    en: 'Update imports when files are renamed',
    ru: 'Обновлять импорты при переименовании файлов',
  },
  updatePrompt: { en: 'Ask every time', ru: 'Спрашивать каждый раз' },
  updateAlways: { en: 'Always', ru: 'Всегда' },
  updateNever: { en: 'Never', ru: 'Никогда' },
  operationCancelled: { en: 'The operation was cancelled', ru: 'Операция отменена' },
} satisfies Messages;
