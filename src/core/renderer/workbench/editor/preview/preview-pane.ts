import type { MessageKey } from '#contracts/shared/i18n/catalogue.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { element } from '../../../ui/kit/element.ts';
import { ComputeTimeoutError } from './compute-pool.ts';
import { DrawnDocument } from './drawn-document.ts';
import { findLinkedHeading } from './heading-links.ts';
import { DRAWN_MARKUP_UNITS, FIRST_SHOWN_UNITS, RENDERS_PER_PREVIEW, WHOLE_AT_ONCE_UNITS } from './limits.ts';
import { hydratePreview, renderPluginDocument } from './plugin-documents.ts';
import './preview.css';

export interface PreviewPaneOptions {
  /** Absent for a document without a file. */
  readonly filePath: string | undefined;
  readonly scrollSync: boolean;
  /** `renderMarkdown`. */
  readonly render: (source: string, signal: AbortSignal) => Promise<string>;
  /** Scrolls the source; from 0 to 1, as in `syncScroll`. */
  readonly scrollSource: (ratio: number) => void;
}

interface Notice {
  readonly key: MessageKey;
  readonly reason?: string;
}

/** The preview of a Markdown document. What it shows last stays until something newer can be shown. */
export class MarkdownPreviewPane {
  readonly element: HTMLElement;
  /** Whether preview and source scroll together. */
  scrollSync: boolean;

