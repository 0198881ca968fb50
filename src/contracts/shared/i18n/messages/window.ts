import type { Messages } from '../catalogue.ts';

/** What the host says of a window that can't speak for itself. */
export const window = {
  silentTitle: { en: 'The window does not respond', ru: 'Окно не отвечает' },
  silentMessage: {
    en: 'The window has not answered the request to close yet.',
    ru: 'Окно ещё не ответило на запрос о закрытии.',
  },
  silentDetail: {
    en: 'If you close it now, text typed since the last automatic save of the session may be lost.',
    ru: 'Если закрыть его сейчас, текст, набранный после последнего автосохранения сеанса, может пропасть.',
  },
  wait: { en: 'Wait', ru: 'Подождать' },
  closeAnyway: { en: 'Close anyway', ru: 'Всё равно закрыть' },
} satisfies Messages;
