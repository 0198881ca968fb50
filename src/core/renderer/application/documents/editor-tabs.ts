import type { FileEncoding } from '#contracts/shared/files/encodings.ts';
import {
  offsetOf,
  revealRange,
  type ChangeRecord,
  type CursorRecord,
  type EditorHandle,
} from '../../workbench/editor/contract.ts';
import type { EditorGroup, Tab } from '../../workbench/tabs/contract.ts';
import { fileTab, untitledTab } from '../tabs/file-tabs.ts';
import type { EditorInput } from '../tabs/tab-lifecycles.ts';
import { openCodeViewerTab, type CodeViewerOptions } from './code-viewer-tab.ts';
import type { DocumentPorts, DocumentStatus } from './contract.ts';
import { DocumentOpenings } from './document-openings.ts';
import { DocumentPreviews } from './document-previews.ts';
import { createFileDocumentEditor, type FileDocument } from './file-document-editor.ts';
import type { HandledDocumentOwner } from './handled-document.ts';
import { attachHandledFileSource, type HandledFileSource } from './handled-file-source.ts';
import {
  openProtectedConfigTab,
  type ProtectedConfigCallbacks,
  type ProtectedConfigPayload,
} from './protected-config/protected-config-tab.ts';
import type { DocumentContent } from './read-document.ts';
import { askAboutReopening } from './save-questions.ts';
import { cursorAt, type StoredCursor, textAfterCursor } from './stored-cursor.ts';

const BYTES_PER_MB = 1024 * 1024;

export interface OpenFileOptions {
  /** Counted from one, like the column in it. */
  readonly line?: number | undefined;
  readonly column?: number | undefined;
  readonly encoding?: FileEncoding | undefined;
  readonly activate?: boolean | undefined;
  /** False leaves the keyboard where it is. */
  readonly focus?: boolean | undefined;
  readonly group?: EditorGroup | undefined;
  /** For a file's handler: the tab that a session brought back, to draw in. */
  readonly restored?: Tab | undefined;
}

/** The documents behind the window's editor tabs: opens them, follows their changes, and takes in new text from disk. */
export class EditorTabService {
  readonly previews: DocumentPreviews;
  readonly openings: DocumentOpenings;
  readonly #ports: DocumentPorts;
  readonly #cursors = new Map<string, CursorRecord>();
  readonly #handledDocuments = new Map<string, HandledDocumentOwner>();
  #untitledCount = 0;

  constructor(ports: DocumentPorts) {
    this.#ports = ports;
    this.previews = new DocumentPreviews(ports);
    this.openings = new DocumentOpenings({
      ...ports,
      createEditor: (document, size) => this.createFileEditor(document, size),
      revealPlace: (editor, line, column, takesFocus) =>
        this.revealEditorLine(editor, line - 1, takesFocus, column - 1),
      opened: (tabId) => {
        ports.code.documentOpened(tabId);
        // A document that was read anew may have one.
        this.previews.sourceOpened(tabId);
        ports.updateStatus();
      },
    });
  }

  /** Opens an empty document without a file. */
  newFile(activate = true): string {
    const tab = this.#untitledTab();
    const editor = this.createFileEditor({ tabId: tab.id, pane: tab.pane, text: '', filePath: undefined }, 0);
    tab.onActivate = (takesFocus) => takesFocus && editor.focus();
    this.#ports.groups.active.tabManager.addTab(tab, activate);
    this.#ports.code.documentOpened(tab.id);
    return tab.id;
  }

