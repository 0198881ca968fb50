/** The code features of a window: what they need of it, and what each of them is to the hub. */
import type { Extension, Text } from '@codemirror/state';
import type { EditorView } from '@codemirror/view';
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import type { LspRange } from '#contracts/shared/lsp/protocol.ts';
import type { LspDiagnostic, LspDocument, LspRequestParams } from '#contracts/shared/lsp/records.ts';
import type { SettingsSnapshot } from '#contracts/shared/settings/snapshot.ts';
import type { Clock } from '#core/shared/lifecycle/clock.ts';
import type { Steps } from '#core/shared/lifecycle/steps.ts';
import type { LanguageServerConfig } from '#core/shared/lsp/capabilities.ts';
import type { PathComparison } from '#core/shared/platform/path-comparison.ts';
import type { MenuEntry } from '../../../ui/menus/context-menu.ts';
import type { NoticeAction } from '../../../ui/statusbar/notices.ts';
import type { DiskState } from '../../tabs/contract.ts';
import type { EditorHandle, EditorServices, NavigationMethod } from '../contract.ts';
import type { AssistantEntryFactory } from '../refactoring/actions/contract.ts';
import type { ReviewOptions, ReviewOutcome } from '../refactoring/contract.ts';

export type LanguageHost = Pick<
  HostApi,
  | 'platform'
  | 'lspOpen'
  | 'lspChange'
  | 'lspChangeEdit'
  | 'lspSave'
  | 'lspClose'
  | 'lspRequest'
  | 'lspCancel'
  | 'lspRestart'
  | 'lspApplyEditResult'
  | 'onLspDiagnostics'
  | 'onLspApplyEdit'
  | 'onLspInstallProgress'
  | 'devQualityFacts'
  | 'devQualityFormat'
  | 'allowProjectCode'
  | 'rename'
  | 'readDir'
  | 'statFile'
>;

export interface CodeTab {
  readonly id: string;
  readonly kind: string;
  readonly filePath?: string | undefined;
  readonly dirty?: boolean | undefined;
  readonly diskState?: DiskState | undefined;
}

/** An open editor of a file that has a path. */
export interface CodeTarget {
  readonly filePath: string;
  /** The file was deleted, and nobody has changed its last text since. */
  readonly isLeftover: boolean;
  readonly handle: EditorHandle;
}

/** The review of workspace edits. */
export interface CodeRefactoring {
  review(edit: unknown, options: ReviewOptions): Promise<ReviewOutcome>;
  undoLatest(): Promise<void>;
}

/** Breakpoints and the place where the debugger stands. Lines count from one. */
export interface CodeDebugging {
  toggleBreakpoint(filePath: string, line: number): void;
  onBreakpointsChanged(listener: (filePath: string) => void): () => void;
  /** The editor's path is asked for at each use: files are renamed. */
  breakpointGutterFor(filePath: () => string | null): Extension;
  debugPresentationExtension(): Extension;
  /** Gives an editor the file's breakpoints and its debug line. */
  pushBreakpoints(view: EditorView, filePath: string, activeLine: number): void;
  /** Gives an editor the file's inline values and exception, or takes them away. */
  pushDebugPresentation(view: EditorView, filePath: string): void;
  /** 0 unless the debugger has stopped in this file. */
  activeDebugLine(filePath: string): number;
  runToCursor?(filePath: string, line: number): Promise<void>;
  canJumpToCursor?(): boolean;
  jumpToCursor?(filePath: string, line: number): Promise<void>;
  /** A text changed: values that are being fetched for a hover are stale. */
  invalidateHover?(): void;
}

export interface CodeTestGutter {
  extension(tabId: string): Extension;
  /** The line counts from zero. */
  menuItems(filePath: string, line: number): readonly MenuEntry[];
  /** The editor's tests, on lines counted from one: the same list until the gutter gets another. They get lenses. */
  testGutterLines?(view: EditorView): readonly { readonly line: number }[];
  dispose(): void;
}

/** What is known about the lines of a file, for its lenses. Lines count from one. */
export interface CodeFacts {
  facts(filePath: string): readonly { readonly line: number; readonly title: string }[];
  onFacts(filePath: string, listener: () => void): () => void;
}

