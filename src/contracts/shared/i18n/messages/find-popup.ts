/*
 * One text tells the reader to scroll sideways through long lines.
 */
import type { Messages } from '../catalogue.ts';

export const findPopup = {
  previewWindowed: {
    en: 'Long lines: scroll sideways to see the rest',
    ru: 'Длинные строки: прокрутите вбок, чтобы увидеть остальное',
  },
} satisfies Messages;
