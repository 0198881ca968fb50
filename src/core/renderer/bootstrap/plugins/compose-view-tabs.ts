/*
 * Connects the plugins' tabs, documents, file views and notebooks to the workbench on two levels.
 * One layout, one list of waiting tabs and one close guard serve the whole window, while `worker`
 * builds the parts for a single plugin and joins them to its views. Questions about the window go
 * the other way: `viewHosts` gathers the views of the present workers, and their facets tell what
 * is unsaved. Held tabs come back in `activated`, and open notebooks are written in `stopping`.
 */
import { pluginDocumentProjectSessionId } from '#contracts/plugin-api/views/ids.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { baseName } from '#core/shared/files/base-name.ts';
import { openHandledFile, type HandledFilePorts } from '../../application/file-handlers/handled-file.ts';
import type { FileHandlerSpec } from '../../application/file-handlers/file-handlers.ts';
import { withTimeout } from '../../application/lifecycle/with-timeout.ts';
import { createPluginTabLifecycle } from '../../application/tabs/plugin-tab-lifecycle.ts';
import { publishPluginView, type PluginViewPorts } from '../../application/tabs/publish-plugin-view.ts';
import type { PluginHostFeature, PluginWorkerRecord } from '../../plugin-host/feature.ts';
import type { PluginHost } from '../../plugin-host/host.ts';
import { OwnDocuments } from '../../plugin-host/views/documents/own-documents.ts';
import { createViewDocumentIo } from '../../plugin-host/views/documents/view-io.ts';
import { FileViews } from '../../plugin-host/views/files/file-views.ts';
import { pluginViewLayoutPorts } from '../../plugin-host/views/layout/layout-ports.ts';
import { WaitingTabs } from '../../plugin-host/views/layout/waiting-tabs.ts';
import { PluginWindowLayout } from '../../plugin-host/views/layout/window-layout.ts';
import { NotebookFiles } from '../../plugin-host/views/notebooks/notebook-files.ts';
import type { PluginTabWorkbench } from '../../plugin-host/views/tabs/contract.ts';
import { TabInstances } from '../../plugin-host/views/tabs/tab-instances.ts';
import '../../plugin-host/views/tabs/tabs.css';
import type { WorkbenchServices } from '../features/contract.ts';

/** How long a plugin that is stopped may take to write the notebooks that are open. */
const LAST_WRITE_MS = 3000;

