import type { Text } from '@codemirror/state';
import { t } from '#contracts/shared/i18n/translation.ts';
import { LSP_DOCUMENT_MAX_CHARS } from '#contracts/shared/lsp/limits.ts';
import {
  isLspCancellation,
  LSP_REQUEST_CANCELLED,
  type LspAnswer,
  type LspDocument,
  type LspFailure,
  type LspRequestParams,
} from '#contracts/shared/lsp/records.ts';
import type { CancelTimer } from '#core/shared/lifecycle/clock.ts';
import { languageIdForPath } from '#core/shared/lsp/document-language.ts';
import { serverIdsForPath } from '../../../model/symbols/server-installs.ts';
import { editBetween } from '../base/text/text-changes.ts';
import type { TextMark } from '../base/text/text-marks.ts';
import type { CodeContext } from '../code/contract.ts';
import { CHANGE_DEBOUNCE_MS } from './limits.ts';
import { editorDocument, failureFromError, needsDocument, revisionOf, SyncedDocuments } from './synced-documents.ts';

export type DocumentSyncPorts = Pick<
  CodeContext,
  'host' | 'clock' | 'paths' | 'resolve' | 'allTabs' | 'languageServers' | 'workspaceFolders' | 'loadUnsaved'
>;

export interface DocumentSyncEvents {
  opened(tabId: string): void;
  closed(filePath: string): void;
  reset(): void;
}

/** One file from its first message to its close or a reset. An answer for an earlier one changes nothing. */
interface FileState {
  opening?: Promise<boolean> | undefined;
  failure?: LspFailure | undefined;
  /** The servers won't take the file however often it is sent; other failures pass with the next edit. */
  isRefused?: boolean;
}

/**
 * Keeps the host's copy of every code document in step with its editor: one open, one small edit per pause in typing,
 * and the whole text only where an edit can't do. Every "lsp:request" about a text goes through `send`.
 */
export class LanguageDocumentSync {
  /** Comparable paths of the files whose automatic highlights failed; an open, a close and a reset forgive that. */
  readonly disabledAutoHighlights = new Set<string>();
  readonly #ports: DocumentSyncPorts;
  readonly #events: DocumentSyncEvents;
  readonly #synced: SyncedDocuments;
  readonly #files = new Map<string, FileState>();
  readonly #changeTimers = new Map<string, { readonly document: string; readonly cancel: CancelTimer }>();
  #availabilityGeneration = 0;
  #isDisposed = false;

  constructor(ports: DocumentSyncPorts, events: DocumentSyncEvents) {
    this.#ports = ports;
    this.#events = events;
    this.#synced = new SyncedDocuments(ports.paths.comparable);
  }

  /** Rises whenever all servers were replaced. */
  get availabilityGeneration(): number {
    return this.#availabilityGeneration;
  }

