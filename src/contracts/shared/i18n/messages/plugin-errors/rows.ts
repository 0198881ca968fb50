/*
 * Serves several manifest lists with one set of English and Russian texts, since the caller passes
 * the field's name as {{list}}.
 */
import type { Messages } from '../../catalogue.ts';

/**
 * With max 50, rowsLimit reads "may have at most 50 entries". An undeclared command is reported
 * without the {{id}} of its row.
 */
export const rows = {
  rowsArray: { en: '"{{list}}" must be a list', ru: 'Поле «{{list}}» должно быть списком' },
  rowsLimit: {
    en: '"{{list}}" may have at most {{max}} entries',
    ru: 'Число элементов в «{{list}}» не может быть больше {{max}}',
  },
  rowField: {
    en: '"{{id}}" in "{{list}}" has an invalid or unknown field: {{field}}',
    ru: 'У элемента «{{id}}» в «{{list}}» неверное или неизвестное поле: {{field}}',
  },
  rowDuplicate: { en: '"{{id}}" in "{{list}}" is already taken', ru: 'Имя «{{id}}» в «{{list}}» уже занято' },
  rowUnknownCommand: {
    en: '"{{list}}" names an undeclared command "{{command}}"',
    ru: 'В «{{list}}» указана необъявленная команда «{{command}}»',
  },
} satisfies Messages;
