/*
 * Draws each hunk with its old and new text and two buttons, and sends a hunk's decision to the
 * owner. A press marks the hunk as taken, awaits the outcome and turns it into a status, or into
 * the stale notice. Whatever changes `#isStale` or `isTaken` calls `#drawState` afterwards, which
 * brings the notice and the buttons in line. The owner reports the document's present revision
 * through `updateCurrent`; until it does, the review counts as current.
 */
import type {
  PluginInlineDiffDecision,
  PluginInlineDiffHunk,
  PluginInlineDiffProps,
  PluginInlineDiffRevision,
} from '#contracts/plugin-api/views/inline-diff.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { element } from '../../../../ui/kit/element.ts';
import { kitButton } from '../../../../ui/kit/kit-button.ts';
import type { InlineDiffOutcome } from '../../surface/contract.ts';

export interface InlineDiffReviewOptions extends Pick<PluginInlineDiffProps, 'revision' | 'hunks' | 'labels'> {
  decide(decision: PluginInlineDiffDecision): Promise<InlineDiffOutcome>;
  error(error: unknown): void;
}

interface DrawnHunk {
  readonly buttons: readonly HTMLButtonElement[];
  readonly status: HTMLElement;
  /** A decision is on its way, or has been carried out. */
  isTaken: boolean;
}

/** Hunks to accept or discard, each once. It offers no decision while the document is at another revision. */
export class InlineDiffReview {
  readonly element: HTMLElement;
  readonly #options: InlineDiffReviewOptions;
  readonly #staleNotice = element('div', { class: 'plugin-review-stale', role: 'status' });
  readonly #hunks: DrawnHunk[] = [];
  #isStale = false;
  #isDisposed = false;

  constructor(options: InlineDiffReviewOptions) {
    this.#options = options;
    const hunks = options.hunks.map((hunk) => this.#drawHunk(hunk));
    this.element = element('div', { class: 'plugin-review' }, this.#staleNotice, ...hunks);
  }

  updateCurrent(current: PluginInlineDiffRevision | null): void {
    const { documentId, documentRevision, artifactDigest } = this.#options.revision;
    // All three parts must match. For null the first comparison is already true, so the later ones
    // never read from it. A matching revision also lifts a staleness that an outcome had set.
    this.#isStale =
      current?.documentId !== documentId ||
      current.documentRevision !== documentRevision ||
      current.artifactDigest !== artifactDigest;
    this.#drawState();
  }

  dispose(): void {
    // Stops further presses. A decision already on its way still runs to its end.
    this.#isDisposed = true;
    this.element.remove();
  }

  #drawHunk({ id, before, after }: PluginInlineDiffHunk): HTMLElement {
    const buttons = (['accept', 'discard'] as const).map((decision) =>
      kitButton({
        label: this.#options.labels[decision],
        variant: decision === 'accept' ? 'default' : 'ghost',
        onClick: (event) => {
          // The decision is the node's "click"; the plugin must not hear a second one.
          event.stopPropagation();
          // `drawn` is declared below, which works because a click can only come after this method
          // has returned.
          void this.#decide(drawn, { ...this.#options.revision, hunkId: id, decision });
        },
      }),
    );
    const drawn = { buttons, status: element('span', { role: 'status' }), isTaken: false };
    this.#hunks.push(drawn);
    return element(
      'div',
      { class: 'plugin-review-hunk', 'data-hunk': id },
      before && element('del', {}, marked('-', before)),
      after && element('ins', {}, marked('+', after)),
      element('div', { class: 'plugin-review-actions' }, ...buttons, drawn.status),
    );
  }

  async #decide(hunk: DrawnHunk, decision: PluginInlineDiffDecision): Promise<void> {
    // Needed because a button with `aria-disabled` still receives clicks.
    if (this.#isDisposed || this.#isStale || hunk.isTaken) return;
    // Set before the wait, so that a second press in the meantime does nothing.
    hunk.isTaken = true;
    hunk.status.textContent = '';
    this.#drawState();
    // `Promise.try` turns a synchronous throw into a rejection, so both kinds of failure are
    // reported and end as `failed`.
    const outcome = await Promise.try(() => this.#options.decide(decision)).catch((error: unknown) => {
      this.#options.error(error);
      return 'failed' as const;
    });
    // After `failed`, `deferred` or `stale` the hunk is free again and, unless the review is
    // stale, can be decided anew.
    hunk.isTaken = outcome === 'applied' || outcome === 'discarded';
    if (outcome === 'stale') this.#isStale = true;
    else hunk.status.textContent = t(`plugins.review.${outcome}`);
    this.#drawState();
  }

  /** The buttons are never `disabled`: the one that was pressed would lose the focus. */
  #drawState(): void {
    this.#staleNotice.textContent = this.#isStale ? this.#options.labels.stale : '';
    for (const { buttons, isTaken } of this.#hunks) {
      for (const button of buttons) button.ariaDisabled = String(this.#isStale || isTaken);
    }
  }
}

/**
 * Drops one final line break, so that no lone sign follows: `-` with "a\nb\n" gives "-a\n-b".
 */
function marked(sign: string, text: string): string {
  return sign + text.replace(/\n$/, '').replaceAll('\n', `\n${sign}`);
}
