import { EditorView } from '@codemirror/view';
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import type { SearchHit } from '#contracts/shared/channels/search.ts';
import type { MessageKey } from '#contracts/shared/i18n/catalogue.ts';
import { onLanguageChanged } from '#contracts/shared/i18n/translation.ts';
import { systemClock } from '#core/shared/lifecycle/clock.ts';
import { DEFAULT_SETTINGS } from '#core/shared/settings/defaults.ts';
import type { Tabs } from '../application/tabs/compose-tabs.ts';
import { pathComparison } from '../application/workspace/paths.ts';
import { registerWorkbenchSideView, type WorkbenchSideView } from '../plugin-host/views/workbench-side-view.ts';
import type { SettingsService } from '../settings/settings-service.ts';
import type { WorkbenchDocks } from '../ui/docks/workbench-docks.ts';
import type { IconName } from '../ui/kit/icon.ts';
import { relativeTo } from '../ui/palette/paths.ts';
import { offsetOf, type EditorHandle } from '../workbench/editor/contract.ts';
import { FindInFilesPanel } from '../workbench/editor/find/find-panel.ts';
import { composeWorkspaceEdits, type WorkspaceEdits } from '../workbench/editor/refactoring/compose-workspace-edits.ts';

export interface EditsCompositionPorts {
  readonly hostApi: HostApi;
  readonly settings: SettingsService;
  readonly tabs: Tabs;
  readonly docks: WorkbenchDocks;
  readonly notify: (message: string, isError?: boolean) => void;
  readonly runBackground: (label: string, operation: () => Promise<unknown>) => void;
}

export interface Edits extends Pick<WorkspaceEdits, 'review'> {
  /** The commands that find, replace and take back, by their ids. */
  readonly routes: Readonly<Record<'find-in-files' | 'replace-in-files' | 'undo-refactoring', () => void>>;
  dispose(): void;
}

/** Joins find in files and the review of edits with the window, each in a view beside the editors. */
export function composeEdits(ports: EditsCompositionPorts): Edits {
  const { hostApi, settings, tabs, docks, notify, runBackground } = ports;
  const { comparable } = pathComparison(hostApi.platform);
  const displayPath = (path: string): string => relativeTo(path, tabs.workspace.folders);

  const activeEditor = (): EditorHandle | undefined => {
    const { activeTab } = tabs.groups;
    return activeTab && tabs.sessions.getEditor(activeTab.id);
  };

  const sideView = (id: string, titleKey: MessageKey, icon: IconName, body: HTMLElement): WorkbenchSideView => {
    const view = registerWorkbenchSideView({
      dock: docks.sidePanels,
      id,
      titleKey,
      icon,
      defaultSide: 'left',
      width: settings.current.sidebarWidth,
      defaultWidth: DEFAULT_SETTINGS.sidebarWidth,
      persistWidth: (sidebarWidth) => runBackground('store layout', () => settings.persistOnly({ sidebarWidth })),
      anchors: docks.anchors,
    });
    view.view.content.append(body);
    return view;
  };

  /** What stood in the place of the review before it came. */
  let displaced: string | undefined;
  const edits = composeWorkspaceEdits(
    {
      host: hostApi,
      clock: systemClock,
      editorsForPath: (path) => tabs.sessions.editorFiles.forFile(path),
      async loadUnsaved(path) {
        const tab = tabs.groups.findFileTab(path)?.tab;
        if (tab?.dirty) await tabs.editorTabs.openings.load(tab.id);
      },
      fileResourceApplied({ kind, path, newPath }) {
        if (kind === 'rename' && newPath !== undefined) tabs.workspace.retargetTabsForRename(path, newPath);
        if (kind === 'delete' && !tabs.workspace.getFileTabState(path).dirty) tabs.workspace.closeTabsForPath(path);
      },
      comparablePath: comparable,
      defaultEol: () => settings.current.defaultEol,
      notify,
      displayPath,
    },
    {
      show() {
        if (!previewView.visible()) displaced = docks.sidePanels.activeKey(previewView.side());
        previewView.reveal();
      },
      finished() {
        if (!previewView.visible()) return;
        if (displaced === undefined) docks.sidePanels.hide(previewView.side());
        else docks.sidePanels.show(displaced, true);
        if (displaced === findView.key) find.focus();
        else activeEditor()?.focus();
      },
    },
  );

  const openHit = async ({ path, line, column, matchLength }: SearchHit): Promise<void> => {
    const tabId = await tabs.editorTabs.openFilePath(path);
    const view = tabs.sessions.getEditor(tabId)?.view;
    if (!view) return;
    const anchor = offsetOf(view.state.doc, { line, character: column });
    const head = Math.min(anchor + matchLength, view.state.doc.length);
    view.dispatch({ selection: { anchor, head }, effects: EditorView.scrollIntoView(anchor, { y: 'center' }) });
  };
  const find = new FindInFilesPanel({
    workspaceFolders: () => tabs.workspace.folders,
    workspaceRevision: () => tabs.workspace.current.revision,
    search: (folder, query, options) => hostApi.searchText(folder, query, options),
    cancel: (folder) => runBackground('cancel search', () => hostApi.cancelSearchText(folder)),
    displayPath,
    open: (hit) => runBackground('open search result', () => openHit(hit)),
    maxResults: () => settings.current['search.maxResults'],
    startReplacement: edits.startReplacement,
    notify,
    createReplacementWorker: () => new Worker('workers/replacement.js', { type: 'module' }),
  });

  const findView = sideView('find', 'findInFiles.title', 'text-search', find.el);
  const previewView = sideView('refactor-preview', 'refactorPreview.title', 'diff', edits.preview.el);
  const views = [findView, previewView];
  const stopFollowing = [
    settings.onApplied(({ sidebarWidth }) => views.forEach(({ view }) => view.applyWidth(sidebarWidth))),
    onLanguageChanged(() => {
      for (const view of views) view.refreshLabels();
      edits.preview.refreshLabels();
    }),
  ];

  const showFind = (withReplace: boolean): void => {
    const state = activeEditor()?.view.state;
    const selected = state?.sliceDoc(state.selection.main.from, state.selection.main.to) ?? '';
    findView.reveal();
    find.focus(selected.includes('\n') ? '' : selected, withReplace);
  };
  return {
    review: edits.review,
    routes: {
      'find-in-files': () => showFind(false),
      'replace-in-files': () => showFind(true),
      'undo-refactoring': () => runBackground('undo refactoring', () => edits.review.undoLatest()),
    },
    dispose() {
      for (const stop of stopFollowing) stop();
      find.dispose();
      edits.dispose();
      for (const view of views) view.dispose();
    },
  };
}
