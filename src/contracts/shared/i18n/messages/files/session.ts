/*
 * Tells the user what came back after a restart and what can't be kept for the next one. The
 * failures differ in scope: everything open, the documents of plugins, or the unsaved text of one
 * named document.
 */
import type { Messages } from '../../catalogue.ts';

/**
 * In the Russian `restored` the verb stands inside each branch because it changes with the number
 * too: 1 gives “Восстановлена 1 вкладка”, 2 gives “Восстановлено 2 вкладки”, 5 gives
 * “Восстановлено 5 вкладок”. In `tabsDropped`, `{{limit}}` is no total: tabs with unsaved text
 * come back even beyond it.
 */
export const session = {
  restored: {
    en: '{count, plural, one {# tab} other {# tabs}} restored',
    ru: '{count, plural, one {Восстановлена # вкладка} few {Восстановлено # вкладки} many {Восстановлено # вкладок} other {Восстановлено # вкладки}}',
  },
  typedMeanwhile: {
    en: 'The window was started anew. Some of what you typed meanwhile may be missing.',
    ru: 'Окно запущено заново. Часть набранного за это время могла пропасть.',
  },
  rescued: {
    en: 'The list of what was open is damaged. Your unsaved texts are back, without the names of their files.',
    ru: 'Список открытого повреждён. Ваши несохранённые тексты вернулись, но без имён файлов.',
  },
  draftRestored: {
    en: 'Unsaved changes of “{{name}}” are back',
    ru: 'Несохранённые изменения «{{name}}» восстановлены',
  },
  notSaved: {
    en: 'What is open can not be kept for the next start: {{error}}',
    ru: 'Открытое не удаётся сохранить до следующего запуска: {{error}}',
  },
  notSavedInTime: { en: 'The disk does not answer.', ru: 'Диск не отвечает.' },
  pluginTexts: { en: 'Documents of plugins', ru: 'Документы плагинов' },
  pluginTextsNotSaved: {
    en: 'The tabs and unsaved texts of plugins can not be kept for the next start: {{error}}',
    ru: 'Вкладки и несохранённые тексты плагинов не удаётся сохранить до следующего запуска: {{error}}',
  },
  tabsDropped: {
    en: 'Only the first {{limit}} tabs, and all with unsaved text, come back at the next start',
    ru: 'При следующем запуске вернутся только первые {{limit}} вкладок и все, где есть несохранённый текст',
  },
  notStored: {
    en: 'The unsaved text of “{{name}}” can not be kept safe: {{error}}',
    ru: 'Несохранённый текст «{{name}}» не удаётся уберечь: {{error}}',
  },
} satisfies Messages;
