/*
 * Explains in English and Russian why a plugin's Markdown contributions were refused, from the
 * enclosing object down to single rules and fence languages. The import is of a type, so it is
 * erased and the module loads nothing at run time.
 */
import type { Messages } from '../../catalogue.ts';

/**
 * Names that differ by one letter mean different levels: markdownFences is about the list,
 * markdownFence about one language in it, and the same holds for markdownRules and markdownRule.
 * Since "documents" can only be true, false is reported as well; a plugin that doesn't want it
 * leaves the field out. The {{reason}} of markdownRequirements has no translation here, so it
 * appears in the Russian sentence in whatever language the caller passes.
 */
export const markdown = {
  markdownObject: {
    en: '"contributes.markdown" must be an object with only "fences", "documents" and "rules"',
    ru: 'Поле «contributes.markdown» должно быть объектом только с полями «fences», «documents» и «rules»',
  },
  markdownDocuments: {
    en: '"contributes.markdown.documents" can only be true',
    ru: 'Поле «contributes.markdown.documents» может быть только true',
  },
  markdownRules: {
    en: '"contributes.markdown.rules" must be a non-empty list',
    ru: 'Поле «contributes.markdown.rules» должно быть непустым списком',
  },
  markdownRulesLimit: {
    en: 'A plugin may declare at most {{max}} Markdown rules',
    ru: 'Число правил Markdown в плагине не может быть больше {{max}}',
  },
  markdownRule: {
    en: 'The Markdown rule "{{id}}" has an invalid or unknown field',
    ru: 'В правиле Markdown «{{id}}» есть неверное или неизвестное поле',
  },
  markdownRuleDuplicate: {
    en: 'The Markdown rule "{{id}}" is declared twice',
    ru: 'Правило Markdown «{{id}}» объявлено дважды',
  },
  markdownRuleSelector: {
    en: 'The Markdown rule "{{id}}" must select its text by valid "fences", "triggers" or "spans"',
    ru: 'Правило Markdown «{{id}}» должно выбирать текст допустимыми «fences», «triggers» или «spans»',
  },
  markdownFence: {
    en: '"{{language}}" is not a valid language of a Markdown fence',
    ru: 'Недопустимый язык блока кода Markdown «{{language}}»',
  },
  markdownFences: {
    en: '"contributes.markdown.fences" must be a non-empty list',
    ru: 'Поле «contributes.markdown.fences» должно быть непустым списком',
  },
  markdownFencesLimit: {
    en: 'A plugin may claim at most {{max}} languages of Markdown fences',
    ru: 'Число языков блоков кода Markdown в плагине не может быть больше {{max}}',
  },
  markdownFenceDuplicate: {
    en: 'The Markdown fence language "{{language}}" is listed twice',
    ru: 'Язык блока кода Markdown «{{language}}» указан дважды',
  },
  markdownRequirements: {
    en: '"contributes.markdownRequirements" is invalid: {{reason}}',
    ru: 'Поле «contributes.markdownRequirements» заполнено неверно: {{reason}}',
  },
} satisfies Messages;