  /**
   * Null for a tab that takes no part in language services: to them a deleted file is gone, whatever a tab still shows of
   * it. Cheap enough for every keystroke.
   */
  languageOf(tabId: string): string | null {
    const target = this.#isDisposed ? null : this.#ports.resolve(tabId);
    if (
      !target ||
      target.isLeftover ||
      target.handle.largeFile ||
      target.handle.view.state.doc.length > LSP_DOCUMENT_MAX_CHARS
    )
      return null;
    return languageIdForPath(target.filePath, this.#ports.languageServers());
  }

  documentContext(tabId: string, revision?: Text): LspDocument | null {
    const languageId = this.languageOf(tabId);
    if (languageId === null) return null;
    const { filePath, handle } = this.#ports.resolve(tabId)!;
    const facts = { filePath, languageId, workspaceFolders: [...this.#ports.workspaceFolders()] };
    return editorDocument(handle, facts, revision);
  }

  /** Where in an editor's history the host had this text of a file; null when that is not known. */
  sentText(filePath: string, text: string): TextMark | null {
    return this.#synced.sentText(filePath, text);
  }

  /** Why the file is not with its servers, for when a person asks something about it. */
  unavailable(filePath: string): LspFailure | undefined {
    return this.#files.get(this.#key(filePath))?.failure;
  }

  /** Such a file gets no traffic that nobody asked for. */
  isAutomaticallyBlocked(filePath: string): boolean {
    return this.#files.get(this.#key(filePath))?.isRefused === true;
  }

  /** Answers whether the servers have the document. Joins an open that is on its way. */
  async ensureOpen(document: LspDocument): Promise<boolean> {
    if (this.#isDisposed || this.isAutomaticallyBlocked(document.filePath)) return false;
    const file = this.#file(document.filePath);
    file.opening ??= this.#open(document, file);
    return file.opening;
  }

  /** Waits for an open that is on its way, and starts none. */
  async whenOpen(filePath: string): Promise<void> {
    await this.#files.get(this.#key(filePath))?.opening;
  }

  async openDocument(tabId: string): Promise<void> {
    const document = this.documentContext(tabId);
    if (!document) return this.#withdraw(tabId);
    if (!(await this.ensureOpen(document))) return;
    const target = this.#ports.resolve(tabId);
    if (!target || !this.#ports.paths.isSame(target.filePath, document.filePath)) return;
    void this.#sendChange(tabId);
    this.#events.opened(tabId);
  }

  /** Called within keystrokes. */
  changeDocument(tabId: string): void {
    this.cancelPendingChange(tabId);
    const target = this.#isDisposed ? null : this.#ports.resolve(tabId);
    if (!target) return;
    const cancel = this.#ports.clock.after(CHANGE_DEBOUNCE_MS, () => void this.#sendChange(tabId));
    this.#changeTimers.set(tabId, { document: this.#key(target.filePath), cancel });
  }

  async saveDocument(tabId: string): Promise<void> {
    const document = this.documentContext(tabId);
    if (!document || this.isAutomaticallyBlocked(document.filePath)) return;
    const { filePath } = document;
    const file = this.#file(filePath);
    this.cancelPendingChange(tabId);
    if (!(await this.#sendWholeDocument(document, file))) return;
    const saved = this.documentContext(tabId);
    if (saved?.filePath !== filePath) return;
    void this.#sendChange(tabId);
    await this.#ports.host.lspSave(filePath, saved.text).catch((error: unknown) => {
      this.#accept(filePath, file, failureFromError(error));
    });
  }

  closeDocument(filePath: string): void {
    this.#events.closed(filePath);
    const wasSent = this.#files.has(this.#key(filePath));
    this.cancelPendingChangesFor(filePath);
    this.resetFailuresFor([filePath]);
    // The window has forgotten the file, whatever the host says.
    if (wasSent) this.#ports.host.lspClose(filePath).catch(() => undefined);
  }

  /** Asks the host, with the text only if the host lacks it. Never rejects. */
  async send(params: LspRequestParams): Promise<LspAnswer> {
    const { filePath } = params.document;
    const cancelled: LspFailure = {
      ok: false,
      error: t('refactoring.operationCancelled'),
      code: LSP_REQUEST_CANCELLED,
    };
    if (this.#isDisposed) return cancelled;
    const file = this.#file(filePath);
    // In the order in which they are sent: the request is about the edited text.
    const edited = this.#canEdit(params.document, file) ? this.#sendEdit(params.document, file) : true;
    const answer = await this.#ask(this.#synced.withoutRedundantText(params));
    if ((await edited) && !needsDocument(answer)) return answer;
    // With its text, the request would open a document that was closed meanwhile.
    return this.#isCurrent(filePath, file) ? this.#ask(params) : cancelled;
  }

  /** The file's text may have been sent by an editor that is gone, or for an earlier state: another editor's follows. */
  followEditors(filePath: string, exceptTabId?: string): void {
    const isHeld = this.#synced.syncedDocumentText(filePath) !== undefined;
    const follows = (tabId: string): boolean => {
      const document = this.documentContext(tabId);
      return document ? this.#synced.isSynced(document) : !isHeld;
    };
    const tabIds = this.#tabsWhere((path) => this.#ports.paths.isSame(path, filePath)).filter(
      (id) => id !== exceptTabId,
    );
    if (tabIds.some((id) => this.#changeTimers.has(id) || follows(id))) return;
    if (tabIds[0] !== undefined) this.changeDocument(tabIds[0]);
  }

  flushPendingChanges(): void {
    for (const tabId of Array.from(this.#changeTimers.keys())) void this.#sendChange(tabId);
  }

  /** Before asking for an edit of many files: the servers must know every unsaved text, or they name wrong places. */
  async syncWorkspace(): Promise<void> {
    await this.#ports.loadUnsaved();
    await Promise.all([...this.#files.values()].map(async ({ opening }) => opening));
    this.flushPendingChanges();
  }

  cancelPendingChange(tabId: string): void {
    this.#changeTimers.get(tabId)?.cancel();
    this.#changeTimers.delete(tabId);
  }

  cancelPendingChangesFor(filePath: string): void {
    const key = this.#key(filePath);
    for (const [tabId, { document }] of this.#changeTimers) if (document === key) this.cancelPendingChange(tabId);
  }

  cancelAllPendingChanges(): void {
    for (const tabId of this.#changeTimers.keys()) this.cancelPendingChange(tabId);
  }

  /** All servers are new: nothing that was sent to the old ones, or refused by them, counts. */
  resetFailures(): void {
    this.#events.reset();
    this.#availabilityGeneration += 1;
    this.#forgetAll();
  }

  resetFailuresFor(filePaths: readonly string[]): void {
    for (const filePath of filePaths) {
      this.#files.delete(this.#key(filePath));
      this.disabledAutoHighlights.delete(this.#key(filePath));
      this.#synced.forgetSyncedDocument(filePath);
    }
  }

  /** A server has been installed: its documents that failed without it are opened again. */
  retryUnavailable(serverId: string): void {
    const isMeant = (path: string): boolean =>
      this.unavailable(path) !== undefined && serverIdsForPath(path, this.#ports.languageServers()).includes(serverId);
    for (const tabId of this.#tabsWhere(isMeant)) {
      this.resetFailuresFor([this.#ports.resolve(tabId)!.filePath]);
      void this.openDocument(tabId);
    }
  }

  dispose(): void {
    this.#isDisposed = true;
    this.#forgetAll();
  }

  #forgetAll(): void {
    this.cancelAllPendingChanges();
    this.#synced.forgetSyncedDocuments();
    this.#files.clear();
    this.disabledAutoHighlights.clear();
  }

  #key(filePath: string): string {
    return this.#ports.paths.comparable(filePath);
  }

  #file(filePath: string): FileState {
    const file = this.#files.get(this.#key(filePath)) ?? {};
    this.#files.set(this.#key(filePath), file);
    return file;
  }

  #isCurrent(filePath: string, file: FileState): boolean {
    return this.#files.get(this.#key(filePath)) === file;
  }

  #tabsWhere(isMeant: (filePath: string) => boolean): string[] {
    const { allTabs, resolve } = this.#ports;
    return allTabs().flatMap(({ id, filePath }) =>
      filePath !== undefined && isMeant(filePath) && resolve(id) ? [id] : [],
    );
  }

  /** Takes note of how a text fared, and answers whether it arrived. */
  #accept(filePath: string, file: FileState, answer: LspAnswer): boolean {
    if (!this.#isCurrent(filePath, file)) return false;
    if (answer.ok) {
      Object.assign(file, { failure: undefined, isRefused: false });
      return true;
    }
    this.#synced.forgetSyncedDocument(filePath);
    if (isLspCancellation(answer)) return false;
    console.warn(`[lsp] ${filePath} did not reach its servers: ${answer.error}`);
    // Failures to launch, configure or install have names; a server that died has none.
    Object.assign(file, { failure: answer, isRefused: typeof answer.code === 'string' });
    return false;
  }

  async #open(document: LspDocument, file: FileState): Promise<boolean> {
    const { filePath } = document;
    this.#synced.rememberSyncedDocument(document);
    const answer = await this.#ports.host.lspOpen(document).catch(failureFromError);
    file.opening = undefined;
    if (!this.#accept(filePath, file, answer)) {
      file.isRefused = file.failure !== undefined;
      return false;
    }
    this.disabledAutoHighlights.delete(this.#key(filePath));
    return true;
  }

  async #ask(params: LspRequestParams): Promise<LspAnswer> {
    if (!params.documentUnchanged) {
      this.#synced.rememberSyncedDocument(params.document);
      this.followEditors(params.document.filePath);
    }
    return this.#ports.host.lspRequest(params).catch(failureFromError);
  }

  async #sendChange(tabId: string): Promise<void> {
    this.cancelPendingChange(tabId);
    const document = this.documentContext(tabId);
    if (!document) return this.#withdraw(tabId);
    const { filePath } = document;
    if (this.#synced.isSynced(document) || this.isAutomaticallyBlocked(filePath)) return;
    const file = this.#file(filePath);
    if (!this.#canEdit(document, file)) {
      await this.#sendWholeDocument(document, file);
      return;
    }
    if (await this.#sendEdit(document, file)) return;
    const present = this.documentContext(tabId);
    await this.#sendWholeDocument(present?.filePath === filePath ? present : document, file);
    this.followEditors(filePath);
  }

  #canEdit(document: LspDocument, { isRefused }: FileState): boolean {
    return (
      !isRefused && this.#synced.syncedDocumentText(document.filePath) !== undefined && !this.#synced.isSynced(document)
    );
  }

  /** Answers false when the whole text must follow. */
  async #sendEdit(document: LspDocument, file: FileState): Promise<boolean> {
    const { filePath, languageId, workspaceFolders } = document;
    const base = this.#synced.syncedDocumentText(filePath)!;
    this.#synced.rememberSyncedDocument(document);
    const change = editBetween(base, revisionOf(document));
    const edit = { filePath, languageId, workspaceFolders, baseLength: base.length, ...change };
    const answer = await this.#ports.host.lspChangeEdit(edit).catch(failureFromError);
    return !this.#accept(filePath, file, answer) || !answer.ok || !answer.value.resync;
  }

  async #sendWholeDocument(document: LspDocument, file: FileState): Promise<boolean> {
    this.#synced.rememberSyncedDocument(document);
    return this.#accept(document.filePath, file, await this.#ports.host.lspChange(document).catch(failureFromError));
  }

  /** A document that has outgrown the servers, or lost its file, leaves them, and no findings about its text stay. */
  #withdraw(tabId: string): void {
    const filePath = this.#ports.resolve(tabId)?.filePath;
    if (filePath === undefined || !this.#files.has(this.#key(filePath))) return;
    this.closeDocument(filePath);
    // Another editor of the file may have changes.
    this.followEditors(filePath, tabId);
  }
}
