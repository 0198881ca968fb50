/*
 * Wires the editor area together: tab groups, documents, close controller, session and workspace
 * folders are built here and given to one another as ports. They refer to each other in a circle,
 * so many ports are arrow functions that read `documents`, `closing`, `session` or `workspace`
 * only when called; a call before that constant is assigned throws. Changes to tabs and layout
 * meet in `changed`, which schedules the session and queues one redraw. A close starts at
 * `requestClose` where questions may be due, and ends in `closeTab`, which asks none and tells the
 * other parts.
 */
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import type { FolderChanges } from '#contracts/shared/files/file-records.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { type PanelsPort, SessionController } from '../session/session-controller.ts';
import { SessionDrafts } from '../session/session-drafts.ts';
import type { SessionOwnerPorts } from '../session/session-owners.ts';
import { emptyGroupsOf, openTabsOf, restoreSessionTabs } from '../session/session-tabs.ts';
import type { confirmUnsavedDialog } from '../../ui/dialogs/choose-dialog.ts';
import { groupNumberKeys, tellTabsApart, type EditorGroup, type Tab } from '../../workbench/tabs/contract.ts';
import { GroupManager } from '../../workbench/tabs/group-manager.ts';
import {
  composeDocuments,
  type Documents,
  type DocumentsHost,
  type DocumentsWindow,
} from '../documents/compose-documents.ts';
import { withTimeout } from '../lifecycle/with-timeout.ts';
import { createWorkbenchFocusHandler } from '../workspace/focus-handler.ts';
import { pathComparison } from '#core/shared/platform/path-comparison.ts';
import { askAboutLeavingUnsaved, askHowToOpen } from '../workspace/project-questions.ts';
import type { ProjectSwitchPorts } from '../workspace/project-switch.ts';
import type { RootsSnapshot } from '../workspace/roots.ts';
import { WorkspaceShellController } from '../workspace/workspace-shell.ts';
import { closeWorkbenchTab } from './close-workbench-tab.ts';
import { createEditorTabLifecycle, createPreviewTabLifecycle } from './editor-tab-lifecycle.ts';
import { buildTabCloseController, type CaptureJoin, type TabCloseController } from './tab-close.ts';
import { TabLifecycles } from './tab-lifecycles.ts';
import { closeInTurn, showGroupMenu, showTabCloseContextMenu, type ShowMenu, type TabMenuPorts } from './tab-menus.ts';

/** How long a project or window waits for its last saves. Their texts are kept all the same when a disk hangs. */
const RUNNING_SAVES_MS = 10_000;

export type TabsHost = DocumentsHost &
  Pick<
    HostApi,
    | 'platform'
    | 'saveSession'
    | 'loadSession'
    | 'clearSession'
    | 'writeDraft'
    | 'startupFolder'
    | 'activateWorkspace'
    | 'setWorkspaceRoots'
    | 'chooseFolder'
    | 'watchFolders'
    | 'onFoldersChanged'
  >;

/** What the explorer does for the window's folders. */
export interface ExplorerPorts extends Pick<ProjectSwitchPorts, 'foldersAsked'> {
  readonly commitRoots: (snapshot: RootsSnapshot) => void;
  readonly revealRoot: (folder: string) => void;
  readonly revealPath: (path: string) => Promise<unknown>;
  readonly applyFolderChanges: (changes: FolderChanges) => void;
}

/** What plugins do when the window changes its project or closes a tab. */
export interface PluginPorts {
  readonly suspend: () => Promise<void>;
  readonly tabClosed: (tabId: string, filePath: string | undefined) => void;
  readonly prepareClose?: (tabId: string, capture: CaptureJoin) => Promise<boolean>;
}

