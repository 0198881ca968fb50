import { Text } from '@codemirror/state';
import { encodingName, type FileEncoding } from '#contracts/shared/files/encodings.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { failureText } from '#core/shared/text/failure-text.ts';
import { element } from '../../ui/kit/element.ts';
import type { EditorHandle } from '../../workbench/editor/contract.ts';
import type { Tab } from '../../workbench/tabs/contract.ts';
import { TabOpeningPresentation, type FileOpening } from '../../workbench/tabs/tab-opening.ts';
import type { DocumentPorts, StoredDraft } from './contract.ts';
import type { FileDocument } from './file-document-editor.ts';
import { type DocumentContent, type DocumentRead, isBinary } from './read-document.ts';
import { cursorIn } from './stored-cursor.ts';

/** How a tab is to show its document once somebody looks at it. */
export interface OpeningRequest {
  readonly draft?: StoredDraft | undefined;
  readonly cursorLine?: number | undefined;
  readonly cursorColumn?: number | undefined;
  readonly encoding?: FileEncoding | undefined;
}

interface WaitingDocument {
  readonly tab: Tab;
  readonly request: OpeningRequest;
  /** Whether the editor gets the keyboard as soon as it is there. */
  takesFocus: boolean;
  opening?: { readonly controller: AbortController; readonly done: Promise<boolean>; readonly record: FileOpening };
}

export interface OpeningPorts extends Pick<
  DocumentPorts,
  'groups' | 'sync' | 'settings' | 'readFile' | 'readDraft' | 'draftRestored' | 'notify'
> {
  readonly createEditor: (document: Omit<FileDocument, 'largeFile'>, size: number) => EditorHandle;
  /** Line and column count from one. */
  readonly revealPlace: (editor: EditorHandle, line: number, column: number, takesFocus: boolean) => void;
  readonly opened: (tabId: string) => void;
}

/**
 * File tabs whose document is in no editor yet. They are read when somebody first looks at them, so that a window with
 * hundreds of restored tabs starts as quickly as one with a single tab.
 */
export class DocumentOpenings {
  readonly #ports: OpeningPorts;
  readonly #waiting = new Map<string, WaitingDocument>();

  constructor(ports: OpeningPorts) {
    this.#ports = ports;
  }

  /** From now on the tab loads its document as soon as it is shown. */
  add(tab: Tab, request: OpeningRequest): void {
    const waiting: WaitingDocument = { tab, request, takesFocus: false };
    tab.onActivate = (takesFocus) => {
      waiting.takesFocus = takesFocus;
      void this.load(tab.id);
    };
    this.#waiting.set(tab.id, waiting);
  }

  /** What a tab that was never looked at is to show; undefined for any other. */
  requestOf(tabId: string): OpeningRequest | undefined {
    return this.#waiting.get(tabId)?.request;
  }

  /** The opening that runs for a tab, for a view that may take the tab over. */
  recordOf(tabId: string): FileOpening | undefined {
    return this.#waiting.get(tabId)?.opening?.record;
  }

  /** Answers whether the tab's document is in an editor. A failed opening is tried anew with each call. */
  load(tabId: string): Promise<boolean> {
    const waiting = this.#waiting.get(tabId);
    if (!waiting) return Promise.resolve(true);
    return waiting.opening?.done ?? this.#start(waiting);
  }

  /** The tab closes, or shows something else: a read that still runs ends. */
  cancel(tabId: string): void {
    const waiting = this.#waiting.get(tabId);
    this.#waiting.delete(tabId);
    waiting?.opening?.controller.abort();
  }

