import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { SettingKey } from '#contracts/shared/settings/snapshot.ts';
import { CONFIGURABLE_COMMANDS } from '#core/shared/settings/commands.ts';
import type { SettingsFollower } from '../settings/settings-followers.ts';
import type { SettingsService } from '../settings/settings-service.ts';
import { SettingsKeybindingsEditor } from '../ui/settings/keybindings/keybindings-editor.ts';
import { settingsSections } from '../ui/settings/sections/index.ts';
import { SettingsPane } from '../ui/settings/settings-pane.ts';
import { nextTabId } from '../workbench/tabs/contract.ts';
import type { AppRuntime } from './app-runtime.ts';

/** Settings that no part of the application follows yet. The settings screen leaves them out. */
const UNSERVED: ReadonlySet<SettingKey> = new Set<SettingKey>([
  // Web pages, language features, debugging and plugins
  'workbench.webPreview',
  'formatOnSave',
  'formatOnType',
  'updateImportsOnRename',
  'semanticHighlighting',
  'parameterHints',
  'inlayHints',
  'codeLens',
  'hoverDelay',
  'breadcrumbs',
  'languageServers',
  'lspIdleShutdownMinutes',
  'debugAdapters',
  'debugMultiSession',
  'developerEnvironments',
  'developerProfilers',
  'developerMode',
  'pluginNotifications',
  'ai.runtimeContext',
  'ai.codeLens.facts',
  'ai.debug.anomalies',
  // Editor
  'stickyScroll',
  'colorDecorators',
  'linkedEditing',
  // Terminal
  'terminalShellIntegration',
  'terminalHistoryMode',
  'terminalAgentAutoRunGrants',
]);

export interface SettingsScreenPorts extends Pick<AppRuntime, 'tabs' | 'status' | 'commands'> {
  readonly hostApi: Pick<
    HostApi,
    | 'platform'
    | 'settingOrigins'
    | 'themesInstallZip'
    | 'themesUninstall'
    | 'getThemesDir'
    | 'openPath'
    | 'historyUsage'
    | 'historyClearAll'
  >;
  readonly settings: SettingsService;
}

export interface SettingsScreen extends SettingsFollower {
  /** Shows the settings in their tab, of which there is one. */
  open(): void;
}

/** The tab with the settings screen. */
export function createSettingsScreen({
  hostApi,
  settings,
  tabs,
  status,
  commands,
}: SettingsScreenPorts): SettingsScreen {
  let shown: { readonly tabId: string; readonly pane: SettingsPane } | undefined;
  tabs.lifecycles.register({
    kind: 'settings',
    inputFor: () => undefined,
    restore: () => undefined,
    isDirty: () => false,
    save: async () => true,
    focus: (tab) => tabs.groups.activateTab(tab.id),
    onClosed() {
      shown?.pane.dispose();
      shown = undefined;
    },
  });

  const createPane = (): SettingsPane =>
    new SettingsPane({
      settings: settings.current,
      sections: [
        ...settingsSections({
          themes: settings.themes,
          userThemes: {
            install: () => hostApi.themesInstallZip(),
            uninstall: (id) => hostApi.themesUninstall(id),
            openFolder: async () => hostApi.openPath(await hostApi.getThemesDir()),
          },
          localHistory: { usage: () => hostApi.historyUsage(), clearAll: () => hostApi.historyClearAll() },
        }),
        new SettingsKeybindingsEditor({
          platform: hostApi.platform,
          isOffered: (action) => commands.menu.isOffered(action),
          importKeybindings: (source, mode) =>
            settings.importKeybindings(source, mode, CONFIGURABLE_COMMANDS.filter(commands.menu.isOffered)),
        }),
      ],
      offers: (key) => !UNSERVED.has(key),
      onChange: (patch) => settings.update(patch),
      onNotify: (message, isError) => status.notify(message, isError),
      settingOrigins: () => hostApi.settingOrigins(),
      promoteSetting: (key) => settings.promote(key),
    });

  return {
    applySettings: (current) => shown?.pane.refresh(current),
    open() {
      if (shown && tabs.groups.activateTab(shown.tabId)) return;
      const pane = createPane();
      const tabId = nextTabId();
      shown = { tabId, pane };
      tabs.groups.active.tabManager.addTab({
        id: tabId,
        kind: 'settings',
        title: t('settings.title'),
        titleKey: 'settings.title',
        dirty: false,
        pane: pane.el,
        onActivate: () => pane.focus(),
      });
    },
  };
}
