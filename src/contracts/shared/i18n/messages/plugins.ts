/*
 * Gathers the general texts about plugins: the permission questions merged in from another module,
 * where a setting's value comes from, and failures of commands, activation and panels.
 */
import type { Messages } from '../catalogue.ts';
import { pluginPermissions } from './plugin-consent.ts';

/**
 * The spread stands first, so a key written below it replaces a permission text of the same name
 * without an error. `settingFrom` is nested, with one sentence per source.
 */
export const plugins = {
  ...pluginPermissions,
  title: { en: 'Plugins', ru: 'Плагины' },
  settingFrom: {
    machine: { en: 'This value comes from your own settings', ru: 'Значение взято из ваших личных настроек' },
    repository: { en: 'This value comes from the repository', ru: 'Значение взято из репозитория' },
    project: { en: 'This value comes from the project’s settings', ru: 'Значение взято из настроек проекта' },
  },
  commandFailed: { en: 'The command {{id}} failed: {{error}}', ru: 'Сбой команды {{id}}: {{error}}' },
  activationFailed: { en: 'The plugin {{id}} did not start: {{error}}', ru: 'Плагин {{id}} не запустился: {{error}}' },
  dockDisposed: { en: 'The window is closing', ru: 'Окно закрывается' },
  panelDuplicate: { en: 'The panel {{id}} is registered already', ru: 'Панель {{id}} уже зарегистрирована' },
  panelChromeMissing: { en: 'The panel {{id}} has no title or no icon', ru: 'У панели {{id}} нет названия или значка' },
} satisfies Messages;
