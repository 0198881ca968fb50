/*
 * Follows a language server from the check through download and installation to its outcome:
 * ready, limited, unavailable, or waiting for leave to run the project's code.
 */
import type { Messages } from '../../catalogue.ts';

/**
 * The percent sign is part of downloadingPercent, so percent is a bare number: 40 gives "40%".
 * downloading serves when no figure is known. unknownError is a phrase that fits the detail of
 * error: "… is not available: no reason was given".
 */
export const lspInstall = {
  checking: { en: 'Checking {{server}}…', ru: 'Проверка {{server}}…' },
  downloading: { en: 'Downloading {{server}}…', ru: 'Загрузка {{server}}…' },
  downloadingPercent: { en: 'Downloading {{server}}: {{percent}}%', ru: 'Загрузка {{server}}: {{percent}}%' },
  installing: { en: 'Installing {{server}}…', ru: 'Установка {{server}}…' },
  ready: { en: '{{server}} is ready', ru: 'Сервер {{server}} готов' },
  readyCached: { en: '{{server}} is installed already', ru: 'Сервер {{server}} уже установлен' },
  readyDetail: { en: '{{server}} is ready: {{detail}}', ru: 'Сервер {{server}} готов: {{detail}}' },
  error: { en: '{{server}} is not available: {{detail}}', ru: 'Сервер {{server}} недоступен: {{detail}}' },
  degraded: {
    en: '{{server}} works with limits: {{detail}}',
    ru: 'Сервер {{server}} работает с ограничениями: {{detail}}',
  },
  withheld: {
    en: '{{server}} waits: it would run code of this project',
    ru: 'Сервер {{server}} ждёт: он запустил бы код этого проекта',
  },
  allowProjectCode: { en: 'Allow in this project', ru: 'Разрешить в этом проекте' },
  unknownError: { en: 'no reason was given', ru: 'причина неизвестна' },
} satisfies Messages;
