/*
 * Supplies the English and Russian texts for running plugins: where a setting comes from, why a
 * start or command failed, which provider to choose, and what a view or tree says instead of its
 * content. The object starts from two imported groups and adds its own entries, some of them in
 * nested groups. `entriesOf` walks the result, takes an entry with a string `en` as a message and
 * descends into anything else, joining the names with dots. The texts therefore reach a page as a
 * flat record, and the name of a nested group is part of its messages' keys.
 */
import type { Messages } from '../../catalogue.ts';
import { pluginPermissions } from './consent.ts';
import { pluginScreens } from './screens.ts';

/**
 * The spreads come first, so an entry below with the same name as a spread one replaces it without
 * an error, and `pluginScreens` wins over `pluginPermissions` in the same way. Nested names end up
 * in the key: `machine` inside `settingFrom` gives a key that ends in `settingFrom.machine`, so
 * moving an entry between groups changes its key. Placeholders such as `{{id}}` must have the same
 * names in both languages, since one set of values has to fill either text. `viewTimeout`,
 * `viewFailed`, `viewClosed` and `viewNotRunning` begin in lower case without a full stop, because
 * they are reasons to stand within a longer text.
 */
export const plugins = {
  ...pluginPermissions,
  ...pluginScreens,
  title: { en: 'Plugins', ru: 'Плагины' },
  settingFrom: {
    machine: { en: 'This value comes from your own settings', ru: 'Значение взято из ваших личных настроек' },
    repository: { en: 'This value comes from the repository', ru: 'Значение взято из репозитория' },
    project: { en: 'This value comes from the project’s settings', ru: 'Значение взято из настроек проекта' },
  },
  commandFailed: { en: 'The command {{id}} failed: {{error}}', ru: 'Сбой команды {{id}}: {{error}}' },
  activationFailed: { en: 'The plugin {{id}} did not start: {{error}}', ru: 'Плагин {{id}} не запустился: {{error}}' },
  wasStopped: { en: 'The plugin {{id}} was stopped: {{error}}', ru: 'Плагин {{id}} остановлен: {{error}}' },
  commandMissing: { en: 'No plugin offers the command {{id}}', ru: 'Ни один плагин не предоставляет команду {{id}}' },
  policyDenied: { en: 'The plugin may not run in this window', ru: 'Плагину не разрешено работать в этом окне' },
  executionBlocked: { en: 'The plugin’s code is blocked', ru: 'Код плагина заблокирован' },
  serviceMissing: {
    en: 'No plugin provides the service {{service}}, which this one needs',
    ru: 'Ни один плагин не предоставляет нужный сервис {{service}}',
  },
  serviceDuplicate: {
    en: 'The plugin {{plugin}} provides the service {{name}} already',
    ru: 'Плагин {{plugin}} уже предоставляет сервис {{name}}',
  },
  dependencyCycle: { en: 'These plugins wait for each other: {{ids}}', ru: 'Эти плагины ждут друг друга: {{ids}}' },
  startsWhenNeeded: {
    en: 'Starts when it is needed',
    ru: 'Запустится, когда понадобится',
  },
  heldForService: {
    en: 'Waits for a provider of the service {{service}} to be chosen',
    ru: 'Ожидает выбора поставщика сервиса {{service}}',
  },
  chooseServiceProvider: {
    en: 'Which plugin should provide {{service}}?',
    ru: 'Какой плагин должен предоставлять {{service}}?',
  },
  chooseAgentProvider: {
    en: 'What should {{plugin}} use for {{requirement}}?',
    ru: 'Что {{plugin}} должен использовать для {{requirement}}?',
  },
  chooseAgentProviders: {
    en: 'What may {{plugin}} use for {{requirement}}?',
    ru: 'Что {{plugin}} может использовать для {{requirement}}?',
  },
  chooseAgentProvidersHint: {
    en: 'Its agents get only what you choose here.',
    ru: 'Его агенты получат только то, что выбрано здесь.',
  },
  agentProviderBundled: { en: 'part of Vorn', ru: 'входит в Vorn' },
  agentProviderInstalled: { en: 'installed plugin', ru: 'установленный плагин' },
  serviceSelectionStale: {
    en: 'The choice was not kept, because the plugins changed meanwhile. Try again.',
    ru: 'Выбор не сохранён: плагины тем временем изменились. Попробуйте ещё раз.',
  },
  recovered: {
    title: { en: 'Recovered plugin text', ru: 'Восстановленный текст плагина' },
    hint: { en: 'The replacement cannot open this buffer.', ru: 'Новый пакет не может открыть этот буфер.' },
    retain: { en: 'Retain for recovery', ru: 'Сохранить для восстановления' },
    export: { en: 'Export…', ru: 'Экспортировать…' },
    discard: { en: 'Discard text', ru: 'Удалить текст' },
  },
  panelError: { en: 'The view can’t be shown. {{error}}', ru: 'Не удалось показать представление. {{error}}' },
  treeUnavailable: { en: 'The plugin does not provide this tree.', ru: 'Плагин не предоставляет это дерево.' },
  treeLoading: { en: 'Loading…', ru: 'Загрузка…' },
  treeEmpty: { en: 'Nothing to show.', ru: 'Здесь ничего нет.' },
  splitSeparator: { en: 'Resize the panes', ru: 'Изменить размер областей' },
  logUnavailable: { en: 'Log presentation unavailable', ru: 'Не удалось показать журнал' },
  resourceTextUnavailable: { en: 'Resource text unavailable', ru: 'Текст ресурса недоступен' },
  review: {
    applied: { en: 'Accepted', ru: 'Принято' },
    discarded: { en: 'Discarded', ru: 'Отклонено' },
    failed: { en: 'The decision failed. Try again.', ru: 'Не удалось применить решение. Повторите попытку.' },
    deferred: { en: 'The decision was not confirmed.', ru: 'Решение не подтверждено.' },
  },
  viewTimeout: { en: 'the plugin did not draw it in time', ru: 'плагин не отрисовал его вовремя' },
  viewFailed: {
    en: 'the plugin failed to draw it; the plugin log says why',
    ru: 'плагин не смог его отрисовать; причина указана в журнале плагинов',
  },
  viewClosed: { en: 'the view was closed', ru: 'представление закрыто' },
  viewNotRunning: { en: 'the plugin is not running', ru: 'плагин не запущен' },
  visualUnavailable: { en: 'Visual unavailable: {{code}}', ru: 'Визуализация недоступна: {{code}}' },
  viewLoading: { en: 'Loading…', ru: 'Загрузка…' },
  viewRetry: { en: 'Retry', ru: 'Повторить' },
  dockDisposed: { en: 'The window is closing', ru: 'Окно закрывается' },
  panelDuplicate: { en: 'The panel {{id}} is registered already', ru: 'Панель {{id}} уже зарегистрирована' },
  panelChromeMissing: { en: 'The panel {{id}} has no title or no icon', ru: 'У панели {{id}} нет названия или значка' },
} satisfies Messages;
