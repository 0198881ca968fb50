/*
 * Ties a window's editors, symbol cache and language server requests together and tells the views
 * about changes. Editor updates mark the cache's entry for a tab as changed; when the cache
 * publishes, the event goes to the window's listeners and then to those of that tab. Breadcrumbs
 * and sticky scroll read the cached tree, while the flat rows are fetched apart from it and kept
 * for one tab and document at a time. Sorting out where symbols come from rests on one question:
 * whether a server with that capability covers the tab's file.
 */
import { syntaxTree } from '@codemirror/language';
import type { EditorState, Extension, Text } from '@codemirror/state';
import { EditorView, type ViewUpdate } from '@codemirror/view';
import { readDirectoryListing } from '#contracts/shared/files/directory-listing.ts';
import type { LspPosition } from '#contracts/shared/lsp/protocol.ts';
import type { Steps } from '#core/shared/lifecycle/steps.ts';
import { languageServerForPathCapability } from '#core/shared/lsp/capabilities.ts';
import type { DocumentSymbolNode, FlatDocumentSymbol, SymbolTree } from '../../../model/symbols/contract.ts';
import { CooperativePreparation } from '../../../model/symbols/cooperative-preparation.ts';
import { flattenDocumentSymbolSteps } from '../../../model/symbols/document-symbols.ts';
import { serverIdsForPath, type LanguageServerInstalls } from '../../../model/symbols/server-installs.ts';
import { DocumentSymbolCache } from '../../../model/symbols/symbol-cache.ts';
import type { TreeEntry } from '../../../ui/explorer/contract.ts';
import { joinPath } from '../../../ui/explorer/paths.ts';
import { positionAtOffset } from '../base/text/positions.ts';
import type { CodeContext, CodeSymbols } from '../code/contract.ts';
import { breadcrumbsExtension } from './breadcrumbs/breadcrumbs-bar.ts';
import type { SymbolAvailability, SymbolEvent } from './contract.ts';
import { isMarkdownDocument, markdownHeadingSymbolSteps } from './markdown-headings.ts';
import { revealSymbol } from './reveal-symbol.ts';
import { stickyScrollExtension } from './sticky/sticky-scroll.ts';
import type { LanguageDocumentSymbols } from './symbol-requests.ts';

type SymbolRequests = Pick<LanguageDocumentSymbols, 'answer' | 'flattened'>;

interface FlatList {
  readonly tabId: string;
  readonly doc: Text;
  /**
   * A promise, so that calls made while the rows are still on their way share one request.
   */
  readonly rows: Promise<readonly FlatDocumentSymbol[]>;
}

/** The one way to the symbols of a window's documents. */
export class CodeWorkbenchSymbols implements CodeSymbols {
  readonly cache: DocumentSymbolCache;
  readonly installs: LanguageServerInstalls;
  readonly #context: CodeContext;
  readonly #requests: SymbolRequests;
  readonly #listeners = new Set<(event: SymbolEvent) => void>();
  readonly #tabListeners = new Map<string, Set<() => void>>();
  readonly #subscriptions: readonly (() => void)[];
  /** The palette asks again with every key. */
  #flatList: FlatList | undefined;
  /**
   * Turns away new tab listeners, ends sliced work and keeps later editor updates from the cache.
   */
  #isDisposed = false;

