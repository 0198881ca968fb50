import { isCancellation } from '#contracts/shared/boundary/index.ts';
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import { systemClock } from '#core/shared/lifecycle/clock.ts';
import type { AppLifecycle } from '../application/lifecycle/app-lifecycle.ts';
import { CloseGuards } from '../application/lifecycle/close-guards.ts';
import { noCodeFeatures } from '../application/documents/contract.ts';
import { composeTabs, type Tabs } from '../application/tabs/compose-tabs.ts';
import type { SettingsService } from '../settings/settings-service.ts';
import { chooseDialog, confirmUnsavedDialog } from '../ui/dialogs/choose-dialog.ts';
import { hostViewKey } from '../ui/docks/contract.ts';
import { installContextMenuKey } from '../ui/menus/context-menu-key.ts';
import { withTextFieldHistory } from '../ui/commands/text-field-history.ts';
import { showContextMenu } from '../ui/menus/context-menu.ts';
import { composeExplorer } from '../ui/explorer/compose-explorer.ts';
import { installCustomScrollbars } from '../ui/scrollbars/custom-scrollbars.ts';
import { buildSkeleton } from '../ui/skeleton.ts';
import type { FolderPorts } from '../ui/titlebar/contract.ts';
import { TitleBar } from '../ui/titlebar/title-bar.ts';
import { WelcomeScreen } from '../ui/welcome/welcome-screen.ts';
import { renderHitText } from '../workbench/editor/find/hit-text.ts';
import type { Tab } from '../workbench/tabs/contract.ts';
import { editorCommandRoutes } from '../workbench/editor/commands.ts';
import { createEditor } from '../workbench/editor/create-editor.ts';
import { DiffJobs } from '../workbench/editor/diff/diff-jobs.ts';
import { foldingCommandRoutes } from '../workbench/editor/folding/fold-commands.ts';
import { saveSupportBundle, showAbout } from './about.ts';
import type { AppRuntime, AppRuntimeSlot } from './app-runtime.ts';
import { commandConditions } from './command-conditions.ts';
import { compareWith } from './compare-command.ts';
import { composeCommands } from './compose-commands.ts';
import { composeEdits } from './compose-edits.ts';
import { composePalette } from './compose-palette.ts';
import { composePanels } from './compose-panels.ts';
import { composePreview } from './compose-preview.ts';
import { composeSettings } from './compose-settings.ts';
import { composeStatus } from './compose-status.ts';
import { composeTerminals } from './compose-terminals.ts';
import { composeWindowClose } from './compose-window-close.ts';
import { installFieldMenu } from './field-menu.ts';
import { textMenuEntries } from './text-menu.ts';
import { toggleExplorer } from './toggle-explorer.ts';
import { noticeUnwatchedFolders } from './watch-notices.ts';

export interface WorkbenchPorts {
  readonly hostApi: HostApi;
  readonly settings: SettingsService;
  readonly lifecycle: AppLifecycle;
  readonly runtime: AppRuntimeSlot;
}

