/*
 * A single label in English and Russian, with the number after a colon so that no plural is
 * needed.
 */
import type { Messages } from '../../catalogue.ts';

export const symbols = {
  stickyLines: { en: 'Lines: {{count}}', ru: 'Строк: {{count}}' },
} satisfies Messages;
