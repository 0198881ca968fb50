/*
 * Holds the English and Russian texts that explain what is wrong with a plugin's "when"
 * conditions, its keybindings and its menu entries. The code is data only: a caller picks an entry
 * by key and supplies values for the names in double braces. Those names are the same in both
 * languages, so renaming one means changing both texts and the code that fills it.
 */
import type { Messages } from '../../catalogue.ts';

/**
 * The Russian limits put {{max}} after "не может быть больше" because a Russian noun changes its
 * form with the number before it; this order reads correctly for 21, 22 and 25 alike. A wrong key
 * is reported apart for the general and the macOS combination, so the reader knows which of the
 * two to correct. In keybindingDuplicate, {{command}} is the command whose combination was
 * refused, not the one that holds it already. The value for {{placements}} must arrive as one
 * finished list, since the text adds no separators.
 */
export const keysAndMenus = {
  whenClauseShape: { en: '"when" must be a text', ru: 'Условие «when» должно быть текстом' },
  whenClauseSyntax: { en: 'The condition "{{when}}" cannot be read', ru: 'Не удалось разобрать условие «{{when}}»' },
  whenClauseUnknownKey: {
    en: 'A condition names the unknown context key "{{key}}"',
    ru: 'В условии указан неизвестный ключ контекста «{{key}}»',
  },

  keybindingsArray: {
    en: '"contributes.keybindings" must be a list',
    ru: 'Поле «contributes.keybindings» должно быть списком',
  },
  keybindingsLimit: {
    en: 'A plugin may declare at most {{max}} keybindings',
    ru: 'Число сочетаний клавиш в плагине не может быть больше {{max}}',
  },
  keybindingShape: {
    en: 'Every entry of "contributes.keybindings" must be an object',
    ru: 'Каждый элемент «contributes.keybindings» должен быть объектом',
  },
  keybindingUnknownCommand: {
    en: 'A keybinding names the undeclared command "{{command}}"',
    ru: 'Сочетание клавиш ссылается на необъявленную команду «{{command}}»',
  },
  keybindingKey: {
    en: '"{{key}}" is not a valid key combination for the command "{{command}}"',
    ru: 'Недопустимое сочетание клавиш «{{key}}» для команды «{{command}}»',
  },
  keybindingMac: {
    en: '"{{key}}" is not a valid macOS key combination for the command "{{command}}"',
    ru: 'Недопустимое сочетание клавиш macOS «{{key}}» для команды «{{command}}»',
  },
  keybindingDuplicate: {
    en: 'The key combination "{{key}}" of the command "{{command}}" is already taken',
    ru: 'Сочетание клавиш «{{key}}» команды «{{command}}» уже занято',
  },

  menusArray: { en: '"contributes.menus" must be a list', ru: 'Поле «contributes.menus» должно быть списком' },
  menusLimit: {
    en: 'A plugin may declare at most {{max}} menu entries',
    ru: 'Число пунктов меню в плагине не может быть больше {{max}}',
  },
  menuShape: {
    en: 'Every entry of "contributes.menus" must be an object',
    ru: 'Каждый элемент «contributes.menus» должен быть объектом',
  },
  menuPlacement: {
    en: 'There is no menu "{{placement}}"; the menus are {{placements}}',
    ru: 'Меню «{{placement}}» не существует; доступны {{placements}}',
  },
  menuUnknownCommand: {
    en: 'A menu entry names the undeclared command "{{command}}"',
    ru: 'Пункт меню ссылается на необъявленную команду «{{command}}»',
  },
  menuOrder: {
    en: 'The "order" of the menu entry for "{{command}}" is not a number, or is too large',
    ru: 'Поле «order» пункта меню «{{command}}» не является числом или слишком велико',
  },
} satisfies Messages;
