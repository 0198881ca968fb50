/*
 * Builds the window's tabs and connects them to the host, the panels, the plugin host and the
 * features. The parts refer to one another in a circle: the extensions, the file handlers and the
 * editor menu are made before `tabs` and read it inside callbacks, so none of these callbacks may
 * run until composeTabs has returned. Contributions of the features are gathered when they are
 * needed, and events of the tabs are passed on to them. The plugin host is asked for at each use,
 * since there may be none.
 */
import { systemClock } from '#core/shared/lifecycle/clock.ts';
import {
  createIdeEditorExtensions,
  EditorExtensionFactories,
  type EditorExtensionPorts,
} from '../application/documents/editor-extensions.ts';
import { FileHandlers } from '../application/file-handlers/file-handlers.ts';
import { FileHandlerWaitlist } from '../application/file-handlers/waitlist.ts';
import { composeTabs, type Tabs } from '../application/tabs/compose-tabs.ts';
import { chooseDialog, confirmUnsavedDialog } from '../ui/dialogs/choose-dialog.ts';
import type { Explorer } from '../ui/explorer/compose-explorer.ts';
import { showContextMenu } from '../ui/menus/context-menu.ts';
import { createEditor } from '../workbench/editor/create-editor.ts';
import { DiffJobs } from '../workbench/editor/diff/diff-jobs.ts';
import { compareWith } from './compare-command.ts';
import type { WorkbenchServices } from './features/contract.ts';
import type { FeatureSet } from './features/feature-set.ts';
import { textMenuEntries } from './text-menu.ts';

export interface EditorAreaPorts extends Pick<
  WorkbenchServices,
  | 'hostApi'
  | 'settings'
  | 'lifecycle'
  | 'page'
  | 'docks'
  | 'status'
  | 'pluginHost'
  | 'notify'
  | 'runBackground'
  | 'reportBackgroundError'
> {
  readonly features: FeatureSet;
  readonly explorer: Explorer;
  readonly tabsChanged: () => void;
}

export type EditorArea = Pick<WorkbenchServices, 'tabs' | 'fileHandlers' | 'editorExtFactories'>;

