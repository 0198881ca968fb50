/*
 * Runs one peek from its opening to its end. The constructor builds the block, shows it in the
 * source editor and selects an entry; the list's selected callback leads to #showPreview, which
 * moves the present preview or loads one for another file. List and preview read files through the
 * same PeekTexts. A request number, raised by each new load and by the end, marks late previews as
 * stale. Every way of closing goes through end, which does its work once.
 */
import type { EditorView } from '@codemirror/view';
import type { MessageKey } from '#contracts/shared/i18n/catalogue.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { element } from '../../../../ui/kit/element.ts';
import { fitLineBlock, keepLineBlockFitted } from '../../../../ui/kit/line-block.ts';
import { labelButton } from '../../../../ui/kit/toggle-button.ts';
import { relativeTo } from '../../../../ui/palette/paths.ts';
import { hidePeekBlock, showPeekBlock } from '../../base/peek-block.ts';
import { positionAtOffset } from '../../base/text/positions.ts';
import type { CodeContext } from '../../code/contract.ts';
import type { NavigationMethod } from '../../contract.ts';
import { PEEK_LINES } from '../limits.ts';
import { rangeContains, symbolAt, type LocationGroup, type LspLocation } from '../locations.ts';
import { PeekTexts, type PeekDocuments } from './peek-documents.ts';
import { PeekList, type PeekEntry } from './peek-list.ts';
import { PeekPreview } from './peek-preview.ts';

export interface PeekRequest {
  readonly source: EditorView;
  readonly sourcePath: string;
  readonly offset: number;
  /**
   * Decides the label, the wording of the summary and whether the entry at the cursor is looked
   * for.
   */
  readonly method: NavigationMethod;
  readonly locations: readonly LspLocation[];
  readonly takesFocus: boolean;
}

const PEEK_LABEL: Readonly<Record<NavigationMethod, MessageKey>> = {
  'textDocument/definition': 'peek.kind.definition',
  'textDocument/declaration': 'peek.kind.declaration',
  'textDocument/typeDefinition': 'peek.kind.typeDefinition',
  'textDocument/implementation': 'peek.kind.implementations',
  'textDocument/references': 'workbenchViews.references',
};

/**
 * Stands in when the source editor reports a line height of 0.
 */
const UNMEASURED_LINE_HEIGHT_PX = 18;
const ROOM = { rightMargin: 12 };

