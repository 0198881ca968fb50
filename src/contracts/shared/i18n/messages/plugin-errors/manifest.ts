/*
 * Gives the English and Russian texts for faults in the manifest as a whole and in its basic
 * fields.
 */
import type { Messages } from '../../catalogue.ts';

/**
 * The unit of {{max}} differs by entry: bytes, levels of nesting or characters. It must be the
 * largest value still accepted, because the texts say "more than" or "at most": with 8 levels
 * allowed, depth 8 passes and depth 9 is reported with max 8.
 */
export const manifest = {
  manifestObject: { en: 'The manifest must be a JSON object', ru: 'Манифест должен быть объектом JSON' },
  manifestTooLarge: { en: 'The manifest is larger than {{max}} bytes', ru: 'Размер манифеста в байтах больше {{max}}' },
  manifestTooDeep: {
    en: 'The manifest is nested more than {{max}} levels deep',
    ru: 'Глубина вложенности манифеста больше {{max}}',
  },
  manifestUnknownField: {
    en: 'The manifest has an unknown field: {{field}}',
    ru: 'В манифесте неизвестное поле: {{field}}',
  },
  manifestContributes: { en: '"contributes" must be an object', ru: 'Поле «contributes» должно быть объектом' },
  manifestId: {
    en: '"id" must be at most {{max}} lower-case letters, digits, ".", "_" or "-", beginning with a letter or a digit',
    ru: 'Поле «id» должно состоять из строчных латинских букв, цифр, «.», «_» и «-», начинаться с буквы или цифры и быть не длиннее {{max}}',
  },
  manifestApi: { en: '"api" must be a whole number', ru: 'Поле «api» должно быть целым числом' },
  manifestText: {
    en: '"{{field}}" must be a text of at most {{max}} characters',
    ru: 'Поле «{{field}}» должно быть текстом длиной не более {{max}}',
  },
} satisfies Messages;
