/*
 * Asks how to open a folder when another is already open, and warns about unsaved text before a
 * project is left.
 */
import type { Messages } from '../../catalogue.ts';

/**
 * `{{name}}` is the folder to open, `{{current}}` the one already there. The Russian “неё” and
 * “ней” agree with “папка” in `openHint`, so changing that noun means changing `replace` and
 * `attach`.
 */
export const workspace = {
  applyFailed: { en: 'The folders could not be changed: {{error}}', ru: 'Не удалось сменить папки: {{error}}' },
  alreadyOpen: { en: '“{{name}}” is open already', ru: 'Папка «{{name}}» уже открыта' },
  openTitle: { en: 'Open “{{name}}”', ru: 'Открыть «{{name}}»' },
  openHint: { en: '“{{current}}” is open in this window.', ru: 'В этом окне открыта папка «{{current}}».' },
  replace: { en: 'In its place', ru: 'Вместо неё' },
  attach: { en: 'Beside it', ru: 'Рядом с ней' },
  leave: { en: 'Leave without it', ru: 'Закрыть без него' },
  notKeptTitle: { en: 'Some unsaved text could not be kept', ru: 'Часть несохранённого текста не удалось сохранить' },
  notKeptHint: {
    en: 'Save it before you leave the project: {{names}}',
    ru: 'Сохраните его, прежде чем закрыть проект: {{names}}',
  },
} satisfies Messages;

/**
 * Takes the folder's name and the cause.
 */
export const notify = {
  folderOpenFailed: { en: '“{{name}}” could not be opened: {{error}}', ru: 'Не удалось открыть «{{name}}»: {{error}}' },
} satisfies Messages;
