/*
 * Composes the real explorer over a host that lists folders from memory: 100 folders of 1,000
 * files each, beside an editor with 100,000 lines. The root is committed first and then expanded
 * with all its folders, so the actions find a full tree. They scroll the tree or the editor, or
 * close and open one folder.
 */
import { writeDirectoryListing } from '#contracts/shared/files/directory-listing.ts';
import { composeExplorer, type ExplorerWindow } from '#core/renderer/ui/explorer/compose-explorer.ts';
import '#core/renderer/ui/kit/styles.ts';
import { element } from '#core/renderer/ui/kit/element.ts';
import { installCustomScrollbars } from '#core/renderer/ui/scrollbars/custom-scrollbars.ts';
import { buildSkeleton } from '#core/renderer/ui/skeleton.ts';
import { DEFAULT_SETTINGS } from '#core/shared/settings/defaults.ts';
import { VORN_DARK } from '#core/shared/themes/builtin.ts';
import { editorWith, frame, scroll } from './scrolling.ts';

const FOLDERS = 100;
const FILES_PER_FOLDER = 1000;

const page = buildSkeleton();
page.explorer.panel.classList.remove('hidden');
installCustomScrollbars();

/**
 * Padding keeps the names in numeric order when they are sorted as text: `part-0002` comes before
 * `part-0010`.
 */
const names = (count: number, extension = ''): readonly string[] =>
  Array.from({ length: count }, (_, at) => `part-${String(at).padStart(4, '0')}${extension}`);
const listing = (folders: readonly string[], files: readonly string[]): string =>
  [...writeDirectoryListing(folders, files, 32_768)].join('');
const nothing = async (): Promise<void> => undefined;
const ignore = (): void => undefined;
const host: ExplorerWindow['host'] = {
  platform: 'linux',
  onWatchUnavailable: () => ignore,
  // Only the root has folders and any other path answers with files alone, so expanding everything
  // ends after two levels.
  readDir: async (folder) =>
    folder === '/project' ? listing(names(FOLDERS), []) : listing([], names(FILES_PER_FOLDER, '.ts')),
  statFile: nothing,
  rename: nothing,
  copyPath: nothing,
  createFile: nothing,
  createDir: nothing,
  trash: nothing,
  openPath: nothing,
  pathForFile: async () => null,
  searchText: async () => ({ hits: [], scannedFiles: 0, truncated: false }),
  cancelSearchText: nothing,
};
const { sidebar, workspacePorts } = composeExplorer({
  host,
  elements: page.explorer,
  settings: { current: DEFAULT_SETTINGS, theme: VORN_DARK, onApplied: () => ignore },
  renderHitText: ignore,
  notify: ignore,
  onFileOpen: nothing,
  onFileRenamed: ignore,
  onFileTrashed: ignore,
  onCompare: nothing,
  getFileTabState: () => ({ open: false, dirty: false }),
  writeClipboardText: nothing,
  showPanel: ignore,
  showPanelForFolders: () => true,
  openFolder: ignore,
  closeFolder: ignore,
  openFoldersChanged: ignore,
});
workspacePorts.commitRoots({ folders: ['/project'] });
await sidebar.expandAll();

const { tree } = page.explorer;
const lines = Array.from({ length: FOLDERS * FILES_PER_FOLDER }, (_, at) => `part-${at}.ts`);
const editor = editorWith(lines);
page.groups.append(element('div', {}, editor.dom));
editor.dom.style.height = '800px';

Object.assign(window, {
  actions: {
    scrollTree: () => scroll(tree),
    scrollEditor: () => scroll(editor.scrollDOM),
    async openAndCloseFolder() {
      // The wanted folder is the first one, so the tree goes to the top and gets a frame before
      // its row is looked up.
      tree.scrollTop = 0;
      await frame();
      const folder = tree.querySelector<HTMLElement>('[data-path="/project/part-0000"]');
      for (let click = 0; click < 2; click += 1) {
        const height = tree.scrollHeight;
        folder?.click();
        // A changed scroll height is the sign that the rows were removed or put back. The row must
        // have been found, since without a click the height would stay as it is. Two clicks leave
        // the folder as it was before.
        while (tree.scrollHeight === height) await frame();
      }
    },
  },
});
