/*
 * Builds the controller behind the window's code features, starts it, and offers its abilities as
 * commands, menus and ports. The controller gets functions rather than values for settings,
 * servers, folders and tabs, so it sees their present state at each call. Other settings, other
 * plugin servers or another project lead to `hub.restart`, after which those functions yield the
 * new values. Commands go through `atCursor` or the refactoring routes, both of which start from
 * the active code tab.
 */
import { systemClock } from '#core/shared/lifecycle/clock.ts';
import type { LanguageServerConfig } from '#core/shared/lsp/capabilities.ts';
import { pathComparison } from '#core/shared/platform/path-comparison.ts';
import { whenChanged } from '../../settings/settings-followers.ts';
import { showCursorMenu } from '../../ui/menus/context-menu.ts';
import type { CodeServices } from '../../workbench/editor/code/code-services.ts';
import { CodeWorkbenchController } from '../../workbench/editor/code/code-workbench.ts';
import { readFilePreview } from '../../workbench/editor/contract.ts';
import { refactoringCommandRoutes } from '../../workbench/editor/refactoring/actions/refactoring-commands.ts';
import type { Edits } from './compose-edits.ts';
import type { CommandRoutes, WindowFeature, WorkbenchServices } from './contract.ts';

export interface Code extends WindowFeature {
  /** Has the window's problems. The debugger, tests and assistants reach the editors through its `connect`. */
  readonly hub: CodeWorkbenchController;
  /** All servers that the window's plugins bring. They rank behind those of the settings, as in the host. */
  readonly setPluginServers: (servers: readonly LanguageServerConfig[]) => void;
}

/** Joins language servers with the window's documents, its Problems view and the review of edits. */
export function composeCode(services: WorkbenchServices, { workspaceEdits, reviewEdit }: Edits): Code {
  const { hostApi, settings, tabs, status, notify, runBackground } = services;
  const { editorTabs, groups, sessions, workspace } = tabs;
  // Read by `languageServers` below through the closure. The list is replaced as a whole and not
  // changed in place, which the comparison in `setPluginServers` relies on.
  let pluginServers: readonly LanguageServerConfig[] = [];
  const hub = new CodeWorkbenchController({
    host: hostApi,
    clock: systemClock,
    paths: pathComparison(hostApi.platform),
    refactoring: {
      review: reviewEdit,
      // Loads the code for reviewing edits if nothing has needed it yet.
      undoLatest: async () => (await workspaceEdits.load()).review.undoLatest(),
    },
    settings: () => settings.current,
    languageServers: () => [...settings.current.languageServers, ...pluginServers],
    workspaceFolders: () => workspace.folders,
    workspaceContext: () => workspace.current.revision,
    findTab: (tabId) => groups.findTab(tabId)?.tab,
    allTabs: () => groups.allTabs().map(({ tab }) => tab),
    activeTab: () => groups.activeTab,
    editor: (tabId) => sessions.getEditor(tabId),
    editorsForFile: (filePath) => sessions.editorFiles.forFile(filePath),
    editorSessionCurrent: (tabId, receipt) => sessions.isEditorCurrent(tabId, receipt),
    openFile: (filePath, options) => editorTabs.openFilePath(filePath, options),
    // Turns a failed read into null, so callers must tell null from an empty file, which gives an
    // empty string.
    async readText(filePath, maxBytes) {
      const read = await readFilePreview(hostApi, filePath, maxBytes);
      return read.ok ? read.content : null;
    },
    // Gives undefined without saving when the tab has been closed in the meantime.
    async saveTab(tabId) {
      const tab = groups.findTab(tabId)?.tab;
      return tab && tabs.saveTab(tab);
    },
    editorServices: services.editorServices,
    // Loads the tabs with unsaved changes one after another. When the promise is fulfilled, the
    // last of them has been loaded too.
    async loadUnsaved() {
      for (const { id } of tabs.dirtyTabs()) await editorTabs.openings.load(id);
    },
    fileMoved: (oldPath, newPath) => workspace.retargetTabsForRename(oldPath, newPath),
    showContextMenu: showCursorMenu,
    notify,
    offer: (message, action) => notify(message, true, action),
    runBackground,
    updateStatus: () => status.update(),
  });
  hub.start();

  // Makes a command of an action on code services. The first callback finds the active tab and its
  // offset, the second gets the loaded services. The action is given the `place` that `runAt`
  // hands over and not the `offset` from the start, so use that one for anything that depends on
  // the position.
  const atCursor = (act: (loaded: CodeServices, tabId: string, offset: number) => unknown) => (): void =>
    hub.withActiveCodeTab((tabId, offset) => hub.runAt(tabId, offset, (loaded, place) => act(loaded, tabId, place)));
  // The route for undo is taken out because `composeEdits` brings one of the same name. Left in,
  // it would also get the condition `hasCodeTab` below, though undoing needs no code tab.
  const { 'undo-refactoring': _ofEdits, ...refactorings } = refactoringCommandRoutes({
    runBackground,
    withActiveCodeTab: (run) => hub.withActiveCodeTab(run),
    showRefactors: (tabId) => hub.showRefactors(tabId),
    showSourceActions: (tabId) => hub.showSourceActions(tabId),
    runRefactoring: (tabId, command) => hub.runRefactoring(tabId, command),
    undoRefactoring: () => hub.undoRefactoring(),
  });
  /** These act on the file in the active editor. */
  const routes: CommandRoutes = {
    ...refactorings,
    'rename-symbol': atCursor(({ languageFeatures }, tabId) => languageFeatures.renameSymbol(tabId)),
    'format-document': atCursor(({ languageFeatures }, tabId) => languageFeatures.formatDocument(tabId)),
    'quick-fix': atCursor(({ languageFeatures }, tabId, offset) => languageFeatures.showCodeActions(tabId, offset)),
    'organize-imports': atCursor(({ languageFeatures }, tabId) => languageFeatures.actions.organizeImports(tabId)),
  };
  // Stands as the condition of every route above. A tab that is active but does not resolve to
  // code, or no active tab at all, turns them off.
  const hasCodeTab = (): boolean => groups.activeTab !== undefined && hub.context.resolve(groups.activeTab.id) !== null;

  return {
    hub,
    setPluginServers(servers) {
      // Compares by content, as a new array may hold the same servers. Order counts: going from A,
      // B to B, A restarts the hub, while an equal list in the same order leaves running servers
      // alone.
      if (JSON.stringify(servers) === JSON.stringify(pluginServers)) return;
      // Must come before the restart, because `languageServers` reads this variable.
      pluginServers = servers;
      hub.restart();
    },
    code: hub,
    problems: hub.diagnostics,
    routes,
    conditions: Object.fromEntries(Object.keys(routes).map((action) => [action, hasCodeTab])),
    editorMenu: (tabId, offset) => hub.navigationMenu(tabId, offset),
    ports: { movePaths: (moves, signal) => hub.movePaths(moves, signal) },
    ...whenChanged(
      settings.current,
      ({ languageServers, allowProjectCode }) => [languageServers, allowProjectCode],
      () => hub.restart(),
    ),
    // Every change of project restarts the hub; the flag tells it whether the primary folder is
    // another one.
    projectChanged: (_roots, primaryChanged) => hub.restart(primaryChanged),
    refreshLabels: () => hub.refreshLabels(),
    cleanups: { code: () => hub.dispose() },
  };
}
