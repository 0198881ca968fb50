/*
 * Joins the search through the workspace folders and the review of edits across files with the
 * window. A hit opens its file through the tabs and selects the match, while a replacement started
 * in the search panel goes to the workspace edits, whose preview stands among the side panels. The
 * two sides know each other through closures: the callbacks handed to the edits read `find` and
 * `previewView`, which are assigned further down, so they must not run before the composition is
 * complete.
 */
import { EditorView } from '@codemirror/view';
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import type { SearchHit } from '#contracts/shared/channels/search.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { systemClock } from '#core/shared/lifecycle/clock.ts';
import type { CloseGuards } from '../application/lifecycle/close-guards.ts';
import type { Tabs } from '../application/tabs/compose-tabs.ts';
import { editTargetsOf } from '../application/tabs/edit-targets.ts';
import { pathComparison } from '#core/shared/platform/path-comparison.ts';
import type { SettingsService } from '../settings/settings-service.ts';
import type { Docks } from '../plugin-host/views/compose-docks.ts';
import type { Sidebar } from '../ui/explorer/sidebar.ts';
import { relativeTo } from '../ui/palette/paths.ts';
import { offsetOf, type EditorHandle } from '../workbench/editor/contract.ts';
import { FindInFilesPanel } from '../workbench/editor/find/find-panel.ts';
import { withUnsavedTexts, type UnsavedText } from '../workbench/editor/find/unsaved-search.ts';
import { composeWorkspaceEdits, type WorkspaceEdits } from '../workbench/editor/refactoring/compose-workspace-edits.ts';

export interface EditsCompositionPorts {
  readonly hostApi: HostApi;
  readonly settings: SettingsService;
  readonly tabs: Tabs;
  readonly docks: Pick<Docks, 'sidePanels' | 'panels'>;
  readonly sidebar: Sidebar;
  readonly closeGuards: CloseGuards;
  readonly notify: (message: string, isError?: boolean) => void;
  readonly runBackground: (label: string, operation: () => Promise<unknown>) => void;
}

export interface Edits extends Pick<WorkspaceEdits, 'review'> {
  /** The commands that find, replace and take back, by their ids. */
  readonly routes: Readonly<Record<'find-in-files' | 'replace-in-files' | 'undo-refactoring', () => void>>;
  /** Shows the search in the place of the files, or the files again. */
  toggleFind(): void;
  dispose(): void;
}

