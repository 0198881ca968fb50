/*
 * Asks the language server where else the name at the cursor occurs, and marks those places in the
 * editor. `AutomaticHighlights` waits until the cursor has rested, sends the request and drops an
 * answer that has been overtaken; `applyHighlights` turns the answer into marks and also serves a
 * request made by hand. A sequence number, raised by each new start or cancellation, ties an
 * answer to its question.
 */
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import { admittedEntries, lspRange, type LspRange } from '#contracts/shared/lsp/protocol.ts';
import { isLspCancellation } from '#contracts/shared/lsp/records.ts';
import { documentHighlightField } from '../base/document-highlights.ts';
import { offsetOf, positionAtOffset } from '../base/text/positions.ts';
import type { CodeContext } from '../code/contract.ts';
import type { EditorHandle } from '../contract.ts';
import type { LanguageDocumentSync } from '../language-services/document-sync.ts';
import { RestartableTimer } from '../language-services/restartable-timer.ts';
import { HIGHLIGHT_DELAY_MS, MAX_DOCUMENT_HIGHLIGHTS } from './limits.ts';

/**
 * A missing or unknown kind counts as 1. An entry that is no record has no range to give.
 */
export function normalizeHighlights(answer: unknown): { readonly range: LspRange; readonly kind: 1 | 2 | 3 }[] {
  return admittedEntries(answer, MAX_DOCUMENT_HIGHLIGHTS, (entry) => {
    const { range: given, kind } = isPlainRecord(entry) ? entry : {};
    const range = lspRange(given);
    return range && { range, kind: kind === 2 || kind === 3 ? kind : 1 };
  });
}

/** Anything but a list of highlights clears them. Answers how many there are. */
export function applyHighlights(handle: EditorHandle, answer: unknown): number {
  const { state } = handle.view;
  const highlights = normalizeHighlights(answer).map(({ range, kind }) => ({
    from: offsetOf(state.doc, range.start),
    to: offsetOf(state.doc, range.end),
    kind,
  }));
  // With no marks before and none now, the editor is left alone.
  if (highlights.length > 0 || state.field(documentHighlightField).size > 0) handle.setDocumentHighlights(highlights);
  return highlights.length;
}

/** Marks the occurrences of the name on which the cursor rests. */
export class AutomaticHighlights {
  readonly #context: CodeContext;
  readonly #sync: LanguageDocumentSync;
  readonly #timer: RestartableTimer;
  #tabId = '';
  #highlightSequence = 0;

  constructor(context: CodeContext, sync: LanguageDocumentSync) {
    this.#context = context;
    this.#sync = sync;
    // The fields are read when the timer fires, so it asks for the tab and sequence of the last
    // start.
    this.#timer = new RestartableTimer(context.clock, () =>
      this.#refreshHighlights(this.#tabId, this.#highlightSequence),
    );
  }

  schedule(tabId: string): void {
    // Raises the sequence as well, so an answer still under way for the earlier place is dropped.
    this.cancel();
    this.#tabId = tabId;
    this.#timer.start(HIGHLIGHT_DELAY_MS);
  }

  cancel(): void {
    this.#highlightSequence += 1;
    this.#timer.cancel();
  }

  async #refreshHighlights(tabId: string, sequence: number): Promise<void> {
    const { paths, resolve, settings } = this.#context;
    const sync = this.#sync;
    const handle = resolve(tabId)?.handle;
    const document = sync.documentContext(tabId);
    if (!handle || !document) return;
    const key = paths.comparable(document.filePath);
    const isOff = sync.isAutomaticallyBlocked(document.filePath) || sync.disabledAutoHighlights.has(key);
    // Clears marks that were set before the setting or the server changed.
    if (isOff || !settings().occurrencesHighlight) return void applyHighlights(handle, null);
    const { doc, selection } = handle.view.state;
    const position = positionAtOffset(doc, selection.main.head);
    const answer = await sync.send({ method: 'textDocument/documentHighlight', document, position });
    // The offsets fit just the text that was asked about. CodeMirror's texts are immutable, so the
    // same object means the same text.
    if (sequence !== this.#highlightSequence || resolve(tabId)?.handle !== handle || handle.view.state.doc !== doc)
      return;
    // A cancelled request says nothing about the server, so marks stay and the file may be asked
    // about again.
    if (!answer.ok && isLspCancellation(answer)) return;
    // Any other failure stops the automatic requests for this file, or each rest of the cursor
    // would repeat it. A request by hand that succeeds lifts this.
    if (!answer.ok) sync.disabledAutoHighlights.add(key);
    applyHighlights(handle, answer.ok ? answer.value : null);
  }
}