/** Plugins' tabs, their own documents, the files that they draw and notebooks, with their part of the session. It joins after the views. */
export function composeViewTabs(services: WorkbenchServices, host: PluginHost): PluginHostFeature {
  const { hostApi, tabs, lifecycle, notify, status } = services;
  const { groups, session } = tabs;
  const layoutChanged = (): void => session.schedule();
  // Worked out on each call, because the session can move to another project while the layout
  // lives on.
  const projectSessionId = (): string => pluginDocumentProjectSessionId(session.projectFolder);

  // Read anew on each call, so callers see workers come and go. A worker without views adds an
  // empty list and drops out.
  const viewHosts = () => [...host.runtimes.workers.values()].flatMap(({ ports }) => ports.views ?? []);

  const layout = new PluginWindowLayout({
    internals: host.internals,
    viewHosts,
    projectSessionId,
    layoutChanged,
    isActive: (pluginId) => host.isActive(pluginId),
    groups: () =>
      groups.groups.map(({ tabManager }) => ({
        tabIds: tabManager.all().map(({ id }) => id),
        activeTabId: tabManager.active?.id,
      })),
    textsAfterRemoval: (installations) => hostApi.pluginTextsAfterRemoval(session.projectFolder, installations),
  });
  const waiting = new WaitingTabs({
    layout,
    isLeaving: () => session.isLeaving,
    isChanging: (pluginId) => host.runtimes.quiesced.has(pluginId),
    endReason: (pluginId) => host.runtimes.endReason(pluginId),
    startOwners: (held) => host.viewStartup.prepareViews(held),
    notify,
  });
  const pluginLayout = pluginViewLayoutPorts({
    layout,
    tabsHeld: () => host.pruneDeclared(),
    projectSessionId,
    startup: host.viewStartup,
    activateForView: (pluginId, templateId) => host.observeViewActivation(pluginId, templateId, false),
  });
  // Without `onlyId` each plugin id is compared with itself, so all hosts pass; with 'csv' only
  // that plugin's do. Paths are cut to base names, `/work/a.csv` to `a.csv`, so files of the same
  // name in two folders look alike in the result.
  const unsavedInPlugins = (onlyId?: string): readonly string[] =>
    viewHosts()
      .filter(({ ports }) => ports.pluginId === (onlyId ?? ports.pluginId))
      .flatMap(({ facets: { files } }) => files?.unsavedInPlugin().map(baseName) ?? []);
  const handledFilePorts: HandledFilePorts = {
    ...tabs,
    notify,
    isRunning: () => lifecycle.isRunning,
    updateStatus: status.update,
  };
  const pluginViewPorts: PluginViewPorts = {
    ...tabs,
    cancelOpening: (tabId) => tabs.editorTabs.openings.cancel(tabId),
    updateStatus: status.update,
    updateToolbar: status.update,
  };
  // Registering returns the function that undoes it, which the feature uses as its `dispose`.
  const removeLifecycle = tabs.lifecycles.register(
    createPluginTabLifecycle({
      // A tab may have several persistable views; the first one stands for it.
      viewForTab: (tabId) => layout.persistableViews(tabId)[0],
      restoreView: (entry) => layout.restoreView(entry),
    }),
  );
  // The joined `unsavedInPlugins` takes no argument and so covers the whole window, while the port
  // that this feature returns can be narrowed to one plugin.
  services.join({
    ports: {
      pluginLayout: { ...pluginLayout, unsavedInPlugins: () => unsavedInPlugins() },
      openHandledFile: (...values) => openHandledFile(handledFilePorts, ...values),
    },
    closeGuard: {
      name: 'plugin-files',
      busyReason() {
        // Only the first notebook that cannot be written is named, even if there are more. With
        // none the reason is null.
        const [path] = viewHosts().flatMap(({ facets: { notebooks } }) => notebooks?.unwritable() ?? []);
        return path === undefined ? null : t('pluginTabs.unsavedInPlugin', { title: baseName(path) });
      },
      async prepare() {
        // All notebooks are written at the same time. One failed write rejects the preparation as
        // a whole, though the other writes are not stopped.
        await Promise.all(viewHosts().map(async ({ facets }) => facets.notebooks?.write()));
      },
    },
    tabsChanged: () => viewHosts().forEach(({ facets }) => facets.files?.syncFilePaths()),
  });
  // Comes after the join, when the `pluginLayout` port is already in place.
  session.pluginLayoutJoined();

  // Puts the text into a new file as an edit at offset 0. `NotebookFiles` receives this as its way
  // to keep text outside a notebook.
  function keepText(text: string): void {
    const tabId = tabs.editorTabs.newFile(false);
    tabs.sessions.getEditor(tabId)?.view.dispatch({ changes: { from: 0, insert: text } });
  }

  function workbenchOf({ id, tabIds }: PluginWorkerRecord): PluginTabWorkbench {
    return {
      openPluginTab(options) {
        const tabId = publishPluginView(pluginViewPorts, id, options);
        // Records the tab with the worker that opened it, so the record knows its own tabs.
        tabIds.add(tabId);
        return tabId;
      },
      // Without focus the call goes straight to the tab manager of the tab's own group instead of
      // through `groups`, and an unknown tab id does nothing.
      activatePluginTab: (tabId, takesFocus) =>
        takesFocus ? groups.activateTab(tabId) : groups.findTab(tabId)?.group.tabManager.activate(tabId, false),
      // This goes through the closing procedure, while `closeTab` below calls the tabs directly.
      requestCloseTab: (tabId) => tabs.closing.request(tabId),
      closeTab: tabs.closeTab,
      setDirty: (tabId, dirty) => groups.findTab(tabId)?.group.tabManager.setDirty(tabId, dirty),
    };
  }

  return {
    ports: { documentRecovery: layout.documentRecovery, unsavedInPlugin: unsavedInPlugins },
    syncDeclared: (entries) => waiting.pluginsListed(entries),
    prepareClose: (tabId, capture) => layout.prepareDocumentClose(tabId, capture),
    dispose: removeLifecycle,
    worker(worker) {
      const { id: pluginId, installationTag, principal, refs, ports } = worker;
      const { views } = ports;
      if (!views) return {};
      // A generation belongs to one project, and may start before the session has moved there.
      const project = pluginDocumentProjectSessionId(tabs.workspace.folders[0] ?? null);
      // `project` is a fixed value here, unlike the `projectSessionId` function of the layout: the
      // worker's documents stay with the project it was made for, even if the session moves on.
      const documents = new OwnDocuments(views, {
        documentBuffers: layout.documentBuffers,
        io: createViewDocumentIo(hostApi, principal, refs),
        projectSessionId: project,
        choose: host.internals.choose,
        captureDocumentPublication: () => session.captureDocumentPublication(),
        layoutChanged,
      });
      // Needs `documents`, so it is made after them. The held tabs are picked by plugin,
      // installation and project, which keeps those of another installation or project out.
      const instances = new TabInstances(views, documents, {
        workbench: workbenchOf(worker),
        held: layout.heldTabsOf(pluginId, installationTag, project),
        layoutChanged,
        tabsGivenUp: () => layout.retainStrayTexts(),
      });
      views.join('tabs', instances);
      views.join('documents', documents);
      // File views and notebooks both register through this, so their handlers stand under the
      // same plugin id.
      const registerFileHandler = (spec: FileHandlerSpec) => services.fileHandlers.register(pluginId, spec);
      // `editorAi` is looked up when it is asked for, so a port that another feature provides
      // later is still found.
      views.join('files', new FileViews(views, { registerFileHandler, editorAi: () => host.features.ports.editorAi }));
      const notebooks = new NotebookFiles(views, { registerFileHandler, keepText, notify });
      views.join('notebooks', notebooks);
      return {
        // Restoring waits for activation, because the plugin's own code has to be running to fill
        // its tabs.
        activated: () => instances.restoreHeld(),
        // Notebooks are written only while the runtime is active, since the plugin takes part in
        // the writing. The wait ends after 3000 ms, so a slow write cannot hold up the stop for
        // longer.
        stopping: () => worker.runtime?.active && withTimeout(notebooks.write(), LAST_WRITE_MS, 'notebooks.write'),
      };
    },
  };
}
