import type { MessageKey } from '#contracts/shared/i18n/catalogue.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { failureText } from '#core/shared/text/failure-text.ts';
import { element } from '../../../ui/kit/element.ts';
import { ComputeTimeoutError } from './render/compute-pool.ts';
import { DrawnDocument } from './drawn-document.ts';
import { findLinkedHeading, HEADINGS } from './heading-links.ts';
import { DRAWN_MARKUP_BYTES, FIRST_SHOWN_UNITS, RENDERS_PER_PREVIEW, WHOLE_AT_ONCE_UNITS } from './limits.ts';
import { hydratePreview, renderPluginDocument } from './plugin-documents.ts';
import type { MarkdownSource } from './render/render-request.ts';
import type { RenderedDocument } from './rendered-document.ts';
import { localImageCandidate } from './rules/document-paths.ts';
import { drawLocalImage, loadMarkdownLocalImages, type LocalImageOptions } from './rules/local-images.ts';
import { ScrollLink, type SourceView } from './scroll-link.ts';
import { ScrollingBlocks } from './scrolling-blocks.ts';
import { WholePages } from './render/whole-pages.ts';
import './preview.css';

export interface PreviewPaneOptions {
  /** Absent for a document without a file. */
  readonly filePath: string | undefined;
  readonly scrollSync: boolean;
  /** `renderMarkdownDocument`. */
  readonly render: (source: MarkdownSource, signal: AbortSignal, isDraft?: boolean) => Promise<RenderedDocument>;
  /** The editor of the text; undefined without one. */
  readonly sourceView: () => SourceView | undefined;
  /** The element to draw in, for a tab that is there already. */
  readonly root?: HTMLElement;
}

interface Notice {
  readonly key: MessageKey;
  readonly reason?: string;
}

/** The preview of a Markdown document. What it shows last stays until something newer can be shown. */
export class MarkdownPreviewPane {
  readonly element: HTMLElement;

