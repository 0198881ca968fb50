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
  removalOfListener: {
    en: 'A program or tunnel of "{{id}}" may still be running',
    ru: 'Программа или туннель плагина «{{id}}», возможно, ещё работает',
  },
  removalOfListenerDetail: {
    en: 'It was told to end, but nobody saw its connection close. Check that it has ended before you remove the plugin.',
    ru: 'Команда завершиться отправлена, но закрытие соединения не подтвердилось. Прежде чем удалять плагин, убедитесь, что она завершилась.',
  },
  removalConsumerBroken: {
    en: 'The plugin has not been removed, since these require it: {{consumers}}',
    ru: 'Плагин не удалён, потому что он нужен этим плагинам: {{consumers}}',
  },
  removalRefused: { en: 'The plugin has not been removed ({{code}})', ru: 'Плагин не удалён ({{code}})' },
  removalDirtyBuffer: {
    en: 'One of its tabs has an unsaved text. Save it or close the tab, then try again.',
    ru: 'В одной из его вкладок есть несохранённый текст. Сохраните его или закройте вкладку и повторите попытку.',
  },
  removalAgentWorkspace: {
    en: 'An agent’s changes that were made through it still wait to be recovered. Settle them first.',
    ru: 'Изменения агента, сделанные через него, ещё ждут восстановления. Сначала разберитесь с ними.',
  },
  unfinishedUploads: {
    en: 'One of its uploads is unfinished. Settle it first, in the settings under “Session and history”.',
    ru: 'Одна из его загрузок на сервер не завершена. Сначала разберитесь с ней в настройках: «Сеанс и история».',
  },
  uploadJournalUnreadable: {
    en: 'It is not known whether it has unfinished uploads: their journal cannot be read.',
    ru: 'Неизвестно, есть ли у него незавершённые загрузки: не удаётся прочитать их журнал.',
  },
  removalDataChanged: {
    en: 'Its data changed while it was being stopped. Switch it off, then try again.',
    ru: 'Его данные изменились, пока он останавливался. Выключите его и повторите попытку.',
  },
  removalDataUnreadable: {
    en: 'A file that may hold its secrets or unsaved texts cannot be read.',
    ru: 'Не удаётся прочитать файл, в котором могут быть его секреты или несохранённые тексты.',
  },
  removalNoRoom: {
    en: 'There is no room for what was to be kept of it.',
    ru: 'Нет места для того, что нужно было от него сохранить.',
  },
  removalPathRefused: {
    en: 'A folder for its data is a link or lies outside the profile.',
    ru: 'Папка для его данных является ссылкой или находится вне профиля.',
  },
  removalNoExportFile: { en: 'No file was chosen for the export.', ru: 'Не выбран файл для экспорта.' },
  removeAnyway: { en: 'Remove anyway', ru: 'Всё равно удалить' },
  removeAndDiscard: { en: 'Remove and delete data', ru: 'Удалить вместе с данными' },
} satisfies Messages;
