/*
 * Shows the comparison of two texts and keeps it in step with new texts, layouts and fonts.
 * `#compare` cancels the running comparison and starts the next; `#finish` takes the answer,
 * builds a projection from it and resets the row window. Rows are made on demand from the
 * projection and the current layout, so switching between one column and two needs no new
 * comparison. `#pending` decides whose answer counts: one from a replaced job changes nothing on
 * show, yet its lease is still released. Summary and buttons are derived from this state in
 * `refreshLabels`, which has to run after each change to it.
 */
import type { MessageKey } from '#contracts/shared/i18n/catalogue.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { element } from '../../../ui/kit/element.ts';
import type { ComputeDiff } from './diff-jobs.ts';
import { renderDiffRow } from './diff-row.ts';
import './diff.css';
import { DIFF_OVERSCAN_ROWS } from './limits.ts';
import { DiffComputeError, type DiffFailure, type DiffInput } from './packed-diff.ts';
import { DiffProjection } from './projection.ts';
import { RowWindow } from './row-window.ts';

export interface DiffLayout {
  /** Two columns; inline only when exactly false. */
  readonly sideBySide?: boolean | undefined;
  readonly ignoreTrimWhitespace?: boolean | undefined;
}

export interface DiffPaneOptions extends DiffLayout {
  readonly leftText: string;
  readonly rightText: string;
  /** Of the left text and of the right one. */
  readonly titles: readonly [string, string];
  readonly fontFamily: string;
  readonly fontSize: number;
  /** Changes between two columns and one, through `applyLayout`. Without it the header offers no such button. */
  readonly switchLayout?: (() => void) | undefined;
}

const FAILURE_MESSAGES: Readonly<Record<DiffFailure, MessageKey>> = {
  'input-limit': 'diff.tooLarge',
  'row-limit': 'diff.tooLarge',
  capacity: 'diff.busy',
  timeout: 'diff.timedOut',
  failed: 'diff.failed',
};

/** The comparison of two texts, side by side or inline. An earlier result stays until the next one is there. */
export class DiffPane {
  readonly el: HTMLElement;

  readonly #compute: ComputeDiff;
  readonly #rows: RowWindow;
  readonly #summary = element('span', { class: 'diff-summary' });
  readonly #titles = [element('span', { class: 'diff-title' }), element('span', { class: 'diff-title' })] as const;
  /**
   * Private methods exist before the fields are set, so `#button` can be called here. The handlers
   * read fields declared further down only when clicked.
   */
  readonly #previous = this.#button('↑', () => this.stepBlock(-1));
  readonly #next = this.#button('↓', () => this.stepBlock(1));
  readonly #retry = this.#button('', () => this.#compare());
  readonly #layout = this.#button('', () => this.#switchLayout?.());
  readonly #switchLayout: (() => void) | undefined;

  #leftText = '';
  #rightText = '';
  #inline: boolean;
  #ignoreTrimWhitespace: boolean;
  /**
   * Null until the first result and again after disposal. A failed comparison leaves it as it was.
   */
  #projection: DiffProjection | null = null;
  /** The block last stepped to; -1 for none. */
  #blockCursor = -1;
  /** The running comparison; null between comparisons. */
  #pending: AbortController | null = null;
  /** A comparison of these texts has started and not failed. */
  #compared = false;
  #failure: DiffFailure | null = null;
  /**
   * The latest run of `#finish`, which turns failures into state, so awaiting it does not reject.
   */
  #settlement: Promise<void> = Promise.resolve();
  #disposed = false;

