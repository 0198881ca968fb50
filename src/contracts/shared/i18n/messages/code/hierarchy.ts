/*
 * Labels one view for two trees, calls and types. Each tree has its own command, title, empty
 * state and pair of directions, while loading, recursive and stale serve both.
 */
import type { Messages } from '../../catalogue.ts';

/**
 * callEmptyDetail and typeEmptyDetail quote the command names from showCall and showType word for
 * word, in both languages. Change a command's name and its quotation together, or the hint sends
 * the user to a command that can't be found under that name.
 */
export const hierarchy = {
  showCall: { en: 'Show call hierarchy', ru: 'Показать иерархию вызовов' },
  showType: { en: 'Show type hierarchy', ru: 'Показать иерархию типов' },
  callHierarchy: { en: 'Call hierarchy', ru: 'Вызовы' },
  typeHierarchy: { en: 'Type hierarchy', ru: 'Типы' },
  callEmpty: { en: 'No call hierarchy yet', ru: 'Иерархия вызовов ещё не построена' },
  callEmptyDetail: {
    en: 'Put the cursor on a function and run “Show call hierarchy”.',
    ru: 'Поставьте курсор на функцию и выполните «Показать иерархию вызовов».',
  },
  typeEmpty: { en: 'No type hierarchy yet', ru: 'Иерархия типов ещё не построена' },
  typeEmptyDetail: {
    en: 'Put the cursor on a type and run “Show type hierarchy”.',
    ru: 'Поставьте курсор на тип и выполните «Показать иерархию типов».',
  },
  direction: { en: 'Direction', ru: 'Направление' },
  incoming: { en: 'Callers', ru: 'Входящие' },
  outgoing: { en: 'Calls', ru: 'Исходящие' },
  subtypes: { en: 'Subtypes', ru: 'Подтипы' },
  supertypes: { en: 'Supertypes', ru: 'Супертипы' },
  recursive: { en: 'Already above in this branch', ru: 'Уже есть выше в этой ветви' },
  loading: { en: 'Loading…', ru: 'Загрузка…' },
  noCalls: { en: 'No calls', ru: 'Вызовов нет' },
  noTypes: { en: 'No types', ru: 'Типов нет' },
  stale: {
    en: 'The file has changed since this hierarchy was made. Refresh it.',
    ru: 'Файл изменился после построения иерархии. Обновите её.',
  },
} satisfies Messages;
