/*
 * Texts for a web page preview in English and Russian: moving between pages, permission for an
 * address, and capturing a screenshot or an element as context for an agent. The capture texts
 * describe a path in two steps: the user first looks at what was captured, then adds it to the
 * reply field. The later entries give the reasons why a preview can't open or a capture can't be
 * handed over.
 */
import type { Messages } from '../../catalogue.ts';

/**
 * Several texts make promises that the code using them has to keep. contextHint says that nothing
 * is sent before Enter, so staging may fill the reply field but not submit it. originHint limits a
 * permission to one tab, and invalidAddress names the accepted schemes and rules out a login, so
 * it must change along with the check behind it. noAgent and severalAgents are the two ends of one
 * rule: exactly one agent plugin has to be able to take the context. In contextTitle, 2048 bytes
 * and 3 redactions read “… · 2048 bytes · redacted: 3”; Russian puts both numbers after colons and
 * so avoids plural forms.
 */
export const webPreview = {
  title: { en: 'Web preview', ru: 'Веб-просмотр' },
  back: { en: 'Back', ru: 'Назад' },
  forward: { en: 'Forward', ru: 'Вперёд' },
  reload: { en: 'Reload', ru: 'Обновить' },
  address: { en: 'Preview address', ru: 'Адрес страницы' },
  open: { en: 'Open', ru: 'Открыть' },
  screenshot: { en: 'Screenshot', ru: 'Снимок' },
  console: { en: 'Console', ru: 'Консоль' },
  element: { en: 'Element', ru: 'Элемент' },
  contextReview: { en: 'Agent context preview', ru: 'Просмотр контекста для агента' },
  blocked: { en: 'Navigation stopped: {{url}}', ru: 'Переход остановлен: {{url}}' },
  loadFailed: { en: 'The page did not load', ru: 'Страница не загрузилась' },
  loading: { en: 'Loading…', ru: 'Загрузка…' },
  failed: { en: 'Preview error', ru: 'Ошибка предпросмотра' },
  contextTitle: {
    en: '{{title}} · {{bytes}} bytes · redacted: {{redactions}}',
    ru: '{{title}} · байт: {{bytes}} · скрыто: {{redactions}}',
  },
  contextHint: {
    en: 'The context goes to the reply field. Nothing is sent until you press Enter.',
    ru: 'Контекст попадёт в поле ответа. Ничего не отправится, пока вы не нажмёте Enter.',
  },
  screenshotAlt: { en: 'Screenshot of the visible area', ru: 'Снимок видимой области' },
  stage: { en: 'Add to reply field', ru: 'Добавить в поле ответа' },
  cancel: { en: 'Cancel', ru: 'Отмена' },
  pickHint: { en: 'Click an element to add it as context', ru: 'Щёлкните элемент, чтобы добавить его в контекст' },
  offers: { en: 'Local servers', ru: 'Локальные серверы' },
  offerOpen: { en: 'Open preview: {{url}}', ru: 'Открыть предпросмотр: {{url}}' },
  offerFailed: { en: 'The preview did not open', ru: 'Предпросмотр не открылся' },
  originHint: {
    en: 'The permission holds only for this preview tab.',
    ru: 'Разрешение действует только для этой вкладки предпросмотра.',
  },
  originExternal: { en: 'System browser', ru: 'Системный браузер' },
  originAllow: { en: 'Allow for this tab', ru: 'Разрешить для вкладки' },
  invalidAddress: {
    en: 'Enter an address that begins with http:// or https:// and holds no login.',
    ru: 'Введите адрес, который начинается с http:// или https:// и не содержит логина.',
  },
  switchedOff: { en: 'The web preview is switched off in the settings.', ru: 'Веб-просмотр выключен в настройках.' },
  timedOut: { en: 'No answer came in time.', ru: 'Ответ не пришёл вовремя.' },
  stale: {
    en: 'The page has changed since. Capture it again.',
    ru: 'Страница с тех пор изменилась. Сделайте снимок заново.',
  },
  tooMany: {
    en: 'Too many previews are open. Close one first.',
    ru: 'Открыто слишком много предпросмотров. Сначала закройте один.',
  },
  tooLarge: { en: 'This is too large to hand to an agent.', ru: 'Это слишком велико, чтобы передать агенту.' },
  noAgent: { en: 'No agent plugin is there to take it.', ru: 'Нет плагина агента, который мог бы это принять.' },
  severalAgents: {
    en: 'Several agent plugins could take it. Leave one switched on.',
    ru: 'Это могут принять несколько плагинов агентов. Оставьте включённым один.',
  },
} satisfies Messages;
