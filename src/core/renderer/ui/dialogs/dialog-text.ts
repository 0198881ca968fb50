import { resolveLocalizedText, type LocalizedText } from '#contracts/shared/i18n/localized-text.ts';

/**
 * What a dialog says: plain text, or something that follows a change of the language: a function that answers the text
 * anew, or a text with its own translations.
 */
export type DialogText = string | (() => string) | Exclude<LocalizedText, string>;

export function label(text: DialogText): string {
  if (typeof text === 'string') return text;
  return typeof text === 'function' ? text() : resolveLocalizedText(text);
}
