/*
 * Assembles the window's workbench: page skeleton, status bar, explorer, docks, editor area and
 * commands, then the features on top. These parts refer to one another in circles, so many ports
 * are arrow functions over constants declared further down, and they must not be called until
 * those constants are set. Once `services` exists, `join` hooks each feature into commands, docks,
 * guards and cleanups. The close handling is wired last, when the parts it may have to tear down
 * are there.
 */
import { isCancellation } from '#contracts/shared/boundary/index.ts';
import { selectDefaultRoot, selectRootForPath } from '#core/shared/platform/workspace-roots.ts';
import { failureText } from '#core/shared/text/failure-text.ts';
import { WindowCleanups } from '../application/lifecycle/cleanup-steps.ts';
import { ProtectedSaveRefusedError } from '../application/documents/protected-config/protected-config-tab.ts';
import { CloseGuards } from '../application/lifecycle/close-guards.ts';
import { openCoreView } from '../application/tabs/core-view.ts';
import { ASSISTANT_CONTEXT_DECLINED } from '../model/assistants/contract.ts';
import { plainAssistantFailure } from '../model/assistants/failure-text.ts';
import type { WindowPluginHost } from '../plugin-host/contract.ts';
import { createRendererDiagnostics } from '../ui/adapters/host/diagnostics.ts';
import { hostViewKey } from '../ui/docks/contract.ts';
import { composeExplorer } from '../ui/explorer/compose-explorer.ts';
import { buildSkeleton } from '../ui/skeleton.ts';
import { RunningWork } from '../ui/views/running/running-work.ts';
import { renderHitText } from '../workbench/editor/find/hit-text.ts';
import type { AppRuntime, AppRuntimeSlot, RevocableValue } from './app-runtime.ts';
import { composeCommands } from './compose-commands.ts';
import { composeEditorArea } from './compose-editor-area.ts';
import { composeFrame } from './compose-frame.ts';
import { composePalette } from './compose-palette.ts';
import { composePanels } from './compose-panels.ts';
import { composeSettings } from './compose-settings.ts';
import { composeStatus } from './compose-status.ts';
import { composeWindowClose } from './compose-window-close.ts';
import { coreCommands, routerPorts } from './core-commands.ts';
import type { WindowFeature, WorkbenchServices } from './features/contract.ts';
import { FeatureSet } from './features/feature-set.ts';
import { joinFeatures } from './features/index.ts';

export interface WorkbenchPorts extends Pick<WorkbenchServices, 'hostApi' | 'product' | 'settings' | 'lifecycle'> {
  /**
   * This code reads the slot but does not fill it. While it is empty, `refresh` does nothing and
   * the status bar finds no tabs to describe.
   */
  readonly runtime: AppRuntimeSlot;
  readonly pluginHostSlot: RevocableValue<WindowPluginHost>;
}