/** Joins find in files and the review of edits with the window, each in a place beside the editors. */
export function composeEdits(ports: EditsCompositionPorts): Edits {
  const { hostApi, settings, tabs, docks, sidebar, closeGuards, notify, runBackground } = ports;
  const { comparable } = pathComparison(hostApi.platform);
  const displayPath = (path: string): string => relativeTo(path, tabs.workspace.folders);

  const activeEditor = (): EditorHandle | undefined => {
    const { activeTab } = tabs.groups;
    return activeTab && tabs.sessions.getEditor(activeTab.id);
  };

  /** What stood in the place of the review before it came. */
  let displaced: string | undefined;
  const edits = composeWorkspaceEdits(
    {
      host: hostApi,
      clock: systemClock,
      ...editTargetsOf(tabs),
      comparablePath: comparable,
      // Read on each call, so a changed setting counts without composing the edits again.
      defaultEol: () => settings.current.defaultEol,
      notify,
      displayPath,
    },
    {
      show() {
        // Only a hidden preview displaces something. Asking again while it is visible could note
        // the preview itself as the panel to return to.
        if (!previewView.visible()) displaced = docks.sidePanels.activeKey(previewView.side());
        previewView.reveal();
      },
      finished() {
        // A person who has already left the preview keeps the panels and the focus as they are
        // now.
        if (!previewView.visible()) return;
        // No panel was active on that side before, so the side closes instead of showing one that
        // nobody had opened.
        if (displaced === undefined) docks.sidePanels.hide(previewView.side());
        else docks.sidePanels.show(displaced, true);
        // The keyboard returns to the search if that is still on screen, otherwise to the editor
        // in front.
        if (find.el.checkVisibility()) find.focus();
        else activeEditor()?.focus();
      },
    },
  );

  const openHit = async ({ path, line, column, matchLength }: SearchHit): Promise<void> => {
    const tabId = await tabs.editorTabs.openFilePath(path);
    const view = tabs.sessions.getEditor(tabId)?.view;
    if (!view) return;
    const anchor = offsetOf(view.state.doc, { line, character: column });
    // The text may have become shorter since the search, and CodeMirror throws on a selection that
    // ends outside the document. With an anchor at 95, a match of 10 and a document of 100, the
    // head becomes 100 instead of 105.
    const head = Math.min(anchor + matchLength, view.state.doc.length);
    view.dispatch({ selection: { anchor, head }, effects: EditorView.scrollIntoView(anchor, { y: 'center' }) });
  };
  // Handed on as a function, so a worker starts only when the merge of unsaved texts asks for one.
  const createSearchWorker = (): Worker => new Worker('workers/unsaved-search.js', { type: 'module' });
  /** Texts of an earlier session may wait in tabs that nobody looked at yet. */
  const unsavedTexts = async (): Promise<UnsavedText[]> => {
    // Keyed by path, so a file with several unsaved tabs is handed over once, with the text of the
    // first of them that has an editor after loading.
    const texts = new Map<string, string>();
    for (const { id, filePath } of tabs.dirtyTabs()) {
      if (filePath === undefined || texts.has(filePath)) continue;
      await tabs.editorTabs.openings.load(id);
      const editor = tabs.sessions.getEditor(id);
      if (editor) texts.set(filePath, editor.getDoc());
    }
    return [...texts].map(([path, text]) => ({ path, text }));
  };
  const find = new FindInFilesPanel({
    workspaceFolders: () => tabs.workspace.folders,
    workspaceRevision: () => tabs.workspace.current.revision,
    async search(folder, query, options) {
      const answer = await hostApi.searchText(folder, query, options);
      // The unsaved texts are gathered after the host has answered, so what was typed during its
      // search is still taken into account.
      return withUnsavedTexts(createSearchWorker, folder, await unsavedTexts(), answer, query, options);
    },
    cancel: (folder) => runBackground('cancel search', () => hostApi.cancelSearchText(folder)),
    displayPath,
    open: (hit) => runBackground('open search result', () => openHit(hit)),
    maxResults: () => settings.current['search.maxResults'],
    startReplacement: edits.startReplacement,
    notify,
    createReplacementWorker: () => new Worker('workers/replacement.js', { type: 'module' }),
  });

  sidebar.attachSearchPanel(find.el);

  const previewView = docks.panels.sideView('refactor-preview', 'refactorPreview.title', 'diff', edits.preview);
  const stopFollowing = [
    closeGuards.register({
      name: 'edits',
      busyReason: () => (edits.review.isWriting ? t('refactorPreview.stillWriting') : null),
      prepare: () => edits.review.stopWriting(),
    }),
    edits.review.onChange((topic) => {
      // Finished or undone edits can make the hits out of date, so a visible search is scheduled
      // again. A hidden one is left alone.
      if (topic === 'history' && find.el.checkVisibility()) find.schedule();
    }),
  ];

  const showFind = (withReplace: boolean): void => {
    const state = activeEditor()?.view.state;
    // Only the main selection counts. Without an editor the query is empty.
    const selected = state?.sliceDoc(state.selection.main.from, state.selection.main.to) ?? '';
    sidebar.showSearchPanel();
    // A selection over several lines is not taken as the query: "foo" is passed on, "foo" and
    // "bar" on two lines give an empty one.
    find.focus(selected.includes('\n') ? '' : selected, withReplace);
  };
  return {
    review: edits.review,
    routes: {
      'find-in-files': () => showFind(false),
      'replace-in-files': () => showFind(true),
      'undo-refactoring': () => runBackground('undo refactoring', () => edits.review.undoLatest()),
    },
    toggleFind() {
      // Decided by what is really on screen, so no flag has to be kept in step when the sidebar
      // changes by other means.
      if (find.el.checkVisibility()) sidebar.hideSearchPanel();
      else showFind(false);
    },
    dispose() {
      // The subscriptions end first, so that no change of the history reaches a search panel that
      // is already disposed.
      for (const stop of stopFollowing) stop();
      find.dispose();
      edits.dispose();
    },
  };
}
