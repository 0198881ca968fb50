/*
 * Gives both languages the texts for a question before a link opens in the browser, its two
 * answers, and a report that the language server failed.
 */
import type { Messages } from '../catalogue.ts';

/**
 * {{host}} and {{error}} are filled by name, so the name must stay the same in `en`, in `ru` and
 * where the value is passed. With host `localhost` the title reads "Open localhost in the
 * browser?".
 */
export const navigation = {
  leaveTitle: { en: 'Open {{host}} in the browser?', ru: 'Открыть {{host}} в браузере?' },
  openInBrowser: { en: 'Open in browser', ru: 'Открыть в браузере' },
  stay: { en: 'Stay here', ru: 'Остаться' },
  failed: { en: 'The language server could not answer: {{error}}', ru: 'Языковой сервер не смог ответить: {{error}}' },
} satisfies Messages;
