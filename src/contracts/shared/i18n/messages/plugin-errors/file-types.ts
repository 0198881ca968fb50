/*
 * Words the refusals for the file handlers and notebook types a plugin declares. Each half goes
 * from the list to the entry, then to the types or extensions the entry claims. The texts carry
 * the rules an author has to follow, such as a non-empty list, lower case or a leading point, so
 * they must change together with the checks that report them. A notebook type is named by
 * {{type}}, whereas in the handler texts {{type}} is one item of the "types" list and {{id}} names
 * the handler.
 */
import type { Messages } from '../../catalogue.ts';

/**
 * A handler's type may be an extension, a file name or a media type, but a notebook takes
 * extensions alone: `.ipynb` has the right form, `ipynb` lacks the point and `.IPYNB` is not in
 * lower case. The duplicate texts differ on purpose of meaning: a type listed twice is a repeat
 * within one handler, while "already taken" and "already claimed" leave open who holds the id or
 * the extension. "ai" has one text for all its faults, so it spells out the whole shape, with
 * `name@1` as the pattern for the schema.
 */
export const fileTypes = {
  fileHandlersArray: {
    en: '"contributes.fileHandlers" must be a list',
    ru: 'Поле «contributes.fileHandlers» должно быть списком',
  },
  fileHandlersLimit: {
    en: 'A plugin may declare at most {{max}} file handlers',
    ru: 'Число обработчиков файлов в плагине не может быть больше {{max}}',
  },
  fileHandlerId: {
    en: 'Every file handler must be an object with a valid "id"',
    ru: 'Каждый обработчик файлов должен быть объектом с допустимым «id»',
  },
  fileHandlerDuplicate: {
    en: 'The id "{{id}}" of a file handler is already taken',
    ru: 'Идентификатор обработчика файлов «{{id}}» уже занят',
  },
  fileHandlerTitle: {
    en: 'The "title" of the file handler "{{id}}" must be a text',
    ru: 'Поле «title» обработчика файлов «{{id}}» должно быть текстом',
  },
  fileHandlerTypes: {
    en: 'The file handler "{{id}}" needs a non-empty list of "types"',
    ru: 'Обработчику файлов «{{id}}» нужен непустой список «types»',
  },
  fileHandlerTypesLimit: {
    en: 'The file handler "{{id}}" may list at most {{max}} types',
    ru: 'Число типов обработчика файлов «{{id}}» не может быть больше {{max}}',
  },
  fileHandlerType: {
    en: 'The type "{{type}}" of the file handler "{{id}}" is no extension, file name or media type',
    ru: 'Тип «{{type}}» обработчика файлов «{{id}}» не является расширением, именем файла или типом содержимого',
  },
  fileHandlerTypeDuplicate: {
    en: 'The file handler "{{id}}" lists the type "{{type}}" twice',
    ru: 'В обработчике файлов «{{id}}» тип «{{type}}» указан дважды',
  },
  fileHandlerFallback: {
    en: '"fallback" of the file handler "{{id}}" must be true or false',
    ru: 'Поле «fallback» обработчика файлов «{{id}}» должно быть true или false',
  },
  fileHandlerAi: {
    en: '"ai" of the file handler "{{id}}" must have exactly the flags "selection" and "elementDiff" and a "documentSchema" such as "name@1"',
    ru: 'Поле «ai» обработчика файлов «{{id}}» должно содержать только флаги «selection» и «elementDiff» и «documentSchema» вида «name@1»',
  },

  notebooksArray: {
    en: '"contributes.notebooks" must be a list',
    ru: 'Поле «contributes.notebooks» должно быть списком',
  },
  notebooksLimit: {
    en: 'A plugin may declare at most {{max}} notebook types',
    ru: 'Число типов блокнотов в плагине не может быть больше {{max}}',
  },
  notebookShape: {
    en: 'Every entry of "contributes.notebooks" must be an object',
    ru: 'Каждый элемент «contributes.notebooks» должен быть объектом',
  },
  notebookType: { en: '"{{type}}" is not a valid notebook type', ru: 'Недопустимый тип блокнота «{{type}}»' },
  notebookDuplicate: {
    en: 'The notebook type "{{type}}" is declared twice',
    ru: 'Тип блокнота «{{type}}» объявлен дважды',
  },
  notebookExtensions: {
    en: 'The notebook type "{{type}}" needs a non-empty list of "extensions"',
    ru: 'Типу блокнота «{{type}}» нужен непустой список «extensions»',
  },
  notebookExtensionsLimit: {
    en: 'The notebook type "{{type}}" may list at most {{max}} extensions',
    ru: 'Число расширений типа блокнота «{{type}}» не может быть больше {{max}}',
  },
  notebookExtension: {
    en: 'The extension "{{extension}}" of the notebook type "{{type}}" must be in lower case and begin with a point',
    ru: 'Расширение «{{extension}}» типа блокнота «{{type}}» должно начинаться с точки и быть записано строчными буквами',
  },
  notebookExtensionDuplicate: {
    en: 'The extension "{{extension}}" of the notebook type "{{type}}" is already claimed',
    ru: 'Расширение «{{extension}}» типа блокнота «{{type}}» уже занято',
  },
} satisfies Messages;