  /** Shows a file: in the tab that has it already, else in a new one. Answers the tab's id once the file is read. */
  async openFilePath(path: string, options: OpenFileOptions = {}): Promise<string> {
    const { line, column = 1, encoding, activate = true, focus = true } = options;
    const { groups, openWithHandler } = this.#ports;
    // Who names an encoding wants the text.
    const handled = encoding === undefined && !groups.findFileTab(path) ? openWithHandler?.(path, options) : undefined;
    const handledTabId = handled && (await handled);
    if (handledTabId !== undefined) return handledTabId;
    const open = groups.findFileTab(path);
    const tab = open?.tab ?? fileTab(path);
    if (!open) {
      this.openings.add(tab, { encoding, cursorLine: line, cursorColumn: column });
      (options.group ?? groups.active).tabManager.addTab(tab, false);
    }
    if (activate) groups.activateTab(tab.id, focus);
    const loaded = await this.openings.load(tab.id);
    if (!open || !loaded) return tab.id;
    if (encoding !== undefined && encoding !== tab.encoding) await this.reopenWithEncoding(tab.id, encoding);
    const editor = this.#ports.sessions.getEditor(tab.id);
    if (editor && line !== undefined) this.revealEditorLine(editor, line - 1, focus, column - 1);
    return tab.id;
  }

  /** Reads a tab's file again with another encoding, after a question about unsaved text. */
  async reopenWithEncoding(tabId: string, encoding: FileEncoding): Promise<boolean> {
    const { choose, groups, sessions } = this.#ports;
    const tab = groups.findTab(tabId)?.tab;
    if (tab?.filePath === undefined) return false;
    if (tab.dirty && !(await askAboutReopening(choose, 'editor.reopenTitle', tab.title))) return false;
    const place = groups.findTab(tabId);
    if (place?.tab !== tab) return false;
    place.group.tabManager.setDirty(tabId, false);
    const editor = sessions.getEditor(tabId);
    const cursor = editor && cursorOf(editor);
    sessions.disposeTab(tabId);
    this.openings.cancel(tabId);
    this.openings.add(tab, { encoding, ...cursor });
    return this.openings.load(tabId);
  }

