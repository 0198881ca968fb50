/*
 * Texts for copying, confirming and saving a support bundle; `{{path}}` is filled with the place
 * where it was saved.
 */
import type { Messages } from '../catalogue.ts';

export const about = {
  copy: { en: 'Copy', ru: 'Скопировать' },
  ok: { en: 'OK', ru: 'ОК' },
  system: { en: 'System', ru: 'Система' },
  supportBundle: { en: 'Save a support bundle', ru: 'Сохранить пакет для поддержки' },
  supportBundleSaved: { en: 'The support bundle was saved as {{path}}', ru: 'Пакет для поддержки сохранён: {{path}}' },
} satisfies Messages;
