/*
 * Labels for the plugin log: its title, the filters by level and plugin, and the line for a
 * refusal.
 */
import type { Messages } from '../../catalogue.ts';

/**
 * `empty` and `noMatch` differ: the first means that nothing was written, the second that the
 * filters hide what there is.
 */
export const pluginLog = {
  title: { en: 'Plugin log', ru: 'Журнал плагинов' },
  clear: { en: 'Clear', ru: 'Очистить' },
  levelFilter: { en: 'Level', ru: 'Уровень' },
  levelAll: { en: 'All lines', ru: 'Все строки' },
  levelWarn: { en: 'Warnings and errors', ru: 'Предупреждения и ошибки' },
  levelError: { en: 'Errors', ru: 'Ошибки' },
  pluginFilter: { en: 'Plugin', ru: 'Плагин' },
  allPlugins: { en: 'All plugins', ru: 'Все плагины' },
  empty: { en: 'No plugin has written anything', ru: 'Плагины ничего не писали' },
  noMatch: { en: 'Nothing passes the filters', ru: 'Фильтрам ничего не соответствует' },
  budgetRefused: { en: 'Refused: {{reason}}', ru: 'Отклонено: {{reason}}' },
} satisfies Messages;