export interface TabsWindow extends DocumentsWindow {
  readonly host: TabsHost;
  /** The element of the editor area. */
  readonly container: HTMLElement;
  readonly lifecycle: DocumentsWindow['lifecycle'] & {
    run(operation: (signal: AbortSignal) => Promise<void>): Promise<void>;
  };
  readonly confirmUnsaved: typeof confirmUnsavedDialog;
  readonly showMenu: ShowMenu;
  readonly tabMenu?: TabMenuPorts['tabMenu'];
  readonly newTerminal: () => void;
  /** Compares a document with what the person chooses next. */
  readonly compareWith?: ((tab: Tab) => void) | undefined;
  readonly runBackground: (label: string, operation: () => Promise<unknown>) => void;
  readonly explorer: ExplorerPorts;
  /** Kept with the session. Tell `session.schedule` when they show something else. */
  readonly panels?: PanelsPort | undefined;
  readonly sessionOwners?: SessionOwnerPorts | undefined;
  /** Absent in a window without plugins. */
  readonly plugins?: PluginPorts | undefined;
  /** A guarded configuration was closed. */
  readonly protectedClosed?: ((tabId: string) => void) | undefined;
  /** Reads the settings of the project that the window shows now. */
  readonly reloadConfiguration: () => Promise<void>;
  /** Tabs or groups came, went or moved, or another tab is active: for the welcome screen and the commands' context. */
  readonly tabsChanged: () => void;
  /** Settles once no edit is being written to the project's files. */
  readonly editsWritten?: (() => Promise<void>) | undefined;
  readonly projectChanged: (current: RootsSnapshot, primaryChanged: boolean) => void;
  readonly folderChanged?: ((changes: FolderChanges) => void) | undefined;
  /** The window moved a file or folder; its documents follow. */
  readonly pathMoved?: ((oldPath: string, newPath: string) => void) | undefined;
  /** Releases what else belonged to a closed project. */
  readonly clearProjectState?: (() => void) | undefined;
}

export interface Tabs extends Documents {
  readonly groups: GroupManager;
  /** Other kinds of tabs register theirs here. */
  readonly lifecycles: TabLifecycles;
  readonly closing: TabCloseController;
  readonly session: SessionController;
  readonly workspace: WorkspaceShellController;
  /** Closes a tab without a question. */
  readonly closeTab: (tabId: string) => void;
  readonly closeAllTabs: () => Promise<void>;
  readonly saveTab: (tab: Tab) => Promise<boolean>;
  readonly reloadFromDisk: () => void;
  readonly dirtyTabs: () => readonly Tab[];
  /** The settings or the theme changed. */
  readonly applySettings: () => void;
  /** The language changed. */
  readonly refreshLabels: () => void;
}

