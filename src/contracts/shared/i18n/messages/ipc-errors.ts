import type { Messages } from '../catalogue.ts';

/** Why the host refused a request, for the person who made it. */
export const ipcErrors = {
  secretKeyInvalid: {
    en: 'The name of a secret must have 1 to {{max}} characters and none that is invisible',
    ru: 'Имя секрета должно содержать от 1 до {{max}} символов и ни одного невидимого',
  },
  secretValueTooLarge: {
    en: 'A secret may hold at most {{max}} characters',
    ru: 'Секрет может содержать не более {{max}} символов',
  },
  secretStoreFull: {
    en: 'The secrets store is full: it holds at most {{max}} secrets',
    ru: 'Хранилище секретов заполнено: в нём помещается не более {{max}} секретов',
  },
  secretsFileUnreadable: {
    en: 'The secrets file {{file}} cannot be read, so nothing was saved into it. Repair it or move it away',
    ru: 'Файл секретов {{file}} не читается, поэтому в него ничего не записано. Исправьте его или уберите',
  },
  secretLocked: {
    en: 'The stored secret cannot be opened now. Unlock the system keyring and try again',
    ru: 'Сохранённый секрет сейчас нельзя открыть. Разблокируйте системное хранилище ключей и повторите',
  },
  encryptionUnavailable: {
    en: 'Secrets cannot be encrypted now, so nothing was saved',
    ru: 'Сейчас секреты нельзя зашифровать, поэтому ничего не сохранено',
  },
  capabilityDenied: {
    en: 'The plugin {{plugin}} does not have the permission “{{capability}}”',
    ru: 'У плагина {{plugin}} нет разрешения «{{capability}}»',
  },
  execStdinTooLarge: {
    en: 'The input of a command may be at most {{max}} bytes',
    ru: 'Ввод команды не может быть больше {{max}} байт',
  },
  terminalLocationUnavailable: {
    en: 'The terminal’s folder is not available ({{code}})',
    ru: 'Папка терминала недоступна ({{code}})',
  },
  pluginPrincipalDenied: {
    en: 'This plugin may not do that',
    ru: 'Этому плагину это не разрешено',
  },
  httpOnlyAddresses: {
    en: 'A request needs an address that begins with http:// or https://',
    ru: 'Для запроса нужен адрес, который начинается с http:// или https://',
  },
  httpBlockedHost: {
    en: 'Plugins never reach {{host}}',
    ru: 'Плагинам никогда не доступен адрес {{host}}',
  },
  httpPrivateNetworkDenied: {
    en: '{{host}} lies on this computer or in a private network, and the plugin may not reach it there',
    ru: '{{host}} находится на этом компьютере или в частной сети, и плагину он там не доступен',
  },
  httpTooManyRedirects: {
    en: 'The server redirected the request more than {{max}} times',
    ru: 'Сервер перенаправил запрос больше {{max}} раз',
  },
  httpRedirectBodyDenied: {
    en: 'The server redirected the request to {{host}}, which must not get what was sent',
    ru: 'Сервер перенаправил запрос на {{host}}, а туда отправленное попасть не должно',
  },
  httpBodyTooLarge: {
    en: 'The body of a request may be at most {{max}} bytes',
    ru: 'Тело запроса не может быть больше {{max}} байт',
  },
  httpTimedOut: {
    en: 'The server did not answer within {{seconds}} s',
    ru: 'Сервер не ответил за {{seconds}} с',
  },
  httpCancelled: { en: 'The request was cancelled', ru: 'Запрос отменён' },
  requestIdInUse: {
    en: 'A request with the id {{id}} is still running',
    ru: 'Запрос с идентификатором {{id}} ещё выполняется',
  },
  settingsUnreadable: {
    en: 'The settings were not stored: {{file}} can’t be read',
    ru: 'Настройки не сохранены: {{file}} не читается',
  },
  settingsNewer: {
    en: 'The settings were not stored: a newer version wrote {{file}}',
    ru: 'Настройки не сохранены: {{file}} записан более новой версией',
  },
  folderNotAuthorized: {
    en: 'The folder {{path}} was not chosen by you and can not be opened',
    ru: 'Папка {{path}} не была выбрана вами, её нельзя открыть',
  },
  packageUnknown: { en: 'There is no library package {{id}}', ru: 'Пакета библиотек {{id}} нет' },
  packageBuiltinOnly: {
    en: 'Only the plugins that come with Vorn may install library packages',
    ru: 'Устанавливать пакеты библиотек могут только плагины, входящие в Vorn',
  },
  pathNotAllowed: {
    en: 'This window may not use {{path}}. Open its folder first',
    ru: 'Этому окну нельзя использовать {{path}}. Сначала откройте его папку',
  },
  fileTooLarge: {
    en: 'The file is too large: at most {{max}} MB can be opened or saved',
    ru: 'Файл слишком большой: открыть или сохранить можно не более {{max}} МБ',
  },
  fileChanged: {
    en: '{{path}} has changed on disk meanwhile',
    ru: 'Файл {{path}} тем временем изменился на диске',
  },
  fileMissing: {
    en: '{{path}} does not exist any more',
    ru: '{{path}} больше не существует',
  },
  fileNameUndecoded: {
    en: 'The name of {{path}} is not written in UTF-8. Rename it, then it can be used',
    ru: 'Имя {{path}} записано не в UTF-8. Переименуйте его, тогда с ним можно будет работать',
  },
  fileForbidden: {
    en: 'The system does not let you use {{path}}. Check the permissions of the file and of its folder',
    ru: 'Система не даёт доступа к {{path}}. Проверьте права на файл и на его папку',
  },
  fileOnReadOnlyDisk: {
    en: '{{path}} lies on a disk that can only be read',
    ru: '{{path}} находится на диске, доступном только для чтения',
  },
  diskFull: {
    en: 'The disk is full, so {{path}} was not written. Free some space and try again',
    ru: 'Диск заполнен, поэтому {{path}} не записан. Освободите место и повторите',
  },
  fileBusy: {
    en: 'Another program is using {{path}}. Close it and try again',
    ru: 'Файл {{path}} занят другой программой. Закройте её и повторите',
  },
  fileNameTooLong: {
    en: 'The name is too long: {{path}}',
    ru: 'Слишком длинное имя: {{path}}',
  },
  notAFile: {
    en: '{{path}} is no ordinary file',
    ru: '{{path}} не является обычным файлом',
  },
  notAFolder: {
    en: 'There is no folder at {{path}}',
    ru: 'По пути {{path}} нет папки',
  },
  fileExists: {
    en: '{{path}} exists already, so nothing was written over it',
    ru: 'Путь {{path}} уже занят, поэтому там ничего не перезаписано',
  },
  projectFolder: {
    en: '{{path}} is open as a project and stays where it is',
    ru: 'Папка {{path}} открыта как проект и остаётся на месте',
  },
  folderNotEmpty: {
    en: 'The folder {{path}} is not empty, so it was not deleted',
    ru: 'Папка {{path}} не пуста, поэтому она не удалена',
  },
  removedEntryGone: {
    en: 'There is no copy any more. Look in the trash.',
    ru: 'Копии больше нет. Проверьте корзину.',
  },
  textNotEncodable: {
    en: 'The encoding {{encoding}} has no “{{character}}”. Save with another encoding, or agree to replace such characters with “?”',
    ru: 'В кодировке {{encoding}} нет знака «{{character}}». Сохраните в другой кодировке или согласитесь заменить такие знаки на «?»',
  },
  copyIntoItself: {
    en: 'A folder can’t be copied into itself: {{path}}',
    ru: 'Папку нельзя скопировать в неё саму: {{path}}',
  },
} satisfies Messages;
