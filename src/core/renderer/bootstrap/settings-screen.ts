/*
 * Keeps the settings screen of a window in a tab and feeds it. `open` builds a pane from the
 * application's sections, the plugins' section and the given additions, and connects its callbacks
 * to the host, the settings and the status line. `shown` holds the tab and its pane from then
 * until the tab closes. News reaches the pane from outside through `applySettings` and
 * `projectChanged`, and from the two plugin events subscribed here; without an open tab they have
 * no effect.
 */
import { t } from '#contracts/shared/i18n/translation.ts';
import type { SettingKey } from '#contracts/shared/settings/snapshot.ts';
import { CONFIGURABLE_COMMANDS } from '#core/shared/settings/commands.ts';
import type { SettingsFollower } from '../settings/settings-followers.ts';
import type { SettingsAdditions, SettingsSection } from '../ui/settings/contract.ts';
import { SettingsKeybindingsEditor } from '../ui/settings/keybindings/keybindings-editor.ts';
import type { PluginSettingsSource } from '../ui/settings/plugins/contract.ts';
import { pluginSettingsSection } from '../ui/settings/plugins/plugin-settings-section.ts';
import { settingsSections } from '../ui/settings/sections/index.ts';
import { SettingsPane } from '../ui/settings/settings-pane.ts';
import { nextTabId } from '../workbench/tabs/contract.ts';
import type { WorkbenchServices } from './features/contract.ts';

/** Settings that no part of the application follows yet. The settings screen leaves them out. */
const UNSERVED: ReadonlySet<SettingKey> = new Set<SettingKey>(['developerMode']);

export type SettingsScreenPorts = Pick<
  WorkbenchServices,
  'hostApi' | 'product' | 'settings' | 'tabs' | 'status' | 'commands'
>;

export interface SettingsScreen extends SettingsFollower {
  /** Some rows tell of the project, also where its settings are those of the one before. */
  projectChanged(): void;
  /** Shows the settings in their tab, of which there is one. */
  open(additions: readonly SettingsAdditions[], plugins: PluginSettingsSource): void;
}

/** The tab with the settings screen. */
export function createSettingsScreen({
  hostApi,
  product,
  settings,
  tabs,
  status,
  commands,
}: SettingsScreenPorts): SettingsScreen {
  // The callbacks below read this when they run, so one registration serves each pane that is
  // opened later.
  let shown: { readonly tabId: string; readonly pane: SettingsPane } | undefined;
  tabs.lifecycles.register({
    kind: 'settings',
    inputFor: () => undefined,
    restore: () => undefined,
    // Changes leave the pane as patches through `onChange` and wait for no save, so the tab never
    // counts as dirty and `save` succeeds with nothing to do.
    isDirty: () => false,
    save: async () => true,
    focus: (tab) => tabs.groups.activateTab(tab.id),
    // Clearing `shown` keeps later settings events away from the disposed pane and lets the next
    // `open` build a new one.
    onClosed() {
      shown?.pane.dispose();
      shown = undefined;
    },
  });

  // The refresh is skipped only when both hold: a person made the change, and the focus is inside
  // the pane. A plugin's own write refreshes the pane even while somebody is in it, and so does a
  // person's change made with the focus elsewhere.
  settings.onPluginSettingStored((isByPerson) => {
    // Who changed it here sees it already, and may be on the way to the next control.
    const isOwn = isByPerson && shown?.pane.el.contains(document.activeElement);
    if (!isOwn) shown?.pane.refresh(settings.current);
  });
  // No settings are handed over here, unlike after a stored change: the pane only draws itself
  // again, also while it has the focus.
  settings.onPluginWriteRefused(() => shown?.pane.repaint());

  const productSection: SettingsSection = {
    id: 'product',
    title: 'settings.sectionProduct',
    // A product without `renderSettings` keeps its section in the list, and this draws nothing in
    // it.
    render: (_form, parent) => product.renderSettings?.(parent, status.notify),
  };
  // Runs for each new pane, so the current settings, the additions and the plugins are those of
  // the `open` that needs it. The additions' sections and blocks are all joined in their order,
  // but of several with `renderSemanticIndex` the first one wins.
  const createPane = (additions: readonly SettingsAdditions[], plugins: PluginSettingsSource): SettingsPane =>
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
          clearHistory: () => hostApi.terminalHistoryClear(),
          localHistory: { usage: () => hostApi.historyUsage(), clearAll: () => hostApi.historyClearAll() },
          configRecovery: {
            list: () => hostApi.configRecoveryList(),
            act: (...values) => hostApi.configRecoveryAction(...values),
          },
          remoteStaging: {
            list: () => hostApi.remoteStagingList(),
            retry: (transfer) => hostApi.remoteStagingRetry(transfer),
            reconcile: (transfer) => hostApi.remoteStagingReconcile(transfer),
            // Nothing is asked here: `confirmed` is passed on as it stands, so whoever calls this
            // needs the person's consent beforehand. The same goes for `resolve` below.
            leave: (transfer) => hostApi.remoteStagingLeave(transfer, 'confirmed'),
          },
          hostServiceRecovery: {
            list: () => hostApi.hostServiceEffectsList(),
            resolve: (id, decision) => hostApi.hostServiceEffectsResolve(id, decision, 'confirmed'),
          },
          renderSemanticIndex: additions.find((each) => each.renderSemanticIndex)?.renderSemanticIndex,
        }),
        pluginSettingsSection(plugins),
        ...additions.flatMap(({ sections = [] }) => sections),
        productSection,
        new SettingsKeybindingsEditor({
          platform: hostApi.platform,
          isOffered: (action) => commands.menu.isOffered(action),
          // The commands are filtered at each import, so the list follows what the menu offers at
          // that moment and not when the pane was built.
          importKeybindings: (source, mode) =>
            settings.importKeybindings(source, mode, CONFIGURABLE_COMMANDS.filter(commands.menu.isOffered)),
        }),
      ],
      blocks: additions.flatMap(({ blocks = [] }) => blocks),
      // A setting is offered unless it is listed in `UNSERVED`, so a new key needs no entry here
      // to appear.
      offers: (key) => !UNSERVED.has(key),
      onChange: (patch) => settings.update(patch),
      onNotify: (message, isError) => status.notify(message, isError),
      settingOrigins: () => hostApi.settingOrigins(),
      promoteSetting: (key) => settings.promote(key),
    });

  return {
    applySettings: (current) => shown?.pane.refresh(current),
    projectChanged: () => shown?.pane.repaint(),
    open(additions, plugins) {
      // An open tab is only brought forward, and the additions and plugins of this call are then
      // ignored. Where the tab can't be activated, a new pane is built.
      if (shown && tabs.groups.activateTab(shown.tabId)) return;
      const pane = createPane(additions, plugins);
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