/** Builds the editor area: groups, tabs and their documents, the session and the window's folders. */
export function composeTabs(window: TabsWindow): Tabs {
  const { explorer, host, lifecycle, notify, plugins, runBackground, settings, showMenu, updateStatus } = window;
  // Groups, documents, session and workspace share this one comparison, so they agree on which
  // paths are the same on the host's platform.
  const paths = pathComparison(host.platform);
  // Shared by the documents and the session; `closeTab` makes it forget a tab once the tab's
  // persistence is removed.
  const drafts = new SessionDrafts(host.writeDraft, window.clock);
  const lifecycles = new TabLifecycles();
  const requestClose = (tab: Tab): Promise<void> => closing.request(tab.id);
  const scheduleSession = (): void => session.schedule();

  const focusGroup = createWorkbenchFocusHandler<EditorGroup>({
    setActive: (group) => groups.setActive(group),
    updateStatus,
    autoReveal: () => settings()['explorer.autoReveal'],
    runBackground,
    revealPath: explorer.revealPath,
  });
  // The tab that was active at the last `activeChanged`. Comparing with it tells a real switch of
  // tabs from a repeated call.
  let shown: Tab | undefined;
  // True from the first change until the queued microtask runs, so that further changes in between
  // do not queue another redraw.
  let isRefreshQueued = false;
  const groups: GroupManager = new GroupManager(window.container, {
    requestClose: (tab) => void requestClose(tab),
    showTabMenu: (group, tab, at) => showTabCloseContextMenu({ ...window, groups, requestClose }, group, tab, at),
    showGroupMenu: (group, at) =>
      showGroupMenu({ showMenu, split: (each) => groups.openSplit('down', each), requestClose }, group, at),
    togglePreview: (group) => documents.editorTabs.previews.toggle(group),
    newTerminal: window.newTerminal,
    // From tab A to tab B, `left` is A and `shown` becomes B: A is saved if the settings want it
    // on focus loss, and B's group gets the focus work. When the same tab is reported again, only
    // `changed` runs. After the last tab is gone `shown` is undefined and nothing is focused.
    // `shown` is set before the calls so that a nested call compares with the new tab.
    activeChanged() {
      const left = shown;
      shown = groups.activeTab;
      if (left && left !== shown) void documents.saves.saveOnFocusLoss('editor', [left.id]);
      if (shown && left !== shown) focusGroup(groups.active);
      changed();
    },
    layoutChanged: changed,
    samePath: paths.isSame,
  });
  /** Many tabs may come and go in one task: what they change on screen is drawn once. */
  function changed(): void {
    // Stands before the guard on purpose: ten changes in one task schedule the session ten times
    // but draw once.
    scheduleSession();
    if (isRefreshQueued) return;
    isRefreshQueued = true;
    // A microtask runs after the current synchronous code, so `refresh` sees the tabs and groups
    // as that code leaves them.
    queueMicrotask(refresh);
  }
  // The flag is cleared first, so a change that happens while this runs queues another refresh
  // instead of being lost. Groups that still await tabs are kept although no tab is open.
  function refresh(): void {
    isRefreshQueued = false;
    // An editor area without tabs starts afresh, with one group.
    if (groups.allTabs().length === 0 && !groups.awaitsTabs)
      for (const group of groups.groups) groups.closeGroup(group);
    // Comes after the empty groups were closed, so titles are told apart only among the groups
    // that remain.
    tellTabsApart(groups.groups);
    for (const group of groups.groups) {
      // The preview button follows the active tab of its own group, not the active tab of the
      // window.
      const { visible, pressed } = documents.editorTabs.previews.stateOf(group.active);
      group.setPreviewState(visible, pressed);
    }
    updateStatus();
    window.tabsChanged();
  }

  // `closeTab` and `changed` are function declarations and can be passed before their text. The
  // constants they use, such as `session`, must exist by the time they are first called. The named
  // ports come after `...window`, so they win over entries of the same name.
  const documents = composeDocuments({
    ...window,
    groups,
    paths,
    drafts,
    closeTab,
    scheduleSession,
    tabChanged: changed,
  });
  const { code, comparisons, editorTabs, persistence, saves, sessions, sync } = documents;

  // Both kinds share these ports, and only `closed` tells them apart: a file ends in the code
  // services, a guarded configuration at the window.
  for (const kind of ['file', 'protected'] as const) {
    lifecycles.register(
      createEditorTabLifecycle(kind, {
        stateOf: (tab) => editorTabs.stateOf(tab),
        restoreTab: (path, state, group) => editorTabs.restoreTab(path, state, group),
        saveTab: (tab) => saves.save(tab),
        activateTab: (tabId) => groups.activateTab(tabId),
        closed(tab, receipt) {
          // The receipt is the one `closeWorkbenchTab` took before its first step, so it describes
          // the editor as it was when the close began.
          if (tab.kind === 'file') code.documentClosed(tab.id, tab.filePath, receipt);
          else window.protectedClosed?.(tab.id);
        },
      }),
    );
  }
  lifecycles.register(createPreviewTabLifecycle((tabId) => groups.activateTab(tabId)));
  if (comparisons) lifecycles.register(comparisons.lifecycle());

  // Guards, preparation and saving go through `lifecycles`, so each kind of tab answers for itself
  // and a new kind needs no change here.
  const closing = buildTabCloseController({
    ...window,
    findTab: (tabId) => groups.findTab(tabId)?.tab,
    prepareClose: (tab) => lifecycles.prepareClose(tab),
    preparePluginClose: plugins?.prepareClose,
    closeGuardReason: (tab) => lifecycles.closeGuard(tab),
    saveTab: (tab) => lifecycles.save(tab),
    closeTab,
  });

  function closeTab(tabId: string): void {
    // Both lookups must happen before the close, because afterwards the tab and its group can no
    // longer be found by this id.
    const place = groups.findTab(tabId);
    const preview = groups.findPreviewFor(tabId);
    closeWorkbenchTab(
      {
        groups,
        sessions,
        // `closeWorkbenchTab` sets the order of these ports, not this object. It stops after the
        // step that gave the tab another file or editor, and the later ones are then not told.
        cancelOpening: (id) => editorTabs.documentClosed(id),
        lifecycleClosed: (tab, receipt) => lifecycles.onClosed(tab, receipt),
        documentClosed: (id) => sync.closed(id),
        persistenceClosed(id) {
          persistence.remove(id);
          drafts.forget(id);
        },
        pluginClosed: (id, filePath) => plugins?.tabClosed(id, filePath),
        updateToolbar: changed,
        scheduleSession,
      },
      tabId,
    );
    // A tab that is still there, because a step gave it another file, keeps its preview.
    if (preview && !groups.findTab(tabId)) closeTab(preview.tab.id);
    // The group that was opened for a preview goes with it.
    if (place?.tab.kind === 'preview' && place.tab.sourceTabId !== undefined) groups.closeGroup(place.group);
  }

  const session: SessionController = new SessionController({
    ...window,
    startupFolder: host.startupFolder,
    drafts,
    reopensTabs: () => settings().restoreSession,
    isInside: paths.isInside,
    isRunning: () => lifecycle.isRunning,
    folders: () => workspace.folders,
    // This and the next three ports read the groups when they are called, so a stored session
    // shows the state of that moment.
    openTabs: () => openTabsOf(groups, lifecycles),
    activeGroupIndex: () => groups.groups.indexOf(groups.active),
    layout: () => groups.layout(),
    emptyGroups: () => emptyGroupsOf(groups),
    // Waits for at most RUNNING_SAVES_MS. A rejection, from the timeout or from a save, becomes
    // undefined, so a hanging disk cannot hold up the project or window for good.
    settleSaves: () => withTimeout(persistence.settled(), RUNNING_SAVES_MS, 'running saves').catch(() => undefined),
    readTab: (tabId) => editorTabs.openings.load(tabId),
    replaceFolder: (folder) => workspace.restoreReplace(folder),
    attachFolder: (folder) => workspace.restoreAttach(folder),
    closeTab,
    // The empty map names no tabs to wait for. While `awaitsTabs` holds, `refresh` leaves the
    // groups of an empty editor area alone.
    pluginTabsRestored: () => groups.awaitTabs(new Map()),
    restoreTabs: (snapshot, folder) => restoreSessionTabs(snapshot, folder, groups, lifecycles),
  });

  const workspace: WorkspaceShellController = new WorkspaceShellController({
    ...explorer,
    paths,
    groups,
    signal: lifecycle.signal,
    notify,
    updateStatus,
    closeTab,
    // The steps are awaited in turn, and one that rejects keeps the later ones from running: tabs
    // are closed only after the host has activated the primary folder, and folders are watched
    // only after they were set as roots.
    async activateRoots({ folders, primary }) {
      await host.activateWorkspace(primary);
      await session.closeTabsBehind(primary);
      await host.setWorkspaceRoots([...folders]);
      await host.watchFolders([...folders]);
    },
    onListenerError: (error) => window.reportBackgroundError('workspace listener', error),
    // The async wrapper gives a promise in each case; where the window has no such port it
    // resolves at once. `suspendExtensions` below works alike.
    editsWritten: async () => window.editsWritten?.(),
    flushSession: (folders) => session.flush(folders),
    // Schedules and redraws after a failed leave too, and passes the result or the error on to the
    // caller.
    leaveSession: (...leaving) => session.leave(...leaving).finally(changed),
    confirmNotKept: (names) => askAboutLeavingUnsaved(window.choose, names),
    suspendExtensions: async () => plugins?.suspend(),
    reloadConfiguration: window.reloadConfiguration,
    adoptSession: (primary) => session.adopt(primary),
    scheduleSession,
    projectRootsChanged: window.projectChanged,
    chooseFolder: host.chooseFolder,
    chooseOpenMode: (current, next) => askHowToOpen(window.choose, current, next),
    confirmCloseTabs,
    requestCloseTabs,
    clearProjectState: () => window.clearProjectState?.(),
    pathMoved: (oldPath, newPath) => window.pathMoved?.(oldPath, newPath),
    retargetDocument: documents.retarget,
    fireFolderChanges(changes) {
      // Among so many changes may be the loss of the whole folder, which the watch over single files does not see.
      if (changes.bulk) documents.sync.checkAll();
      // With `bulk` each comparison counts as changed, since `paths` need not name its file.
      // Otherwise only listed paths do: with `/a/x.ts` in the list, `/a/y.ts` is left alone.
      comparisons?.filesChanged((path) => changes.bulk || changes.paths.includes(path));
      window.folderChanged?.(changes);
    },
  });

  /** Documents that the session keeps come back with the project; the others are closed with their questions. */
  async function confirmCloseTabs(): Promise<boolean> {
    // An unsaved file has a session input and is not asked about. An unsaved guarded configuration
    // has none, but has a guard, so it is asked.
    const isAsked = (tab: Tab): boolean => !lifecycles.inputFor(tab) && lifecycles.closeGuard(tab) !== undefined;
    return requestCloseTabs(groups.allTabs().flatMap(({ tab }) => (isAsked(tab) ? [tab] : [])));
  }

  async function requestCloseTabs(tabs: readonly Tab[]): Promise<boolean> {
    // Asks one at a time and stops at the first tab that is still open; those closed before it
    // stay closed. `requestClose` returns no answer, so the groups are looked at instead. An empty
    // list gives true.
    for (const tab of tabs) {
      await requestClose(tab);
      if (groups.findTab(tab.id)) return false;
    }
    return true;
  }

  // One signal for the three listeners below, so that a single abort in `dispose` removes them.
  const listeners = new AbortController();
  const { signal } = listeners;
  globalThis.addEventListener('keydown', (event) => groupNumberKeys(event, groups), { signal });
  globalThis.addEventListener(
    'blur',
    () =>
      void saves.saveOnFocusLoss(
        'window',
        dirtyTabs().map(({ id }) => id),
      ),
    { signal },
  );
  window.container.addEventListener(
    'focusout',
    ({ relatedTarget }) => {
      const tab = groups.activeTab;
      // Focus that moves within the tab's pane is no loss. `relatedTarget` is null when nothing on
      // the page takes the focus, which counts as outside. The loss of the whole window is left to
      // the `blur` listener, which saves for all unsaved tabs and not just the active one.
      const isInside = relatedTarget instanceof Node && tab?.pane.contains(relatedTarget);
      // Where the whole window loses the focus, the page has none.
      if (tab && !isInside && document.hasFocus()) void saves.saveOnFocusLoss('editor', [tab.id]);
    },
    { signal },
  );
  const stopFollowingFolders = host.onFoldersChanged((changes) => workspace.acceptFolderChanges(changes));

  // Asks the lifecycle and not `tab.dirty`, since the kind of tab decides; a preview, for one, is
  // never unsaved.
  function dirtyTabs(): readonly Tab[] {
    return groups.allTabs().flatMap(({ tab }) => (lifecycles.isDirty(tab) ? [tab] : []));
  }

  // `...documents` comes first so that the `dispose` below takes the place of the documents' own,
  // which it calls itself.
  return {
    ...documents,
    groups,
    lifecycles,
    closing,
    session,
    workspace,
    closeTab,
    // The tabs are listed before the first close, because closing changes the groups while the
    // list is worked through.
    closeAllTabs: () =>
      closeInTurn(
        groups.allTabs().map(({ tab }) => tab),
        requestClose,
      ),
    saveTab: (tab) => lifecycles.save(tab),
    // Does nothing for untitled documents and other kinds of tabs. The tab is fixed before the
    // background work starts, so a switch meanwhile does not redirect the reload or its message.
    // Outcomes other than the two below stay silent.
    reloadFromDisk() {
      const tab = groups.activeTab;
      if (tab?.kind !== 'file' || tab.filePath === undefined) return;
      runBackground('reload from disk', async () => {
        const outcome = await sync.reload(tab.id);
        if (outcome === 'failed') notify(t('editor.reloadFailed', { name: tab.title }), true);
        if (outcome === 'reloaded') notify(t('editor.reloaded', { name: tab.title }));
      });
    },
    dirtyTabs,
    applySettings() {
      editorTabs.applySettings();
      comparisons?.applySettings();
    },
    refreshLabels() {
      groups.refreshLabels();
      comparisons?.refreshLabels();
    },
    // Events are cut off first, so that none reaches parts already taken down. The documents go
    // last because the session and the workspace use them through their ports.
    dispose() {
      listeners.abort();
      stopFollowingFolders();
      session.cancel();
      workspace.dispose();
      documents.dispose();
    },
  };
}