/** One open peek: a block below a line, with the results and an editor that shows the selected one. */
export class PeekSession {
  readonly root: HTMLElement;
  readonly request: PeekRequest;
  readonly #context: CodeContext;
  readonly #documents: PeekDocuments;
  readonly #groups: readonly LocationGroup[];
  readonly #ended: () => void;
  readonly #texts: PeekTexts;
  readonly #list: PeekList;
  readonly #kind = element('span', { class: 'peek-kind' });
  readonly #summary = element('span', { class: 'peek-summary' });
  readonly #path = element('bdi');
  readonly #close = element(
    'button',
    { type: 'button', class: 'v-btn v-ghost v-icon peek-close', onclick: () => this.end(true) },
    '×',
  );
  readonly #previewHost = element('div', { class: 'peek-preview' });
  /**
   * Aborted by end. It serves both as the mark that the peek is over and as the way to remove the
   * listener on the window.
   */
  readonly #lifetime = new AbortController();
  readonly #sizes: ResizeObserver;
  #preview: PeekPreview | null = null;
  /**
   * The number of the newest load. A load that holds a lower number must not touch the fields of
   * this session.
   */
  #previewRequest = 0;
  /** The file whose preview is loading. */
  #pendingPreview: string | null = null;

  constructor(
    context: CodeContext,
    documents: PeekDocuments,
    request: PeekRequest,
    groups: readonly LocationGroup[],
    ended: () => void,
  ) {
    const { source, offset } = request;
    // An open tab is asked before the file is read, so the results show the text as it is being
    // edited.
    const load = async (path: string) => documents.openEditor(path)?.getDoc() ?? documents.readFile(path);
    this.request = request;
    this.#context = context;
    this.#groups = groups;
    this.#ended = ended;
    this.#texts = new PeekTexts(load, context.paths.comparable);
    // Replaces just readFile, so that previews share the texts of the list. The spread copies own
    // properties and no prototype methods, so the functions of documents have to be properties of
    // the object itself.
    this.#documents = { ...documents, readFile: (path) => this.#texts.read(path, true) };
    this.#list = new PeekList(groups, {
      displayPath: (path) => relativeTo(path, context.workspaceFolders()),
      readText: (path) => this.#texts.read(path),
      selected: (entry) => void this.#showPreview(entry),
      open: (entry) => this.#open(entry),
    });
    const line = source.state.doc.lineAt(offset);
    const symbol = element(
      'span',
      { class: 'peek-symbol' },
      symbolAt(line.text, { line: 0, character: offset - line.from }),
    );
    const path = element('span', { class: 'peek-path' }, this.#path);
    this.root = element(
      'div',
      { class: 'line-block peek', role: 'group', onkeydown: (event) => this.#press(event) },
      element('div', { class: 'peek-header' }, this.#kind, symbol, this.#summary, path, this.#close),
      element('div', { class: 'peek-body' }, this.#previewHost, this.#list.el),
    );
    // The fallback uses || because a height of 0 has to be replaced too.
    const height = Math.round(PEEK_LINES * (source.defaultLineHeight || UNMEASURED_LINE_HEIGHT_PX));
    this.root.style.height = `${height}px`;
    this.refreshLabels();
    fitLineBlock(source, this.root, ROOM);
    this.#sizes = keepLineBlockFitted(source, this.root, ROOM);
    showPeekBlock(
      source,
      offset,
      this.root,
      height,
      () => this.#attached(),
      () => this.end(false),
    );
    // A press in the source editor outside the block closes the peek, while presses elsewhere in
    // the window leave it open. Focus isn't given back, since the press itself decides where it
    // goes.
    const pressed = (event: MouseEvent): void => {
      const way = event.composedPath();
      if (way.includes(source.dom) && !way.includes(this.root)) this.end(false);
    };
    // Listening in the capture phase sees the press even when a handler further in stops it.
    window.addEventListener('mousedown', pressed, { capture: true, signal: this.#lifetime.signal });
    // Comes after the block is in place, because selecting can start a preview, which needs its
    // host and the list.
    this.#list.select(this.#initialEntry());
    // The browser's own scrolling on focus is held back, so that the next line alone moves the
    // page, and no further than needed.
    if (request.takesFocus) this.#list.el.focus({ preventScroll: true });
    this.root.scrollIntoView({ block: 'nearest', inline: 'nearest' });
  }

  get preview(): PeekPreview | null {
    return this.#preview;
  }

  refreshLabels(): void {
    const { method } = this.request;
    // Groups of 3 and 2 locations give a count of 5 in 2 files.
    const count = this.#groups.reduce((sum, { locations }) => sum + locations.length, 0);
    const summary = method === 'textDocument/references' ? 'peek.referencesSummary' : 'peek.resultsSummary';
    this.#kind.textContent = this.root.ariaLabel = t(PEEK_LABEL[method]);
    this.#summary.textContent = t(summary, { count, files: this.#groups.length });
    labelButton(this.#close, t('peek.close'));
    this.#list.refreshLabels();
  }

  end(restoreFocus: boolean): void {
    if (this.#lifetime.signal.aborted) return;
    // Aborted before anything is taken down, so a second call that one of the steps below brings
    // about returns at the guard.
    this.#lifetime.abort();
    this.#sizes.disconnect();
    this.#texts.dispose();
    // Makes a preview that is still loading stale. It has no field to be destroyed through yet.
    this.#previewRequest += 1;
    this.#preview?.destroy();
    this.#preview = null;
    hidePeekBlock(this.request.source, this.root);
    if (restoreFocus) this.request.source.focus();
    this.#ended();
  }

  /** Out of the page, the block has forgotten how far it was scrolled. */
  #attached(): void {
    const entry = this.#list.current;
    // While a preview is loading there is nothing to restore here; #showPreview reveals the
    // selected entry when it arrives.
    this.#preview?.remeasure();
    this.#list.revealSelection();
    if (entry) this.#preview?.reveal(entry.location.range);
  }

  /**
   * For references, the entry under the cursor comes first, so the peek starts from where the
   * person stands. When none matches, findIndex gives -1 and Math.max turns it into 0. The other
   * methods start at the first entry.
   */
  #initialEntry(): number {
    const { method, source, sourcePath, offset } = this.request;
    const position = positionAtOffset(source.state.doc, offset);
    const isAtCursor = ({ filePath, location }: PeekEntry): boolean =>
      rangeContains(location.range, position) && this.#context.paths.isSame(filePath, sourcePath);
    return method === 'textDocument/references' ? Math.max(0, this.#list.entries.findIndex(isAtCursor)) : 0;
  }

  async #showPreview({ filePath, location }: PeekEntry): Promise<void> {
    const { notify, workspaceFolders, editorServices } = this.#context;
    this.#path.textContent = relativeTo(filePath, workspaceFolders());
    // Another result in the same file just moves the preview, which keeps its view and its link to
    // the tab.
    if (this.#preview?.filePath === filePath) return this.#preview.reveal(location.range);
    if (this.#pendingPreview === filePath) return;
    this.#pendingPreview = filePath;
    const request = ++this.#previewRequest;
    const current = (): boolean => request === this.#previewRequest;
    if (this.#preview) {
      const { filePath: shown, view } = this.#preview;
      // The text is handed over before its view goes, with edits that may still be waiting for a
      // tab. A file whose tab counts as large is left out, which avoids building one long string.
      if (!this.#documents.openEditor(shown)?.largeFile) this.#texts.remember(shown, view.state.doc.toString());
      this.#preview.destroy();
    }
    // Cleared before the wait, so that neither the getter nor #attached meets a destroyed preview.
    // Emptying the host also removes an earlier message.
    this.#preview = null;
    this.#previewHost.replaceChildren();
    const preview = await PeekPreview.create({
      parent: this.#previewHost,
      filePath,
      source: this.request.source,
      documents: this.#documents,
      services: editorServices,
      close: () => this.end(true),
      notify,
      current,
    });
    // The peek may have moved on between the last check in create and this line. The fields then
    // belong to a newer load or to an ended session, so just the late preview is destroyed.
    if (!current()) return preview?.destroy();
    // Cleared after a failed load too, so selecting an unreadable file again makes a new attempt.
    this.#pendingPreview = null;
    this.#preview = preview;
    if (preview) preview.reveal((this.#list.current?.location ?? location).range);
    else this.#previewHost.append(element('div', { class: 'peek-message' }, t('peek.unreadable', { path: filePath })));
  }

  #open({ filePath, location }: PeekEntry): void {
    // The peek closes first and leaves focus alone, since the person is about to go to the opened
    // location.
    this.end(false);
    this.#context.runBackground('open location', () => this.#context.openLocation(filePath, location.range));
  }

  /**
   * Catches Escape from the list and the header and keeps it from the source editor around the
   * block. Escape in the preview runs that editor's own binding and then bubbles up to here, where
   * the guard in end makes the second call do nothing.
   */
  #press(event: KeyboardEvent): void {
    if (event.key !== 'Escape') return;
    event.preventDefault();
    event.stopPropagation();
    this.end(true);
  }
}
