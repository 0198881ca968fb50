import type { Messages } from '../../catalogue.ts';

/** What a window asks before a plugin's entries in other applications' configuration change. */
export const configQuestions = {
  automationTitle: { en: 'Configure external-app automation', ru: 'Автоматическая настройка внешних приложений' },
  automationHint: {
    en: 'Vorn can add its own MCP entry when a supported agent is discovered.',
    ru: 'Vorn может добавлять свою запись MCP, когда находит поддерживаемого агента.',
  },
  automationTargets: { en: 'Targets: {{targets}}', ru: 'Где: {{targets}}' },
  automationSource: { en: 'Source: {{source}} ({{semantics}})', ru: 'Источник: {{source}} ({{semantics}})' },
  automationTrigger: { en: 'Trigger: {{trigger}}', ru: 'Когда: {{trigger}}' },
  automationNotification: { en: 'Notification: {{notification}}', ru: 'Уведомление: {{notification}}' },
  automationDisableFrom: { en: 'Disable from: {{place}}', ru: 'Отключается в: {{place}}' },
  automationLimits: {
    en: 'Existing entries are never replaced; background prompts and automatic retries are disabled.',
    ru: 'Существующие записи не заменяются; вопросов в фоне и автоматических повторов нет.',
  },
  enable: { en: 'Enable', ru: 'Включить' },
  disable: { en: 'Disable', ru: 'Отключить' },
  cancel: { en: 'Cancel', ru: 'Отмена' },
  close: { en: 'Close', ru: 'Закрыть' },
  applyTitle: {
    en: 'Update external application configuration?',
    ru: 'Изменить настройки внешнего приложения?',
  },
  applyHint: {
    en: 'Only the listed Vorn-owned entries will change. Unrelated configuration is not shown or replaced.',
    ru: 'Изменятся только перечисленные записи Vorn. Остальные настройки не показываются и не заменяются.',
  },
  applyWithSecret: {
    en: '{{label}}: {{change}}; secret present; recovery {{recovery}}',
    ru: '{{label}}: {{change}}; секрет есть; восстановление: {{recovery}}',
  },
  applyWithoutSecret: {
    en: '{{label}}: {{change}}; secret absent; recovery {{recovery}}',
    ru: '{{label}}: {{change}}; секрета нет; восстановление: {{recovery}}',
  },
  changeAdd: { en: 'add', ru: 'добавить' },
  changeUpdate: { en: 'update', ru: 'изменить' },
  changeRemove: { en: 'remove', ru: 'удалить' },
  changeUnchanged: { en: 'unchanged', ru: 'без изменений' },
  recoveryReady: { en: 'available until the change is complete', ru: 'возможно, пока изменение не завершено' },
  recoveryUnneeded: { en: 'not needed', ru: 'не нужно' },
  apply: { en: 'Apply changes', ru: 'Применить' },
  recoveryTitle: {
    en: 'Settle an interrupted change to external configuration?',
    ru: 'Завершить прерванное изменение внешних настроек?',
  },
  recoveryHint: {
    en: 'Until it is settled, these targets can’t be changed.',
    ru: 'До этого данные настройки изменить нельзя.',
  },
  draftTitle: { en: 'Restore unsaved changes?', ru: 'Восстановить несохранённые изменения?' },
  draftHint: {
    en: 'This configuration was edited before the window closed, and never saved.',
    ru: 'Эти настройки изменили, но не сохранили до закрытия окна.',
  },
  draftFileChanged: {
    en: 'The file has changed since then. If you restore your text and save it, it replaces what the file holds now.',
    ru: 'С тех пор файл изменился. Если восстановить и сохранить ваш текст, он заменит нынешнее содержимое файла.',
  },
  draftOthers: {
    en: 'Other unsaved versions are kept and will be offered later: {{count}}',
    ru: 'Другие несохранённые версии останутся и будут предложены позже: {{count}}',
  },
  draftRestore: { en: 'Restore', ru: 'Восстановить' },
  draftDiscard: { en: 'Discard them', ru: 'Отбросить' },
} satisfies Messages;
