/*
 * Builds the folder tree out of separate parts that share one state, one selection and one wrapped
 * set of ports, and returns the calls that drive it. New roots and disk changes go into the state
 * first; a refresh then reads listings and commits rows to the navigation, while the virtual view
 * draws what is in sight. The panel for searching all folders takes the tree's place, so header
 * and labels are worked out again on each switch. One abort signal ends the DOM listeners and also
 * tells the parts that the explorer is gone.
 */
import type { FolderChanges } from '#contracts/shared/files/file-records.ts';
import { onLanguageChanged, t } from '#contracts/shared/i18n/translation.ts';
import type { CancelTimer, Clock } from '#core/shared/lifecycle/clock.ts';
import type { SidebarPorts, TreeDirectorySource } from './contract.ts';
import { renderExplorerEmptyState } from './empty-state.ts';
import './explorer.css';
import { RECONCILE_DELAY_MS, TREE_DIRECTORY_CACHE_LIMIT } from './limits.ts';
import { isInside } from './paths.ts';
import { SearchResults, type SearchResultPorts } from './search-results.ts';
import { TreeActions } from './tree/actions.ts';
import { TreeDrag } from './tree/drag.ts';
import { TreeInlineEdit } from './tree/inline-edit.ts';
import { TreeKeys } from './tree/keys.ts';
import { TreeMarks } from './tree/marks.ts';
import { showTreeMenu } from './tree/menus.ts';
import { TreeNavigation } from './tree/navigation.ts';
import { TreeRefresh } from './tree/refresh.ts';
import { TreeRender } from './tree/render.ts';
import type { TreeRow } from './tree/rows.ts';
import { TreeSearch } from './tree/search.ts';
import { TreeSelection } from './tree/selection.ts';
import { TreeState } from './tree/state.ts';
import { TreeTransfers } from './tree/transfers.ts';
import { TreeVirtual } from './tree/virtual.ts';

/** The explorer's places in the page. */
export interface SidebarElements {
  readonly panel: HTMLElement;
  readonly title: HTMLElement;
  readonly tree: HTMLElement;
  readonly search: HTMLButtonElement;
  readonly expandAll: HTMLButtonElement;
  readonly collapseAll: HTMLButtonElement;
  readonly refresh: HTMLButtonElement;
}

export interface SidebarOptions {
  readonly platform: string;
  readonly clock: Clock;
  readonly directorySource: TreeDirectorySource;
  readonly renderHitText: SearchResultPorts['renderHitText'];
  readonly directoryCacheLimit?: number | undefined;
}

/**
 * Derived from the function, so a member added to the returned object is part of the type at once.
 */
export type Sidebar = ReturnType<typeof createSidebar>;

