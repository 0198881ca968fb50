/** A version of a file that the local history keeps. */
export interface HistoryEntry {
  /** One that begins with "image-" is a checkpoint: saved bytes, or that there was no file. */
  readonly id: string;
  /** Milliseconds since the epoch. */
  readonly time: number;
  readonly size: number;
}

/** What restoring a checkpoint would do. It authorises that one restore. */
export interface ImagePreview {
  readonly historyId: string;
  readonly token: string;
  /** "absence" deletes the file, "bytes" writes the saved ones. */
  readonly restores: 'absence' | 'bytes';
}

export interface HistoryImages {
  preview(filePath: string, id: string): Promise<ImagePreview | null>;
  /** Keeps the present version in the history first. A conflict leaves the file as it is, and fails. */
  restore(preview: ImagePreview): Promise<void>;
}

/** A refactoring of this window that can be taken back. */
export interface RefactoringRecord {
  readonly id: number;
  readonly label: string;
  readonly time: number;
  readonly files: readonly { readonly filePath: string }[];
}

export interface RefactoringReview {
  history(): readonly RefactoringRecord[];
  /** Settles when the undo ends. Its own notices tell how it went. */
  undo(id: number): Promise<unknown>;
  onChange(listener: (topic: string) => void): () => void;
}

export interface TimelinePorts {
  /** The path of the file in the active tab. */
  activeFilePath(): string | undefined;
  activeContent(): string;
  /** The newest version first. */
  list(filePath: string): Promise<readonly HistoryEntry[]>;
  /** Null when the version can't be read. */
  read(filePath: string, id: string): Promise<string | null>;
  /** Shows what differs between a version and the present text. */
  compare(filePath: string, label: string, text: string): void;
  /** Puts a version's text in place of the active document's. */
  restore(filePath: string, text: string): void;
  notify(message: string, isError: boolean): void;
  readonly historyImages?: HistoryImages | undefined;
}
