import { FALLBACK_LANGUAGE, localeForLanguage } from './languages.ts';
import { formatMessage, type MessageVariables } from './message-format.ts';
import { currentLanguage } from './translation.ts';

/**
 * A text that carries its own translations, as plugins give them: plain text, a literal, a key of the plugin's
 * catalogue with its English fallback, or one text for each language with English always among them.
 */
export type LocalizedText =
  | string
  | { readonly literal: string }
  | { readonly key: string; readonly fallback: string }
  | { readonly en: string; readonly [language: string]: string };

/** The text to show, empty if the value has none: callers then fall back to an identifier of their own. */
export function resolveLocalizedText(
  value: LocalizedText,
  language: string = currentLanguage(),
  variables: MessageVariables = {},
): string {
  const locale = localeForLanguage(language);
  if (typeof value === 'string') return formatMessage(value, variables, locale);
  const texts: Readonly<Record<string, unknown>> = value;
  if (typeof texts['literal'] === 'string') return formatMessage(texts['literal'], variables, locale);
  if (typeof texts['fallback'] === 'string') return formatMessage(texts['fallback'], variables, FALLBACK_LANGUAGE);
  const text = Object.hasOwn(texts, language) ? texts[language] : texts[FALLBACK_LANGUAGE];
  return typeof text === 'string' ? formatMessage(text, variables, locale) : '';
}
