/*
 * Connects an API preview to the tab's elements: a notice line above and the drawing below. Each
 * new text starts a render, and its outcome either clears the notice or fills it with the reason.
 * A failed render changes only the notice, so an earlier drawing stays under it.
 */
import { currentLanguage, t } from '#contracts/shared/i18n/translation.ts';
import { failureText } from '#core/shared/text/failure-text.ts';
import { element } from '../../../ui/kit/element.ts';
import { ComputeTimeoutError } from '../preview/render/compute-pool.ts';
import type { MarkdownSource } from '../preview/render/render-request.ts';
import { ApiPreview } from './api-preview.ts';
import '../preview/preview.css';
import './openapi.css';

/** The preview tab of an API description. What it showed last stays while the text can't be read. */
export class ApiPreviewPane {
  readonly #fileName: string;
  readonly #preview = new ApiPreview();
  readonly #notice = element('div', { class: 'preview-notice', role: 'status', hidden: true });
  readonly #content = element('div');
  #source: MarkdownSource = '';
  #language = currentLanguage();

  constructor(root: HTMLElement, fileName: string) {
    this.#fileName = fileName;
    root.classList.add('api-preview');
    root.tabIndex = 0;
    root.append(this.#notice, this.#content);
  }

  update(source: MarkdownSource): void {
    this.#source = source;
    void this.#render(source);
  }

  refreshLabels(): void {
    // Labels are translated while drawing, so a change of language needs a whole new render of the
    // last source.
    if (this.#language === currentLanguage()) return;
    this.#language = currentLanguage();
    this.update(this.#source);
  }

  dispose(): void {
    this.#preview.clear();
  }

  async #render(source: MarkdownSource): Promise<void> {
    // Goes stale as soon as `update` stores a different source, which lets an older render notice
    // that it was overtaken.
    const isCurrent = (): boolean => this.#source === source;
    const fail = (error: unknown): void => {
      const reason = failureText(error);
      this.#say(error instanceof ComputeTimeoutError ? t('preview.tookTooLong') : t('preview.failed', { reason }));
    };
    try {
      // Runs only when the drawing is complete, so an earlier notice stands until then.
      const shown = (): void => this.#say('');
      const isTaken = await this.#preview.render(String(source), this.#fileName, this.#content, isCurrent, fail, shown);
      if (!isTaken) this.#say(t('preview.apiUnreadable'));
    } catch (error) {
      fail(error);
    }
  }

  #say(notice: string): void {
    this.#notice.textContent = notice;
    this.#notice.hidden = notice === '';
  }
}
