/*
 * Offers one text search in two places, a panel in the sidebar and a popup above the workbench.
 * Both take their common ports from `searchPorts`, which asks the host for hits, then merges them
 * with the texts of unsaved tabs in a worker. Choosing a hit opens its file and selects the match.
 * Workers are handed over as factories, so building either view here starts none.
 */
import type { SearchHit } from '#contracts/shared/channels/search.ts';
import { editTargetsOf } from '../../../application/tabs/edit-targets.ts';
import { lineNow, offsetOf, readFilePreview, revealRange } from '../../../workbench/editor/contract.ts';
import {
  FindInFilesPanel,
  type FindInFilesPorts,
  type Replacement,
} from '../../../workbench/editor/find/find-panel.ts';
import { FindPopup, type FindPopupPorts } from '../../../workbench/editor/find/popup/find-popup.ts';
import { withUnsavedTexts, type UnsavedText } from '../../../workbench/editor/find/unsaved-search.ts';
import { FIND_PREVIEW_SOURCE_UNITS } from '../../../workbench/editor/highlight/limits.ts';
import type { WorkbenchServices } from '../contract.ts';

type Services = Pick<WorkbenchServices, 'hostApi' | 'settings' | 'tabs' | 'sidebar' | 'notify' | 'runBackground'>;

/** Builds the search of the project's files into the explorer's panel. */
export function createFindInFiles(
  services: Services,
  displayPath: (path: string) => string,
  startReplacement: () => Replacement,
  mayRenew: () => boolean,
): FindInFilesPanel {
  const find = new FindInFilesPanel({
    ...searchPorts(services, displayPath),
    workspaceRevision: () => services.tabs.workspace.current.revision,
    startReplacement,
    mayRenew,
    notify: services.notify,
    createReplacementWorker: () => new Worker('workers/replacement.js', { type: 'module' }),
  });
  services.sidebar.attachSearchPanel(find.el);
  return find;
}

/** Builds the same search as a window above the workbench. */
export function createFindPopup(
  services: Services,
  displayPath: (path: string) => string,
  openPanel: FindPopupPorts['openPanel'],
): FindPopup {
  const { editorsForPath } = editTargetsOf(services.tabs);
  return new FindPopup({
    ...searchPorts(services, displayPath),
    openPanel,
    createHighlightWorker: () => new Worker('workers/code-highlight.js', { type: 'module' }),
    async readFile(path) {
      // Hits in an open file are those of its editor's text.
      const [editor] = editorsForPath(path);
      // Without an open editor the text comes from the host, under the same size limit as below.
      if (!editor) return readFilePreview(services.hostApi, path, FIND_PREVIEW_SOURCE_UNITS);
      const size = editor.view.state.doc.length;
      // The length is known without building the text, so a document over the limit is refused
      // before it is copied into one string.
      if (size > FIND_PREVIEW_SOURCE_UNITS) return { ok: false, reason: 'too-large' };
      return { ok: true, content: editor.getDoc(), size };
    },
  });
}

function searchPorts(
  { hostApi, settings, tabs, runBackground }: Services,
  displayPath: (path: string) => string,
): Pick<FindInFilesPorts, 'workspaceFolders' | 'search' | 'cancel' | 'displayPath' | 'open' | 'maxResults'> {
  const openHit = async ({ path, line, column, matchLength, text }: SearchHit): Promise<void> => {
    const tabId = await tabs.editorTabs.openFilePath(path);
    const view = tabs.sessions.getEditor(tabId)?.view;
    // The tab may have no text editor; the file is open then, but there is nothing to select.
    if (!view) return;
    // The text may have changed since the search, so the line is looked up with the hit's own text
    // and not by its number alone.
    const place = { line: lineNow(view.state.doc, { line, text }), character: column };
    const anchor = offsetOf(view.state.doc, place);
    // In a document of 100 characters, a match of 10 at offset 95 ends at 100, not 105; CodeMirror
    // rejects a selection beyond the end.
    const head = Math.min(anchor + matchLength, view.state.doc.length);
    revealRange(view, anchor, head);
  };
  const createSearchWorker = (): Worker => new Worker('workers/unsaved-search.js', { type: 'module' });
  /** Texts of an earlier session may wait in tabs that nobody looked at yet. */
  const unsavedTexts = async (): Promise<UnsavedText[]> => {
    const texts = new Map<string, string>();
    for (const { id, filePath } of tabs.dirtyTabs()) {
      // Tabs without a path belong to no folder and are skipped. Of several tabs with one file,
      // the first that yields a text counts.
      if (filePath === undefined || texts.has(filePath)) continue;
      await tabs.editorTabs.openings.load(id);
      const editor = tabs.sessions.getEditor(id);
      if (editor) texts.set(filePath, editor.getDoc());
    }
    return [...texts].map(([path, text]) => ({ path, text }));
  };
  return {
    workspaceFolders: () => tabs.workspace.folders,
    async search(folder, query, options) {
      const answer = await hostApi.searchText(folder, query, options);
      // The unsaved texts are collected after the host has answered, so that typing during the
      // search is still taken into account.
      return withUnsavedTexts(createSearchWorker, folder, await unsavedTexts(), answer, query, options);
    },
    cancel: (folder) => runBackground('cancel search', () => hostApi.cancelSearchText(folder)),
    displayPath,
    open: (hit) => runBackground('open search result', () => openHit(hit)),
    // Read at each search, so a changed setting applies without rebuilding the view.
    maxResults: () => settings.current['search.maxResults'],
  };
}
