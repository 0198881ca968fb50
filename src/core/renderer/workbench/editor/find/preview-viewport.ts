/*
 * Shows a file scrolled to a hit and paints just the part in view. A call to show stores the file,
 * sizes the content and sets the scroll position, and then starts a paint that runs in slices.
 * Scrolling and resizing stop that paint and schedule a new one for the next frame. Scroll
 * positions pass through two scales, because the content's real size can be smaller than the size
 * the file would need. A revision number and the current lease decide whether a running paint may
 * go on.
 */
import { t } from '#contracts/shared/i18n/translation.ts';
import { runCleanupSequence } from '#core/shared/lifecycle/cleanup-sequence.ts';
import { CooperativeTask, runSteps } from '#core/shared/lifecycle/cooperative-task.ts';
import { element } from '../../../ui/kit/element.ts';
import '../highlight/code.css';
import type { CodePreviewModel } from '../highlight/preview-model.ts';
import './find.css';
import { MAX_PREVIEW_COLUMNS, NUMBERED_PREVIEW_LINES, PREVIEW_OVERSCAN_ROWS, STEPS_PER_SLICE } from './limits.ts';
import { paintPreviewText } from './preview-line.ts';
import { scrollScale, type ScrollScale } from './scaled-scroll.ts';

const ROW_HEIGHT = 22;
const NUMBER_GUTTER = 60;
const PLAIN_MARGIN = 12;
/**
 * Used while the probe character has no width, as in a view that is not laid out.
 */
const USUAL_CHAR_WIDTH = 8;
/** View of a preview that is not laid out yet. */
const HIDDEN_VIEW = { width: 600, height: 300 };

/** A file that a preview shows. */
export interface PreviewLease {
  readonly source: string;
  readonly model: CodePreviewModel;
}

/** The place in the file, counted from zero. */
export interface PreviewPosition {
  readonly line: number;
  readonly column: number;
}

/** What a paint needs to know of the view, measured once. */
interface PreviewLayout {
  readonly rows: ScrollScale;
  readonly columns: ScrollScale;
  readonly viewHeight: number;
  readonly viewWidth: number;
  /** Columns of the longest line that fit beside the gutter. */
  readonly visibleColumns: number;
  /**
   * Width that the longest line and the gutter would take, before any scaling.
   */
  readonly logicalWidth: number;
}

/** Shows a file around a hit. Of a large file it paints only the rows in view, of long lines only the columns. */
export class FindPreviewViewport {
  readonly el = element('div', { class: 'find-popup-preview-scroll', tabindex: 0 });
  readonly #content = element('div', { class: 'find-popup-preview-content' });
  readonly #notice = element('div', { class: 'find-popup-preview-window-note', hidden: true });
  readonly #failed: (error: unknown) => void;
  readonly #owner = new AbortController();
  readonly #resizes = new ResizeObserver(() => this.#scheduleRepaint());
  #lease: PreviewLease | null = null;
  #hit: PreviewPosition | null = null;
  #task: CooperativeTask | null = null;
  /** Raised to stop the running paint. */
  #revision = 0;
  /**
   * The pending animation frame, or 0 when none is asked for.
   */
  #frame = 0;
  #charWidth = USUAL_CHAR_WIDTH;
  #disposed = false;