/** Joins the tabs and their documents with the panels around them, the plugins and the features. */
export function composeEditorArea(ports: EditorAreaPorts): EditorArea {
  const { hostApi, settings, docks, explorer, features, pluginHost, runBackground } = ports;
  const { bottom } = docks.panels;
  const extensions: EditorExtensionPorts = {
    factories: new EditorExtensionFactories(),
    // Must stay a callback: `tabs` is a const declared further down, and reading it before it is
    // set throws. A tab that is not found counts as unprotected.
    isProtected: (tabId) => tabs.groups.findTab(tabId)?.tab.kind === 'protected',
    featureExtensions: (tabId, filePath) => features.gather((each) => each.editorExtensions?.(tabId, filePath)),
  };
  const fileHandlers = new FileHandlers({
    waitlist: new FileHandlerWaitlist(),
    allTabs: () => tabs.groups.allTabs().map(({ tab }) => tab),
    requestClose: (tabId) => void tabs.closing.request(tabId),
    areHandlersEnding: () => pluginHost()?.isSuspended ?? false,
    openHandledFile: (...values) => features.ports.openHandledFile(...values),
    openFileWhenHandlerArrives: (...values) => pluginHost()?.openFileWhenHandlerArrives(...values) ?? false,
  });
  const showEditorMenu = (tabId: string, offset: number, x: number, y: number): void => {
    const editor = tabs.sessions.getEditor(tabId);
    if (!editor) return;
    const ofText = textMenuEntries({ host: hostApi, runBackground }, editor.view, offset);
    const ofFeatures = features.gather((each) => {
      const rows = each.editorMenu?.(tabId, offset) ?? [];
      // The separator comes only with rows, so a feature without any leaves no stray line. Two
      // rows from one feature and none from another give row, row, separator, and then the text
      // entries.
      return rows.length === 0 ? [] : [...rows, 'sep' as const];
    });
    showContextMenu(x, y, [...ofFeatures, ...ofText]);
  };

  const tabs: Tabs = composeTabs({
    host: hostApi,
    container: ports.page.groups,
    clock: systemClock,
    settings: () => settings.current,
    theme: () => settings.theme,
    // Calls the imported function of the same name, and looks the declared language up in
    // features.ports at each call instead of fixing it here.
    createEditor: (options) =>
      createEditor(options, { declaredLanguage: (fileName) => features.ports.declaredLanguage(fileName) }),
    setSideBySide: (sideBySide) =>
      runBackground('switch comparisons', () => settings.update({ 'diff.renderSideBySide': sideBySide })),
    compareWith: (tab) => runBackground('compare', () => compareWith({ tabs, chooseFile: hostApi.chooseFile }, tab)),
    code: features.code(showEditorMenu),
    pluginEditorExtensions: (tabId, filePath) => createIdeEditorExtensions(extensions, tabId, filePath),
    openWithHandler(path, options) {
      // The plugin host hears of the path before anything else is tried, for restored tabs too.
      pluginHost()?.demandFileOpen(path);
      // A restored tab skips the profile. When the profile gives nothing, the file handlers get
      // the path.
      const profile = options.restored ? undefined : features.ports.openProfileFile(path, options);
      return profile ?? fileHandlers.open(path, options);
    },
    computeDiff: new DiffJobs(() => new Worker('workers/diff.js', { type: 'module' })).compute,
    createPreview: (filePath, sourceTabId) => features.ports.createPreview(filePath, sourceTabId),
    lifecycle: ports.lifecycle,
    choose: chooseDialog,
    chooseSavePath: hostApi.chooseSavePath,
    confirmUnsaved: confirmUnsavedDialog,
    showMenu: (x, y, entries) => showContextMenu(x, y, entries),
    tabMenu: (tabId) => features.menuRows((each) => each.tabMenu?.(tabId)),
    newTerminal: () => features.run('new-terminal'),
    notify: ports.notify,
    reportBackgroundError: ports.reportBackgroundError,
    runBackground,
    updateStatus: ports.status.update,
    explorer: { ...explorer.workspacePorts, foldersAsked: () => docks.sidePanels.foldersAsked() },
    panels: {
      // A hidden bottom panel and one without an active tab are both captured as null, and restore
      // hides the panel for null. The view that a hidden panel had is therefore not remembered.
      capture: () => ({
        openFolders: explorer.sidebar.openFolders(),
        bottom: bottom.isShown ? (bottom.activeTab ?? null) : null,
      }),
      restore({ bottom: view, openFolders }) {
        // Not awaited, so the bottom panel is set without waiting for the folders to open.
        void explorer.sidebar.restoreOpenFolders(openFolders);
        if (view === null) bottom.hide();
        else bottom.show(view);
      },
    },
    sessionOwners: {
      breakpoints: () => features.ports.breakpoints,
      pluginLayout: () => features.ports.pluginLayout,
      // A feature without a restoreTarget yields an empty array, which flatMap removes.
      restoreTargets: () => features.all.flatMap(({ restoreTarget }) => restoreTarget ?? []),
    },
    plugins: {
      suspend: async () => pluginHost()?.suspend(),
      tabClosed: (tabId, filePath) => pluginHost()?.tabClosed(tabId, filePath),
      // True stands in only when there is no plugin host or it has no prepareClose; what a present
      // one resolves to is passed on unchanged.
      prepareClose: async (tabId, capture) => pluginHost()?.prepareClose?.(tabId, capture) ?? true,
    },
    protectedClosed: (tabId) => features.ports.protectedClosed(tabId),
    async reloadConfiguration() {
      // The settings are read again before the plugin host resumes, so it does not go on with the
      // old ones. If reading them fails, resume is not called here.
      await settings.reload();
      pluginHost()?.resume();
    },
    tabsChanged: ports.tabsChanged,
    documentSaved: () => features.tell((each) => each.documentSaved?.()),
    editsWritten: () => features.ports.editsWritten(),
    projectChanged: (roots, primaryChanged) => features.tell((each) => each.projectChanged?.(roots, primaryChanged)),
    folderChanged: (changes) => features.tell((each) => each.folderChanged?.(changes)),
    pathMoved: (oldPath, newPath) => features.tell((each) => each.pathMoved?.(oldPath, newPath)),
  });
  // These are the same factories that `extensions` holds, so one added through the result is in
  // the object that createIdeEditorExtensions gets.
  return { tabs, fileHandlers, editorExtFactories: extensions.factories };
}
