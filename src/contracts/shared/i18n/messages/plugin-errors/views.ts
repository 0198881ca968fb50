/*
 * Holds the refusals, in both languages, for what a plugin declares under "contributes.views" and
 * "contributes.sidePanels", along with texts on prewarming a panel and on unknown icons. For both
 * lists the texts go from the shape of the list, through its limit, to the id and title of a
 * single entry. The object is spread into `pluginErrors`, so a key has to be unique among all the
 * families there.
 */
import type { Messages } from '../../catalogue.ts';

/**
 * `viewId` and `sidePanelId` take no values, because the entry they refuse may have no usable id
 * to name. Allowed values such as "tab", "panel" and "dialog" are spelled out in both languages,
 * so a new surface means editing both texts. `viewMaxInstances` has its lower bound of 1 in the
 * text as well: 1 fits it, 0 and 1.5 do not. `sidePanelDuplicate` says that the id is taken, not
 * that it is declared twice, so it doesn't tell what holds the id.
 */
export const views = {
  viewsArray: { en: '"contributes.views" must be a list', ru: 'Поле «contributes.views» должно быть списком' },
  viewsLimit: {
    en: 'A plugin may declare at most {{max}} views',
    ru: 'Число представлений в плагине не может быть больше {{max}}',
  },
  viewId: {
    en: 'Every view must be an object with a valid "id"',
    ru: 'Каждое представление должно быть объектом с допустимым «id»',
  },
  viewDuplicate: { en: 'The view "{{id}}" is declared twice', ru: 'Представление «{{id}}» объявлено дважды' },
  viewTitle: { en: 'The view "{{id}}" needs a "title"', ru: 'Представлению «{{id}}» нужен заголовок «title»' },
  viewSurface: {
    en: 'The "surface" of the view "{{id}}" must be "tab", "panel" or "dialog"',
    ru: 'Поле «surface» представления «{{id}}» должно быть «tab», «panel» или «dialog»',
  },
  viewInstances: {
    en: '"instances" of the view "{{id}}" must be "single" or "multiple"',
    ru: 'Поле «instances» представления «{{id}}» должно быть «single» или «multiple»',
  },
  viewSurfaceField: {
    en: 'The view "{{id}}" may have "{{field}}" only on the surface "{{surface}}"',
    ru: 'Поле «{{field}}» представления «{{id}}» допустимо только при «surface», равном «{{surface}}»',
  },
  viewMaxInstances: {
    en: '"maxInstances" of the view "{{id}}" must be a whole number from 1',
    ru: 'Поле «maxInstances» представления «{{id}}» должно быть целым числом не меньше 1',
  },
  viewDocumentSlots: {
    en: 'The document slots of the view "{{id}}" are invalid: {{reason}}',
    ru: 'Слоты документов представления «{{id}}» объявлены неверно: {{reason}}',
  },
  viewStateSchema: {
    en: 'The view "{{id}}" declares an invalid schema: {{reason}}',
    ru: 'Схема представления «{{id}}» объявлена неверно: {{reason}}',
  },

  sidePanelsArray: {
    en: '"contributes.sidePanels" must be a list',
    ru: 'Поле «contributes.sidePanels» должно быть списком',
  },
  sidePanelsLimit: {
    en: 'A plugin may declare at most {{max}} side panels',
    ru: 'Число боковых панелей в плагине не может быть больше {{max}}',
  },
  sidePanelId: {
    en: 'Every side panel must be an object with a valid "id"',
    ru: 'Каждая боковая панель должна быть объектом с допустимым «id»',
  },
  sidePanelDuplicate: {
    en: 'The id "{{id}}" of a side panel is already taken',
    ru: 'Идентификатор боковой панели «{{id}}» уже занят',
  },
  sidePanelTitle: {
    en: 'The side panel "{{id}}" needs a "title"',
    ru: 'Боковой панели «{{id}}» нужен заголовок «title»',
  },
  panelPrewarm: {
    en: '"prewarm" of the panel "{{id}}" must be true or false',
    ru: 'Поле «prewarm» панели «{{id}}» должно быть true или false',
  },
  iconNotInCatalogue: {
    en: 'The icon "{{icon}}" is not in the icon catalogue',
    ru: 'Значка «{{icon}}» нет в каталоге значков',
  },
} satisfies Messages;
