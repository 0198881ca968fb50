/*
 * Words the problems found in Markdown links: targets that don't exist or lie outside the project,
 * missing headings, and link definitions that are absent, unused or repeated.
 */
import type { Messages } from '../../catalogue.ts';

/**
 * missingHeading is for a link within the same file and needs only target; missingHeadingInFile is
 * for a link to another file and needs heading as well.
 */
export const markdownLanguage = {
  brokenLink: { en: 'The linked file does not exist: {{target}}', ru: 'Файла по ссылке не существует: {{target}}' },
  outsideRoots: {
    en: 'The link leads outside the project: {{target}}',
    ru: 'Ссылка ведёт за пределы проекта: {{target}}',
  },
  missingHeading: { en: 'This file has no heading {{target}}', ru: 'В этом файле нет заголовка {{target}}' },
  missingHeadingInFile: {
    en: 'The linked file has no heading “{{heading}}”: {{target}}',
    ru: 'В файле по ссылке нет заголовка «{{heading}}»: {{target}}',
  },
  missingReference: { en: 'The link “{{reference}}” is not defined', ru: 'Ссылка «{{reference}}» не определена' },
  unusedDefinition: { en: 'This link definition is not used', ru: 'Это определение ссылки не используется' },
  duplicateDefinition: {
    en: 'The link “{{reference}}” is defined more than once',
    ru: 'Ссылка «{{reference}}» определена несколько раз',
  },
} satisfies Messages;