  #start(waiting: WaitingDocument): Promise<boolean> {
    const { tab } = waiting;
    const controller = new AbortController();
    tab.pane.replaceChildren();
    const loading = new TabOpeningPresentation(tab.pane, t('editor.loading', { name: tab.title }));
    const done = this.#open(waiting, controller.signal).then(
      () => {
        loading.complete();
        return true;
      },
      (error: unknown) => {
        if (controller.signal.aborted) return false;
        delete waiting.opening;
        loading.failed(failureText(error));
        return false;
      },
    );
    waiting.opening = { controller, done, record: { tab, loading, adopted: false } };
    return done;
  }

  async #open(waiting: WaitingDocument, signal: AbortSignal): Promise<void> {
    const { request, tab } = waiting;
    const { draft, encoding } = request;
    const path = tab.filePath;
    const [read, draftText] = await Promise.all([
      path === undefined ? null : this.#ports.readFile(path, { signal, encoding: encoding ?? draft?.encoding }),
      draft ? this.#ports.readDraft(draft) : null,
    ]);
    signal.throwIfAborted();
    const unsaved = draftText === null ? null : Text.of(draftText.split('\n'));
    const content = read?.status === 'read' ? read.content : undefined;
    if (!content && !unsaved && path !== undefined) throw openingFailure(tab, path, read);

    const hasOtherEol = content && draft && draft.eol !== content.eol;
    const restored = draft && unsaved && (hasOtherEol || !content?.text.eq(unsaved)) ? draft : undefined;
    // Unsaved text stays editable whatever its file holds by now, and no undoing leads to what is no text.
    const isNoText = content?.lossy === true && !restored;
    const below = content?.lossy === isNoText ? content : undefined;
    const editor = this.#ports.createEditor(
      {
        tabId: tab.id,
        pane: tab.pane,
        text: below?.text ?? unsaved ?? '',
        oddBreaks: below?.oddBreaks,
        filePath: path,
        readOnly: isNoText,
      },
      content?.size ?? unsaved?.length ?? 0,
    );
    this.#waiting.delete(tab.id);
    if (content) describe(tab, { ...content, lossy: isNoText }, encoding !== undefined);
    // A file that was just made has no line ending of its own yet.
    if (content?.size === 0) tab.eol = this.#ports.settings().defaultEol;
    if (restored) {
      tab.encoding = restored.encoding;
      tab.eol = restored.eol;
      editor.setDoc(unsaved!, { undoable: true, isDraft: true });
      if (hasOtherEol) editor.unifyLineBreaks();
      this.#ports.draftRestored(tab.id, restored);
    }
    const { tabManager } = this.#ports.groups.findTab(tab.id)!.group;
    tabManager.setDirty(tab.id, restored !== undefined);
    tabManager.refreshTab(tab.id);
    if (path !== undefined && read) this.#follow(tab, path, restored, read);

    const { takesFocus } = waiting;
    const { cursorLine, cursorColumn = 1 } = (unsaved && cursorIn(unsaved, draft?.afterCursor)) ?? request;
    tab.onActivate = (mayFocus) => mayFocus && editor.focus();
    if (cursorLine !== undefined) this.#ports.revealPlace(editor, cursorLine, cursorColumn, takesFocus);
    else if (takesFocus && this.#ports.groups.activeTab === tab) editor.focus();
    this.#ports.opened(tab.id);
  }

  #follow(tab: Tab, path: string, restored: StoredDraft | undefined, read: DocumentRead): void {
    const { sync } = this.#ports;
    const onDisk = read.status === 'read' ? read.content.revision : null;
    const base = restored ? restored.baseRevision : onDisk;
    sync.track(tab.id, path, base, tab.encoding);
    if (!restored) return;
    this.#ports.notify(t('session.draftRestored', { name: tab.title }));
    // The file may have changed while the unsaved text lay in the session.
    if (onDisk === null || onDisk !== base) sync.observed(tab.id, read);
  }
}

function describe(tab: Tab, content: DocumentContent, isEncodingChosen: boolean): void {
  tab.encoding = content.encoding;
  tab.eol = content.eol;
  tab.fileSize = content.size;
  tab.external = content.external;
  if (!content.lossy) return;
  // Who names an encoding wants to see what it makes of the bytes.
  const isNoText = !isEncodingChosen && isBinary(content);
  const message = isNoText
    ? t('editor.notText')
    : t('editor.lossyEncoding', { encoding: encodingName(content.encoding) });
  tab.pane.prepend(
    element('div', { class: isNoText ? 'v-banner v-warn binary-notice' : 'v-banner v-warn', role: 'alert' }, message),
  );
}

function openingFailure({ title }: Tab, path: string, read: DocumentRead | null): Error {
  if (read?.status !== 'failed') return new Error(t('editor.openMissing', { path }));
  const { error } = read;
  const reason = failureText(error);
  return new Error(t('editor.openFailed', { name: title, error: reason }));
}
