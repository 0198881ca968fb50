/*
 * Wires the sidebar to the host, the settings and the window's folders. The shared state is
 * `roots`: commitRoots replaces it, the directory source reads it through a function, and the
 * focus listener checks it against the folders that can't be watched. Changed listing settings and
 * a regained focus both end in a refresh of the tree.
 */
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import type { FolderChanges } from '#contracts/shared/files/file-records.ts';
import { systemClock, type Clock } from '#core/shared/lifecycle/clock.ts';
import type { SettingsService } from '../../settings/settings-service.ts';
import type { SidebarPorts } from './contract.ts';
import { hostTreeDirectorySource } from './directory-source.ts';
import { createSidebar, type Sidebar, type SidebarElements, type SidebarOptions } from './sidebar.ts';

export interface ExplorerWindow extends Omit<SidebarPorts, 'host' | 'confirmDelete'> {
  readonly host: SidebarPorts['host'] & Pick<HostApi, 'platform' | 'onWatchUnavailable'>;
  readonly elements: Omit<SidebarElements, 'title'>;
  readonly settings: Pick<SettingsService, 'current' | 'theme' | 'onApplied'>;
  readonly renderHitText: SidebarOptions['renderHitText'];
  readonly clock?: Clock | undefined;
}

/** What the window's folders need of the explorer. */
interface WorkspaceExplorerPorts {
  readonly commitRoots: (snapshot: { readonly folders: readonly string[] }) => void;
  readonly revealRoot: (folder: string) => void;
  readonly revealPath: (path: string) => Promise<void>;
  readonly applyFolderChanges: (changes: FolderChanges) => void;
}

export interface Explorer {
  readonly sidebar: Sidebar;
  readonly workspacePorts: WorkspaceExplorerPorts;
  dispose(): void;
}

/** Builds the explorer into its places in the page. */
export function composeExplorer(window: ExplorerWindow): Explorer {
  const { clock = systemClock, elements, host, renderHitText, settings } = window;
  let roots: readonly string[] = [];
  // `confirmDelete` and the directory source get functions, so that each call sees the settings
  // and roots of that moment.
  const sidebar = createSidebar(
    { ...elements, title: elements.panel.querySelector('h2')! },
    { ...window, confirmDelete: () => settings.current['explorer.confirmDelete'] },
    {
      platform: host.platform,
      clock,
      renderHitText,
      directorySource: hostTreeDirectorySource({
        readDir: (directory) => host.readDir(directory),
        roots: () => roots,
        preferences: () => settings.current,
      }),
    },
  );
  // The settings that the tree is listed by, as text, so that they compare by content. A new theme
  // leaves the text equal and causes no new listing.
  const listingKey = (): string => {
    const { 'files.exclude': exclude, 'explorer.sortOrder': order } = settings.current;
    return JSON.stringify([exclude, order]);
  };
  let listed = listingKey();
  const stopFollowingSettings = settings.onApplied((_, { themeChanged }) => {
    if (themeChanged) sidebar.setIconTheme(settings.theme.type);
    const wanted = listingKey();
    if (wanted === listed) return;
    // Noted before the refresh, so that the next applied settings compare with what is being
    // listed now.
    listed = wanted;
    void sidebar.refresh();
  });
  const unwatched = new Set<string>();
  const stopFollowingWatches = host.onWatchUnavailable(({ path }) => void unwatched.add(path));
  const listeners = new AbortController();
  globalThis.addEventListener(
    'focus',
    () => {
      // Changes in an unwatched folder aren't reported, so the tree is read again when the person
      // comes back to the window. One such root is enough.
      if (roots.some((root) => unwatched.has(root))) void sidebar.refresh();
    },
    { signal: listeners.signal },
  );
  return {
    sidebar,
    workspacePorts: {
      commitRoots({ folders }) {
        // A copy, which later changes to the caller's array don't reach. It is set before
        // updateRoots, so that listings which that starts see the new roots.
        roots = [...folders];
        void sidebar.updateRoots(roots);
      },
      revealRoot: (folder) => void sidebar.revealRoot(folder),
      revealPath: (path) => sidebar.revealPath(path),
      applyFolderChanges: (changes) => sidebar.applyFsChanges(changes),
    },
    // Ends the subscriptions first, so that none of them refreshes a disposed sidebar.
    dispose() {
      stopFollowingSettings();
      stopFollowingWatches();
      listeners.abort();
      sidebar.dispose();
    },
  };
}
