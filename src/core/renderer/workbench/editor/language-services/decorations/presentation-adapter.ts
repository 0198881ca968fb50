/*
 * Gives an editor its colour, link, folding and typing extensions and keeps what the servers
 * supply up to date. A view plugin in each editor registers a timer in a shared set; edits, a
 * newly opened document or a reset start that timer. When it runs, three requests go out side by
 * side, and an answer is shown if the view is still registered, holds the same document and
 * belongs to the same generation. Disposal empties the set, which voids the answers still on their
 * way.
 */
import type { Extension } from '@codemirror/state';
import { ViewPlugin, type EditorView } from '@codemirror/view';
import type { LspMethod } from '#contracts/shared/lsp/methods.ts';
import {
  normalizeColorPresentations,
  normalizeDocumentColors,
  normalizeDocumentLinks,
  normalizeFoldingRanges,
  type LspColorPresentation,
} from '#contracts/shared/lsp/presentation.ts';
import type { LspColor } from '#contracts/shared/lsp/protocol.ts';
import type { Steps } from '#core/shared/lifecycle/steps.ts';
import type { LanguageServerCapability } from '#core/shared/lsp/capabilities.ts';
import type { CodeContext } from '../../code/contract.ts';
import type { Span } from '../../contract.ts';
import { lspFoldRangesField, pushLspFoldRanges, resolveLspFoldRanges } from '../../folding/server-ranges.ts';
import type { AutomaticRequests } from '../automatic-requests.ts';
import { RestartableTimer } from '../restartable-timer.ts';
import { commentScanPlugin } from './comment-links.ts';
import { documentColorsExtension, pushDocumentColors } from './document-colors.ts';
import { documentLinksExtension, pushServerLinks } from './document-links.ts';
import { PRESENTATION_REFRESH_DELAY_MS } from './limits.ts';
import { openLink, resolveRelativeLink } from './link-targets.ts';
import { rangeOf } from './spans.ts';
import { refreshLinkedRanges, typingEditsExtension } from './typing-edits.ts';

interface PresentationRefresh {
  readonly tabId: string;
  readonly timer: RestartableTimer;
}

/** Colours, links, folding ranges and the edits that follow typing, for all editors of a window. */
export class LanguagePresentationAdapter {
  readonly #context: CodeContext;
  readonly #requests: AutomaticRequests;
  readonly #live = new Set<PresentationRefresh>();
  /**
   * Raised by a reset. Answers asked for under an earlier number are dropped, here and in the
   * typing extension.
   */
  #generation = 1;
  #isDisposed = false;

  constructor(context: CodeContext, requests: AutomaticRequests) {
    this.#context = context;
    this.#requests = requests;
  }