  constructor(context: CodeContext, installs: LanguageServerInstalls, requests: SymbolRequests) {
    this.#context = context;
    this.#requests = requests;
    this.installs = installs;
    this.cache = new DocumentSymbolCache(
      {
        clock: context.clock,
        hasLanguageServer: (tabId) => this.#serverOf(tabId) !== undefined,
        requestSymbols: (tabId) => requests.answer(tabId, true),
        // Markdown headings are the one kind of symbol read from the grammar here; other documents
        // and tabs without an editor answer null.
        syntaxSymbolSteps(tabId) {
          const state = context.editor(tabId)?.view.state;
          return state && isMarkdownDocument(state) ? markdownHeadingSymbolSteps(state) : null;
        },
      },
      MessageChannel,
    );
    // News of an install concerns no single tab and goes to the window's listeners alone.
    this.#subscriptions = [
      this.cache.subscribe((tabId) => this.#emit({ tabId, reason: 'symbols' })),
      installs.subscribe(() => this.#emit({ tabId: '', reason: 'install' })),
    ];
  }

  extensionsFor(tabId: string): Extension {
    const { findTab, openFile, paths, settings, workspaceContext, workspaceFolders } = this.#context;
    // Looked up at each call, because a tab can get another path while its editor lives on.
    const filePath = (): string | null => findTab(tabId)?.filePath ?? null;
    // The last path seen by this editor's update listener below.
    let knownPath = filePath();
    const source = {
      symbols: () => this.symbols(tabId),
      subscribe: (listener: () => void) => this.onSymbols(tabId, listener),
    };
    return [
      stickyScrollExtension({ ...source, enabled: () => settings().stickyScroll }),
      breadcrumbsExtension({
        ...source,
        paths,
        filePath,
        workspaceContext,
        workspaceFolders,
        enabled: () => settings().breadcrumbs,
        listDirectory: (directory) => this.listDirectory(directory),
        openFile: (path) =>
          void openFile(path).catch((error: unknown) => console.error('[breadcrumbs] open failed:', error)),
      }),
      EditorView.updateListener.of((update) => {
        // A new path need not come with a change of the text. It is noticed at the next update and
        // then handled like an edit, since another server may be responsible.
        const isOtherFile = knownPath !== filePath();
        knownPath = filePath();
        if (!this.#isDisposed) this.#editorUpdated(tabId, update, isOtherFile);
      }),
    ];
  }

  /** The same list until others are published. The first call for a tab starts its request. */
  symbols(tabId: string): SymbolTree {
    return this.cache.snapshot(tabId).symbols;
  }

  /** The palette's rows: the server's, else the grammar's. Null for a tab without an editor. */
  flatSymbols(tabId: string): Promise<readonly FlatDocumentSymbol[]> | null {
    const doc = this.#context.editor(tabId)?.view.state.doc;
    if (!doc) return null;
    // CodeMirror's Text is immutable, so the same object means the same content and any edit
    // misses here.
    if (this.#flatList?.tabId === tabId && this.#flatList.doc === doc) return this.#flatList.rows;
    const list = { tabId, doc, rows: this.#listFlat(tabId) };
    this.#flatList = list;
    return list.rows;
  }

  /**
   * The order of the checks decides. Symbols at hand win over an install, and an install wins over
   * loading or an empty answer: a ready tab with 0 symbols and a server at 40 percent reports
   * installing with 40.
   */
  availability(tabId: string | undefined): SymbolAvailability {
    const { editor, findTab, languageServers } = this.#context;
    const tab = tabId === undefined ? undefined : findTab(tabId);
    if (tab?.kind !== 'file' || !editor(tab.id)) return { state: 'no-editor' };
    const { status, symbols } = this.cache.snapshot(tab.id);
    if (status === 'ready' && symbols.length > 0) return { state: 'ready' };
    const install = tab.filePath && this.installs.pendingFor(serverIdsForPath(tab.filePath, languageServers()));
    if (install) return { state: 'installing', server: install.serverId, percent: install.percent };
    if (status === 'loading') return { state: 'loading' };
    return { state: status === 'ready' ? 'empty' : 'no-server' };
  }

  reveal(tabId: string, node: DocumentSymbolNode, focus: boolean): void {
    const editor = this.#context.editor(tabId);
    if (editor) revealSymbol(editor.view, node, focus);
  }

  subscribe(listener: (event: SymbolEvent) => void): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }

  /** The listener hears only of this tab's symbols, never of cursors. */
  onSymbols(tabId: string, listener: () => void): () => void {
    // After disposal nothing would clear the map again, so the listener isn't kept.
    if (this.#isDisposed) return () => undefined;
    const listeners = this.#tabListeners.get(tabId) ?? new Set();
    // Set.add answers the set itself, so this stores a new set and adds to it in one step.
    this.#tabListeners.set(tabId, listeners.add(listener));
    return () => {
      // A second call finds nothing to delete and stops there; otherwise it could remove a newer
      // set made for the same tab.
      if (listeners.delete(listener) && listeners.size === 0) this.#tabListeners.delete(tabId);
    };
  }

  activeEditor(): { readonly tabId: string; readonly filePath: string | undefined } | null {
    const tab = this.#context.activeTab();
    return tab?.kind === 'file' && this.#context.editor(tab.id) ? { tabId: tab.id, filePath: tab.filePath } : null;
  }

  cursorPosition(tabId: string): LspPosition | null {
    const state = this.#context.editor(tabId)?.view.state;
    return state ? positionAtOffset(state.doc, state.selection.main.head) : null;
  }

  /** Null where the folder can't be read. */
  async listDirectory(directory: string): Promise<readonly TreeEntry[] | null> {
    // Null stands for a failed read, which keeps it apart from a folder without entries.
    const listing = await this.#context.host.readDir(directory).catch(() => null);
    return listing === null ? null : this.#prepare(directoryEntrySteps(directory, listing));
  }

  /** The tab's document has just been opened with the servers: one that had no answer may get it now. */
  documentOpened(tabId: string): void {
    if (this.#serverOf(tabId) === undefined) return;
    const { status, syntactic } = this.cache.snapshot(tabId);
    // An answer that came from a server stays. One taken from the grammar is asked for again, as
    // is one that isn't ready.
    if (status !== 'ready' || syntactic) void this.cache.refresh(tabId);
  }

  /** The editors' breadcrumbs and sticky scroll read their settings and the window's folders anew. */
  refreshViews(): void {
    // Sent as a change of symbols because that is what the views listen to; the trees stay as they
    // are. The keys are copied first, as a listener may change the map.
    for (const tabId of Array.from(this.#tabListeners.keys())) this.#emit({ tabId, reason: 'symbols' });
  }

  serverInstalled(serverId: string): void {
    // Asks again just for tabs whose symbols come from this server, not for all that it could
    // serve.
    for (const { id } of this.#context.allTabs()) if (this.#serverOf(id) === serverId) void this.cache.refresh(id);
  }

  /**
   * The tab's listeners stay registered; they leave through the function that onSymbols answered.
   */
  forget(tabId: string): void {
    if (this.#flatList?.tabId === tabId) this.#flatList = undefined;
    this.cache.forget(tabId);
  }

  /**
   * Being a generator, it drops nothing, not even the flat list, until the caller starts to step
   * through it.
   */
  *invalidateSteps(): Steps {
    this.#flatList = undefined;
    yield* this.cache.invalidateAllSteps();
  }

  dispose(): void {
    this.#isDisposed = true;
    this.#flatList = undefined;
    // Unsubscribed before the cache is disposed of, so nothing it might publish on the way is
    // passed on.
    for (const unsubscribe of this.#subscriptions) unsubscribe();
    this.#listeners.clear();
    this.#tabListeners.clear();
    this.cache.dispose();
  }

  #serverOf(tabId: string): string | undefined {
    const { editor, findTab, languageServers } = this.#context;
    const filePath = findTab(tabId)?.filePath;
    // A large file counts as having no server, and so does a tab without a path. A tab without an
    // editor can still have one.
    if (filePath === undefined || editor(tabId)?.largeFile) return undefined;
    return languageServerForPathCapability(languageServers(), filePath, 'symbols')?.id;
  }

  async #listFlat(tabId: string): Promise<readonly FlatDocumentSymbol[]> {
    // The server is passed over when the cached answer came from the grammar. If it is asked and
    // has no rows, the headings below are tried.
    if (this.#serverOf(tabId) !== undefined && !this.cache.snapshot(tabId).syntactic) {
      const rows = await this.#requests.flattened(tabId);
      if (rows.length > 0) return rows;
    }
    // Read after the wait, since the editor may have changed or gone in the meantime.
    const state = this.#context.editor(tabId)?.view.state;
    return state && isMarkdownDocument(state) ? this.#prepare(flatHeadingSteps(state)) : [];
  }

  async #prepare<Row>(steps: Steps<Row[]>): Promise<Row[]> {
    // Work cut short by disposal has no value and gives an empty list.
    return (await new CooperativePreparation(steps, () => !this.#isDisposed, MessageChannel).done)?.value ?? [];
  }

  #editorUpdated(tabId: string, update: ViewUpdate, isOtherFile: boolean): void {
    const { docChanged, state, startState, transactions } = update;
    // A reconfigured editor may have another grammar, which matters just where no server provides
    // the symbols.
    const isOtherGrammar = transactions.some((each) => each.reconfigured) && this.#serverOf(tabId) === undefined;
    // An edit, another grammar or another path outdates the symbols. Otherwise a Markdown tree
    // that differs counts too: CodeMirror parses long texts in the background, so the tree can
    // grow with no edit.
    if (docChanged || isOtherGrammar || isOtherFile) this.cache.documentChanged(tabId);
    else if (isMarkdownDocument(state) && syntaxTree(state) !== syntaxTree(startState)) this.cache.syntaxChanged(tabId);
    // Runs after the cache has been told, so a listener that reads the symbols now meets its
    // updated state.
    if (docChanged || update.selectionSet) this.#emit({ tabId, reason: 'cursor' });
    if (update.focusChanged && update.view.hasFocus) this.#emit({ tabId, reason: 'focus' });
  }

  #emit(event: SymbolEvent): void {
    // The focus comes back when the palette closes: its next opening asks anew.
    if (event.reason === 'symbols' || event.reason === 'focus') this.#flatList = undefined;
    // Iterates over a copy, because a listener may subscribe or unsubscribe, and guards each one
    // so that a failure doesn't silence the rest.
    for (const listener of Array.from(this.#listeners)) guard('observer', () => listener(event));
    // Tab listeners redraw from symbols, so movements of the cursor and the focus stop here.
    if (event.reason !== 'symbols') return;
    for (const listener of Array.from(this.#tabListeners.get(event.tabId) ?? [])) guard('document observer', listener);
  }
}

function* flatHeadingSteps(state: EditorState): Steps<FlatDocumentSymbol[]> {
  // Both stages hand their pauses through, so building the headings and flattening them can each
  // be interrupted.
  return yield* flattenDocumentSymbolSteps(yield* markdownHeadingSymbolSteps(state));
}

function* directoryEntrySteps(directory: string, listing: string): Steps<TreeEntry[]> {
  const entries: TreeEntry[] = [];
  for (const { name, type } of readDirectoryListing(listing)) {
    entries.push({ name, path: joinPath(directory, name), type });
    // A pause after each entry lets a large folder be prepared in slices. The order is that of the
    // listing; the breadcrumbs sort it themselves.
    yield;
  }
  return entries;
}

/**
 * Catches what a listener throws while it runs; a promise that it leaves behind and that rejects
 * later isn't covered.
 */
function guard(role: string, listener: () => void): void {
  try {
    listener();
  } catch (error) {
    console.error(`[symbols] ${role} failed:`, error);
  }
}
