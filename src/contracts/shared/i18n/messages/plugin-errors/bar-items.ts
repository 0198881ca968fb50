/*
 * Words the refusals for the items a plugin puts into the status bar and the title bar. Both
 * halves run alike, from the list as a whole to the single item and then to the command it names.
 * An item is named by its {{id}} as soon as it has a usable one; the texts for a bad id can only
 * speak of every item. Both lists must be non-empty, so a plugin without such items has to leave
 * the field out instead of giving an empty list.
 */
import type { Messages } from '../../catalogue.ts';

/**
 * The two bars differ in what an item must have, so their texts can't be swapped. A status bar
 * item needs a "text", and its "title" is only held to being a text; for a title bar item it is
 * the other way round. {{known}} is filled with the accepted values, which keeps them out of the
 * translations when a value is added. Both ends of the monogram's range are allowed: with max 2,
 * "A" and "AB" pass, while an empty one and "ABC" do not.
 */
export const barItems = {
  statusBarArray: {
    en: '"contributes.statusBar" must be a non-empty list',
    ru: 'Поле «contributes.statusBar» должно быть непустым списком',
  },
  statusBarLimit: {
    en: 'A plugin may declare at most {{max}} status bar items',
    ru: 'Число элементов строки состояния в плагине не может быть больше {{max}}',
  },
  statusBarId: {
    en: 'Every status bar item must be an object with a valid "id"',
    ru: 'Каждый элемент строки состояния должен быть объектом с допустимым «id»',
  },
  statusBarDuplicate: {
    en: 'The status bar item "{{id}}" is declared twice',
    ru: 'Элемент строки состояния «{{id}}» объявлен дважды',
  },
  statusBarText: {
    en: 'The status bar item "{{id}}" needs a "text"',
    ru: 'Элементу строки состояния «{{id}}» нужен текст «text»',
  },
  statusBarTitle: {
    en: 'The "title" of the status bar item "{{id}}" must be a text',
    ru: 'Поле «title» элемента строки состояния «{{id}}» должно быть текстом',
  },
  statusBarUnknownCommand: {
    en: 'The status bar item "{{id}}" names the undeclared command "{{command}}"',
    ru: 'Элемент строки состояния «{{id}}» ссылается на необъявленную команду «{{command}}»',
  },

  titleBarArray: {
    en: '"contributes.titleBar" must be a non-empty list',
    ru: 'Поле «contributes.titleBar» должно быть непустым списком',
  },
  titleBarLimit: {
    en: 'A plugin may declare at most {{max}} title bar items',
    ru: 'Число элементов заголовка окна в плагине не может быть больше {{max}}',
  },
  titleBarId: {
    en: 'Every title bar item must be an object with a valid "id"',
    ru: 'Каждый элемент заголовка окна должен быть объектом с допустимым «id»',
  },
  titleBarField: {
    en: 'The title bar item "{{id}}" has an unknown field: {{field}}',
    ru: 'В элементе заголовка окна «{{id}}» неизвестное поле: {{field}}',
  },
  titleBarDuplicate: {
    en: 'The title bar item "{{id}}" is declared twice',
    ru: 'Элемент заголовка окна «{{id}}» объявлен дважды',
  },
  titleBarTitle: {
    en: 'The title bar item "{{id}}" needs a "title"',
    ru: 'Элементу заголовка окна «{{id}}» нужна подсказка «title»',
  },
  titleBarText: {
    en: 'The "text" of the title bar item "{{id}}" must be a text',
    ru: 'Поле «text» элемента заголовка окна «{{id}}» должно быть текстом',
  },
  titleBarAlign: {
    en: '"align" of the title bar item "{{id}}" must be one of {{known}}',
    ru: 'Поле «align» элемента заголовка окна «{{id}}» должно быть одним из: {{known}}',
  },
  titleBarSize: {
    en: '"size" of the title bar item "{{id}}" must be one of {{known}}',
    ru: 'Поле «size» элемента заголовка окна «{{id}}» должно быть одним из: {{known}}',
  },
  titleBarVariant: {
    en: '"variant" of the title bar item "{{id}}" must be one of {{known}}',
    ru: 'Поле «variant» элемента заголовка окна «{{id}}» должно быть одним из: {{known}}',
  },
  titleBarMonogram: {
    en: 'The "monogram" of the title bar item "{{id}}" must be 1 to {{max}} characters',
    ru: 'Длина поля «monogram» элемента заголовка окна «{{id}}» должна быть от 1 до {{max}}',
  },
  titleBarIcon: {
    en: 'The "icon" of the title bar item "{{id}}" must be the name of an icon',
    ru: 'Поле «icon» элемента заголовка окна «{{id}}» должно быть именем значка',
  },
  titleBarUnknownCommand: {
    en: 'The title bar item "{{id}}" names the undeclared command "{{command}}"',
    ru: 'Элемент заголовка окна «{{id}}» ссылается на необъявленную команду «{{command}}»',
  },
} satisfies Messages;