/** The explorer: the folders of the window as one tree, kept in line with the disk. */
export function createSidebar(elements: SidebarElements, ports: SidebarPorts, options: SidebarOptions) {
  const { panel, title, tree } = elements;
  const { clock, directoryCacheLimit = TREE_DIRECTORY_CACHE_LIMIT, directorySource, platform, renderHitText } = options;
  const listeners = new AbortController();
  const { signal } = listeners;
  const state = new TreeState(directoryCacheLimit);
  // The parts get these wrapped ports and not the plain ones; a move made through the plain ones
  // would leave the state with the old paths.
  const workbench = withFollowedMoves(ports, state);
  const marks = new TreeMarks(options.platform);
  const selection = new TreeSelection();
  let searchPanel: HTMLElement | undefined;
  // Set while a refresh after disk changes is waiting, so that further changes join it.
  let cancelReconcile: CancelTimer | undefined;
  // False until the first updateRoots. That call then counts as a change even if setRoots reports
  // none, as it may for a window without folders.
  let isProjected = false;
  // The expanded folders as last told through openFoldersChanged.
  let openFolders: ReadonlySet<string> = new Set();

  const isDisposed = (): boolean => signal.aborted;
  // The closures here name search, edit and refresh, which are declared further down. They can run
  // only once those constants are set, so a part must not call them from its constructor.
  const shared = {
    tree,
    platform,
    workbench,
    state,
    selection,
    isDisposed,
    isPaused: () => isDisposed() || search.searching || edit.editing,
    // A function, so that a part reads the roots of the moment and not those at construction.
    roots: () => state.roots,
    refresh: refreshAll,
    requestRefresh: () => refresh.requestRefresh(),
  };
  const render = new TreeRender({
    tree,
    marks,
    selection,
    unreadable: state.unreadable,
    isCut: (path) => transfers.isCut(path),
  });
  const view = new TreeVirtual<TreeRow>(tree, render);
  const refresh = new TreeRefresh({
    ...shared,
    source: directorySource,
    commitRows(rows) {
      navigation.commitRows(rows);
      // Tells the port only when the open folders differ from the last report. With a and b
      // reported and a and c open now, the difference is b and c, so it is called; equal sets give
      // an empty difference.
      if (state.expanded.symmetricDifference(openFolders).size === 0) return;
      // A copy, because state.expanded is changed in place. Keeping the same set would make every
      // later comparison come out equal.
      openFolders = new Set(state.expanded);
      workbench.openFoldersChanged();
    },
  });
  const navigation = new TreeNavigation({ ...shared, view, refresh });
  const transfers = new TreeTransfers({
    ...shared,
    clearSelection: () => selection.setSelection([]),
    clipboardChanged: () => view.repaint(),
  });
  const results = new SearchResults({
    tree,
    renderHitText,
    open: ({ path, line }) => void workbench.onFileOpen(path, { line: line + 1 }),
  });
  const search = new TreeSearch({ ...shared, clock, host: workbench.host, results, hideRows });
  const edit = new TreeInlineEdit({ ...shared, navigation });
  const drag = new TreeDrag({
    ...shared,
    targetsFor: (path) => selection.targetsFor(path),
    choose: (path) => navigation.choose(path),
    movePaths: (paths, folder, roots) => void transfers.movePaths(paths, folder, roots),
    importFiles: (files, folder) => void transfers.importFiles(files, folder),
  });
  const actions = new TreeActions({ ...shared, edit, navigation, search, transfers });
  const keys = new TreeKeys({ ...shared, navigation, actions, showMenu: showMenuBelow });

  const on = (button: HTMLButtonElement, run: () => unknown): void =>
    button.addEventListener('click', () => void run(), { signal });
  on(elements.refresh, refreshAll);
  on(elements.expandAll, () => navigation.expandAllDirs());
  on(elements.collapseAll, () => navigation.collapseAllDirs());
  on(elements.search, () => (workbench.onFindInFiles ? workbench.onFindInFiles() : search.openSearch()));

  tree.addEventListener('scroll', draw, { passive: true, signal });
  // The receiver is picked for each key press, so opening or closing the search needs no change of
  // listeners.
  tree.addEventListener('keydown', (event) => (search.searching ? search : keys).onKey(event), { signal });
  tree.addEventListener('click', onClick, { signal });
  tree.addEventListener('dblclick', (event) => onDoubleClick(event), { signal });
  tree.addEventListener('contextmenu', onContextMenu, { signal });
  // A new height changes how many rows fit. The observer also reports once after it starts if the
  // tree has a size, which gives a draw without any scrolling.
  const resizes = new ResizeObserver(() => {
    draw();
    navigation.resized();
  });
  resizes.observe(tree);
  const stopLanguageListener = onLanguageChanged(refreshLabels);
  refreshLabels();
  showHeader();

  /** While a name is typed the rows stay as they are. */
  function draw(): void {
    if (edit.editing) return;
    view.renderVirtualWindow();
    results.draw();
  }

  function hideRows(): void {
    if (view.isVisible) view.resetVirtualTree();
  }

  function rowAt(target: EventTarget | null): TreeRow | undefined {
    // The pointer mostly meets an icon or a name inside a row, so this walks up to the element
    // that carries the key. Beside the rows there is none, and callers have to expect undefined.
    const element = target instanceof Element ? target.closest<HTMLElement>('[data-tree-key]') : null;
    return navigation.rowOfKey(element?.dataset['treeKey']);
  }

  function onClick(event: MouseEvent): void {
    // Search hits are shown in the same tree element, so a click belongs to them while a search is
    // on.
    if (search.searching) {
      results.onClick(event.target as Element);
      return;
    }
    const row = rowAt(event.target);
    if (!row) return;
    // Shift wins when both keys are held. Command on macOS and Ctrl elsewhere toggles one row;
    // only a click without these keys opens something.
    if (event.shiftKey) selection.extendTo(row);
    else if (platform === 'darwin' ? event.metaKey : event.ctrlKey) selection.toggle(row);
    else {
      selection.choose(row);
      actions.open(row, true);
    }
    view.repaint();
  }

  function onDoubleClick(event: MouseEvent): void {
    const row = rowAt(event.target);
    // Folders are left out because the two clicks that precede a double click have already gone
    // through onClick.
    if (row?.entry.type === 'file' && !search.searching) actions.open(row, false);
  }

  function onContextMenu(event: MouseEvent): void {
    // Comes before the pause check, so the browser's own menu stays away even while a name is
    // typed.
    event.preventDefault();
    if (shared.isPaused()) return;
    // Beside the rows it is the menu of the project.
    const row = rowAt(event.target) ?? navigation.rows[0];
    if (!row) return;
    // A click within the selection keeps it, so the menu can act on all of it. With a and b
    // selected, a click on b changes nothing, while one on c chooses c first.
    if (!selection.paths.has(row.entry.path)) navigation.choose(row.entry.path);
    showTreeMenu(actions, row, platform, event.clientX, event.clientY, workbench.menuRows?.());
  }

  function showMenuBelow(row: TreeRow): void {
    // A row scrolled out of sight has no element to measure, so it is rendered first. If that
    // yields none, the menu opens at the lower left of the tree.
    const { left, bottom } = (navigation.ensureTreeRowRendered(row.entry.path) ?? tree).getBoundingClientRect();
    showTreeMenu(actions, row, platform, left, bottom, workbench.menuRows?.());
  }

  // Has to run after the roots or the panel's visibility change. Without roots all four buttons
  // are off; with the panel shown only the search button stays, as the way back.
  function showHeader(): void {
    const isEmpty = state.roots.length === 0;
    // Compared with false because a panel that was never attached gives undefined, which must
    // count as not shown.
    const isSearchShown = searchPanel?.classList.contains('hidden') === false;
    elements.search.ariaPressed = String(isSearchShown);
    for (const button of [elements.search, elements.expandAll, elements.collapseAll, elements.refresh]) {
      const isOff = isEmpty || (isSearchShown && button !== elements.search);
      button.disabled = isOff;
      button.classList.toggle('hidden', isOff);
    }
    if (isEmpty) tree.removeAttribute('aria-activedescendant');
    // Without roots the element holds the empty state, so it stops being a tree and a tab stop for
    // keyboard and screen reader.
    for (const [name, value] of Object.entries({
      role: 'tree',
      tabindex: '0',
      'aria-multiselectable': 'true',
    })) {
      if (isEmpty) tree.removeAttribute(name);
      else tree.setAttribute(name, value);
    }
  }

  function refreshLabels(): void {
    const isSearchShown = searchPanel?.classList.contains('hidden') === false;
    title.textContent = t(isSearchShown ? 'findInFiles.title' : 'sidebar.title');
    // One root per line and the hint last: roots /a and /b give three lines.
    title.title = state.roots.length > 0 ? [...state.roots, t('sidebar.rootHint')].join('\n') : '';
    tree.ariaLabel = t('sidebar.title');
    search.refreshLabels();
    if (state.roots.length === 0) renderExplorerEmptyState(tree, workbench.openFolder);
    else view.repaint();
  }

  /** Reads every listing again. */
  function refreshAll(): Promise<void> {
    // Comes before the request, so that the refresh meets listings already marked as stale.
    state.invalidateRoots(state.roots);
    return refresh.requestRefresh();
  }

  /** Shows these folders, the project first. The answer comes with their rows. */
  async function updateRoots(paths: readonly string[]): Promise<void> {
    if (isDisposed()) return;
    // setRoots stands on the left because it must run on every call; behind the other test it
    // would be skipped the first time.
    const isChanged = state.setRoots(paths) || !isProjected;
    isProjected = true;
    // Whatever still works on the old folders is stopped before the new ones are shown. Equal
    // roots leave a drag or a half-typed name alone.
    if (isChanged) {
      drag.cancelDrag();
      navigation.cancelReveal();
      edit.cancelInlineEdit();
      refresh.cancel();
    }
    search.resetForRoots(state.roots);
    results.hide();
    showHeader();
    if (isChanged) {
      hideRows();
      navigation.forgetRows();
      tree.scrollTop = 0;
      workbench.showPanelForFolders();
    }
    // Gives the place back to the tree element, into which refreshLabels then writes the empty
    // state.
    if (state.roots.length === 0) hideSearchPanel();
    refreshLabels();
    await refreshAll();
  }

  /** Takes in what changed on disk below one of the roots. */
  function applyFsChanges(changes: FolderChanges): void {
    if (isDisposed() || !state.applyChanges(changes)) return;
    // A timer that already runs is kept, so a burst of changes ends in one refresh, counted from
    // the first change and not the last.
    cancelReconcile ??= clock.after(RECONCILE_DELAY_MS, () => {
      // Cleared before the refresh, so that changes arriving during it start a timer of their own.
      cancelReconcile = undefined;
      void refresh.queueRefresh();
    });
  }

  /** Gives the search over all folders its place, in which it takes turns with the tree. */
  function attachSearchPanel(attached: HTMLElement): void {
    // The first panel stays for good; a second call does nothing.
    if (searchPanel) return;
    searchPanel = attached;
    attached.classList.add('sidebar-search-panel', 'hidden');
    attached.addEventListener('keydown', ({ key }) => key === 'Escape' && hideSearchPanel(), { signal });
    tree.before(attached);
  }

  function showSearchPanel(): void {
    if (!searchPanel) return;
    workbench.showPanel();
    // The classes switch first, because showHeader and refreshLabels both read them to learn which
    // of the two is shown.
    searchPanel.classList.remove('hidden');
    tree.classList.add('hidden');
    showHeader();
    refreshLabels();
  }

  // Answers whether there was a visible panel to hide.
  function hideSearchPanel(): boolean {
    if (!searchPanel || searchPanel.classList.contains('hidden')) return false;
    // Asked before hiding, since a hidden element can lose the focus and the tree would then not
    // get it back.
    const hadFocus = searchPanel.contains(document.activeElement);
    searchPanel.classList.add('hidden');
    tree.classList.remove('hidden');
    showHeader();
    refreshLabels();
    if (hadFocus) tree.focus({ preventScroll: true });
    return true;
  }

  return {
    updateRoots,
    applyFsChanges,
    refresh: refreshAll,
    expandAll: () => navigation.expandAllDirs(),
    openFolders: (): readonly string[] => [...state.expanded],
    /** Shows the tree with these folders open, and no others. */
    restoreOpenFolders(folders: readonly string[]): Promise<void> {
      // Needs the roots to be set already, as folders outside them are dropped. With the root /a,
      // of /a/x and /b/y only /a/x is opened.
      state.expanded.clear();
      for (const folder of folders) if (state.roots.some((root) => isInside(folder, root))) state.expanded.add(folder);
      return refresh.requestRefresh();
    },
    /** Opens the folders above a path and shows its row. */
    revealPath: (path: string) => navigation.revealPath(path),
    /** Shows a folder that the person opened. */
    async revealRoot(folder: string): Promise<void> {
      // The port may decline to show the panel, and then nothing moves. Otherwise both searches
      // leave first, since they cover the row to be revealed.
      if (!workbench.showPanelForFolders()) return;
      search.closeSearch();
      hideSearchPanel();
      await navigation.revealPath(folder);
    },
    attachSearchPanel,
    showSearchPanel,
    hideSearchPanel,
    openSearch: (folder?: string) => search.openSearch(folder),
    /** Marks what version control ignores; a folder stands for everything in it. */
    setIgnoredPaths(paths: readonly string[]): void {
      if (marks.setIgnoredPaths(paths)) view.repaint();
    },
    setGitStatus(modified: readonly string[], added: readonly string[]): void {
      if (marks.setGitStatus(modified, added)) view.repaint();
    },
    isIgnored: (path: string) => marks.isIgnored(path),
    setIconTheme(type: 'dark' | 'light'): void {
      render.setIconTheme(type);
      view.repaint();
    },
    show: () => panel.classList.remove('hidden'),
    hide: () => panel.classList.add('hidden'),
    dispose(): void {
      if (isDisposed()) return;
      // Comes first, so that isDisposed already answers true to anything the cancelling below sets
      // off. State and view are emptied last, after the parts that use them have stopped.
      listeners.abort();
      stopLanguageListener();
      resizes.disconnect();
      cancelReconcile?.();
      edit.cancelInlineEdit();
      refresh.cancel();
      navigation.cancelReveal();
      search.dispose();
      drag.dispose();
      state.clear();
      view.resetVirtualTree();
    },
  };
}

/** The explorer's own moves keep its folders open; what moved on disk by others is a new entry. */
function withFollowedMoves(ports: SidebarPorts, state: TreeState): SidebarPorts {
  const { movePaths } = ports;
  // movePaths stays undefined when the given ports have none, so a caller can still test for it.
  return {
    ...ports,
    onFileRenamed(oldPath, newPath) {
      // Done before the port hears of it, so a listener that asks for the open folders finds the
      // new path.
      state.followMove(oldPath, newPath);
      ports.onFileRenamed(oldPath, newPath);
    },
    movePaths:
      movePaths &&
      (async (moves, signal) => {
        const isMoved = await movePaths(moves, signal);
        // A move that was answered with false or that threw leaves the open folders at their old
        // paths.
        if (isMoved) for (const { oldPath, newPath } of moves) state.followMove(oldPath, newPath);
        return isMoved;
      }),
  };
}
