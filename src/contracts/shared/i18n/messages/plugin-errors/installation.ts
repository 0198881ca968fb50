import type { Messages } from '../../catalogue.ts';

/** Why a plugin was not installed or updated. */
export const installation = {
  archiveManifestMissing: {
    en: 'This is not a plugin: there is no plugin.json at its top.',
    ru: 'Это не плагин: в корне нет файла plugin.json.',
  },
  archiveOutsideRoot: {
    en: '“{{path}}” lies outside the plugin’s folder.',
    ru: '«{{path}}» находится вне папки плагина.',
  },
  archiveFileTooLarge: {
    en: '“{{path}}” is too large for a plugin.',
    ru: 'Файл «{{path}}» слишком велик для плагина.',
  },
  archiveFilesRefused: {
    en: 'The plugin’s files don’t match its plugin.json: {{reason}}',
    ru: 'Файлы плагина не соответствуют его plugin.json: {{reason}}',
  },
  invalidJson: { en: 'plugin.json can’t be read: {{error}}', ru: 'Не удалось прочитать plugin.json: {{error}}' },
  builtinId: {
    en: '“{{id}}” comes with Vorn and can’t be replaced.',
    ru: 'Плагин «{{id}}» входит в состав Vorn, заменить его нельзя.',
  },
  installNoRoom: {
    en: 'There is not enough room for the plugin. Free some disk space and try again.',
    ru: 'Для плагина не хватает места. Освободите место на диске и повторите попытку.',
  },
  installBusy: {
    en: 'Another Vorn is changing plugins right now. Try again when it is done.',
    ru: 'Другой экземпляр Vorn сейчас изменяет плагины. Повторите попытку, когда он закончит.',
  },
  installJournalInvalid: {
    en: 'Plugins can’t be installed or removed: plugin-install-journal.json in the user-data folder is damaged or comes from a newer Vorn.',
    ru: 'Плагины нельзя устанавливать и удалять: файл plugin-install-journal.json в папке данных повреждён или создан более новым Vorn.',
  },
  installRecoveryPending: {
    en: 'An earlier change of a plugin is not finished. Restart Vorn to finish it.',
    ru: 'Предыдущее изменение плагина не завершено. Перезапустите Vorn, чтобы завершить его.',
  },
  changedDuringInstall: {
    en: 'Plugins changed during the installation. Try again.',
    ru: 'Во время установки плагины изменились. Повторите попытку.',
  },
  updateConsumerBroken: {
    en: 'The update takes away what these plugins require: {{consumers}}.',
    ru: 'Обновление убирает то, что нужно этим плагинам: {{consumers}}.',
  },
  updateImpactDeclined: {
    en: 'The update was cancelled. The plugin stays as it was.',
    ru: 'Обновление отменено. Плагин остался прежним.',
  },
  updateRefused: {
    en: 'The update was refused, and the plugin stays as it was ({{code}}).',
    ru: 'Обновление отклонено, плагин остался прежним ({{code}}).',
  },
  updateMigrationRefused: {
    en: 'This version can’t take over the plugin’s data, so the plugin stays as it was ({{code}}).',
    ru: 'Эта версия не может принять данные плагина, поэтому плагин остался прежним ({{code}}).',
  },
  updateNotReturned: {
    en: 'The earlier version can’t be brought back ({{code}}).',
    ru: 'Вернуть прежнюю версию нельзя ({{code}}).',
  },
  appReleaseUnverified: {
    en: 'Vorn can be updated once the latest updates of these plugins have proven themselves, or the plugins are removed: {{plugins}}.',
    ru: 'Vorn можно будет обновить, когда последние обновления этих плагинов пройдут проверку в работе или плагины будут удалены: {{plugins}}.',
  },
} satisfies Messages;
