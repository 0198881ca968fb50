/*
 * Builds the find panel, wires it to the host's text search and mounts it in the sidebar. A query
 * goes to the host first, then its answer is combined with the texts of unsaved tabs through a
 * worker. Choosing a hit opens the file's tab and selects the match in its editor.
 */
import { EditorView } from '@codemirror/view';
import type { SearchHit } from '#contracts/shared/channels/search.ts';
import { offsetOf } from '../../workbench/editor/contract.ts';
import { FindInFilesPanel, type Replacement } from '../../workbench/editor/find/find-panel.ts';
import { withUnsavedTexts, type UnsavedText } from '../../workbench/editor/find/unsaved-search.ts';
import type { WorkbenchServices } from './contract.ts';

type Services = Pick<WorkbenchServices, 'hostApi' | 'settings' | 'tabs' | 'sidebar' | 'notify' | 'runBackground'>;

/** Builds the search of the project's files into the explorer's panel. */
export function createFindInFiles(
  { hostApi, settings, tabs, sidebar, notify, runBackground }: Services,
  displayPath: (path: string) => string,
  startReplacement: () => Replacement,
): FindInFilesPanel {
  const openHit = async ({ path, line, column, matchLength }: SearchHit): Promise<void> => {
    const tabId = await tabs.editorTabs.openFilePath(path);
    const view = tabs.sessions.getEditor(tabId)?.view;
    if (!view) return;
    const anchor = offsetOf(view.state.doc, { line, character: column });
    // The document may be shorter than the hit expects, and CodeMirror rejects a selection past
    // the end. With an anchor of 95, a match of 10 and a length of 100, the head becomes 100
    // instead of 105.
    const head = Math.min(anchor + matchLength, view.state.doc.length);
    view.dispatch({ selection: { anchor, head }, effects: EditorView.scrollIntoView(anchor, { y: 'center' }) });
  };
  const createSearchWorker = (): Worker => new Worker('workers/unsaved-search.js', { type: 'module' });
  /** Texts of an earlier session may wait in tabs that nobody looked at yet. */
  const unsavedTexts = async (): Promise<UnsavedText[]> => {
    const texts = new Map<string, string>();
    for (const { id, filePath } of tabs.dirtyTabs()) {
      // A document without a path cannot match a file on disk, and a file dirty in two tabs is
      // taken from the first that yields an editor.
      if (filePath === undefined || texts.has(filePath)) continue;
      // Loading has to finish before the editor is looked up, or a tab that was not shown yet
      // would add no text.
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
      // The unsaved texts are collected after the host has answered, so what was typed while it
      // searched is included.
      return withUnsavedTexts(createSearchWorker, folder, await unsavedTexts(), answer, query, options);
    },
    cancel: (folder) => runBackground('cancel search', () => hostApi.cancelSearchText(folder)),
    displayPath,
    open: (hit) => runBackground('open search result', () => openHit(hit)),
    // Read at each call, so a changed setting counts without rebuilding the panel.
    maxResults: () => settings.current['search.maxResults'],
    startReplacement,
    notify,
    createReplacementWorker: () => new Worker('workers/replacement.js', { type: 'module' }),
  });

  sidebar.attachSearchPanel(find.el);
  return find;
}