  extensionsFor(tabId: string): Extension {
    const context = this.#context;
    return [
      documentColorsExtension((view, color, span) => this.#colorPresentations(tabId, view, color, span)),
      documentLinksExtension(({ target }) => void openLink(context, target)),
      commentScanPlugin(context.clock, (target) => resolveRelativeLink(context, tabId, target)),
      typingEditsExtension({
        clock: context.clock,
        linkedEditing: () => this.#wants(tabId, 'linkedEditing', 'linked-editing'),
        formatOnType: () => this.#wants(tabId, 'formatOnType', 'on-type-formatting'),
        generation: () => this.#generation,
        request: (params, isCurrent, revision) => this.#requests.value(tabId, params, isCurrent, revision),
      }),
      this.#refreshPlugin(tabId),
    ];
  }

  /** The tab's document has just been opened with the servers. */
  refresh(tabId: string): void {
    // Without an entry for the tab nothing happens; an editor made later starts its own timer.
    for (const live of this.#live) if (live.tabId === tabId) live.timer.start(0);
  }

  *resetSteps(): Steps {
    // This comes before the first pause, so that old answers are void even for editors whose turn
    // is still to come.
    this.#generation += 1;
    // A copy, since editors may come and go during the pauses. One that has gone is skipped below,
    // and a new one has started its own timer.
    for (const live of Array.from(this.#live)) {
      yield;
      if (this.#live.has(live)) live.timer.start(0);
    }
  }

  dispose(): void {
    // The flag silences plugins that outlive this object: their updates return early and no
    // setting counts as wanted.
    this.#isDisposed = true;
    for (const { timer } of this.#live) timer.cancel();
    this.#live.clear();
  }

  #wants(
    tabId: string,
    setting: 'colorDecorators' | 'linkedEditing' | 'formatOnType',
    capability: LanguageServerCapability,
  ): boolean {
    return !this.#isDisposed && this.#context.settings()[setting] && this.#requests.owns(tabId, capability);
  }

  #refreshPlugin(tabId: string): Extension {
    const wantsColors = (): boolean => this.#wants(tabId, 'colorDecorators', 'document-colors');
    return ViewPlugin.define((view) => {
      // The callback uses the entry declared below it, which is fine because the timer is started
      // after that. Whether colours are wanted is read when the timer runs, not when it is set.
      const timer = new RestartableTimer(this.#context.clock, () =>
        this.#refresh(tabId, view, wantsColors(), () => this.#live.has(live)),
      );
      const live: PresentationRefresh = { tabId, timer };
      let hadColors = wantsColors();
      this.#live.add(live);
      timer.start(PRESENTATION_REFRESH_DELAY_MS);
      return {
        update: ({ docChanged, transactions }) => {
          if (this.#isDisposed) return;
          if (docChanged) timer.start(PRESENTATION_REFRESH_DELAY_MS);
          else if (transactions.some(({ reconfigured }) => reconfigured) && hadColors !== wantsColors()) {
            hadColors = !hadColors;
            timer.start(0);
          }
        },
        destroy: () => {
          timer.cancel();
          this.#live.delete(live);
        },
      };
    });
  }

  async #refresh(tabId: string, view: EditorView, wantsColors: boolean, isLive: () => boolean): Promise<void> {
    const { doc } = view.state;
    const generation = this.#generation;
    // Documents are immutable, so comparing identity suffices: any edit, even one that restores
    // the old text, makes another object.
    const isCurrent = (): boolean => isLive() && view.state.doc === doc && this.#generation === generation;
    /** A feature that no server has any more is cleared like one whose request failed. */
    const show = async (isWanted: boolean, method: LspMethod, push: (answer: unknown) => void): Promise<void> => {
      // Null goes on to the push and clears the feature. Undefined marks a request that was
      // cancelled or overtaken, and leaves what is shown.
      const answer = isWanted ? await this.#requests.value(tabId, { method }, isCurrent) : null;
      if (answer !== undefined && isCurrent()) push(answer);
    };
    refreshLinkedRanges(view);
    await Promise.all([
      show(wantsColors, 'textDocument/documentColor', (answer) =>
        pushDocumentColors(view, this.#context.settings().colorDecorators ? normalizeDocumentColors(answer) : []),
      ),
      show(this.#requests.owns(tabId, 'document-links'), 'textDocument/documentLink', (answer) =>
        pushServerLinks(view, normalizeDocumentLinks(answer)),
      ),
      show(this.#requests.owns(tabId, 'folding-ranges'), 'textDocument/foldingRange', (answer) => {
        const ranges = resolveLspFoldRanges(view.state, normalizeFoldingRanges(answer));
        if (ranges.length > 0) pushLspFoldRanges(view, ranges);
        else if (view.state.field(lspFoldRangesField, false)) pushLspFoldRanges(view, null);
      }),
    ]);
  }

  async #colorPresentations(
    tabId: string,
    view: EditorView,
    color: LspColor,
    span: Span,
  ): Promise<LspColorPresentation[]> {
    // An outcome other than an answer gives an empty list too, so the caller needs no error
    // handling.
    if (!this.#requests.owns(tabId, 'document-colors')) return [];
    const range = rangeOf(view.state.doc, span);
    const outcome = await this.#requests.ask(tabId, {
      method: 'textDocument/colorPresentation',
      range,
      extra: { color },
    });
    return outcome.status === 'answered' ? normalizeColorPresentations(outcome.value) : [];
  }
}
