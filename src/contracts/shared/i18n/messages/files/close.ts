import type { Messages } from '../../catalogue.ts';

/** What a window asks before it closes. */
export const close = {
  busyTitle: { en: 'Close although something is still running?', ru: 'Закрыть, хотя ещё идёт работа?' },
  guardedTitle: { en: 'Close the window all the same?', ru: 'Всё равно закрыть окно?' },
  unsavedTitle: {
    en: '{count, plural, one {One file is} other {# files are}} not saved',
    ru: '{count, plural, one {Не сохранён # файл} few {Не сохранены # файла} many {Не сохранено # файлов} other {Не сохранено # файла}}',
  },
  unsavedHint: {
    en: 'Sessions are not kept, so these changes will be lost.',
    ru: 'Сеансы не сохраняются, поэтому эти изменения пропадут.',
  },
  notKeptTitle: { en: 'Some unsaved text could not be stored', ru: 'Часть несохранённого текста не удалось сохранить' },
  notKeptHint: {
    en: 'If you close now, the changes in these documents will be lost. Stay and save them elsewhere.',
    ru: 'Если закрыть сейчас, изменения в этих документах пропадут. Останьтесь и сохраните их в другом месте.',
  },
  notStoredTitle: { en: 'The session could not be stored', ru: 'Сеанс не удалось сохранить' },
  notStoredHint: {
    en: 'If you close now, open tabs and unsaved changes since the last time it was stored will be lost.',
    ru: 'Если закрыть сейчас, открытые вкладки и несохранённые изменения с последнего сохранения сеанса пропадут.',
  },
  closeAnyway: { en: 'Close anyway', ru: 'Всё равно закрыть' },
  stay: { en: 'Stay', ru: 'Остаться' },
} satisfies Messages;
