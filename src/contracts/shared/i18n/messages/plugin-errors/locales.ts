/*
 * Words the refusals of a plugin's translation catalogues and of its default locale, in English
 * and Russian.
 */
import type { Messages } from '../../catalogue.ts';

/**
 * The default locale has two separate failures: localeDefaultTag is for a value that is no locale
 * tag at all, localeDefaultUndeclared for a proper tag without a catalogue. With "defaultLocale"
 * set to "de" and just "en" and "ru" declared, the second one applies.
 */
export const locales = {
  localesObject: {
    en: '"contributes.locales" must be an object that maps locale tags to files',
    ru: 'Поле «contributes.locales» должно быть объектом, где тегам языков сопоставлены файлы',
  },
  localesLimit: {
    en: 'A plugin may declare at most {{max}} locales',
    ru: 'Число языков перевода в плагине не может быть больше {{max}}',
  },
  localeTag: { en: '"{{tag}}" is not a locale tag', ru: '«{{tag}}» не является тегом языка' },
  localeTagDuplicate: { en: 'The locale "{{tag}}" is declared twice', ru: 'Язык перевода «{{tag}}» объявлен дважды' },
  localePath: {
    en: 'The catalogue of the locale "{{tag}}" must be a relative path inside the package',
    ru: 'Каталог переводов «{{tag}}» должен быть задан относительным путём внутри пакета',
  },
  localeDefaultTag: {
    en: '"defaultLocale" is not a locale tag: {{tag}}',
    ru: 'Поле «defaultLocale» не является тегом языка: {{tag}}',
  },
  localeDefaultUndeclared: {
    en: 'The default locale "{{tag}}" is not declared in "contributes.locales"',
    ru: 'Язык по умолчанию «{{tag}}» не объявлен в «contributes.locales»',
  },
} satisfies Messages;
