/*
 * Supplies two independent tooltips for a resting pointer, one with the diagnostics at the place
 * and one with the server's documentation. Both work asynchronously: each takes a currency check
 * before its first wait and gives up if the tab, the text or a colour being picked has made the
 * answer outdated. The results then meet in `tooltipOver`, which fits the span they belong to onto
 * the pointer's line.
 */
import type { Extension } from '@codemirror/state';
import { hoverTooltip, type EditorView, type Tooltip } from '@codemirror/view';
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import { lspRange } from '#contracts/shared/lsp/protocol.ts';
import { element } from '../../../../ui/kit/element.ts';
import { builtFrom } from '../../base/built-from.ts';
import { offsetOf, positionAtOffset } from '../../base/text/positions.ts';
import type { CodeContext, LanguageRequester } from '../../code/contract.ts';
import { query } from '../../diagnostics/diagnostic-query.ts';
import { isPickingColor } from '../decorations/document-colors.ts';
import { diagnosticHover } from './diagnostic-hover.ts';
import { renderLanguageDocumentation } from './documentation.ts';
import { normalizeLspMarkup } from './markup.ts';

/** What a resting pointer shows: the problems at that place at once, and below them what the server knows of it. */
export class LanguageHover {
  readonly #context: CodeContext;
  readonly #requests: LanguageRequester;

  constructor(context: CodeContext, requests: LanguageRequester) {
    this.#context = context;
    this.#requests = requests;
  }

  extensionsFor(tabId: string): Extension {
    return builtFrom(
      () => this.#context.settings().hoverDelay,
      (delay) => {
        // To the editor, no delay means its own default.
        const options = { hoverTime: Math.max(1, delay), hideOnChange: true };
        // Two sources rather than one, so that the problems needn't wait for the server's answer.
        return [
          hoverTooltip((view, pos) => this.#problemsAt(tabId, view, pos), options),
          hoverTooltip((view, pos) => this.#documentationAt(tabId, view, pos), options),
        ];
      },
    );
  }

  async #problemsAt(tabId: string, view: EditorView, pos: number): Promise<Tooltip | null> {
    const filePath = this.#context.resolve(tabId)?.filePath;
    if (filePath === undefined) return null;
    // Taken before the wait, so that it remembers the text to which `pos` belongs.
    const current = this.#currency(tabId, view);
    const entries = await query(view, pos, current, (entry) => entry);
    if (entries.length === 0) return null;
    const { details, actions } = diagnosticHover(filePath, entries, this.#context, current);
    const dom = element('div', { class: 'cm-lsp-problems' }, details, actions);
    // All of them hold within this span.
    const from = entries.reduce((latest, entry) => Math.max(latest, entry.from), 0);
    // The smallest end, as the latest start was taken above: findings at 2 to 10 and 5 to 8 give 5
    // to 8, so the tooltip doesn't outlast any of them.
    const to = entries.reduce((earliest, entry) => Math.min(earliest, entry.to), Infinity);
    return tooltipOver(view, pos, { from, to }, dom);
  }

  async #documentationAt(tabId: string, view: EditorView, pos: number): Promise<Tooltip | null> {
    const document = this.#requests.documentContext(tabId);
    if (!document) return null;
    const current = this.#currency(tabId, view);
    // Kept from before the request, because the answer's positions refer to this text.
    const { doc } = view.state;
    const position = positionAtOffset(doc, pos);
    const answer = await this.#requests.request(document, { method: 'textDocument/hover', position });
    if (!isPlainRecord(answer) || !current()) return null;
    const parts = normalizeLspMarkup(answer['contents'], 'markdown');
    if (parts.length === 0) return null;
    const dom = await renderLanguageDocumentation(parts);
    // Rendering takes time as well, so the check after the request no longer suffices.
    if (!current()) return null;
    const range = lspRange(answer['range']);
    // Without a range from the server the word under the pointer serves, and where there is no
    // word, the bare position.
    const span = range ? { from: offsetOf(doc, range.start), to: offsetOf(doc, range.end) } : view.state.wordAt(pos);
    return tooltipOver(view, pos, span ?? { from: pos, to: pos }, dom);
  }

  /**
   * An editor's text is immutable and each edit makes a new one, so comparing identity is enough
   * to notice a change. The view is compared too, as the tab may have got another editor.
   */
  #currency(tabId: string, view: EditorView): () => boolean {
    const { doc } = view.state;
    return () =>
      this.#context.resolve(tabId)?.handle.view === view && view.state.doc === doc && !isPickingColor(view.state);
  }
}

/** Of a span of many lines only the pointer's line counts: its start may be out of sight. */
function tooltipOver(view: EditorView, pos: number, span: { from: number; to: number }, dom: HTMLElement): Tooltip {
  const line = view.state.doc.lineAt(pos);
  // On a line from 10 to 30 with the pointer at 15, a span of 2 to 50 becomes 10 to 30. The outer
  // `min` and the `max` below keep the pointer inside even if the span misses it.
  const from = Math.min(pos, Math.max(span.from, line.from));
  const to = Math.max(pos, Math.min(span.to, line.to));
  return { pos: from, end: to, above: true, create: () => ({ dom }) };
}
