/*
 * Holds the English and Russian texts for AI actions, automations and search by meaning, the
 * latter two kinds of action sitting in nested groups.
 */
import type { Messages } from '../catalogue.ts';

/**
 * In intent.building the Russian verb stands inside the plural branches because it must agree with
 * the number: 1 gives "готов 1 файл", 3 gives "готово 3 файла", 5 gives "готово 5 файлов", and 21
 * takes the "one" branch again.
 */
export const ai = {
  menu: { en: 'AI', ru: 'ИИ' },
  automations: { en: 'Automations', ru: 'Автоматизации' },
  automationReviewTitle: { en: 'Enable automation', ru: 'Включить автоматизацию' },
  automationReviewHint: {
    en: 'Review schedule, agent, model, workspace, tools and destination.',
    ru: 'Проверьте расписание, агента, модель, рабочую область, инструменты и назначение.',
  },
  automationEnable: { en: 'Enable', ru: 'Включить' },
  sessionFailed: { en: 'The session has failed', ru: 'Сессия завершилась с ошибкой' },
  intelligence: {
    explain: { en: 'Explain', ru: 'Объяснить' },
    fix: { en: 'Fix', ru: 'Исправить' },
  },
  intent: {
    placeholder: { en: 'Describe what the code does', ru: 'Опишите, что делает код' },
    byMeaning: { en: 'Search by meaning', ru: 'Искать по смыслу' },
    disabled: { en: 'Search by meaning is off', ru: 'Поиск по смыслу выключен' },
    building: {
      en: 'Building the index: {count, plural, one {# file} other {# files}} done',
      ru: 'Индекс строится: {count, plural, one {готов # файл} few {готово # файла} many {готово # файлов} other {готово # файла}}',
    },
  },
} satisfies Messages;
