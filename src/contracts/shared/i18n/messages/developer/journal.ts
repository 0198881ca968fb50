import type { Messages } from '../../catalogue.ts';

/** The journal of what does not work as it should around the window. */
export const journal = {
  title: { en: 'Environment', ru: 'Окружение' },
  clear: { en: 'Clear', ru: 'Очистить' },
  empty: { en: 'Everything works', ru: 'Всё работает' },
  titleRepeated: { en: '{{title}} (×{{count}})', ru: '{{title}} (×{{count}})' },
  degraded: { en: 'Works in part', ru: 'Работает частично' },
  failed: { en: 'Failed', ru: 'Сбой' },
  settingsRejected: { en: 'Some settings can’t be used', ru: 'Часть настроек не принята' },
  watchUnavailable: { en: 'A folder is not watched', ru: 'За папкой нет наблюдения' },
  watchTooManyRoots: {
    en: 'Too many folders are open. “{{folder}}” is read anew only when you refresh the explorer.',
    ru: 'Открыто слишком много папок. «{{folder}}» перечитывается, только когда вы обновляете проводник.',
  },
  watchTooManyDocuments: {
    en: 'Too many files are open to follow them all. Changes in “{{folder}}” may show late.',
    ru: 'Открыто слишком много файлов, чтобы следить за всеми. Изменения в «{{folder}}» могут появиться с задержкой.',
  },
  watchUnsupported: {
    en: 'The system does not tell about changes in “{{folder}}”. Refresh the explorer to see them.',
    ru: 'Система не сообщает об изменениях в «{{folder}}». Чтобы увидеть их, обновите проводник.',
  },
  refreshTree: { en: 'Refresh the explorer', ru: 'Обновить проводник' },
  pluginCommandFailed: { en: 'A plugin’s command failed', ru: 'Сбой команды плагина' },
  pluginBudget: { en: 'A plugin asks for too much', ru: 'Плагин превысил лимит' },
  pluginLog: { en: 'A plugin reported an error', ru: 'Плагин сообщил об ошибке' },
} satisfies Messages;
