import type { Messages } from '../../catalogue.ts';

/** A plugin's data at an update and at its removal. */
export const storedData = {
  migrationRunning: {
    en: 'The data of this plugin is being carried over to its new version',
    ru: 'Данные этого плагина переносятся в его новую версию',
  },
  schemaNewer: {
    en: 'This version of the plugin is older than its data ({{code}}). Install a newer one',
    ru: 'Эта версия плагина старше его данных ({{code}}). Установите более новую',
  },
  migrationRefused: {
    en: 'The data of this plugin could not be carried over to this version ({{code}})',
    ru: 'Не удалось перенести данные этого плагина в эту версию ({{code}})',
  },
  exportExists: {
    en: 'An export never replaces a file. Choose another name than "{{file}}"; the plugin has not been removed',
    ru: 'Экспорт не заменяет файлы. Выберите другое имя вместо «{{file}}»; плагин не удалён',
  },
  exportUnusable: {
    en: 'Nothing can be exported to "{{file}}". Choose another folder; the plugin has not been removed',
    ru: 'Не удаётся экспортировать в «{{file}}». Выберите другую папку; плагин не удалён',
  },
  dataNotKept: {
    en: 'The data of "{{id}}" cannot be kept',
    ru: 'Данные плагина «{{id}}» не удаётся сохранить',
  },
  dataNotKeptDetail: {
    en: 'There is no room for it, or its size cannot be told. You can remove the plugin and delete its data for good.',
    ru: 'Для них нет места или их размер не удаётся определить. Можно удалить плагин и безвозвратно стереть его данные.',
  },
  removalTitle: { en: 'Remove plugin', ru: 'Удаление плагина' },
  removalImpact: {
    en: 'Other plugins lose something with "{{id}}"',
    ru: 'Вместе с «{{id}}» другие плагины кое-что потеряют',
  },
  removalOfOpenInput: {
    en: 'What was typed into the open forms and dialogs of "{{id}}" will be lost',
    ru: 'Введённое в открытых формах и диалогах «{{id}}» будет потеряно',
  },
  removalConsumerBroken: {
    en: 'The plugin has not been removed, since these require it: {{consumers}}',
    ru: 'Плагин не удалён, потому что он нужен этим плагинам: {{consumers}}',
  },
  removalRefused: { en: 'The plugin has not been removed ({{code}})', ru: 'Плагин не удалён ({{code}})' },
  removeAnyway: { en: 'Remove anyway', ru: 'Всё равно удалить' },
  removeAndDiscard: { en: 'Remove and delete data', ru: 'Удалить вместе с данными' },
} satisfies Messages;