  readonly #options: PreviewPaneOptions;
  readonly #content = element('article', { class: 'markdown-content' });
  readonly #noticeText = element('span');
  readonly #retry = element('button', { class: 'v-btn v-mini', type: 'button', onclick: () => this.#start() });
  readonly #notice = element(
    'div',
    { class: 'preview-notice', role: 'status', hidden: true },
    this.#noticeText,
    this.#retry,
  );
  readonly #drawn = new DrawnDocument(this.#content, hydratePreview);
  readonly #listeners = new AbortController();
  /** Running renders by revision, the oldest first. */
  readonly #running = new Map<number, AbortController>();
  #source = '';
  #revision = 0;
  #startedRevision = 0;
  /** The revision that is shown, or being laid in. */
  #shownRevision = 0;
  #ratio = 0;
  /** The person's last gesture was made in the preview, so that it is the source that follows. */
  #leads = false;
  #shownNotice: Notice | null = null;

  constructor(options: PreviewPaneOptions) {
    this.#options = options;
    this.scrollSync = options.scrollSync;
    this.element = element('div', { class: 'markdown-preview', tabindex: 0 }, this.#notice, this.#content);
    const { signal } = this.#listeners;
    this.element.addEventListener('scroll', () => this.#scrolled(), { passive: true, signal });
    this.element.addEventListener('click', (event) => this.#followFragment(event), { signal });
    for (const gesture of ['wheel', 'pointerdown', 'keydown'] as const) {
      document.addEventListener(gesture, (event) => this.#noteGesture(event), { capture: true, passive: true, signal });
    }
  }

  /** Shows a new text as soon as it is rendered. */
  update(text: string): void {
    this.#source = text;
    this.#start();
  }

  syncScroll(ratio: number): void {
    this.#ratio = ratio;
    if (this.scrollSync && !this.#leads) this.#scrollTo(ratio);
  }

  refreshLabels(): void {
    this.#notice.hidden = this.#shownNotice === null;
    this.#noticeText.textContent = this.#shownNotice
      ? t(this.#shownNotice.key, { reason: this.#shownNotice.reason ?? '' })
      : '';
    this.#retry.textContent = t('preview.retry');
  }

  dispose(): void {
    this.#listeners.abort();
    for (const render of this.#running.values()) render.abort();
    this.#drawn.clear();
    this.element.remove();
  }

  #start(): void {
    this.#revision++;
    this.#startNext();
  }

  /** A text that comes while others are being rendered waits; only the latest one does. */
  #startNext(): void {
    const { aborted } = this.#listeners.signal;
    if (aborted || this.#startedRevision === this.#revision || this.#running.size >= RENDERS_PER_PREVIEW) return;
    this.#startedRevision = this.#revision;
    void this.#render(this.#revision, this.#source);
  }

  async #render(revision: number, source: string): Promise<void> {
    const run = new AbortController();
    this.#running.set(revision, run);
    const isCurrent = (): boolean => !run.signal.aborted && this.#shownRevision <= revision;
    try {
      if (await this.#drawByPlugin(source, isCurrent)) {
        this.#shownRevision = revision;
        this.#show(null);
        return;
      }
      if (this.#drawn.isEmpty && source.length > WHOLE_AT_ONCE_UNITS)
        void this.#showBeginning(revision, source, run.signal);
      const markup = await this.#options.render(source, run.signal);
      if (!isCurrent()) return;
      this.#shownRevision = revision;
      this.#endOlder(revision);
      await this.#lay(markup, () => this.#shownRevision === revision && !this.#listeners.signal.aborted);
    } catch (error) {
      if (isCurrent()) this.#show(noticeOf(error));
    } finally {
      this.#running.delete(revision);
      this.#startNext();
    }
  }

  async #drawByPlugin(source: string, isCurrent: () => boolean): Promise<boolean> {
    const isDrawn = await renderPluginDocument(this.#content, this.#options.filePath ?? '', source, isCurrent);
    if (isDrawn) this.#drawn.forget();
    return isDrawn;
  }

  /** Fills the first screens of a long document while the whole is still being rendered. */
  async #showBeginning(revision: number, source: string, signal: AbortSignal): Promise<void> {
    const end = source.lastIndexOf('\n\n', FIRST_SHOWN_UNITS);
    const beginning = source.slice(0, end > 0 ? end : FIRST_SHOWN_UNITS);
    try {
      const markup = await this.#options.render(beginning, signal);
      await this.#drawn.show(markup, () => this.#shownRevision < revision && !signal.aborted);
    } catch {
      // The render of the whole document tells what is wrong.
    }
  }

  async #lay(markup: string, isCurrent: () => boolean): Promise<void> {
    const isFirst = this.#drawn.isEmpty;
    const isWhole = markup.length <= DRAWN_MARKUP_UNITS;
    this.#show(isWhole ? null : { key: 'preview.cut' });
    await this.#drawn.show(isWhole ? markup : markup.slice(0, DRAWN_MARKUP_UNITS), isCurrent);
    if (isFirst && isCurrent()) this.syncScroll(this.#ratio);
  }

  #endOlder(revision: number): void {
    for (const [each, run] of this.#running) if (each < revision) run.abort();
  }

  #show(notice: Notice | null): void {
    this.#shownNotice = notice;
    this.refreshLabels();
  }

  #scrollTo(ratio: number): void {
    this.element.scrollTop = ratio * (this.element.scrollHeight - this.element.clientHeight);
  }

  #scrolled(): void {
    if (!this.scrollSync || !this.#leads) return;
    const { scrollTop, scrollHeight, clientHeight } = this.element;
    if (scrollHeight > clientHeight) this.#options.scrollSource(Math.min(1, scrollTop / (scrollHeight - clientHeight)));
  }

  /** A scrollbar's thumb lies above the preview, not in it: the pointer's place tells. */
  #noteGesture(event: Event): void {
    if (event instanceof MouseEvent) {
      const { left, right, top, bottom } = this.element.getBoundingClientRect();
      this.#leads = event.clientX >= left && event.clientX < right && event.clientY >= top && event.clientY < bottom;
    } else this.#leads = event.target instanceof Node && this.element.contains(event.target);
  }

  #followFragment(event: MouseEvent): void {
    const link = event.target instanceof Element ? event.target.closest('a[href^="#"]') : null;
    if (!link) return;
    event.preventDefault();
    findLinkedHeading(this.#content, link.getAttribute('href')!.slice(1))?.scrollIntoView();
  }
}

function noticeOf(error: unknown): Notice {
  if (error instanceof ComputeTimeoutError) return { key: 'preview.tookTooLong' };
  return { key: 'preview.failed', reason: error instanceof Error ? error.message : String(error) };
}
