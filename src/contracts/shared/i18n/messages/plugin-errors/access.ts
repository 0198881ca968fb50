/*
 * Words the refusals for what a plugin manifest asks to reach: private HTTP addresses, permission
 * scopes, secrets, services, configuration targets and automations, and host services. The last
 * group covers the references between declarations, once they are looked at as a graph. Everything
 * here is constant data, and the import is of a type alone, so loading the module runs no other
 * code. Which rule failed is told by the key, and the details come in through the names in double
 * braces. Those names are the contract with the code that reports the error: they must agree in
 * both languages and with the values passed.
 */
import type { Messages } from '../../catalogue.ts';

/**
 * {{max}} stands for the largest number still accepted, whether the text says "at most", "1 to" or
 * "more than": with max 8, eight pass and the ninth is refused. Russian puts the count after words
 * such as «не может быть больше», with no noun behind it, since the noun's ending would depend on
 * the number. A valid digest is 71 characters long, 7 for "sha256:" and 64 for the digits. In the
 * graph texts {{id}} is the declaration that refers and {{reference}} the one it names; if A names
 * B and B names A, the cycle text applies.
 */
export const access = {
  manifestProcessIsolation: {
    en: '"processIsolation" can only be "dedicated"',
    ru: 'Поле «processIsolation» может быть только «dedicated»',
  },
  manifestPrivateHttp: {
    en: '"privateHttp" must be a short list of objects with "protocol", "hostname" and "port"',
    ru: 'Поле «privateHttp» должно быть коротким списком объектов с полями «protocol», «hostname» и «port»',
  },
  manifestPrivateHttpRequiresCapability: {
    en: '"privateHttp" needs the capability "http"',
    ru: 'Для «privateHttp» нужно разрешение «http»',
  },
  manifestPrivateHttpDuplicate: {
    en: '"privateHttp" lists {{target}} twice',
    ru: 'В «privateHttp» адрес {{target}} указан дважды',
  },
  manifestPermissionScopes: {
    en: '"permissionScopes" is invalid: {{field}}',
    ru: 'Поле «permissionScopes» заполнено неверно: {{field}}',
  },
  manifestPermissionScopeUnsupported: {
    en: '"permissionScopes.{{key}}" is not supported',
    ru: 'Поле «permissionScopes.{{key}}» не поддерживается',
  },
  manifestHttpOriginScope: {
    en: 'The HTTP scope "{{id}}" is invalid: {{field}}',
    ru: 'Область HTTP «{{id}}» объявлена неверно: {{field}}',
  },
  manifestSecretSlots: {
    en: '"secretSlots" must be a list of 1 to {{max}} slots',
    ru: 'Поле «secretSlots» должно быть списком слотов длиной от 1 до {{max}}',
  },
  manifestSecretSlot: {
    en: 'The secret slot "{{id}}" is invalid: {{field}}',
    ru: 'Слот секрета «{{id}}» объявлен неверно: {{field}}',
  },
  manifestSecretSlotsComposition: {
    en: 'Together the "secretSlots" ask for more than {{coordinates}} secrets and more than {{bytes}} bytes',
    ru: 'Слоты в «secretSlots» вместе превышают и число секретов ({{coordinates}}), и их объём в байтах ({{bytes}})',
  },

  servicesObject: { en: '"services" must be an object', ru: 'Поле «services» должно быть объектом' },
  servicesArray: { en: '"{{list}}" must be a list', ru: 'Поле «{{list}}» должно быть списком' },
  servicesLimit: {
    en: '"{{list}}" may name at most {{max}} services',
    ru: 'Число служб в «{{list}}» не может быть больше {{max}}',
  },
  serviceField: {
    en: 'The service "{{name}}" in "{{list}}" has an invalid or unknown field: {{field}}',
    ru: 'У службы «{{name}}» в «{{list}}» неверное или неизвестное поле: {{field}}',
  },
  serviceDuplicate: {
    en: 'The service "{{name}}" stands twice in "{{list}}"',
    ru: 'Служба «{{name}}» указана в «{{list}}» дважды',
  },

  dependenciesObject: { en: '"dependencies" must be an object', ru: 'Поле «dependencies» должно быть объектом' },
  configTargets: {
    en: '"dependencies.configTargets" must be a list',
    ru: 'Поле «dependencies.configTargets» должно быть списком',
  },
  configTargetsLimit: {
    en: 'A plugin may declare at most {{max}} configuration targets',
    ru: 'Число целей настройки в плагине не может быть больше {{max}}',
  },
  configTarget: {
    en: 'The configuration target "{{id}}" must have exactly a valid "id", "catalog", "contractDigest", "operations" and "required"',
    ru: 'У цели настройки «{{id}}» должны быть только допустимый «id», «catalog», «contractDigest», «operations» и «required»',
  },
  configTargetCatalog: {
    en: '"catalog" of the configuration target "{{id}}" is not the name of a catalogue entry',
    ru: 'Поле «catalog» цели настройки «{{id}}» не является именем записи каталога',
  },
  configTargetDigest: {
    en: '"contractDigest" of the configuration target "{{id}}" must be "sha256:" and 64 hexadecimal digits',
    ru: 'Поле «contractDigest» цели настройки «{{id}}» должно состоять из «sha256:» и 64 шестнадцатеричных цифр',
  },
  configTargetRequired: {
    en: '"required" of the configuration target "{{id}}" must be true or false',
    ru: 'Поле «required» цели настройки «{{id}}» должно быть true или false',
  },
  configTargetDuplicate: {
    en: 'The configuration target "{{id}}" is declared twice',
    ru: 'Цель настройки «{{id}}» объявлена дважды',
  },
  configTargetOperations: {
    en: '"operations" of the configuration target "{{id}}" must be a list of at most {{max}}',
    ru: 'Поле «operations» цели настройки «{{id}}» должно быть списком длиной не более {{max}}',
  },
  configTargetOperation: {
    en: 'The operation "{{operation}}" of the configuration target "{{id}}" is invalid or listed twice',
    ru: 'Операция «{{operation}}» цели настройки «{{id}}» недопустима или указана дважды',
  },
  configAutomations: {
    en: '"dependencies.configAutomations" must be a list',
    ru: 'Поле «dependencies.configAutomations» должно быть списком',
  },
  configAutomationsLimit: {
    en: 'A plugin may declare at most {{max}} configuration automations',
    ru: 'Число автоматизаций настройки в плагине не может быть больше {{max}}',
  },
  configAutomation: {
    en: 'The configuration automation "{{id}}" must have exactly a valid "id", "catalog", "contractDigest", "targetIds" and "required"',
    ru: 'У автоматизации настройки «{{id}}» должны быть только допустимый «id», «catalog», «contractDigest», «targetIds» и «required»',
  },
  configAutomationCatalog: {
    en: '"catalog" of the configuration automation "{{id}}" is not the name of a catalogue entry',
    ru: 'Поле «catalog» автоматизации настройки «{{id}}» не является именем записи каталога',
  },
  configAutomationDigest: {
    en: '"contractDigest" of the configuration automation "{{id}}" must be "sha256:" and 64 hexadecimal digits',
    ru: 'Поле «contractDigest» автоматизации настройки «{{id}}» должно состоять из «sha256:» и 64 шестнадцатеричных цифр',
  },
  configAutomationRequired: {
    en: '"required" of the configuration automation "{{id}}" must be true or false',
    ru: 'Поле «required» автоматизации настройки «{{id}}» должно быть true или false',
  },
  configAutomationDuplicate: {
    en: 'The id "{{id}}" of a configuration automation is already taken',
    ru: 'Идентификатор автоматизации настройки «{{id}}» уже занят',
  },
  configAutomationTargets: {
    en: '"targetIds" of the configuration automation "{{id}}" must be a list of 1 to {{max}}',
    ru: 'Поле «targetIds» автоматизации настройки «{{id}}» должно быть списком длиной от 1 до {{max}}',
  },
  configAutomationTargetDuplicate: {
    en: 'The configuration automation "{{id}}" lists the target "{{targetId}}" twice',
    ru: 'В автоматизации настройки «{{id}}» цель «{{targetId}}» указана дважды',
  },
  configAutomationTargetUnknown: {
    en: 'The configuration automation "{{id}}" names an undeclared target "{{targetId}}"',
    ru: 'Автоматизация настройки «{{id}}» ссылается на необъявленную цель «{{targetId}}»',
  },
  hostServices: {
    en: '"dependencies.hostServices" must be a list',
    ru: 'Поле «dependencies.hostServices» должно быть списком',
  },
  hostServicesLimit: {
    en: 'A plugin may declare at most {{max}} host services',
    ru: 'Число служб приложения в плагине не может быть больше {{max}}',
  },
  hostServiceField: {
    en: 'The host service "{{id}}" has an invalid or unknown field: {{field}}',
    ru: 'У службы приложения «{{id}}» неверное или неизвестное поле: {{field}}',
  },
  hostServiceCapability: {
    en: 'The host service "{{id}}" needs the capability "{{capability}}"',
    ru: 'Для службы приложения «{{id}}» нужно разрешение «{{capability}}»',
  },
  hostServiceDuplicate: {
    en: 'The host service "{{id}}" is declared twice',
    ru: 'Служба приложения «{{id}}» объявлена дважды',
  },
  manifestGraphNodeLimit: {
    en: 'More than {{max}} declarations of the manifest refer to each other',
    ru: 'Число связанных объявлений в манифесте больше {{max}}',
  },
  manifestGraphEdgeLimit: {
    en: 'The declarations of the manifest hold more than {{max}} references',
    ru: 'Число ссылок между объявлениями манифеста больше {{max}}',
  },
  manifestGraphDangling: {
    en: '"{{slot}}" of "{{id}}" names "{{reference}}", which is not declared',
    ru: 'Поле «{{slot}}» объявления «{{id}}» ссылается на необъявленное «{{reference}}»',
  },
  manifestGraphKind: {
    en: '"{{slot}}" of "{{id}}" must name a {{expected}}, but "{{reference}}" is a {{actual}}',
    ru: 'Поле «{{slot}}» объявления «{{id}}» должно ссылаться на {{expected}}, но «{{reference}}» — это {{actual}}',
  },
  manifestGraphRole: {
    en: '"{{reference}}" is used both as a {{expected}} and as a {{actual}}',
    ru: '«{{reference}}» используется и как {{expected}}, и как {{actual}}',
  },
  manifestGraphFanOut: {
    en: '"{{id}}" refers to more than {{max}} declarations',
    ru: 'Число ссылок в объявлении «{{id}}» больше {{max}}',
  },
  manifestGraphCycle: {
    en: '"{{id}}" refers to itself through other declarations',
    ru: 'Объявление «{{id}}» через другие ссылается само на себя',
  },
} satisfies Messages;
