/** What the host and the pages of its dialogs tell each other: plain JSON. */

export interface MessageBoxData {
  readonly type: 'question' | 'warning';
  readonly message: string;
  readonly detail: string;
  readonly buttons: readonly string[];
  readonly defaultId: number;
  readonly cancelId: number;
}

export interface FolderEntry {
  readonly name: string;
  readonly isFolder: boolean;
  readonly isHidden: boolean;
  readonly size: number;
  /** In milliseconds since 1970. */
  readonly modified: number;
}

export interface FolderListing {
  readonly folder: string;
  readonly entries: readonly FolderEntry[];
  /** Said when the folder holds more than is shown. */
  readonly note: string;
}

export interface Place {
  readonly kind: 'home' | 'folder' | 'drive';
  readonly label: string;
  readonly path: string;
}

export type FileDialogText =
  | 'accept'
  | 'cancel'
  | 'up'
  | 'path'
  | 'name'
  | 'size'
  | 'modified'
  | 'places'
  | 'fileType'
  | 'hidden'
  | 'newFolder'
  | 'newFolderName'
  | 'create'
  | 'empty'
  | 'replace';

export interface FileDialogData {
  readonly mode: 'file' | 'folder' | 'save';
  readonly listing: FolderListing;
  readonly places: readonly Place[];
  readonly filters: readonly { readonly name: string; readonly extensions: readonly string[] }[];
  readonly defaultName: string;
  readonly texts: Readonly<Record<FileDialogText, string>>;
}

/** `text` is what the person typed or chose: a name in `folder`, or a whole path. */
export type FileDialogRequest =
  | { readonly type: 'visit'; readonly folder: string; readonly text: string }
  | { readonly type: 'accept'; readonly folder: string; readonly text: string; readonly filter: number }
  | { readonly type: 'replace'; readonly path: string }
  | { readonly type: 'make-folder'; readonly folder: string; readonly text: string }
  | { readonly type: 'cancel' };

export type FileDialogAnswer =
  | { readonly type: 'listing'; readonly listing: FolderListing }
  | { readonly type: 'fault'; readonly text: string }
  | { readonly type: 'ask-replace'; readonly path: string; readonly text: string };
