import type { Messages } from '../../catalogue.ts';

/** Of the group "plugins". */
export const pluginPermissions = {
  permissionsTitle: { en: 'Permissions', ru: 'Разрешения' },
  requiredPermissions: {
    en: '{{name}} needs these permissions to work',
    ru: 'Для работы плагину {{name}} нужны эти разрешения',
  },
  optionalPermission: {
    en: '{{name}} also asks for “{{capability}}”. It works without it.',
    ru: 'Плагин {{name}} также просит «{{capability}}». Он работает и без этого.',
  },
  grantPermission: {
    en: 'Allow {{name}} to use “{{capability}}”?',
    ru: 'Разрешить плагину {{name}} «{{capability}}»?',
  },
  permissionAllow: { en: 'Allow', ru: 'Разрешить' },
  permissionDeny: { en: 'Deny', ru: 'Запретить' },
  permissionUnsaved: { en: 'Your decision is not saved', ru: 'Ваше решение не сохранено' },
  permissionUnsavedDetail: {
    en: 'It holds until Vorn is closed. The file plugin-consent.json in your profile can’t be written or comes from a newer version.',
    ru: 'Оно действует, пока Vorn открыт. Файл plugin-consent.json в вашем профиле не записывается или создан более новой версией.',
  },
  disclosurePrivateHttp: {
    en: 'It reaches this computer or its network at: {{list}}',
    ru: 'Он обращается к этому компьютеру или его сети: {{list}}',
  },
  disclosureNativeOperations: { en: 'It runs programs: {{list}}', ru: 'Он запускает программы: {{list}}' },
  disclosureNativeProfiles: {
    en: 'Its programs run under the profiles: {{list}}',
    ru: 'Его программы работают с профилями: {{list}}',
  },
  disclosureRevocable: {
    en: 'You can take any permission back on the plugin’s card.',
    ru: 'Любое разрешение можно отозвать на карточке плагина.',
  },
} satisfies Messages;

/** Of the group "dialogs": what the host asks on a plugin's behalf. */
export const pluginQuestions = {
  agentTaskAccessTitle: { en: 'Shared AI tasks', ru: 'Общие задачи ИИ' },
  agentTaskAccessMessage: {
    en: 'Let {{plugin}} use the AI tasks that other plugins share?',
    ru: 'Разрешить плагину {{plugin}} работать с задачами ИИ, которыми делятся другие плагины?',
  },
  agentTaskAccessDetail: { en: 'It asks for: {{operations}}.', ru: 'Он просит: {{operations}}.' },
  agentTaskAccessAllow: { en: 'Allow', ru: 'Разрешить' },
  agentTaskAccessGrantedMessage: {
    en: '{{plugin}} may use the AI tasks that other plugins share',
    ru: 'Плагину {{plugin}} разрешено работать с задачами ИИ, которыми делятся другие плагины',
  },
  agentTaskAccessGrantedDetail: { en: 'It is allowed: {{operations}}.', ru: 'Ему разрешено: {{operations}}.' },
  agentTaskAccessKeep: { en: 'Keep', ru: 'Оставить' },
  agentTaskAccessRevoke: { en: 'Take back', ru: 'Отозвать' },
  agentTaskShareTitle: { en: 'Share an AI task', ru: 'Поделиться задачей ИИ' },
  agentTaskShareMessage: {
    en: '{{plugin}} wants to share the task “{{task}}”',
    ru: 'Плагин {{plugin}} хочет поделиться задачей «{{task}}»',
  },
  agentTaskShareSharedMessage: {
    en: '{{plugin}} shares the task “{{task}}”: {{role}}',
    ru: 'Плагин {{plugin}} делится задачей «{{task}}»: {{role}}',
  },
  agentTaskShareDetail: {
    en: 'Only plugins that you let use shared tasks will see it. It stays a task of {{plugin}}.',
    ru: 'Её увидят только плагины, которым вы разрешили общие задачи. Она остаётся задачей плагина {{plugin}}.',
  },
  agentTaskShareKeep: { en: 'Keep: {{role}}', ru: 'Оставить: {{role}}' },
  agentTaskShareStop: { en: 'Stop sharing', ru: 'Больше не делиться' },
  agentTaskRoleViewer: { en: 'View only', ru: 'Только просмотр' },
  agentTaskRoleOperator: { en: 'View and control', ru: 'Просмотр и управление' },
  secretImportTitle: { en: 'Import a secret', ru: 'Импорт секрета' },
  secretImportMessage: {
    en: 'Store “{{file}}” as “{{slot}}” of {{plugin}}?',
    ru: 'Сохранить «{{file}}» как «{{slot}}» плагина {{plugin}}?',
  },
  secretImportDetail: {
    en: 'Its content ({{bytes}} B) is copied among your secrets. The plugin can use it, but not read it.',
    ru: 'Содержимое ({{bytes}} Б) будет скопировано в ваши секреты. Плагин сможет им пользоваться, но не прочитать.',
  },
  secretImportConfirm: { en: 'Import', ru: 'Импортировать' },
  foreignCredentialTitle: { en: 'Authorize external credential', ru: 'Доступ к учётным данным другого приложения' },
  foreignCredentialChangedTitle: {
    en: 'Review changed external credential access',
    ru: 'Доступ к учётным данным другого приложения изменился',
  },
  foreignCredentialMessage: { en: 'Allow {{plugin}} to {{purpose}}?', ru: 'Разрешить плагину {{plugin}} {{purpose}}?' },
  foreignCredentialDetail: {
    en: 'Source: {{source}} and {{extraSource}}. Sink: {{sink}}; {{disclosure}}. Operations: {{operations}}. Package: {{digest}}. Credentials stay in Vorn MAIN and are never sent to the plugin.',
    ru: 'Источник: {{source}} и {{extraSource}}. Получатель: {{sink}}; {{disclosure}}. Операции: {{operations}}. Пакет: {{digest}}. Учётные данные остаются в основном процессе Vorn и не передаются плагину.',
  },
  originGrantTitle: { en: 'Network access', ru: 'Доступ к сети' },
  originGrantMessage: {
    en: 'Let {{plugin}} reach {{origin}}?',
    ru: 'Разрешить плагину {{plugin}} обращаться к {{origin}}?',
  },
  originGrantDetail: {
    en: 'It can then send data to {{origin}}, its secrets included.',
    ru: 'Он сможет отправлять на {{origin}} данные, в том числе свои секреты.',
  },
  originGrantConfirm: { en: 'Allow', ru: 'Разрешить' },
  removePluginExportSecrets: { en: 'Export the plugin’s secrets', ru: 'Экспорт секретов плагина' },
  removePluginExportBuffers: { en: 'Export the plugin’s unsaved texts', ru: 'Экспорт несохранённых текстов плагина' },
} satisfies Messages;
