import type { Messages } from '../catalogue.ts';

export const dialogs = {
  cancel: { en: 'Cancel', ru: 'Отмена' },
  continue: { en: 'Continue', ru: 'Продолжить' },
  save: { en: 'Save', ru: 'Сохранить' },
  dontSave: { en: "Don't save", ru: 'Не сохранять' },
  filter: { en: 'Filter', ru: 'Фильтр' },
  filterEmpty: { en: 'Nothing matches', ru: 'Ничего не найдено' },
  pickOther: { en: 'Other', ru: 'Другое' },
  choose: { en: 'Choose', ru: 'Выбрать' },
  back: { en: 'Back', ru: 'Назад' },
  fromPlugin: { en: 'Asked by the plugin {{plugin}}', ru: 'Запрос плагина {{plugin}}' },
} satisfies Messages;
