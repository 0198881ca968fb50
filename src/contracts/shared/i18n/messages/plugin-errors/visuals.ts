/*
 * Holds the refusals for "contributes.visuals": too many, a repeated id, or an invalid
 * declaration, whose particulars arrive in `detail` and are not translated here.
 */
import type { Messages } from '../../catalogue.ts';

export const visuals = {
  visualsLimit: {
    en: 'A plugin may declare at most {{max}} visuals',
    ru: 'Число визуализаций в плагине не может быть больше {{max}}',
  },
  visualDuplicate: { en: 'The visual "{{id}}" is declared twice', ru: 'Визуализация «{{id}}» объявлена дважды' },
  visualInvalid: {
    en: '"contributes.visuals" has an invalid declaration: {{detail}}',
    ru: 'В «contributes.visuals» неверное объявление: {{detail}}',
  },
} satisfies Messages;
