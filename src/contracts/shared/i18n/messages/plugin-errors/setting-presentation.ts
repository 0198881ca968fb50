/*
 * Gives the error text, in English and Russian, for one bad field of a setting.
 */
import type { Messages } from '../../catalogue.ts';

export const settingPresentation = {
  settingPresentation: {
    en: 'The setting "{{key}}" has an invalid "{{field}}"',
    ru: 'В настройке «{{key}}» неверное поле «{{field}}»',
  },
} satisfies Messages;
