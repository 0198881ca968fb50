/*
 * Words each stage of an update, from the check through the download to the installation, and the
 * reasons for a failure. There are two courses: a build that updates itself reports a download,
 * while one that can't uses `availableManual` and `manualHint` to send the user to the installer.
 */
import type { Messages } from '../catalogue.ts';

/**
 * The last five entries are fragments for the `{{reason}}` of `failed`; a `{{status}}` of 404
 * gives “The update failed: the server answered 404”. `statusDownloading` has its own percent
 * sign, so `{{percent}}` must be a bare number such as 42.
 */
export const update = {
  unavailable: { en: 'Updates are unavailable in this build', ru: 'В этой сборке обновления недоступны' },
  upToDate: { en: 'This is the latest version', ru: 'Установлена последняя версия' },
  available: {
    en: 'Version {{version}} is available and is being downloaded',
    ru: 'Доступна версия {{version}}, она загружается',
  },
  availableManual: { en: 'Version {{version}} is available', ru: 'Доступна версия {{version}}' },
  manualHint: {
    en: 'This build can’t update itself. Download the installer and run it.',
    ru: 'Эта сборка не обновляется сама. Скачайте установщик и запустите его.',
  },
  download: { en: 'Download', ru: 'Скачать' },
  statusAvailable: { en: 'Update to {{version}}', ru: 'Обновить до {{version}}' },
  statusDownloading: { en: 'Downloading {{version}}: {{percent}}%', ru: 'Загрузка {{version}}: {{percent}}%' },
  statusReady: { en: 'Quit and install {{version}}', ru: 'Выйти и установить {{version}}' },
  statusFailed: { en: 'The update failed', ru: 'Не удалось обновить' },
  failed: { en: 'The update failed: {{reason}}', ru: 'Не удалось обновить: {{reason}}' },
  badAddress: { en: 'an update comes only from an HTTPS address', ru: 'обновления принимаются только по HTTPS' },
  badDescription: { en: 'the description of the release can’t be read', ru: 'не удалось прочитать описание выпуска' },
  badFile: { en: 'the file is not the one that was published', ru: 'файл отличается от опубликованного' },
  refused: { en: 'the server answered {{status}}', ru: 'сервер ответил {{status}}' },
  stalled: { en: 'the server does not answer', ru: 'сервер не отвечает' },
} satisfies Messages;
