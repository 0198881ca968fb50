import type { Messages } from '../catalogue.ts';

/** What the desktop shell says about the browser that draws the windows. */
export const browser = {
  missing: {
    en: 'Vorn needs Chromium, Google Chrome or Microsoft Edge to draw its windows. Install one of them (on Debian: apt-get install chromium) and start again.',
    ru: 'Для окон Vorn нужен Chromium, Google Chrome или Microsoft Edge. Установите один из них (в Debian: apt-get install chromium) и запустите снова.',
  },
  wrongSetting: {
    en: 'The browser chosen for Vorn’s windows, {{path}}, is not a program that can be started.',
    ru: 'Браузер, выбранный для окон Vorn, {{path}}, не является запускаемой программой.',
  },
  tooOld: {
    en: 'Vorn needs Chromium {{needed}} or later to draw its windows; {{found}} is installed. Update it and start again.',
    ru: 'Для окон Vorn нужен Chromium {{needed}} или новее; установлен {{found}}. Обновите его и запустите снова.',
  },
  noDisplay: {
    en: 'Vorn found no display to open its window on. Start it in a desktop session, or under xvfb-run.',
    ru: 'Vorn не нашёл дисплея для своего окна. Запустите его в сеансе рабочего стола или через xvfb-run.',
  },
  died: {
    en: 'The browser that draws Vorn’s windows ended unexpectedly: {{reason}}',
    ru: 'Браузер, который рисует окна Vorn, неожиданно завершился: {{reason}}',
  },
  lostTitle: { en: 'The window stopped working', ru: 'Окно перестало работать' },
  lost: {
    en: 'The window’s process was lost twice within a minute. Vorn closes now; what was saved is kept.',
    ru: 'Процесс окна был потерян дважды за минуту. Vorn закроется; всё сохранённое останется.',
  },
  close: { en: 'Close', ru: 'Закрыть' },
  hangsTitle: { en: 'The window does not respond', ru: 'Окно не отвечает' },
  hangs: {
    en: 'You can wait for it, or close it. Unsaved text is kept, but for what was typed in the last moments.',
    ru: 'Можно подождать или закрыть его. Несохранённый текст останется, кроме набранного в последние мгновения.',
  },
  wait: { en: 'Wait', ru: 'Подождать' },
} satisfies Messages;