  readonly #options: PreviewPaneOptions;
  readonly #content = element('article', { class: 'markdown-content' });
  readonly #noticeText = element('span');
  readonly #retry = element('button', { class: 'v-btn v-mini', type: 'button', onclick: () => this.#start() });
  readonly #noticeBar = element('div', { class: 'preview-notice', role: 'status' }, this.#noticeText, this.#retry);
  readonly #scrolling = new ScrollingBlocks();
  /** The pictures in it, by source. */
  readonly #images = new Map<string, HTMLImageElement>();
  readonly #lifetime = new AbortController();
  readonly #imageOptions: LocalImageOptions = {
    stillCurrent: () => !this.#lifetime.signal.aborted,
    // An address is needed until its picture is loaded.
    keep: (release, image) => image.addEventListener('load', release, { once: true }),
    drawn: this.#images,
  };
  /** Of the shown text, with the headings that are drawn; they are looked for anew after each drawing. */
  #headingLines: ArrayLike<number> = [];
  #headings: NodeListOf<Element> | undefined;
  readonly #drawn = new DrawnDocument(this.#content, (blocks) => {
    this.#headings = undefined;
    hydratePreview(blocks);
    this.#showImages(blocks);
    this.#scrolling.watch(blocks);
  });
  readonly #scrollLink: ScrollLink;
  readonly #wholePages: WholePages;
  /** Running renders by the revision of their text. */
  readonly #renders = new Map<number, AbortController>();
  #settlement: Promise<unknown> = Promise.resolve();
  #source: MarkdownSource = '';
  #revision = 0;
  #startedRevision = 0;
  /** The revision that is shown, or being laid in. */
  #shownRevision = 0;
  /** Since a text was drawn whole for the first time: what is typed meanwhile ends the drawing of those before it. */
  #keepsPlace = false;
  #notice: Notice | null = null;

  constructor(options: PreviewPaneOptions) {
    this.#options = options;
    this.element = options.root ?? element('div');
    this.element.classList.add('markdown-preview');
    this.element.tabIndex = 0;
    const ruleNotices = element('div');
    this.element.append(this.#noticeBar, ruleNotices, this.#content);
    this.#wholePages = new WholePages(this.#content, ruleNotices, options.filePath ?? '');
    const { signal } = this.#lifetime;
    this.#scrollLink = new ScrollLink(
      this.element,
      options.scrollSync,
      options.sourceView,
      () => ({
        lines: this.#headingLines,
        elements: (this.#headings ??= this.#content.querySelectorAll(HEADINGS)),
      }),
      signal,
    );
    this.element.addEventListener('click', (event) => this.#followFragment(event), { signal });
    this.refreshLabels();
  }

  /** Whether preview and source scroll together. */
  get scrollSync(): boolean {
    return this.#scrollLink.isOn;
  }

  set scrollSync(isOn: boolean) {
    this.#scrollLink.isOn = isOn;
  }

  /** Shows a new text as soon as it is rendered. */
  update(text: MarkdownSource): void {
    this.#source = text;
    this.#start();
  }

  /** Reads the pictures anew whose files have changed on disk. */
  refreshImages(hasChanged: (path: string) => boolean): void {
    const { filePath = '' } = this.#options;
    for (const [source, image] of this.#images) {
      const path = localImageCandidate(filePath, source);
      if (path !== undefined && hasChanged(path)) void drawLocalImage(image, filePath, source, this.#imageOptions);
    }
  }

  /** Goes where the source stands: `ratio` is 0 at its beginning and 1 at its end. */
  syncScroll(ratio: number): void {
    this.#scrollLink.follow(ratio >= 1);
  }

  /** Settles when the latest text is shown, or can't be. */
  async whenReady(): Promise<void> {
    for (let awaited; awaited !== this.#settlement;) {
      awaited = this.#settlement;
      await awaited;
    }
  }

  /** Speaks the person's language, also after it changed. */
  refreshLabels(): void {
    this.#scrolling.refreshNames(this.#content);
    this.#refreshNotice();
  }

  #refreshNotice(): void {
    this.#noticeBar.hidden = this.#notice === null;
    this.#noticeText.textContent = this.#notice && t(this.#notice.key, { reason: this.#notice.reason ?? '' });
    this.#retry.textContent = t('preview.retry');
  }

  dispose(): void {
    this.#lifetime.abort();
    for (const render of this.#renders.values()) render.abort();
    this.#scrolling.dispose();
    this.#drawn.clear();
    this.#wholePages.release();
    this.element.remove();
  }

  #start(): void {
    this.#revision++;
    this.#startNext();
  }

  /** A text that comes while others are being rendered waits; of several only the latest one does. */
  #startNext(): void {
    const isIdle = this.#startedRevision === this.#revision || this.#lifetime.signal.aborted;
    if (isIdle || this.#renders.size >= RENDERS_PER_PREVIEW) return;
    this.#startedRevision = this.#revision;
    this.#settlement = Promise.all([this.#settlement, this.#render(this.#revision, this.#source)]);
  }

  async #render(revision: number, source: MarkdownSource): Promise<void> {
    const render = new AbortController();
    const { signal } = render;
    this.#renders.set(revision, render);
    const isWanted = (): boolean => !signal.aborted && this.#shownRevision <= revision;
    try {
      if (await renderPluginDocument(this.#content, this.#options.filePath ?? '', source, isWanted)) {
        this.#drawn.forget();
        this.#wholePages.release();
        this.#scrolling.watch(this.#content);
        this.#adopt(revision, null);
        return;
      }
      // What rules drew stays until they have drawn the new text. Otherwise nobody waits for them.
      const hadRules = this.#wholePages.isShown;
      if (hadRules && (await this.#showWithRules(revision, source, signal, isWanted))) return;
      const isLong = source.length > WHOLE_AT_ONCE_UNITS;
      if (isLong && this.#drawn.isEmpty)
        void this.#showBeginning(source, () => isWanted() && this.#shownRevision === 0);
      const document = await this.#options.render(source, signal);
      if (isWanted()) await this.#lay(revision, document);
      if (!hadRules && isWanted()) await this.#showWithRules(revision, source, signal, isWanted);
    } catch (error) {
      if (isWanted()) this.#show(noticeOf(error));
    } finally {
      this.#renders.delete(revision);
      this.#startNext();
    }
  }

  /** When the rules fail, the document is shown without them. */
  async #showWithRules(
    revision: number,
    source: MarkdownSource,
    signal: AbortSignal,
    isWanted: () => boolean,
  ): Promise<boolean> {
    try {
      const isShown = await this.#wholePages.show(source, signal, isWanted, () => {
        this.#adopt(revision, null);
        this.#drawn.forget();
      });
      if (isShown) this.#scrolling.watch(this.#content);
      return isShown;
    } catch (error) {
      if (isWanted()) console.error('[markdown] rules and embeds were not drawn', error);
      return false;
    }
  }

  /** Fills the first screens of a long document while the whole is still being rendered. */
  async #showBeginning(source: MarkdownSource, isWanted: () => boolean): Promise<void> {
    const start = String(source.slice(0, FIRST_SHOWN_UNITS));
    const end = start.lastIndexOf('\n\n');
    try {
      const text = end > 0 ? start.slice(0, end) : start;
      const beginning = await this.#options.render(text, this.#lifetime.signal, true);
      if (isWanted()) await this.#drawn.show(beginning, isWanted);
    } catch {
      // The render of the whole document tells what is wrong.
    }
  }

  async #lay(revision: number, document: RenderedDocument): Promise<void> {
    this.#wholePages.release();
    const isWhole = document.markup.length <= DRAWN_MARKUP_BYTES;
    this.#adopt(revision, isWhole ? null : { key: 'preview.cut' });
    this.#headingLines = document.headingLines;
    const isCurrent = (): boolean => this.#shownRevision === revision && !this.#lifetime.signal.aborted;
    await this.#drawn.show(document, isCurrent);
    this.#headings = undefined;
    if (isCurrent()) this.#keepPlace();
  }

  /** Pictures come later than the text, and push it away. */
  #keepPlace(): void {
    if (this.#keepsPlace) return;
    this.#keepsPlace = true;
    this.#scrollLink.follow();
    const grown = new ResizeObserver(() => this.#scrollLink.follow());
    grown.observe(this.#content);
    this.#lifetime.signal.addEventListener('abort', () => grown.disconnect());
  }

  /** From here on the preview shows this revision. Renders of older ones have become pointless. */
  #adopt(revision: number, notice: Notice | null): void {
    this.#shownRevision = revision;
    this.#headings = undefined;
    for (const [each, render] of this.#renders) if (each < revision) render.abort();
    this.#show(notice);
  }

  #showImages(blocks: DocumentFragment): void {
    void loadMarkdownLocalImages(blocks, this.#options.filePath ?? '', this.#imageOptions);
  }

  #show(notice: Notice | null): void {
    if (this.#notice === notice) return;
    this.#notice = notice;
    this.#refreshNotice();
  }

  #followFragment(event: MouseEvent): void {
    const link = event.target instanceof Element ? event.target.closest('a[href^="#"]') : null;
    if (!link || event.defaultPrevented) return;
    event.preventDefault();
    findLinkedHeading(this.#content, link.getAttribute('href')!.slice(1))?.scrollIntoView();
  }
}

function noticeOf(error: unknown): Notice {
  if (error instanceof ComputeTimeoutError) return { key: 'preview.tookTooLong' };
  return { key: 'preview.failed', reason: failureText(error) };
}