export interface DiagnosticAssistantPorts {
  /** Explains a finding, or fixes it. */
  readonly diagnosticAssistant?: ((filePath: string, diagnostic: LspDiagnostic, fix: boolean) => void) | undefined;
  readonly diagnosticAssistantAvailable?: ((fix: boolean) => boolean) | undefined;
}

/** What other features of the window bring to its code editors. A window without one of them shows nothing of it. */
export interface CodeNeighbours extends DiagnosticAssistantPorts {
  /** What assistants offer for a line, which counts from zero. */
  readonly aiMenuItems?: ((filePath: string, line: number) => readonly MenuEntry[]) | undefined;
  readonly createAssistantEntry?: AssistantEntryFactory | undefined;
  readonly debugging?: CodeDebugging | undefined;
  readonly tests?: CodeTestGutter | undefined;
  /** With these, tests get lenses. The line counts from one. */
  readonly runTestAtCursor?: ((filePath: string, line: number) => void) | undefined;
  readonly debugTestAtCursor?: ((filePath: string, line: number) => void) | undefined;
  /** With this, the entry points of programs get lenses. */
  readonly runActiveFile?: ((debug: boolean) => unknown) | undefined;
  readonly codeFacts?: CodeFacts | undefined;
  readonly coverageGutterExtension?: (() => Extension) | undefined;
  readonly profileGutterExtension?: (() => Extension) | undefined;
}

export interface CodeWorkbenchPorts extends CodeNeighbours {
  readonly host: LanguageHost;
  readonly clock: Clock;
  readonly paths: PathComparison;
  readonly refactoring: CodeRefactoring;
  readonly settings: () => SettingsSnapshot;
  readonly languageServers: () => readonly LanguageServerConfig[];
  readonly workspaceFolders: () => readonly string[];
  /** Is another value once the window has another project. */
  readonly workspaceContext?: (() => unknown) | undefined;
  readonly findTab: (tabId: string) => CodeTab | undefined;
  readonly allTabs: () => readonly CodeTab[];
  readonly activeTab: () => CodeTab | undefined;
  readonly editor: (tabId: string) => EditorHandle | undefined;
  readonly editorsForFile: (filePath: string) => readonly EditorHandle[];
  readonly editorSessionCurrent: (tabId: string, receipt: symbol) => boolean;
  /** Shows a file, and answers its tab once it is read. */
  readonly openFile: (filePath: string, options?: { readonly activate: boolean }) => Promise<string>;
  /** A file's text on disk, with line feeds only; null if it is longer or can't be read. */
  readonly readText: (filePath: string, maxBytes: number) => Promise<string | null>;
  readonly saveTab: (tabId: string) => Promise<unknown>;
  readonly editorServices: EditorServices;
  /** Brings into editors the unsaved texts that wait in tabs which nobody looked at yet. */
  readonly loadUnsaved: () => Promise<void>;
  /** A file or folder was moved on disk: its tabs follow. */
  readonly fileMoved: (oldPath: string, newPath: string) => void;
  readonly showContextMenu: (x: number, y: number, entries: readonly MenuEntry[]) => void;
  readonly notify: (message: string, isError?: boolean) => void;
  /** A notice that stays, with something to do about it. Answers how to take it back. */
  readonly offer: (message: string, action: NoticeAction | undefined) => () => void;
  readonly runBackground: (label: string, operation: () => Promise<unknown>) => void;
  readonly updateStatus: () => void;
}

/** The window's ports together with what the hub does for every feature. */
export interface CodeContext extends CodeWorkbenchPorts {
  readonly resolve: (tabId: string) => CodeTarget | null;
  /** Tells what would run code of the project, and offers to allow that. */
  readonly tellProjectCode: (message: string) => void;
  /** Answers whether the whole edit was applied. */
  readonly applyWorkspaceEdit: (edit: unknown, label: string) => Promise<boolean>;
  readonly reviewWorkspaceEdit: CodeRefactoring['review'];
  /** Without `activate` it waits in its tab, for a person who is busy elsewhere. */
  readonly openLocation: (filePath: string, range: LspRange, activate?: boolean) => Promise<void>;
  /** What tests and the debugger offer for a line, which counts from zero. */
  readonly testMenuItems: (filePath: string, line: number) => readonly MenuEntry[];
}

