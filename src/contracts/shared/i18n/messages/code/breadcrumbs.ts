/*
 * Labels the breadcrumb bar and its filterable list, with texts for loading and for no match.
 */
import type { Messages } from '../../catalogue.ts';

export const breadcrumbs = {
  label: { en: 'Breadcrumbs', ru: 'Путь к файлу и символу' },
  filter: { en: 'Type to filter', ru: 'Введите часть имени' },
  loading: { en: 'Loading…', ru: 'Загрузка…' },
  empty: { en: 'Nothing found', ru: 'Ничего не найдено' },
} satisfies Messages;
