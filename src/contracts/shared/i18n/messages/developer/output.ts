/*
 * Pairs English and Russian wording for an output view, with separate notices for no output and
 * for dropped lines.
 */
import type { Messages } from '../../catalogue.ts';

export const output = {
  title: { en: 'Output', ru: 'Вывод' },
  channel: { en: 'Show output of', ru: 'Чей вывод показать' },
  clear: { en: 'Clear output', ru: 'Очистить вывод' },
  empty: { en: 'Nothing has written output yet', ru: 'Вывода пока нет' },
  backlogTrimmed: { en: 'Older lines were dropped', ru: 'Старые строки удалены' },
} satisfies Messages;
