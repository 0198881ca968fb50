import type { Messages } from '../catalogue.ts';

export const ai = {
  inline: {
    title: { en: 'Ask about the selection', ru: 'Спросить о выделенном' },
    instruction: { en: 'What should be done with the selection?', ru: 'Что сделать с выделенным?' },
    ask: { en: 'Ask', ru: 'Спросить' },
    working: { en: 'The agent is working…', ru: 'Агент работает…' },
    review: { en: 'Review the change', ru: 'Просмотреть правку' },
    openTask: { en: 'Open the task', ru: 'Открыть задачу' },
    close: { en: 'Close', ru: 'Закрыть' },
    saveFirst: {
      en: 'Save the file first: the agent reads it from the disk',
      ru: 'Сначала сохраните файл: агент читает его с диска',
    },
    otherChange: {
      en: 'The agent changed more than the selection, so the change is not offered here. Open the task to see it.',
      ru: 'Агент изменил не только выделенное, поэтому правка здесь не предлагается. Откройте задачу, чтобы её увидеть.',
    },
    fileChanged: {
      en: 'The file has changed meanwhile: ask again',
      ru: 'Файл за это время изменился: спросите ещё раз',
    },
  },
  refactoring: {
    title: { en: 'Plan a refactoring…', ru: 'Спланировать рефакторинг…' },
    goal: { en: 'What should the code be like?', ru: 'Каким должен стать код?' },
    unavailable: {
      en: 'Put the cursor into a symbol of a saved file',
      ru: 'Поставьте курсор на символ в сохранённом файле',
    },
  },
  context: {
    title: { en: 'Send this to the agent?', ru: 'Отправить это агенту?' },
    hint: {
      en: 'The agent gets what the program, the run or the profile shows:',
      ru: 'Агент получит то, что показывает программа, запуск или профиль:',
    },
    send: { en: 'Send', ru: 'Отправить' },
    never: {
      en: 'The project’s settings keep this from agents (AI: data of runs)',
      ru: 'Настройки проекта не дают отправить это агентам (ИИ: данные запусков)',
    },
  },
  verification: {
    passed: { en: 'The project’s checks have passed', ru: 'Проверки проекта пройдены' },
    failed: { en: 'The project’s checks have failed ({{code}})', ru: 'Проверки проекта не пройдены ({{code}})' },
    unverified: { en: 'Nothing has checked this change ({{code}})', ru: 'Эту правку ничто не проверило ({{code}})' },
  },
  task: {
    open: { en: 'Open', ru: 'Открыть' },
    cancel: { en: 'Cancel', ru: 'Отменить' },
    failed: { en: 'The agent’s task has failed: {{code}}', ru: 'Задача агента завершилась с ошибкой: {{code}}' },
  },
  externalAgent: {
    connect: { en: 'Connect an external agent', ru: 'Подключить внешнего агента' },
    disconnect: { en: 'Disconnect the external agent', ru: 'Отключить внешнего агента' },
    opened: {
      en: 'An external agent can work on the task now. Its tools: {{tools}}',
      ru: 'Внешний агент может работать над задачей. Его инструменты: {{tools}}',
    },
    closed: { en: 'The external agent is disconnected: {{reason}}', ru: 'Внешний агент отключён: {{reason}}' },
    failed: {
      en: 'The external agent could not be connected: {{code}}',
      ru: 'Не удалось подключить внешнего агента: {{code}}',
    },
    unverified: {
      en: 'An external agent made this change, and nothing has checked it',
      ru: 'Правку сделал внешний агент, и её ничто не проверило',
    },
  },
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
