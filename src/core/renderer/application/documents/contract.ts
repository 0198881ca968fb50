import type { Extension } from '@codemirror/state';
import type { FileEncoding } from '#contracts/shared/files/encodings.ts';
import type { SettingsSnapshot } from '#contracts/shared/settings/snapshot.ts';
import type { SessionDraft } from '#contracts/shared/workspace/session.ts';
import type {
  CursorRecord,
  EditorFactory,
  EditorHandle,
  EditorTheme,
  IndentRecord,
  NavigationMethod,
} from '../../workbench/editor/contract.ts';
import type { chooseDialog } from '../../ui/dialogs/choose-dialog.ts';
import type { GroupManager } from '../../workbench/tabs/contract.ts';
import type { DocumentPersistenceController } from './document-persistence.ts';
import type { DocumentSessionStore, PreviewPane } from './document-sessions.ts';
import type { DocumentSyncController } from './document-sync.ts';
import type { OpenFileOptions } from './editor-tabs.ts';
import type { SavedTexts } from './saved-texts.ts';
import type { EditorReceipt } from './editor-file-index.ts';
import type { DocumentRead, DocumentReadOptions } from './read-document.ts';

export type { DocumentPersistenceController } from './document-persistence.ts';
export type { DocumentSessionStore, PreviewPane } from './document-sessions.ts';
export type { EditorReceipt } from './editor-file-index.ts';

/** What language features do for open documents. */
export interface CodeFeatures {
  editorExtensions(tabId: string, largeFile: boolean): readonly Extension[];
  breakpointGutter(tabId: string): Extension;
  documentOpened(tabId: string): void;
  documentChanged(tabId: string): void;
  /** May change a text that a person is about to save. Never rejects. */
  prepareSave(tabId: string): Promise<unknown> | undefined;
  documentSaved(tabId: string): void;
  documentClosed(tabId: string, filePath: string | undefined, receipt: EditorReceipt | undefined): void;
  /** Shows what is known about the file already, such as its problems. */
  decorateEditor(editor: EditorHandle, filePath: string): void;
  navigate(tabId: string, method: NavigationMethod, offset: number): void;
  followHyperlink(tabId: string, offset: number): void;
  showNavigationMenu(tabId: string, offset: number, x: number, y: number): void;
}

/** For a window without language features. */
export const noCodeFeatures: CodeFeatures = {
  editorExtensions: () => [],
  breakpointGutter: () => [],
  documentOpened: () => undefined,
  documentChanged: () => undefined,
  prepareSave: () => undefined,
  documentSaved: () => undefined,
  documentClosed: () => undefined,
  decorateEditor: () => undefined,
  navigate: () => undefined,
  followHyperlink: () => undefined,
  showNavigationMenu: () => undefined,
};

/** Unsaved text that a session stored, and the project it is stored with. */
export interface StoredDraft extends SessionDraft {
  readonly encoding: FileEncoding;
  readonly folder: string | null;
}

/** What the status bar tells about a document. */
export interface DocumentStatus {
  readonly tabId: string;
  readonly filePath: string | undefined;
  readonly cursor: CursorRecord | undefined;
  readonly language: string;
  readonly indent: IndentRecord;
  readonly encoding: FileEncoding;
  readonly eol: 'lf' | 'crlf';
}

export interface DocumentPorts {
  readonly settings: () => SettingsSnapshot;
  readonly theme: () => EditorTheme;
  readonly createEditor: EditorFactory;
  readonly groups: GroupManager;
  readonly sessions: DocumentSessionStore;
  readonly persistence: DocumentPersistenceController;
  readonly sync: DocumentSyncController;
  readonly code: CodeFeatures;
  readonly pluginEditorExtensions: (tabId: string, filePath: string | undefined) => readonly Extension[];
  /** Asked for a file that no tab shows. Undefined, at once or later, leaves it to the text editor. */
  readonly openWithHandler?:
    | ((path: string, options: OpenFileOptions) => Promise<string | undefined> | undefined)
    | undefined;
  readonly readFile: (path: string, options: DocumentReadOptions) => Promise<DocumentRead>;
  readonly readDraft: (draft: StoredDraft) => Promise<string | null>;
  /** A restored tab shows its draft: it is stored as it stands. */
  readonly draftRestored: (tabId: string, draft: StoredDraft) => void;
  /** Absent as long as nothing can draw previews. */
  readonly createPreview?: ((filePath: string | undefined, sourceTabId: string) => PreviewPane) | undefined;
  readonly choose: typeof chooseDialog;
  /** Aborts with the window. */
  readonly signal: AbortSignal;
  /** False once the window is being taken apart. */
  readonly isRunning: () => boolean;
  /** The text of a document changed, also from outside. Called within keystrokes. */
  readonly textChanged: () => void;
  readonly savedTexts: SavedTexts;
  /** Also called within keystrokes. */
  readonly cursorMoved: () => void;
  /** Editing brought back the text that the file holds. */
  readonly becameClean: (tabId: string) => void;
  /** A person or a command changed the text. */
  readonly documentEdited: (tabId: string) => void;
  readonly updateStatus: () => void;
  /** A tab shows another file now, or its preview has become possible. */
  readonly tabChanged?: () => void;
  readonly notify: (message: string, isError?: boolean) => void;
  readonly closeTab: (tabId: string) => void;
}
