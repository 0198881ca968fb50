/*
 * Holds the prompt for wrapping text with an Emmet abbreviation, and the reasons why a wrap or a
 * tag command did nothing.
 */
import type { Messages } from '../../catalogue.ts';

/**
 * The example ul>li* ends in a bare star, which in Emmet repeats the element for each wrapped
 * line: two lines become two li in one ul.
 */
export const emmet = {
  abbreviation: { en: 'Emmet abbreviation', ru: 'Сокращение Emmet' },
  enterAbbreviation: { en: 'Wrap with an abbreviation', ru: 'Обернуть сокращением' },
  wrap: { en: 'Wrap', ru: 'Обернуть' },
  abbreviationPlaceholder: { en: 'For example ul>li*', ru: 'Например, ul>li*' },
  invalidAbbreviation: {
    en: 'The text can’t be wrapped with this abbreviation',
    ru: 'Этим сокращением текст обернуть нельзя',
  },
  wrapStale: {
    en: 'The text changed meanwhile and was not wrapped',
    ru: 'Текст тем временем изменился и не был обёрнут',
  },
  unavailable: {
    en: 'Tag commands work in HTML, XML and JSX where Emmet is on',
    ru: 'Команды тегов работают в HTML, XML и JSX, если включён Emmet',
  },
} satisfies Messages;
