import type { SearchAnswer } from '#contracts/shared/channels/search.ts';
import type { ListedEntry } from '#contracts/shared/files/directory-listing.ts';
import type { MenuEntry } from '../menus/context-menu.ts';

/** An item of a folder's listing. */
export interface TreeEntry extends ListedEntry {
  readonly path: string;
}

/** Lets long work stop when nobody wants its result any more, and pause for input and drawing. */
export interface WorkControl {
  current(): boolean;
  checkpoint(): Promise<void> | undefined;
}

export interface TreeDirectorySource {
  /**
   * The entries of a folder in the order to show; null when it can't be listed or the work isn't wanted any more. Of a
   * large folder `showFirst` gets the first ones while the others are sorted.
   */
  read(
    directory: string,
    control?: WorkControl,
    showFirst?: (entries: readonly TreeEntry[]) => Promise<void>,
  ): Promise<readonly TreeEntry[] | null>;
}

/** What the explorer asks of the host. Every function fails with an error that a person can read. */
export interface ExplorerHost {
  /** The text that `readDirectoryListing` reads. */
  readDir(directory: string): Promise<string>;
  statFile(path: string): Promise<unknown>;
  /** Never replaces anything. */
  rename(from: string, to: string): Promise<void>;
  copyPath(from: string, to: string): Promise<void>;
  createFile(path: string): Promise<void>;
  createDir(path: string): Promise<void>;
  trash(path: string): Promise<void>;
  /** Shows a path in the system's file manager. */
  openPath(path: string): Promise<void>;
  /** The path of a file that was dropped on the window. */
  pathForFile(file: File): Promise<string | null>;
  searchText(root: string, query: string): Promise<SearchAnswer>;
  cancelSearchText(root: string): Promise<void>;
}

export interface PathMove {
  readonly oldPath: string;
  readonly newPath: string;
  readonly isFolder?: boolean | undefined;
}

interface OpenFileRequest {
  /** Counted from one. */
  readonly line?: number | undefined;
  /** False leaves the keyboard in the explorer. */
  readonly focus?: boolean | undefined;
}

/** What the explorer needs of the rest of the window. */
export interface SidebarPorts {
  readonly host: ExplorerHost;
  notify(message: string, isError?: boolean): void;
  onFileOpen(path: string, request?: OpenFileRequest): Promise<unknown>;
  /** The explorer moved a file or folder: open tabs follow. */
  onFileRenamed(oldPath: string, newPath: string): void;
  /** Shows how two files differ. */
  onCompare(left: string, right: string): Promise<unknown>;
  /** Rows of features, for the end of a row's menu. */
  menuRows?(): readonly MenuEntry[];
  /** A file or folder is in the trash: its tabs close. */
  onFileTrashed(path: string): void;
  /** The tabs whose file is the path or lies below it. */
  getFileTabState(path: string): { readonly open: boolean; readonly dirty: boolean };
  /** Moves in place of the host, with what depends on the files. Answers whether the move happened. */
  readonly movePaths?: ((moves: readonly PathMove[], signal?: AbortSignal) => Promise<boolean>) | undefined;
  /** Shows a search over all folders; without it the tree's own search opens. */
  readonly onFindInFiles?: (() => void) | undefined;
  /** False while a person wants no question before the trash. */
  readonly confirmDelete?: (() => boolean) | undefined;
  writeClipboardText(text: string): Promise<void>;
  /** Opens the panel that the explorer stands in. */
  showPanel(): void;
  /** Opens it for new folders. False when the person has chosen another view since they asked for them. */
  showPanelForFolders(): boolean;
  openFolder(): void;
  closeFolder(folder: string): void;
  /** Other folders of the tree are open now. */
  openFoldersChanged(): void;
}
