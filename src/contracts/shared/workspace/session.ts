/**
 * What a window had open in a project: saved a moment after every change, restored at the next start.
 * Unsaved text lives beside it in drafts, one file each, so that a save carries only what changed.
 */
export interface SessionSnapshot extends OwnedSessionLists {
  readonly version: 1;
  /** Milliseconds since the epoch. */
  readonly savedAt: number;
  /** The workspace roots, primary first. They say which project the snapshot belongs to. */
  readonly folders: readonly string[];
  readonly tabs: readonly SessionTab[];
  readonly activeGroup: number;
  /** How the editor groups share the space; absent for a single group. */
  readonly layout?: SessionLayout;
  /** The indices of groups that had no tabs: they come back too. */
  readonly emptyGroups?: readonly number[];
  readonly panels?: SessionPanels;
  /** The stored list was damaged, and only the unsaved texts were found again. */
  readonly isRescued?: true;
}

/**
 * The parts of a session that the debugger and the plugins own. A window sends each, empty or not, while it has the
 * owner; one that it leaves out stays stored as it is, so that a start without plugins loses nothing of theirs.
 */
export interface OwnedSessionLists {
  readonly breakpoints?: SessionBreakpoints;
  readonly pluginViews?: readonly unknown[];
  /** Unsaved text of the plugins' documents, and such text that is kept for the person. */
  readonly pluginDocuments?: readonly unknown[];
  readonly pluginDocumentRetained?: readonly unknown[];
  /** The addresses of stored records that are to go. Sent, never stored. */
  readonly pluginDocumentRemoved?: readonly unknown[];
  readonly pluginDocumentRetainedRemoved?: readonly unknown[];
}

export interface SessionBreakpoints {
  readonly version: 1;
  readonly files: readonly unknown[];
}

export const NO_BREAKPOINTS: SessionBreakpoints = { version: 1, files: [] };

/** What the panels around the tabs showed. */
export interface SessionPanels {
  /** The folders that were open in the explorer, roots included. */
  readonly openFolders: readonly string[];
  /** The view of the panel below the tabs; null while it was closed. */
  readonly bottom: string | null;
}

/** A group by its index, or groups side by side ("row") or one above the other ("column"). */
export type SessionLayout =
  | number
  | {
      readonly direction: 'row' | 'column';
      readonly parts: readonly SessionLayout[];
      /** Weights: each part gets its share of their sum. */
      readonly sizes: readonly number[];
    };

export interface SessionTab {
  readonly kind: 'file' | 'untitled';
  /** Always there for a file. */
  readonly path?: string;
  readonly title: string;
  /** Index of the editor group. */
  readonly group: number;
  readonly active: boolean;
  readonly cursorLine?: number;
  /** Within that line, counted from one. */
  readonly cursorColumn?: number;
  readonly draft?: SessionDraft;
}

/** Unsaved text of a tab. The text itself is stored under `id`. */
export interface SessionDraft {
  readonly id: string;
  /** The revision of the file that the text was made from; null for text that never was a file. */
  readonly baseRevision: string | null;
  readonly encoding: string;
  readonly eol: 'lf' | 'crlf';
  readonly afterCursor?: TextAfterCursor | undefined;
}

/** Unsaved texts that a window takes along from the project it leaves. */
export interface TextsAlong {
  readonly folder: string | null;
  /** The ids of their drafts. */
  readonly drafts: readonly string[];
}

/** What stands behind the cursor. By it the cursor is found in a text that was stored sooner or later than the tab. */
export interface TextAfterCursor {
  readonly length: number;
  /** Its first characters, `TEXT_AFTER_CURSOR` at most. */
  readonly start: string;
}

export const TEXT_AFTER_CURSOR = 32;

/** What a save could not keep. The window tells the person before it closes. */
export interface SessionSaveResult {
  /** The titles of tabs whose unsaved text is stored nowhere. */
  readonly lostDrafts: readonly string[];
  /** Tabs without unsaved text that were over the limit. */
  readonly droppedTabs: number;
  /** Why the plugins' tabs and texts were not stored. Those stored before stay, and the rest of the session is saved. */
  readonly pluginRefusal?: string;
}

/** More open tabs than anybody reads; those with unsaved text are kept beyond it. */
export const MAX_TABS = 200;

/** As many as "expand all" opens in one go. */
export const MAX_OPEN_FOLDERS = 1000;

/** One piece of a draft on its way to the host: small enough that no turn of either side is long. */
export const DRAFT_PIECE_UNITS = 65_536;

/** Pieces of the text that the window stored last under a draft's id, from one up to another: they are as they were. */
export interface KeptDraftPieces {
  readonly from: number;
  readonly to: number;
}

/** A draft's id: a random UUID, since it becomes a file name. */
export const DRAFT_ID = /^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/;

export interface PluginTextsAfterRemoval {
  /** Those of the installations asked about that are gone. */
  readonly removed: readonly string[];
  /** The project's stored texts that are kept for the person. */
  readonly retained: readonly unknown[];
  /** Unsaved texts of plugins' tabs are stored as well. */
  readonly hasUnsaved: boolean;
}