/** A request about some document. */
export type LanguageRequest = Omit<LspRequestParams, 'document' | 'documentUnchanged'>;

export interface RequestOptions {
  /** No failure is shown or logged. */
  readonly quiet?: boolean | undefined;
  /** Anything but a value is thrown; a cancellation as an error named "AbortError". */
  readonly throwOnFailure?: boolean | undefined;
  /** As long as this holds, a request that another one replaced is asked again, a few times. */
  readonly isCurrent?: (() => boolean) | undefined;
}

/** For features that must tell "nothing" from "no answer": a cancelled request is no reason to clear what is shown. */
export type RequestOutcome =
  | { readonly status: 'answered'; readonly value: unknown }
  | { readonly status: 'cancelled' }
  /** `isRefused`: a server answered that it will not. */
  | { readonly status: 'unsupported' | 'failed'; readonly error: string; readonly isRefused?: boolean };

/** How features ask the language servers. */
export interface LanguageRequester {
  /**
   * Null for a tab that takes no part in language services. Builds the whole text: not for every keystroke. With a
   * revision, the document as it was then.
   */
  documentContext(tabId: string, revision?: Text): LspDocument | null;
  /** The method's value, or null. */
  request(document: LspDocument, params: LanguageRequest, options?: RequestOptions): Promise<unknown>;
  /** Reports nothing and never rejects. */
  outcome(document: LspDocument, params: LanguageRequest, isCurrent?: () => boolean): Promise<RequestOutcome>;
}

/** Go-to, peek, references and highlights. */
export interface CodeNavigation {
  extensionsFor(tabId: string): Extension;
  navigate(tabId: string, method: NavigationMethod, offset: number): Promise<void>;
  peek(tabId: string, method: NavigationMethod, offset: number, options?: PeekOptions): Promise<void>;
  followHyperlink(tabId: string, offset: number): Promise<void>;
  /** The rows of a right click at an offset, above cut, copy and paste. */
  menuItems(tabId: string, offset: number): readonly MenuEntry[];
  /** The tab's document has just been opened with the servers. */
  scheduleHighlights(tabId: string): void;
  /** The file's last editor closed: its flight and its peek end. */
  documentClosed(filePath: string): void;
  /** All servers are new: flight, peek and references end. */
  reset(): void;
  refreshLabels(): void;
  dispose(): Promise<void>;
}

export interface PeekOptions {
  readonly includeDeclaration?: boolean;
}

/** The symbols behind outline, breadcrumbs and sticky scroll. */
export interface CodeSymbols {
  extensionsFor(tabId: string): Extension;
  forget(tabId: string): void;
  /** A server was installed just now: documents that waited for it may ask again. */
  serverInstalled(serverId: string): void;
  /** Makes every cached answer stale in its first step. */
  invalidateSteps(): Steps;
  dispose(): void;
}

export interface FormatOptions {
  /** No notice, whatever happens. */
  readonly silent?: boolean;
  /** The whole text, also when something is selected. */
  readonly whole?: boolean;
  /** Once it is aborted, nothing is applied. */
  readonly signal?: AbortSignal;
}

export interface CodeFormatting {
  /** Answers whether the text changed. */
  formatDocument(tabId: string, options?: FormatOptions): Promise<boolean>;
  reset(): void;
  resetFor(tabIds: readonly string[]): void;
  dispose(): void;
}

/** Inlay hints, semantic colours, colour swatches, links, folding ranges and lenses. */
export interface CodeDecorations {
  extensionsFor(tabId: string): Extension;
  /** The tab shows a file, and perhaps another one than before: its editor goes on with that. */
  documentOpened(tabId: string): void;
  /** The tab's document has just been opened with the servers. */
  refresh(tabId: string): void;
  forget(tabId: string): void;
  /** Makes every answer on its way stale in its first step. */
  resetSteps(): Steps;
  dispose(): void;
}