/** Builds the parts that every feature may use into the page. Features join in `features/index.ts`, not here. */
export function composeWorkbench({ runtime, pluginHostSlot, ...ports }: WorkbenchPorts): AppRuntime {
  const { hostApi, settings, lifecycle } = ports;
  const page = buildSkeleton();
  const features = new FeatureSet();
  const cleanups = new WindowCleanups();
  // Looked up on each call, so callers see a host that was put into the slot after composition, or
  // `undefined` while there is none.
  const pluginHost = () => pluginHostSlot.current;
  // Whoever chose not to send something needs no news of it.
  const notify: WorkbenchServices['notify'] = (message, ...rest) =>
    message === ASSISTANT_CONTEXT_DECLINED ? () => undefined : status.notify(plainAssistantFailure(message), ...rest);
  // Once the lifecycle is aborted, failures are not logged: work cut off by the closing window is
  // expected to fail.
  const reportBackgroundError = (label: string, error: unknown): void => {
    if (!lifecycle.signal.aborted) console.error(`[app] ${label} failed:`, error);
  };
  // Cancellations and refused protected saves end here in silence; other failures are logged and
  // shown as errors. The operation must fail by rejecting, because a synchronous throw happens
  // before `catch` is attached.
  const runBackground = (label: string, operation: () => Promise<unknown>): void => {
    operation().catch((error: unknown) => {
      if (isCancellation(error) || error instanceof ProtectedSaveRefusedError) return;
      reportBackgroundError(label, error);
      notify(failureText(error), true);
    });
  };
  // The common services that panels, editor area and router ports need before the full `services`
  // object can exist.
  const base = { ...ports, page, pluginHost, notify, runBackground, reportBackgroundError };
  // Features hear of tab changes once the runtime is in its slot, not while they are still being
  // joined.
  const refresh = (): void => {
    if (runtime.current) features.tell((each) => each.tabsChanged?.());
  };

  // Composed before `docks`, `tabs` and `commands`, which its ports name. That works because
  // drawing waits for an animation frame, and no frame can run until this synchronous function has
  // returned.
  const status = composeStatus({
    slots: page.statusBar.slots,
    settings: () => settings.current,
    tabs: () => runtime.current?.tabs,
    problemCounts: () => docks.problemStore.counts(),
    showProblems: () => docks.panels.bottom.show('problems'),
    unseenNotices: () => docks.journal.unseenCount,
    showNotices: () => docks.panels.bottom.show('environment'),
    // The id is derived from the text, so the same message put aside twice uses the same id, and
    // the returned function resolves the entry by that id.
    putAside(text) {
      const id = `notice:${text}`;
      docks.journal.report({ id, severity: 'failed', title: text, detail: '' });
      return () => docks.journal.resolve(id);
    },
    goToLine: () => commands.menu.run('go-to-line'),
    statusSections: () => features.gather((each) => each.statusSections?.()),
    // Each drawing of the bar also tells the plugin host about the active editor, so these calls
    // share the bar's rate limit.
    onRefresh: () => pluginHost()?.activeEditorChanged(),
    runBackground,
  });
  const explorer = composeExplorer({
    host: hostApi,
    elements: page.explorer,
    settings,
    notify,
    renderHitText,
    showPanel: () => docks.sidePanels.show(hostViewKey('explorer'), true),
    showPanelForFolders: () => docks.sidePanels.showForFolders(hostViewKey('explorer')),
    onFileOpen: (path, request) => tabs.editorTabs.openFilePath(path, request),
    onFileRenamed: (from, to) => tabs.workspace.retargetTabsForRename(from, to),
    // Without document comparisons this resolves and does nothing.
    onCompare: async (left, right) => tabs.documentComparisons?.compare(left, right),
    onFileTrashed: (path) => tabs.workspace.closeTabsForPath(path),
    getFileTabState: (path) => tabs.workspace.getFileTabState(path),
    writeClipboardText: (text) => hostApi.clipboardWriteText(text),
    openFolder: () => runBackground('open folder', () => tabs.workspace.openFolderViaDialog()),
    closeFolder: (folder) => runBackground('close folder', () => tabs.workspace.closeFolder(folder)),
    openFoldersChanged: () => tabs.session.schedule(),
    movePaths: (moves, signal) => features.ports.movePaths(moves, signal),
    menuRows: () => features.menuRows((each) => each.explorerMenu?.()),
    onFindInFiles: () => features.ports.toggleFind(),
  });
  const { sidebar } = explorer;
  const docks = composePanels({
    ...base,
    features,
    sidebar,
    // A function, because the editor area that yields `tabs` is composed after the docks and takes
    // them as input.
    tabs: () => tabs,
    persist: (patch) => runBackground('store layout', () => settings.persistOnly(patch)),
    bottomChanged: () => tabs.session.schedule(),
    activatePanel: (panel) => features.ports.activatePanel(panel),
  });
  docks.sidePanels.show(hostViewKey('explorer'));
  // `status.update` can be passed bare since it uses no `this`. The lifecycle owns the
  // subscription.
  lifecycle.own(docks.problemStore.onChange(status.update));
  const area = composeEditorArea({ ...base, docks, status, explorer, features, tabsChanged: refresh });
  const { tabs, fileHandlers, editorExtFactories } = area;
  // `titleBar` comes from a feature joined further down, so the main menu must not be opened
  // before that point.
  const commands = composeCommands({
    ...routerPorts({ ...base, tabs, docks }),
    platform: hostApi.platform,
    settings: () => settings.current,
    features,
    openMainMenu: () => titleBar.openMainMenu(),
  });

  const services: WorkbenchServices = {
    ...base,
    ...area,
    docks,
    sidebar,
    status,
    commands,
    diagnostics: createRendererDiagnostics(hostApi),
    closeGuards: new CloseGuards(),
    runningWork: new RunningWork(),
    // Gives `undefined` when no tab is active.
    activeEditor: () => tabs.groups.activeTab && tabs.sessions.getEditor(tabs.groups.activeTab.id),
    // A file tab with a path picks the root for that path. An untitled document, another kind of
    // tab or no tab falls back to the default root. A selection in any other state than `selected`
    // gives `undefined`.
    workspaceRootForActiveFile() {
      const { activeTab } = tabs.groups;
      const { folders } = tabs.workspace;
      const selection =
        activeTab?.kind === 'file' && activeTab.filePath !== undefined
          ? selectRootForPath(folders, activeTab.filePath, hostApi.platform)
          : selectDefaultRoot(folders, hostApi.platform);
      return selection.state === 'selected' ? selection.root.path : undefined;
    },
    editorServices: { declaredLanguage: (fileName) => features.ports.declaredLanguage(fileName) },
    refreshEditorExtensions: () => tabs.editorTabs.refreshEditorExtensions(),
    openCoreView: (title, render, onClose) => openCoreView(tabs, title, render, onClose),
    join,
  };
  /** What is not handed over here is asked of the set when it is needed. */
  function join<Feature extends WindowFeature>(feature: Feature): Feature {
    // Added to the set first, so lookups through `features` already find it while its parts are
    // being hooked up. `join` is hoisted and can be named inside `services`, but its body reads
    // that constant, so it must not be called before `services` is complete.
    features.add(feature);
    commands.offer(feature.routes ?? {});
    for (const { id, titleKey, icon, view } of feature.sideViews ?? []) docks.panels.sideView(id, titleKey, icon, view);
    for (const tab of feature.bottomViews ?? []) docks.panels.addView(tab);
    if (feature.problems) docks.problemStore.connect(feature.problems);
    if (feature.runningWork) services.runningWork.register(feature.runningWork);
    if (feature.closeGuard) services.closeGuards.register(feature.closeGuard);
    // `dispose` is looked up on the feature at cleanup time; a feature without one makes the step
    // empty.
    cleanups.add({ features: () => feature.dispose?.() });
    cleanups.add(feature.cleanups ?? {});
    // Asks for a redraw because the bar may have been requested before this feature's sections
    // were known.
    if (feature.statusSections) status.update();
    return feature;
  }

  // Added apart from the record below, which has its own `frame` step: one object literal cannot
  // hold the same key twice, and the later entry would replace this one.
  cleanups.add({ frame: () => settings.dispose() });
  cleanups.add({
    // Cancels the pending session save that `schedule` may have left behind.
    sessionSave: () => tabs.session.cancel(),
    panels: () => docks.panels.dispose(),
    comparisons: () => tabs.comparisons?.dispose(),
    persistence: () => tabs.persistence.dispose(),
    workspaceShell: () => tabs.workspace.dispose(),
    documentSessions: () => tabs.dispose(),
    fileHandlers: () => fileHandlers.table.clear(),
    fileHandlerWaitlist: () => fileHandlers.waitlist.dispose(),
    editorExtensionFactories: () => editorExtFactories.clear(),
    explorer: () => explorer.dispose(),
    statusBar: () => status.dispose(),
    sidePanels: () => docks.dispose(),
    frame: () => commands.dispose(),
  });
  const palette = composePalette({ hostApi, settings: () => settings.current, tabs, commands, features });
  // The palette is built before the joins because the core commands, the frame and the settings
  // all take it.
  join(coreCommands(services, palette));
  // `join` returns the very feature it was given, with its own type, which is how the title bar
  // and the welcome part come out here.
  const { titleBar, welcome } = join(composeFrame(services, palette));
  join(composeSettings({ ...services, features, titleBar, welcome, palette }));
  joinFeatures(services);
  // Runs after the features have joined, so the title bar is refreshed with their contributions in
  // place.
  titleBar.refresh();

  const windowLifecycle = composeWindowClose({ ...services, features, cleanups, pluginHostSlot });
  const parts = { windowLifecycle, tabs, docks, status, titleBar, welcome, commands, refresh };
  // Read after `joinFeatures`, so the port is taken with the features already in the set.
  return { ...parts, pluginHost: features.ports.pluginHost };
}