  constructor(options: DiffPaneOptions, compute: ComputeDiff) {
    this.#compute = compute;
    this.#switchLayout = options.switchLayout;
    this.#layout.hidden = !options.switchLayout;
    this.#inline = options.sideBySide === false;
    this.#ignoreTrimWhitespace = options.ignoreTrimWhitespace === true;
    this.#rows = new RowWindow(
      (index) => this.#renderRow(index),
      DIFF_OVERSCAN_ROWS,
      options.fontFamily,
      options.fontSize,
    );
    this.el = element(
      'div',
      { class: 'pane diff-pane' },
      element('div', { class: 'diff-header' }, this.#summary, this.#previous, this.#next, this.#retry, this.#layout),
      element('div', { class: 'diff-titles' }, ...this.#titles),
      this.#rows.scroller,
    );
    this.el.classList.toggle('diff-inline', this.#inline);
    this.setTitles(options.titles);
    // Comes last, as it starts the first comparison and that already writes to `el`, the buttons
    // and the summary.
    this.update(options.leftText, options.rightText);
  }

  setTitles(titles: readonly [string, string]): void {
    for (const [side, title] of titles.entries()) {
      if (this.#titles[side]!.textContent !== title) Object.assign(this.#titles[side]!, { textContent: title, title });
    }
  }

  /** Compares new texts; the same ones are only painted again, unless their comparison failed. */
  update(leftText: string, rightText: string): void {
    if (this.#disposed) return;
    // `#compared` is also true while the comparison runs, so the same texts do not restart it.
    if (this.#compared && leftText === this.#leftText && rightText === this.#rightText) {
      this.#rows.render();
      return;
    }
    this.#leftText = leftText;
    this.#rightText = rightText;
    this.#compare();
  }

  /** Settles with the latest comparison, whatever its outcome. */
  async whenReady(): Promise<void> {
    // Another comparison may start during the wait, so this goes on until the one awaited is still
    // the latest. The variable starts undefined, which makes it wait at least once.
    for (let awaited; awaited !== this.#settlement;) {
      awaited = this.#settlement;
      await awaited;
    }
  }

  /**
   * Options left out take their defaults rather than their present values: `{ sideBySide: false }`
   * alone also means that whitespace is not ignored.
   */
  applyLayout({ sideBySide, ignoreTrimWhitespace }: DiffLayout): void {
    if (this.#disposed) return;
    const inline = sideBySide === false;
    const ignoring = ignoreTrimWhitespace === true;
    if (inline !== this.#inline) {
      this.#inline = inline;
      this.el.classList.toggle('diff-inline', inline);
      this.#showRows();
      this.refreshLabels();
    }
    if (ignoring !== this.#ignoreTrimWhitespace) {
      this.#ignoreTrimWhitespace = ignoring;
      // Whitespace decides which lines match, so the projection at hand cannot serve and the texts
      // are compared anew.
      this.#compare();
    }
  }

  applyFont(fontFamily: string, fontSize: number): void {
    if (!this.#disposed) this.#rows.applyFont(fontFamily, fontSize);
  }

  /** Goes to the next or previous block of differences, and round at the ends. */
  stepBlock(direction: 1 | -1): void {
    const blocks = this.#blocks();
    // While a comparison runs or has failed, the rows on show may belong to earlier texts, so
    // stepping is off.
    if (this.#pending || this.#failure || blocks.length === 0) return;
    const first = direction === 1 ? 0 : blocks.length - 1;
    // Adding the length keeps the remainder from going negative: with 3 blocks, a step back from 0
    // gives (0 - 1 + 3) % 3 = 2, and a step on from 2 gives 0.
    this.#blockCursor = this.#blockCursor < 0 ? first : (this.#blockCursor + direction + blocks.length) % blocks.length;
    const start = blocks[this.#blockCursor]!;
    // Blocks exist only with a projection, so it cannot be null here. Start and end count in rows
    // of the current layout.
    this.#rows.reveal(start, this.#projection!.blockEnd(start, this.#inline));
  }

  /** Once the comparison is there, goes to its first block of differences if that lies out of sight. */
  async revealFirstBlock(): Promise<void> {
    await this.whenReady();
    const [first] = this.#blocks();
    // A cursor already set means that someone has stepped to a block meanwhile, and the view is
    // left there. From -1, a step forward lands on the first block.
    if (first !== undefined && this.#blockCursor < 0 && this.#rows.isBelowSight(first)) this.stepBlock(1);
  }

  refreshLabels(): void {
    const working = this.#pending !== null;
    this.el.setAttribute('aria-busy', String(working));
    this.#summary.setAttribute('role', this.#failure ? 'alert' : 'status');
    this.#summary.textContent = this.#summaryText();
    for (const [button, key] of [
      [this.#previous, 'diff.previousChange'],
      [this.#next, 'diff.nextChange'],
    ] as const) {
      button.title = t(key);
      button.setAttribute('aria-label', t(key));
      button.disabled = working || this.#failure !== null || this.#blocks().length === 0;
    }
    this.#retry.textContent = t('diff.retry');
    this.#retry.hidden = this.#failure === null;
    this.#layout.textContent = t(this.#inline ? 'diff.showSideBySide' : 'diff.showInline');
  }

  /** The pane's tab came to the front. */
  onShow(): void {
    this.#rows.render();
  }

  dispose(): void {
    this.#disposed = true;
    this.#pending?.abort();
    // With no job pending, an answer that still arrives matches none and is dropped by `#finish`.
    this.#pending = null;
    this.#projection = null;
    this.#leftText = '';
    this.#rightText = '';
    this.#rows.dispose();
    this.el.remove();
  }

  #compare(): void {
    if (this.#disposed) return;
    this.#pending?.abort();
    this.#pending = new AbortController();
    // Set at the start, not on success; only a failure takes it back.
    this.#compared = true;
    this.#failure = null;
    this.refreshLabels();
    const input = {
      leftText: this.#leftText,
      rightText: this.#rightText,
      ignoreTrimWhitespace: this.#ignoreTrimWhitespace,
    };
    // `#finish` runs at once up to its first wait, so `#pending` and the texts must be set before
    // this call.
    this.#settlement = this.#finish(input, this.#pending);
  }

  async #finish(input: DiffInput, job: AbortController): Promise<void> {
    try {
      const lease = await this.#compute(input, job.signal);
      try {
        // Another comparison has started or the pane is disposed. The `finally` below gives the
        // memory back on this way out too.
        if (job !== this.#pending) return;
        this.#projection = new DiffProjection(lease.data, input);
      } finally {
        lease.release();
      }
    } catch (error) {
      // Aborting a replaced job makes it fail as well; that must not show as a failure of the
      // current one.
      if (job !== this.#pending) return;
      // Lets `update` compare the same texts again instead of only painting them.
      this.#compared = false;
      this.#failure = error instanceof DiffComputeError ? error.code : 'failed';
    }
    this.#pending = null;
    // After a failure the earlier rows stay, with their scroll position and block cursor.
    if (!this.#failure) this.#showRows();
    this.refreshLabels();
  }

  #showRows(): void {
    // The cursor is an index into the blocks of the rows shown before, and means nothing for the
    // new ones.
    this.#blockCursor = -1;
    this.#rows.reset(this.#projection?.count(this.#inline) ?? 0);
  }

  #renderRow(index: number): HTMLElement {
    // Without a projection the window is reset to 0 rows, so there is one whenever a row is asked
    // for.
    const [projection, inline] = [this.#projection!, this.#inline];
    return renderDiffRow(projection.row(index, inline), inline, projection.wholeRow(index, inline));
  }

  #blocks(): Int32Array {
    return this.#projection?.blocks(this.#inline) ?? new Int32Array();
  }

  /**
   * A running comparison goes before a failure, and a failure before the result. The note on the
   * previous result is added only if there is one.
   */
  #summaryText(): string {
    if (this.#pending) return t('diff.calculating');
    if (this.#failure) {
      const text = t(FAILURE_MESSAGES[this.#failure]);
      return this.#projection ? `${text} ${t('diff.previousResult')}` : text;
    }
    const { added = 0, removed = 0, changed = 0 } = this.#projection?.packed.stats ?? {};
    return added + removed + changed === 0 ? t('diff.identical') : t('diff.summary', { added, removed, changed });
  }

  #button(text: string, onclick: () => void): HTMLButtonElement {
    return element('button', { type: 'button', class: 'v-btn v-ghost v-mini diff-nav', onclick }, text);
  }
}
