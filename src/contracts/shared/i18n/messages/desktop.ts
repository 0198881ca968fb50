import type { Messages } from '../catalogue.ts';

/** What the desktop shell itself says. */
export const desktop = {
  trashFailed: {
    en: 'The system’s trash refuses “{{name}}”.',
    ru: 'Системная корзина не принимает «{{name}}».',
  },
  openFailed: { en: 'No program could open {{name}}.', ru: 'Не удалось открыть {{name}}: нет подходящей программы.' },
  revealFailed: {
    en: 'No file manager could show {{name}}.',
    ru: 'Не удалось показать {{name}} в файловом менеджере.',
  },
  addressRefused: {
    en: 'Only web and mail addresses can be opened.',
    ru: 'Открыть можно только адреса сайтов и почты.',
  },
} satisfies Messages;
