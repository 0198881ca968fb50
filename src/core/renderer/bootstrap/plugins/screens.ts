/*
 * Opens the plugins pane and the capacity view as workbench tabs, and passes later changes on to
 * those that are open. Each screen is held in a variable from its opening until its tab closes,
 * and that variable decides whether opening again reveals and refreshes it or builds a new one.
 * Refreshes from outside do nothing while a screen is closed.
 */
import { t } from '#contracts/shared/i18n/translation.ts';
import type { CoreView } from '../../application/tabs/core-view.ts';
import { PluginCapacityView } from '../../plugin-host/administration/capacity-view.ts';
import { pluginName } from '../../plugin-host/administration/catalogue-text.ts';
import type { PluginAdministration } from '../../plugin-host/administration/contract.ts';
import { PluginsPane } from '../../plugin-host/administration/plugins-pane.ts';
import { confirmDialog } from '../../ui/dialogs/confirm-dialog.ts';
import type { WorkbenchServices } from '../features/contract.ts';

/** The tabs of the plugins pane and of the capacity view. A window has one of each. */
export function createPluginScreens(services: WorkbenchServices, administration: PluginAdministration) {
  const { hostApi, tabs, notify } = services;
  // Undefined means closed. The tab's close callback resets it, and without that the next opening
  // would start from a disposed screen.
  let plugins: { readonly tab: CoreView; readonly pane: PluginsPane } | undefined;
  let capacity: { readonly tab: CoreView; readonly view: PluginCapacityView } | undefined;

  function openTab(
    titleKey: 'plugins.title' | 'plugins.capacityTab',
    content: HTMLElement,
    onShown: () => void,
    onClose: () => void,
  ): CoreView {
    const view = services.openCoreView(
      t(titleKey),
      (root) => {
        root.append(content);
        // Only focus that comes from outside the tab counts as showing it. Moving between two
        // controls inside does not, while focus with no related target does, as when it returns
        // from another window.
        root.addEventListener('focusin', ({ relatedTarget }) => {
          if (!(relatedTarget instanceof Node && root.contains(relatedTarget))) onShown();
        });
      },
      onClose,
    );
    const tab = tabs.groups.findTab(view.tabId)?.tab;
    if (tab) tab.titleKey = titleKey;
    return view;
  }

  function openCapacity(): void {
    // When the tab can still be revealed, the open view is refreshed and the rest is skipped.
    if (capacity?.tab.reveal()) return void capacity.view.refresh();
    // Shared by the two callbacks below: each listing replaces the map before it returns the
    // capacity, so the names are there when the containers are shown. An id without a name is
    // shown as it is.
    let names = new Map<string, string>();
    const view = new PluginCapacityView({
      async list() {
        // Without a listing the ids stand for the names.
        const entries = await hostApi.pluginsList().catch(() => []);
        names = new Map(entries.map((entry) => [entry.id, pluginName(entry)]));
        return hostApi.pluginContainerCapacity();
      },
      nameOf: (id) => names.get(id) ?? id,
      stop: (containerId) => hostApi.pluginContainerStop(containerId),
      confirm: (message, hint, signal) =>
        confirmDialog(message, { hint, signal, ok: t('plugins.capacityStop'), danger: true }),
      notify,
    });
    const onClose = (): void => {
      view.dispose();
      capacity = undefined;
    };
    capacity = { view, tab: openTab('plugins.capacityTab', view.el, () => undefined, onClose) };
  }

  return {
    openPlugins(): void {
      if (plugins?.tab.reveal()) return void plugins.pane.refresh();
      const pane = new PluginsPane(administration, openCapacity);
      // The subscription lasts as long as the tab. On closing it ends before the pane is disposed
      // of, so no change reaches a disposed pane.
      const unsubscribe = hostApi.onPluginsChanged(() => void pane.refreshAfterChange());
      const onClose = (): void => {
        unsubscribe();
        pane.dispose();
        plugins = undefined;
      };
      // Focus entering this tab refreshes the states of the plugins, whereas the capacity tab
      // passes a callback that does nothing.
      plugins = { pane, tab: openTab('plugins.title', pane.el, () => pane.refreshStates(), onClose) };
    },
    /** A plugin has started or ended. By the next frame the plugin host's tables say so. */
    refreshStates: () => void requestAnimationFrame(() => plugins?.pane.refreshStates()),
    refreshLanguage(): void {
      plugins?.pane.refreshLanguage();
      // The host words the reason for which a package is blocked.
      void plugins?.pane.refreshAfterChange();
      void capacity?.view.refresh();
    },
    /** Which plugins are on belongs to the project. */
    projectChanged: () => void plugins?.pane.refreshAfterChange(),
  };
}
