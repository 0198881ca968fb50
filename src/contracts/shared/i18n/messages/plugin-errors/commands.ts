/*
 * Words the refusals for a plugin's commands, for the action slots that commands and listeners ask
 * for, and for its settings. The slot rules appear twice in nearly the same form, once for a
 * command and once for a listener. A command can be named by its {{id}}, but the listener texts
 * have just the slot or the event to go by. A change to a slot rule therefore usually touches both
 * groups, in both languages.
 */
import type { Messages } from '../../catalogue.ts';

/**
 * The keys that begin with `viewActionSlot` speak of a listener, not of a view.
 * `viewActionSlotEvent` has no counterpart among the commands, since it is about an event that
 * cannot carry the slot. Settings are identified by {{key}} where commands use {{id}}; a value
 * passed under the other name would not reach the text. `settingField` serves for both a wrong and
 * an unknown field, so {{field}} is what tells the author where to look.
 */
export const commands = {
  commandsArray: { en: '"contributes.commands" must be a list', ru: 'Поле «contributes.commands» должно быть списком' },
  commandsLimit: {
    en: 'A plugin may declare at most {{max}} commands',
    ru: 'Число команд в плагине не может быть больше {{max}}',
  },
  commandId: {
    en: 'Every command must be an object with a valid "id"',
    ru: 'Каждая команда должна быть объектом с допустимым «id»',
  },
  commandDuplicate: { en: 'The command "{{id}}" is declared twice', ru: 'Команда «{{id}}» объявлена дважды' },
  commandTitle: { en: 'The command "{{id}}" needs a "title"', ru: 'Команде «{{id}}» нужно название «title»' },
  commandActionSlots: {
    en: '"actionSlots" of the command "{{id}}" must be a list',
    ru: 'Поле «actionSlots» команды «{{id}}» должно быть списком',
  },
  commandActionSlotsLimit: {
    en: 'The command "{{id}}" may declare at most {{max}} action slots',
    ru: 'Число слотов действий у команды «{{id}}» не может быть больше {{max}}',
  },
  commandActionSlot: {
    en: 'The command "{{id}}" declares an unknown action slot "{{slot}}"',
    ru: 'У команды «{{id}}» неизвестный слот действия «{{slot}}»',
  },
  commandActionSlotDuplicate: {
    en: 'The command "{{id}}" lists the action slot "{{slot}}" twice',
    ru: 'У команды «{{id}}» слот действия «{{slot}}» указан дважды',
  },
  commandActionSlotCapability: {
    en: 'The action slot "{{slot}}" of the command "{{id}}" needs "{{capability}}"',
    ru: 'Для слота действия «{{slot}}» команды «{{id}}» нужно «{{capability}}»',
  },
  viewActionSlots: {
    en: '"actionSlots" of a listener must be a list',
    ru: 'Поле «actionSlots» обработчика должно быть списком',
  },
  viewActionSlotsLimit: {
    en: 'A listener may declare at most {{max}} action slots',
    ru: 'Число слотов действий у обработчика не может быть больше {{max}}',
  },
  viewActionSlot: {
    en: 'A listener declares an unknown action slot "{{slot}}"',
    ru: 'У обработчика неизвестный слот действия «{{slot}}»',
  },
  viewActionSlotDuplicate: {
    en: 'A listener lists the action slot "{{slot}}" twice',
    ru: 'У обработчика слот действия «{{slot}}» указан дважды',
  },
  viewActionSlotCapability: {
    en: 'The action slot "{{slot}}" of a listener needs "{{capability}}"',
    ru: 'Для слота действия «{{slot}}» обработчика нужно «{{capability}}»',
  },
  viewActionSlotEvent: {
    en: 'The event "{{event}}" cannot carry the action slot "{{slot}}"',
    ru: 'Событие «{{event}}» не может нести слот действия «{{slot}}»',
  },

  settingsArray: { en: '"contributes.settings" must be a list', ru: 'Поле «contributes.settings» должно быть списком' },
  settingsLimit: {
    en: 'A plugin may declare at most {{max}} settings',
    ru: 'Число настроек в плагине не может быть больше {{max}}',
  },
  settingField: {
    en: 'The setting "{{key}}" has an invalid or unknown field: {{field}}',
    ru: 'У настройки «{{key}}» неверное или неизвестное поле: {{field}}',
  },
  settingDuplicate: { en: 'The setting "{{key}}" is declared twice', ru: 'Настройка «{{key}}» объявлена дважды' },
} satisfies Messages;
