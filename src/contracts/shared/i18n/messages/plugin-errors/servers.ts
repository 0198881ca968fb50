/*
 * Provides the English and Russian texts for faults in the language servers and debug adapters
 * that a plugin contributes. The two halves run in parallel: list, limit, shape, id, duplicate,
 * start and transport have matching entries that take the same values. Language servers have
 * further entries for the languages they handle, which debug adapters lack. A change to a rule
 * that both share, such as the transport, therefore has to be made in two entries and in two
 * languages each.
 */
import type { Messages } from '../../catalogue.ts';

/**
 * "start" is judged in two steps. The Start entries are for the form, where exactly one of
 * "sidecar" and "nativeProfile" must be named, so naming none and naming both are the same
 * mistake. The StartRef entries are for a proper reference to something the plugin does not
 * declare, which means that sidecars and native profiles must be known before this check.
 * Languages are split in a like way: languageServerLanguage is for a malformed name,
 * languageServerLanguageUnknown for a name that no known language has. The {{transport}} value is
 * what the plugin wrote; the accepted "stdio" is fixed in the text.
 */
export const servers = {
  languageServersArray: {
    en: '"contributes.languageServers" must be a list',
    ru: 'Поле «contributes.languageServers» должно быть списком',
  },
  languageServersLimit: {
    en: 'A plugin may declare at most {{max}} language servers',
    ru: 'Число языковых серверов в плагине не может быть больше {{max}}',
  },
  languageServerShape: {
    en: 'Every entry of "contributes.languageServers" must be an object',
    ru: 'Каждый элемент «contributes.languageServers» должен быть объектом',
  },
  languageServerId: {
    en: '"{{id}}" is not a valid id of a language server',
    ru: 'Недопустимый идентификатор языкового сервера «{{id}}»',
  },
  languageServerDuplicate: {
    en: 'The language server "{{id}}" is declared twice',
    ru: 'Языковой сервер «{{id}}» объявлен дважды',
  },
  languageServerStart: {
    en: 'The "start" of the language server "{{id}}" must name one "sidecar" or one "nativeProfile"',
    ru: 'Поле «start» языкового сервера «{{id}}» должно называть один «sidecar» или один «nativeProfile»',
  },
  languageServerStartRef: {
    en: 'The language server "{{id}}" starts a sidecar or native profile that is not declared',
    ru: 'Языковой сервер «{{id}}» запускает необъявленный «sidecar» или «nativeProfile»',
  },
  languageServerTransport: {
    en: 'The "transport" of the language server "{{id}}" must be "stdio", not "{{transport}}"',
    ru: 'Поле «transport» языкового сервера «{{id}}» должно быть «stdio», а не «{{transport}}»',
  },
  languageServerLanguages: {
    en: 'The language server "{{id}}" needs a non-empty list of "languages"',
    ru: 'Языковому серверу «{{id}}» нужен непустой список «languages»',
  },
  languageServerLanguagesLimit: {
    en: 'The language server "{{id}}" may list at most {{max}} languages',
    ru: 'Число языков сервера «{{id}}» не может быть больше {{max}}',
  },
  languageServerLanguage: {
    en: 'The language server "{{id}}" lists the invalid language "{{language}}"',
    ru: 'У языкового сервера «{{id}}» указан недопустимый язык «{{language}}»',
  },
  languageServerLanguageDuplicate: {
    en: 'The language server "{{id}}" lists the language "{{language}}" twice',
    ru: 'У языкового сервера «{{id}}» язык «{{language}}» указан дважды',
  },
  languageServerLanguageUnknown: {
    en: 'The language server "{{id}}" lists the unknown language "{{language}}"',
    ru: 'У языкового сервера «{{id}}» указан неизвестный язык «{{language}}»',
  },

  debugAdaptersArray: {
    en: '"contributes.debugAdapters" must be a list',
    ru: 'Поле «contributes.debugAdapters» должно быть списком',
  },
  debugAdaptersLimit: {
    en: 'A plugin may declare at most {{max}} debug adapters',
    ru: 'Число адаптеров отладки в плагине не может быть больше {{max}}',
  },
  debugAdapterShape: {
    en: 'Every entry of "contributes.debugAdapters" must be an object',
    ru: 'Каждый элемент «contributes.debugAdapters» должен быть объектом',
  },
  debugAdapterId: {
    en: '"{{id}}" is not a valid id of a debug adapter',
    ru: 'Недопустимый идентификатор адаптера отладки «{{id}}»',
  },
  debugAdapterDuplicate: {
    en: 'The debug adapter "{{id}}" is declared twice',
    ru: 'Адаптер отладки «{{id}}» объявлен дважды',
  },
  debugAdapterStart: {
    en: 'The "start" of the debug adapter "{{id}}" must name one "sidecar" or one "nativeProfile"',
    ru: 'Поле «start» адаптера отладки «{{id}}» должно называть один «sidecar» или один «nativeProfile»',
  },
  debugAdapterStartRef: {
    en: 'The debug adapter "{{id}}" starts a sidecar or native profile that is not declared',
    ru: 'Адаптер отладки «{{id}}» запускает необъявленный «sidecar» или «nativeProfile»',
  },
  debugAdapterTransport: {
    en: 'The "transport" of the debug adapter "{{id}}" must be "stdio", not "{{transport}}"',
    ru: 'Поле «transport» адаптера отладки «{{id}}» должно быть «stdio», а не «{{transport}}»',
  },
} satisfies Messages;
