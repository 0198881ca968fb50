import { findText, type MessageKey } from './catalogue.ts';
import { DEFAULT_LANGUAGE, isLanguageCode, localeForLanguage, type LanguageCode } from './languages.ts';
import { formatMessage, type MessageVariables } from './message-format.ts';

let language: LanguageCode = DEFAULT_LANGUAGE;
const listeners = new Set<() => void>();

/** Sets the language with which a process starts, from whatever its settings hold. */
export function initI18n(wanted: unknown): void {
  setLanguage(isLanguageCode(wanted) ? wanted : DEFAULT_LANGUAGE);
}

/** Texts already on screen change when their owners, told by `onLanguageChanged`, ask for them again. */
export function setLanguage(next: LanguageCode): void {
  if (next === language) return;
  language = next;
  for (const listener of listeners) listener();
}

export function currentLanguage(): LanguageCode {
  return language;
}

/** Answers the function that ends the subscription. */
export function onLanguageChanged(listener: () => void): () => void {
  const subscription = (): void => listener();
  listeners.add(subscription);
  return () => void listeners.delete(subscription);
}

/**
 * The text of a message in the current language. Keep the key and its variables, not the text, wherever it stays on
 * screen. The result is plain text: never use it as markup.
 */
export function t(key: MessageKey, variables?: MessageVariables): string {
  const text = findText(key, language);
  return text === undefined ? key : formatMessage(text, variables, localeForLanguage(language));
}