  /** `failed` is told when painting fails. */
  constructor(host: HTMLElement, failed: (error: unknown) => void) {
    this.#failed = failed;
    this.el.append(this.#content);
    host.append(this.el, this.#notice);
    this.el.addEventListener('scroll', () => this.#scheduleRepaint(), { passive: true, signal: this.#owner.signal });
    this.#resizes.observe(this.el);
  }

  /** Shows a file with the hit in the middle of the view. */
  show(hit: PreviewPosition, lease: PreviewLease): void {
    if (this.#disposed) return;
    // Stops the paint and the frame that belong to the previous file before its fields are
    // replaced.
    this.clear();
    this.#lease = lease;
    this.#hit = hit;
    // Comes before the layout, which works with this width.
    this.#measureCharacter();
    // Whether rows are numbered is read from the lease, so that has to be set by now.
    this.#content.classList.toggle('find-popup-preview-pre', !this.#numbered);
    this.#notice.textContent = t('findPopup.previewWindowed');
    // Gives the content its size. Before that the browser would cut the scroll positions set below
    // down to the old range.
    const layout = this.#layOut(lease);
    const { maxLine } = lease.model;
    const hidden = Math.max(0, maxLine - layout.visibleColumns);
    // Puts the hit's column in the middle. With 70 visible columns, a longest line of 270 and a
    // hit at column 100, the window starts at column 65 of 200 hidden ones, so the view scrolls
    // 65/200 of the way.
    const firstColumn = Math.max(0, hit.column - layout.visibleColumns / 2);
    const left = (firstColumn / Math.max(1, hidden)) * Math.max(0, layout.logicalWidth - layout.viewWidth);
    this.el.scrollTop = layout.rows.toPhysical(hit.line * ROW_HEIGHT - layout.viewHeight / 2);
    this.el.scrollLeft = layout.columns.toPhysical(left);
    // The scroll event that the lines above may raise stops this paint and starts another from the
    // same position.
    void this.#draw(layout);
  }

  clear(): void {
    this.#stopPaint();
    cancelAnimationFrame(this.#frame);
    this.#frame = 0;
    this.#lease = null;
    this.#hit = null;
    this.#content.replaceChildren();
    this.#content.removeAttribute('style');
    this.#content.classList.remove('find-popup-preview-pre');
    this.#notice.hidden = true;
  }

  dispose(): void {
    if (this.#disposed) return;
    // Set first, so that a late callback or paint finds the viewport closed.
    this.#disposed = true;
    runCleanupSequence('Find preview viewport disposal', [
      () => this.clear(),
      () => this.#resizes.disconnect(),
      () => this.#owner.abort(),
      () => this.el.remove(),
      () => this.#notice.remove(),
    ]);
  }

  get #numbered(): boolean {
    return this.#lease !== null && this.#lease.model.starts.length <= NUMBERED_PREVIEW_LINES;
  }

  get #gutter(): number {
    return this.#numbered ? NUMBER_GUTTER : PLAIN_MARGIN;
  }

  #scheduleRepaint(): void {
    // One frame serves any number of scroll and resize events, since the layout and scroll
    // position are read when it runs.
    if (this.#disposed || !this.#lease || this.#frame !== 0) return;
    // The running paint was made for the old position, so it ends now and not at the next frame.
    this.#stopPaint();
    this.#frame = requestAnimationFrame(() => {
      this.#frame = 0;
      if (this.#lease) void this.#draw(this.#layOut(this.#lease));
    });
  }

  #stopPaint(): void {
    // Makes the check that the running paint was given answer false, besides closing its task.
    this.#revision++;
    this.#task?.close();
    this.#task = null;
  }

  /** Sizes the content for the current view. */
  #layOut({ model }: PreviewLease): PreviewLayout {
    const viewWidth = this.el.clientWidth || HIDDEN_VIEW.width;
    const viewHeight = this.el.clientHeight || HIDDEN_VIEW.height;
    const unit = this.#charWidth * model.unitWidth;
    // Two columns are held back. In a view 600 wide with a gutter of 60 and units of 8 pixels, 67
    // fit and 65 remain. A very narrow view can go below zero, which the next line raises to 1.
    const fitting = Math.floor((viewWidth - this.#gutter) / unit) - 2;
    const visibleColumns = Math.max(1, Math.min(MAX_PREVIEW_COLUMNS, fitting));
    const logicalWidth = model.maxLine * unit + this.#gutter;
    const rows = scrollScale(model.starts.length * ROW_HEIGHT, viewHeight);
    const columns = scrollScale(Math.max(viewWidth, logicalWidth), viewWidth);
    // The note appears when the longest line does not fit, whether or not that line is in view.
    this.#notice.hidden = model.maxLine <= visibleColumns;
    this.#content.style.height = `${rows.physicalSize}px`;
    this.#content.style.width = `${columns.physicalSize}px`;
    return { rows, columns, viewHeight, viewWidth, visibleColumns, logicalWidth };
  }

  async #draw(layout: PreviewLayout): Promise<void> {
    const lease = this.#lease;
    if (this.#disposed || !lease) return;
    this.#stopPaint();
    // Read after the old paint was stopped, as stopping raises the number.
    const revision = this.#revision;
    const isCurrent = () => !this.#disposed && revision === this.#revision && lease === this.#lease;
    const task = new CooperativeTask(STEPS_PER_SLICE, MessageChannel);
    this.#task = task;
    this.#content.replaceChildren();
    try {
      await runSteps(this.#paintRows(lease, layout), task, isCurrent);
    } catch (error) {
      // Errors of a paint that has been replaced are dropped, since they concern a view no longer
      // shown.
      if (isCurrent()) this.#failed(error);
    }
  }

  *#paintRows(lease: PreviewLease, layout: PreviewLayout): Generator<void, void, void> {
    // Read once for the whole paint, so that all its rows agree even though it runs in several
    // slices.
    const { scrollTop, scrollLeft } = this.el;
    const { starts, maxLine } = lease.model;
    const top = layout.rows.toLogical(scrollTop);
    const left = layout.columns.toLogical(scrollLeft);
    const hidden = Math.max(0, maxLine - layout.visibleColumns);
    // Reverses the sum in show: 65/200 of the scroll range with 200 hidden columns gives column 65
    // again.
    const firstColumn = Math.floor((hidden * left) / Math.max(1, layout.logicalWidth - layout.viewWidth));
    const first = Math.max(0, Math.floor(top / ROW_HEIGHT) - PREVIEW_OVERSCAN_ROWS);
    const last = Math.min(starts.length, Math.ceil((top + layout.viewHeight) / ROW_HEIGHT) + PREVIEW_OVERSCAN_ROWS);
    for (let line = first; line < last; line++) {
      const text = element('span', { class: 'find-popup-preview-text' });
      text.style.left = `${scrollLeft + this.#gutter}px`;
      const row = this.#row(line, scrollLeft, text);
      row.style.top = `${scrollTop + line * ROW_HEIGHT - top}px`;
      this.#content.append(row);
      yield;
      yield* paintPreviewText(text, lease, line, firstColumn, layout.visibleColumns);
    }
  }

  #row(line: number, scrollLeft: number, text: HTMLElement): HTMLElement {
    // Without numbers the row of the hit is not marked either.
    if (!this.#numbered) return element('div', { class: 'find-popup-preview-plain-row' }, text);
    const number = element('span', { class: 'find-popup-line' }, line + 1);
    number.style.left = `${scrollLeft}px`;
    const selected = line === this.#hit?.line ? ' selected' : '';
    return element('div', { class: `find-popup-preview-row${selected}` }, number, text);
  }

  #measureCharacter(): void {
    const probe = element('span', { class: 'find-popup-preview-measure' }, '0');
    // Measured inside the content, so that the styles inherited there apply.
    this.#content.append(probe);
    const { width } = probe.getBoundingClientRect();
    this.#charWidth = width === 0 ? USUAL_CHAR_WIDTH : Math.max(1, width);
    probe.remove();
  }
}
