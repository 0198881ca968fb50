/*
 * Names the commands that go from a symbol to related places, and words their outcomes.
 * notAvailable means that no server handles the file, failed that a server gave an error, and
 * noResults that nothing was found.
 */
import type { Messages } from '../../catalogue.ts';

/**
 * leaveTitle shows only the host of the link, and openInBrowser and stay are its two answers. The
 * Russian text of more puts the number after a colon, so it needs no plural forms.
 */
export const navigation = {
  leaveTitle: { en: 'Open {{host}} in the browser?', ru: 'Открыть {{host}} в браузере?' },
  openInBrowser: { en: 'Open in browser', ru: 'Открыть в браузере' },
  stay: { en: 'Stay here', ru: 'Остаться' },
  failed: { en: 'The language server could not answer: {{error}}', ru: 'Языковой сервер не смог ответить: {{error}}' },
  notAvailable: { en: 'No language server knows this file', ru: 'Этот файл не обслуживает ни один языковой сервер' },
  noResults: { en: 'Nothing found', ru: 'Ничего не найдено' },
  nonFileLocation: {
    en: 'This place is not in a file and can’t be opened',
    ru: 'Это место находится не в файле, его нельзя открыть',
  },
  more: { en: '{{count}} more are not listed', ru: 'Не показано ещё: {{count}}' },
  definition: { en: 'Go to definition', ru: 'Перейти к определению' },
  declaration: { en: 'Go to declaration', ru: 'Перейти к объявлению' },
  typeDefinition: { en: 'Go to type definition', ru: 'Перейти к определению типа' },
  implementation: { en: 'Go to implementation', ru: 'Перейти к реализации' },
  highlight: { en: 'Highlight occurrences', ru: 'Подсветить вхождения' },
  incomingCalls: { en: 'Show callers', ru: 'Показать вызывающих' },
  outgoingCalls: { en: 'Show calls from here', ru: 'Показать исходящие вызовы' },
} satisfies Messages;
