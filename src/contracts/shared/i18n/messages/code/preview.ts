/*
 * Texts for drawing a document as a preview, in English and Russian. One group covers rules that
 * plugins offer for parts of a document, another the parts of an API description, and the rest
 * covers slow, failed or shortened drawing. Some entries are sentence frames with a {{reason}}
 * slot, and others are fragments worded to complete such a frame.
 */
import type { Messages } from '../../catalogue.ts';

/**
 * transformUnavailable and transformRemedy end in {{reason}} without a full stop, while
 * transformChanged, transformUnbound, transformNoAccess, transformNotStarted and transformNotHere
 * begin in lower case and bring the full stop along. With transformUnbound the remedy ends “…, but
 * it has not been chosen yet.” A new reason has to keep that form and read well after both a colon
 * and “but”. In Russian these fragments say “оно” and “его” because they refer back to the neuter
 * “правило”. The Russian apiDeprecated is feminine, so it agrees with “операция” or “схема” but
 * not with “параметр”.
 */
export const preview = {
  transformOffer: {
    en: 'The plugin “{{plugin}}” can draw parts of this document with its rule “{{rule}}”.',
    ru: 'Плагин «{{plugin}}» может отобразить части этого документа по своему правилу «{{rule}}».',
  },
  transformUnavailable: {
    en: 'The rule “{{rule}}” of “{{plugin}}” is not applied: {{reason}}',
    ru: 'Правило «{{rule}}» плагина «{{plugin}}» не применяется: {{reason}}',
  },
  transformRemedy: {
    en: 'This part needs the rule “{{rule}}” of “{{plugin}}”, but {{reason}}',
    ru: 'Этой части нужно правило «{{rule}}» плагина «{{plugin}}», но {{reason}}',
  },
  transformChoose: { en: 'Use this rule', ru: 'Использовать это правило' },
  transformEnable: { en: 'Enable for this project', ru: 'Включить для проекта' },
  transformDismiss: { en: 'Not now', ru: 'Не сейчас' },
  transformChanged: { en: 'it has changed since it was chosen.', ru: 'оно изменилось с тех пор, как было выбрано.' },
  transformUnbound: { en: 'it has not been chosen yet.', ru: 'оно ещё не выбрано.' },
  transformNoAccess: { en: 'its plugin may not read this document.', ru: 'его плагину нельзя читать этот документ.' },
  transformNotStarted: { en: 'its plugin did not start in time.', ru: 'его плагин не запустился вовремя.' },
  transformNotHere: { en: 'it is not meant for this document.', ru: 'оно не предназначено для этого документа.' },
  apiOperations: { en: 'operations: {{count}}', ru: 'операций: {{count}}' },
  apiNoOperations: { en: 'This description has no operations.', ru: 'В этом описании нет операций.' },
  apiUntagged: { en: 'Without a tag', ru: 'Без тега' },
  apiSchemas: { en: 'Schemas', ru: 'Схемы' },
  apiDeprecated: { en: 'deprecated', ru: 'устарела' },
  apiBody: { en: 'Request body', ru: 'Тело запроса' },
  apiRequired: { en: 'required', ru: 'обязательно' },
  apiParameters: { en: 'Parameters', ru: 'Параметры' },
  apiResponses: { en: 'Responses', ru: 'Ответы' },
  apiUnreadable: {
    en: 'The text can’t be read as an API description now. Check its syntax and its “openapi” or “swagger” version.',
    ru: 'Сейчас текст не читается как описание API. Проверьте синтаксис и версию в «openapi» или «swagger».',
  },
  tookTooLong: {
    en: 'This document took too long to draw.',
    ru: 'Отображение документа заняло слишком много времени.',
  },
  failed: {
    en: 'This document could not be drawn: {{reason}}',
    ru: 'Не удалось отобразить документ: {{reason}}',
  },
  cut: {
    en: 'This document is very large. The preview shows its beginning.',
    ru: 'Документ очень большой. Показано его начало.',
  },
  retry: { en: 'Try again', ru: 'Повторить' },
  code: { en: 'Code', ru: 'Код' },
  table: { en: 'Table', ru: 'Таблица' },
  formula: { en: 'Formula', ru: 'Формула' },
  imageFailed: { en: 'The image could not be loaded.', ru: 'Не удалось загрузить изображение.' },
  imageNotAnImage: {
    en: 'The address leads to something else than an image: {{type}}',
    ru: 'По этому адресу не изображение, а {{type}}',
  },
} satisfies Messages;