  /** Has the document written in another form from its next save on. */
  setForm(tabId: string, form: Partial<Pick<DocumentStatus, 'encoding' | 'eol'>>): void {
    const place = this.#ports.groups.findTab(tabId);
    const editor = this.#ports.sessions.getEditor(tabId);
    if (!place || !editor || editor.view.state.readOnly) return;
    if (this.#ports.persistence.markEdited(tabId) === undefined) return;
    Object.assign(place.tab, form);
    if (form.eol !== undefined) editor.unifyLineBreaks();
    place.group.tabManager.setDirty(tabId, true);
    this.#ports.updateStatus();
    this.#ports.documentEdited(tabId);
  }

  /** Opens a guarded configuration of a plugin. */
  openProtectedConfig(payload: ProtectedConfigPayload, callbacks: ProtectedConfigCallbacks): void {
    openProtectedConfigTab(this.#ports, payload, callbacks, (cursor) => this.#cursorMoved(payload.documentId, cursor));
  }

  /** Gives a plugin's view of a file the text behind it. */
  attachHandledDocument(
    tabId: string,
    visual: HTMLElement,
    reload: () => Promise<boolean>,
    signal?: AbortSignal,
  ): Promise<HandledFileSource> {
    const { signal: lifetime } = this.#ports;
    return attachHandledFileSource(
      {
        ...this.#ports,
        createEditor: (document, size) => this.createFileEditor(document, size),
        publish: (id, owner) => void this.#handledDocuments.set(id, owner),
        forget: (id) => void this.#handledDocuments.delete(id),
      },
      tabId,
      visual,
      reload,
      signal ? AbortSignal.any([lifetime, signal]) : lifetime,
    );
  }

  /** The text or the disk state of a document changed under a plugin's view. */
  notifyHandledDocument(tabId: string): void {
    this.#handledDocuments.get(tabId)?.invalidate();
  }

  /** A tab from an earlier session. Its document is read when somebody first looks at it. */
  restoreTab(path: string | undefined, state: EditorInput['state'], group: EditorGroup): Tab {
    const tab = path === undefined ? this.#untitledTab(state.untitledIndex) : fileTab(path);
    const { cursorLine, cursorColumn, draft } = state;
    tab.dirty = draft !== undefined;
    this.openings.add(tab, { cursorLine, cursorColumn, draft });
    if (path !== undefined) this.#offerToHandler(tab);
    group.tabManager.addTab(tab, false);
    if (path !== undefined && draft) this.#ports.sync.trackUnread(tab.id, path, draft.baseRevision, draft.encoding);
    return tab;
  }

  /** When a restored tab is first shown, a plugin that draws such files gets it before the text editor. */
  #offerToHandler(tab: Tab): void {
    const showText = tab.onActivate;
    tab.onActivate = (takesFocus) => {
      tab.onActivate = showText;
      const handled = this.#ports.openWithHandler?.(tab.filePath!, { restored: tab });
      if (!handled) return showText?.(takesFocus);
      const show = (): void => void (tab.ownerPluginId ?? this.openings.load(tab.id));
      handled.then(show, show);
    };
  }

  /** What a session must keep of a document to bring it back. */
  stateOf(tab: Tab): EditorInput['state'] {
    const editor = this.#ports.sessions.getEditor(tab.id);
    if (!editor) {
      const { cursorLine, cursorColumn, draft } = this.openings.requestOf(tab.id) ?? {};
      return { cursorLine, cursorColumn, draft };
    }
    const cursor = cursorOf(editor);
    const revision = this.#ports.persistence.getRevision(tab.id);
    if (!tab.dirty || revision === undefined) return cursor;
    const { encoding, eol } = this.#formOf(tab);
    const baseRevision = this.#ports.sync.baseRevision(tab.id);
    const { doc: text, selection } = editor.view.state;
    const afterCursor = textAfterCursor(text, selection.main.head);
    return { ...cursor, unsaved: { text, revision, baseRevision, encoding, eol, afterCursor } };
  }

  /** Shows text that nobody can change, for a plugin. */
  openCodeViewer(pluginId: string, viewer: CodeViewerOptions): string {
    return openCodeViewerTab(this.#ports, pluginId, viewer, this.isLarge(viewer.content.length));
  }

  createFileEditor(document: Omit<FileDocument, 'largeFile'>, size: number): EditorHandle {
    return createFileDocumentEditor(
      this.#ports,
      { ...document, largeFile: this.isLarge(size) },
      {
        changed: (tabId, change) => this.onDocChanged(tabId, change),
        cursorMoved: (tabId, cursor) => this.#cursorMoved(tabId, cursor),
      },
    );
  }

  #cursorMoved(tabId: string, cursor: CursorRecord): void {
    this.#cursors.set(tabId, cursor);
    this.#ports.cursorMoved();
    this.#ports.updateStatus();
  }

  /** Whether a document of so many bytes goes without the features that cost time. */
  isLarge(size: number): boolean {
    return size > this.#ports.settings().largeFileThresholdMB * BYTES_PER_MB;
  }

  /** Every change of a document passes here, in the keystroke. */
  onDocChanged(tabId: string, change: ChangeRecord): void {
    const ports = this.#ports;
    if (!ports.isRunning() || ports.persistence.markEdited(tabId) === undefined) return;
    const place = ports.groups.findTab(tabId);
    const text = ports.sessions.getEditor(tabId)?.view.state.doc;
    const isBack = !change.external && place && text && ports.savedTexts.isBack(place.tab, change.before, text);
    if (!change.external && !isBack) place?.group.tabManager.setDirty(tabId, true);
    ports.updateStatus();
    ports.code.documentChanged(tabId);
    ports.textChanged();
    this.notifyHandledDocument(tabId);
    if (isBack) ports.becameClean(tabId);
    else if (!change.external) ports.documentEdited(tabId);
    this.previews.sourceChanged(tabId);
  }

  /** Asks before unsaved text goes that no undoing brings back, since the file needs a new editor. */
  async mayReplaceText(tabId: string, incoming: DocumentContent): Promise<boolean> {
    const { choose, groups } = this.#ports;
    const tab = groups.findTab(tabId)?.tab;
    if (!tab?.dirty || !this.#needsNewEditor(tabId, incoming)) return true;
    return askAboutReopening(choose, 'editor.replaceTitle', tab.title);
  }

  /**
   * Shows what a file holds now. An undoable adoption replaces unsaved text and leaves the document clean. A file that
   * became text or ceased to be any gets a new editor: whether one can be typed in is fixed at its opening.
   */
  adoptExternalContent(tabId: string, incoming: DocumentContent, undoable: boolean): boolean {
    const found = this.#ports.groups.findTab(tabId);
    const editor = this.#ports.sessions.getEditor(tabId);
    if (!found || !editor) return false;
    const { tab, group } = found;
    if (this.#needsNewEditor(tabId, incoming)) {
      group.tabManager.setDirty(tabId, false);
      void this.reopenWithEncoding(tabId, incoming.encoding);
      return true;
    }
    tab.fileSize = incoming.size;
    tab.encoding = incoming.encoding;
    tab.eol = incoming.eol;
    editor.setDoc(incoming.text, { undoable, oddBreaks: incoming.oddBreaks });
    if (undoable) group.tabManager.setDirty(tabId, false);
    this.#ports.updateStatus();
    return true;
  }

  /** Puts the caret on a line and into a column, both counted from zero, and the line into the middle. */
  revealEditorLine(editor: EditorHandle, line: number, takesFocus = true, column = 0): void {
    const { view } = editor;
    const { doc } = view.state;
    const anchor = offsetOf(doc, { line: Math.min(Math.max(line, 0), doc.lines - 1), character: column });
    revealRange(view, anchor);
    const { activeTab } = this.#ports.groups;
    if (takesFocus && activeTab && this.#ports.sessions.getEditor(activeTab.id) === editor) editor.focus();
  }

  /** What the status bar shows of a tab; undefined for one without an editor. */
  statusOf(tab: Tab | undefined): DocumentStatus | undefined {
    const editor = tab && this.#ports.sessions.getEditor(tab.id);
    if (!editor) return undefined;
    return {
      tabId: tab.id,
      filePath: tab.filePath,
      cursor: this.#cursors.get(tab.id),
      language: editor.languageName,
      indent: editor.indent,
      ...this.#formOf(tab),
    };
  }

  /** The settings or the theme changed. */
  applySettings(): void {
    const [settings, theme] = [this.#ports.settings(), this.#ports.theme()];
    this.#ports.sessions.forEachEditor((editor) => editor.applySettings(settings, theme));
  }

  /** Asks anew what plugins and features add to the editors of documents: to all, or to that of one tab. */
  refreshEditorExtensions(onlyTabId?: string): void {
    const { groups, sessions, persistence, pluginEditorExtensions } = this.#ports;
    sessions.forEachEditor((editor, tabId) => {
      const isDocument = persistence.getRevision(tabId) !== undefined;
      if (!isDocument || (onlyTabId ?? tabId) !== tabId) return;
      editor.setPluginExtensions(pluginEditorExtensions(tabId, groups.findTab(tabId)?.tab.filePath));
    });
  }

  documentClosed(tabId: string): void {
    this.#cursors.delete(tabId);
    this.#handledDocuments.get(tabId)?.dispose();
    this.#handledDocuments.delete(tabId);
    this.openings.cancel(tabId);
  }

  #needsNewEditor(tabId: string, { lossy }: DocumentContent): boolean {
    const editor = this.#ports.sessions.getEditor(tabId);
    return editor !== undefined && lossy !== editor.view.state.readOnly && !this.#handledDocuments.has(tabId);
  }

  /** How a document is written to disk. */
  #formOf(tab: Tab): Pick<DocumentStatus, 'encoding' | 'eol'> {
    return { encoding: tab.encoding ?? 'utf8', eol: tab.eol ?? this.#ports.settings().defaultEol };
  }

  /** Numbers are never used twice. A restored document keeps its own, unless one from another window has it. */
  #untitledTab(wanted?: number): Tab {
    const isTaken = this.#ports.groups
      .allTabs()
      .some(({ tab }) => tab.titleKey === 'tabs.untitledTitle' && tab.titleVars?.['index'] === wanted);
    const index = wanted === undefined || isTaken ? this.#untitledCount + 1 : wanted;
    this.#untitledCount = Math.max(this.#untitledCount, index);
    return untitledTab(index);
  }
}

/** Where an editor's main cursor stands, for the session. */
function cursorOf({ view }: EditorHandle): StoredCursor {
  return cursorAt(view.state.doc, view.state.selection.main.head);
}
