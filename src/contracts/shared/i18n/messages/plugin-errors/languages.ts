/*
 * Supplies the English and Russian texts for mistakes in the languages and snippets that a plugin
 * contributes. Both halves go from the outside in: the list itself, its size, the shape of an
 * entry, then the single fields. An entry names the language or snippet by {{id}}, {{language}} or
 * {{prefix}} where that value helps to find the mistake. Where the identifying value is itself the
 * faulty one, as in languageId and snippetPrefix, the text leaves it out, so a caller has no such
 * value to pass.
 */
import type { Messages } from '../../catalogue.ts';

/**
 * In snippetBody two selects read the same "reason", and their cases must stay disjoint. For
 * "brace" the first adds ": a brace is not closed" and the second falls to its empty "other"; for
 * "stops" it is the reverse. A case put in both would print two explanations, and a reason known
 * to neither leaves just the general sentence. A new reason therefore belongs in one select, and
 * in both languages. Note that languageExtension accepts whole file names too, and that
 * languageExtensionDuplicate names no language, so it fits a repeat within one language or across
 * two.
 */
export const languages = {
  languagesArray: {
    en: '"contributes.languages" must be a list',
    ru: 'Поле «contributes.languages» должно быть списком',
  },
  languagesLimit: {
    en: 'A plugin may declare at most {{max}} languages',
    ru: 'Число языков в плагине не может быть больше {{max}}',
  },
  languageShape: {
    en: 'Every entry of "contributes.languages" must be an object',
    ru: 'Каждый элемент «contributes.languages» должен быть объектом',
  },
  languageId: { en: 'Every language needs a valid "id"', ru: 'Каждому языку нужен допустимый «id»' },
  languageDuplicate: { en: 'The language "{{id}}" is declared twice', ru: 'Язык «{{id}}» объявлен дважды' },
  languageName: { en: 'The language "{{id}}" needs a "name"', ru: 'Языку «{{id}}» нужно название «name»' },
  languageExtensions: {
    en: 'The language "{{id}}" needs a non-empty list of "extensions"',
    ru: 'Языку «{{id}}» нужен непустой список «extensions»',
  },
  languageExtensionsLimit: {
    en: 'The language "{{id}}" may list at most {{max}} extensions',
    ru: 'Число расширений языка «{{id}}» не может быть больше {{max}}',
  },
  languageExtension: {
    en: '"{{extension}}" of the language "{{id}}" is no extension or file name',
    ru: 'Значение «{{extension}}» языка «{{id}}» не является расширением или именем файла',
  },
  languageExtensionDuplicate: {
    en: 'The extension "{{extension}}" is claimed twice',
    ru: 'Расширение «{{extension}}» указано дважды',
  },
  languageGrammar: {
    en: 'The "grammar" of the language "{{id}}" is invalid',
    ru: 'Поле «grammar» языка «{{id}}» заполнено неверно',
  },

  snippetsArray: { en: '"contributes.snippets" must be a list', ru: 'Поле «contributes.snippets» должно быть списком' },
  snippetsLimit: {
    en: 'A plugin may declare at most {{max}} groups of snippets',
    ru: 'Число групп сниппетов в плагине не может быть больше {{max}}',
  },
  snippetShape: {
    en: 'Every snippet and group of snippets must be an object',
    ru: 'Каждый сниппет и каждая группа сниппетов должны быть объектами',
  },
  snippetLanguage: {
    en: '"{{language}}" is not a valid language for snippets',
    ru: 'Недопустимый язык сниппетов «{{language}}»',
  },
  snippetsList: {
    en: 'The group for "{{language}}" needs a non-empty list of "snippets"',
    ru: 'Группе для языка «{{language}}» нужен непустой список «snippets»',
  },
  snippetsListLimit: {
    en: 'The group for "{{language}}" may hold at most {{max}} snippets',
    ru: 'Число сниппетов в группе для языка «{{language}}» не может быть больше {{max}}',
  },
  snippetPrefix: {
    en: 'A snippet for "{{language}}" has an invalid "prefix"',
    ru: 'У сниппета для языка «{{language}}» недопустимый «prefix»',
  },
  snippetDuplicate: {
    en: 'The snippet "{{prefix}}" for "{{language}}" is declared twice',
    ru: 'Сниппет «{{prefix}}» для языка «{{language}}» объявлен дважды',
  },
  snippetBody: {
    en: 'The "body" of the snippet "{{prefix}}" for "{{language}}" is not a valid template{reason, select, empty {: it is empty} length {: it is too long} control {: it has a control character} brace {: a brace is not closed} stopNumber {: a tab stop has an invalid number} other {}}{reason, select, placeholder {: a placeholder holds a dollar sign} duplicateStop {: a tab stop occurs twice} variable {: variables are not supported} stops {: it has too many tab stops} other {}}',
    ru: 'Поле «body» сниппета «{{prefix}}» для языка «{{language}}» не является допустимым шаблоном{reason, select, empty {: он пуст} length {: он слишком длинный} control {: в нём есть управляющий символ} brace {: не закрыта фигурная скобка} stopNumber {: у позиции табуляции недопустимый номер} other {}}{reason, select, placeholder {: в заполнителе есть знак доллара} duplicateStop {: позиция табуляции повторяется} variable {: переменные не поддерживаются} stops {: в нём слишком много позиций табуляции} other {}}',
  },
  snippetDescription: {
    en: 'The "description" of the snippet "{{prefix}}" for "{{language}}" must be a text',
    ru: 'Поле «description» сниппета «{{prefix}}» для языка «{{language}}» должно быть текстом',
  },
} satisfies Messages;
