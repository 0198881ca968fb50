/** The languages of the interface, in the order in which a person chooses among them. */
export const LANGUAGE_CODES = ['ru', 'en'] as const;
export type LanguageCode = (typeof LANGUAGE_CODES)[number];

/** Each language by its own name. */
export const LANGUAGE_NAMES: Readonly<Record<LanguageCode, string>> = { ru: 'Русский', en: 'English' };
export const CANONICAL_LOCALES: Readonly<Record<LanguageCode, string>> = { ru: 'ru-RU', en: 'en-US' };

/** Stands in for any value that is not a language code, and is the language of the page before it is translated. */
export const DEFAULT_LANGUAGE: LanguageCode = 'ru';
/** The language that texts from outside (plugins) always have. */
export const FALLBACK_LANGUAGE: LanguageCode = 'en';

const LOCALE_TAG = /^[a-z]{2,3}(?:-[A-Za-z0-9]{2,8})*$/;

export function isLanguageCode(value: unknown): value is LanguageCode {
  return LANGUAGE_CODES.some((code) => code === value);
}

/** The locale for dates, numbers and plurals: the system's own if it speaks this language, else the usual one. */
export function localeForLanguage(language: unknown, systemLocale?: unknown): string {
  const code = isLanguageCode(language) ? language : DEFAULT_LANGUAGE;
  const speaksIt =
    typeof systemLocale === 'string' && LOCALE_TAG.test(systemLocale) && systemLocale.split('-', 1)[0] === code;
  return speaksIt ? systemLocale : CANONICAL_LOCALES[code];
}