/** Builds every part of the workbench into the page and joins them. */
export function composeWorkbench({ hostApi, settings, lifecycle, runtime }: WorkbenchPorts): AppRuntime {
  const page = buildSkeleton();
  const current = () => settings.current;
  const reportBackgroundError = (label: string, error: unknown): void => {
    if (!lifecycle.signal.aborted) console.error(`[app] ${label} failed:`, error);
  };
  const runBackground = (label: string, operation: () => Promise<unknown>): void => {
    operation().catch((error: unknown) => {
      if (isCancellation(error)) return;
      reportBackgroundError(label, error);
      status.notify(error instanceof Error ? error.message : String(error), true);
    });
  };
  const persist = (patch: Parameters<SettingsService['persistOnly']>[0]): void =>
    runBackground('store layout', () => settings.persistOnly(patch));

  const status = composeStatus({
    slots: page.statusBar.slots,
    settings: current,
    tabs: () => runtime.current?.tabs,
    problemCounts: () => ({ errors: 0, warnings: 0 }),
    showProblems: () => docks.panels.bottom.show('problems'),
    unseenNotices: () => docks.journal.unseenCount,
    showNotices: () => docks.panels.bottom.show('environment'),
    goToLine: () => commands.menu.run('go-to-line'),
    runBackground,
  });
  const { notify, update: updateStatus } = status;

  const explorer = composeExplorer({
    host: hostApi,
    elements: page.explorer,
    settings,
    notify,
    renderHitText,
    showPanel: () => docks.sidePanels.show(hostViewKey('explorer')),
    onFileOpen: (path, request) => tabs.editorTabs.openFilePath(path, request),
    onFileRenamed: (from, to) => tabs.workspace.retargetTabsForRename(from, to),
    onCompare: async (left, right) => tabs.documentComparisons?.compare(left, right),
    onFileTrashed: (path) => tabs.workspace.closeTabsForPath(path),
    getFileTabState: (path) => tabs.workspace.getFileTabState(path),
    writeClipboardText: (text) => hostApi.clipboardWriteText(text),
    openFolder: () => runBackground('open folder', () => tabs.workspace.openFolderViaDialog()),
    closeFolder: (folder) => runBackground('close folder', () => tabs.workspace.closeFolder(folder)),
    openFoldersChanged: () => tabs.session.schedule(),
    onFindInFiles: () => edits.toggleFind(),
  });
  const docks = composePanels({
    page,
    hostApi,
    settings,
    tabs: () => tabs,
    persist,
    notify,
    runBackground,
    sidebar: explorer.sidebar,
    bottomChanged: () => tabs.session.schedule(),
  });
  const { problems, bottom } = docks.panels;
  docks.sidePanels.show(hostViewKey('explorer'));
  lifecycle.own(docks.journal.onChange(updateStatus));
  const refreshTree = (): void => void explorer.sidebar.refresh();
  lifecycle.own(noticeUnwatchedFolders({ hostApi, journal: docks.journal, notify, refreshTree }));

  const previews = composePreview({ hostApi, settings, tabs: () => tabs });
  const newTerminal = (): void => void terminals.open();
  const tabs: Tabs = composeTabs({
    host: hostApi,
    container: page.groups,
    clock: systemClock,
    settings: current,
    theme: () => settings.theme,
    createEditor: (options) => createEditor(options, { declaredLanguage: () => undefined }),
    setSideBySide: (sideBySide) =>
      runBackground('switch comparisons', () => settings.update({ 'diff.renderSideBySide': sideBySide })),
    compareWith: compareDocument,
    code: {
      ...noCodeFeatures,
      showNavigationMenu(tabId, offset, x, y) {
        const editor = tabs.sessions.getEditor(tabId);
        if (editor) showContextMenu(x, y, textMenuEntries({ host: hostApi, runBackground }, editor.view, offset));
      },
    },
    computeDiff: new DiffJobs(() => new Worker('workers/diff.js', { type: 'module' })).compute,
    createPreview: previews.createPreview,
    lifecycle,
    choose: chooseDialog,
    chooseSavePath: hostApi.chooseSavePath,
    confirmUnsaved: confirmUnsavedDialog,
    showMenu: (x, y, entries) => showContextMenu(x, y, entries),
    newTerminal,
    notify,
    reportBackgroundError,
    runBackground,
    updateStatus,
    explorer: explorer.workspacePorts,
    panels: {
      capture: () => ({
        openFolders: explorer.sidebar.openFolders(),
        bottom: bottom.isShown ? (bottom.activeTab ?? null) : null,
      }),
      restore({ bottom: view, openFolders }) {
        void explorer.sidebar.restoreOpenFolders(openFolders);
        if (view === null) bottom.hide();
        else bottom.show(view);
      },
    },
    reloadConfiguration: () => settings.reload(),
    tabsChanged: () => refresh(),
    documentSaved: () => docks.panels.activeFileChanged(),
    projectChanged() {
      edits.review.discard();
      titleBar.refresh();
      void welcome.refresh();
      palette.invalidateFiles();
    },
    folderChanged: () => palette.invalidateFiles(),
  });

  function compareDocument(document: Tab | undefined): void {
    runBackground('compare', () => compareWith({ tabs, chooseFile: hostApi.chooseFile }, document));
  }

  const closeGuards = new CloseGuards();
  const edits = composeEdits({
    hostApi,
    settings,
    tabs,
    docks,
    sidebar: explorer.sidebar,
    closeGuards,
    notify,
    runBackground,
  });
  docks.panels.timeline.connectRefactoring(edits.review);
  const terminals = composeTerminals({ hostApi, settings, tabs, status });

  const withView = (run: Parameters<Parameters<typeof editorCommandRoutes>[0]>[0]): void => {
    const { activeTab } = tabs.groups;
    const editor = activeTab && tabs.sessions.getEditor(activeTab.id);
    if (editor) run(editor.view);
  };
  const editorRoutes = editorCommandRoutes(withView);
  const foldingRoutes = foldingCommandRoutes(withView);
  const commands = composeCommands({
    platform: hostApi.platform,
    settings: current,
    activeTarget: () => tabs.groups.activeTab,
    runBackground,
    newFile: () => void tabs.editorTabs.newFile(),
    togglePreview: () => tabs.editorTabs.previews.toggle(),
    splitRight: () => tabs.groups.openSplit('right'),
    splitDown: () => tabs.groups.openSplit('down'),
    newTerminal,
    openSettings: () => settingsScreen.open(),
    toggleTheme: () =>
      runBackground('switch theme', () =>
        settings.update({ theme: settings.theme.type === 'dark' ? 'light-modern' : 'vorn-dark' }),
      ),
    toggleSidebar: () => toggleExplorer({ explorer: page.explorer, docks, tabs }),
    async openFile() {
      const path = await hostApi.chooseFile();
      if (path !== null) await tabs.editorTabs.openFilePath(path);
    },
    openFolder: () => tabs.workspace.openFolderViaDialog(),
    closeProject: () => tabs.workspace.closeProject(),
    openConfig: async () => tabs.editorTabs.openFilePath(await settings.settingsPath()),
    openProjectConfig: async () => tabs.editorTabs.openFilePath(await settings.ensureProjectSettingsFile()),
    save: (tab) => runBackground('save', () => tabs.saveTab(tab)),
    saveAs: (tab) => runBackground('save as', () => tabs.saves.saveAs(tab)),
    closeTab: (tab) => runBackground('close tab', () => tabs.closing.request(tab.id)),
    conditions: commandConditions({ tabs, ofEditor: Object.keys({ ...editorRoutes, ...foldingRoutes }) }),
    extraRoutes: {
      ...withTextFieldHistory(editorRoutes),
      ...foldingRoutes,
      ...edits.routes,
      find: () => (tabs.groups.activeTab?.kind === 'terminal' ? terminals.find() : editorRoutes.find()),
      'toggle-word-wrap': () =>
        runBackground('switch word wrap', () => settings.update({ wordWrap: !current().wordWrap })),
      'command-palette': () => void palette.open('commands'),
      'quick-open': () => void palette.open('files'),
      'go-to-line': () => void palette.open('line'),
      about: () => runBackground('about', () => showAbout(hostApi)),
      'save-support-bundle': () => runBackground('save support bundle', () => saveSupportBundle(hostApi, notify)),
      'toggle-problems': () => bottom.toggle('problems'),
      'next-problem': () => problems.step(1),
      'prev-problem': () => problems.step(-1),
      'save-all': () => runBackground('save all', () => tabs.saves.saveAll()),
      'reload-from-disk': () => tabs.reloadFromDisk(),
      'compare-with': () => compareDocument(tabs.groups.activeTab),
      'close-all-tabs': () => runBackground('close all tabs', () => tabs.closeAllTabs()),
    },
  });

  lifecycle.own(hostApi.onMenuAction((action) => void commands.router.dispatch(action)));
  const palette = composePalette({ hostApi, settings: current, tabs, commands });

  const folders: FolderPorts = {
    homeDir: hostApi.homeDir,
    currentFolder: () => tabs.workspace.primary,
    recentFolders: () => hostApi.getRecentDirectories(),
    async forgetRecentFolder(path) {
      await hostApi.removeRecentDirectory(path).catch((error: Error) => notify(error.message, true));
    },
    openRecentFolder: (path) => runBackground('open folder', () => tabs.workspace.openFolder(path)),
  };
  const titleBar = new TitleBar(page.titlebar, { commands: commands.menu, folders });
  const welcome = new WelcomeScreen(page.welcome, page.groups, { commands: commands.menu, folders });
  const scrollbars = installCustomScrollbars();
  lifecycle.own(installContextMenuKey());
  lifecycle.own(installFieldMenu({ host: hostApi, runBackground }));
  const settingsScreen = composeSettings({
    hostApi,
    settings,
    tabs,
    terminals,
    previews,
    docks,
    status,
    titleBar,
    welcome,
    commands,
    palette,
  });

  function refresh(): void {
    if (!runtime.current) return;
    const { activeElement } = document;
    const wasFree =
      page.welcome.checkVisibility() && (activeElement === document.body || page.welcome.contains(activeElement));
    welcome.setShown(tabs.groups.allTabs().length === 0);
    // The first tab could not take the keyboard as long as the welcome screen stood in its place.
    if (wasFree) tabs.groups.activeTab?.onActivate?.(true);
    commands.router.refreshCommandContext();
    palette.fileShown(tabs.groups.activeTab?.filePath);
    docks.panels.activeFileChanged();
    updateStatus();
  }

  const windowLifecycle = composeWindowClose({
    hostApi,
    lifecycle,
    closeGuards,
    runningPrograms: () => terminals.runningPrograms(),
    settings: current,
    tabs,
    app: page.app,
    finalize: [
      () => edits.dispose(),
      () => tabs.dispose(),
      () => previews.dispose(),
      () => docks.dispose(),
      () => explorer.dispose(),
      () => welcome.setShown(false),
      () => titleBar.dispose(),
      () => commands.dispose(),
      () => status.dispose(),
      () => scrollbars.dispose(),
      () => settings.dispose(),
    ],
  });
  return { windowLifecycle, tabs, docks, status, titleBar, welcome, commands, refresh };
}
