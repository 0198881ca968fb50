import { failureText } from '#core/shared/text/failure-text.ts';
import { element } from '../kit/element.ts';
import type { WorkbenchView } from './contract.ts';

type View = WorkbenchView & { onShow?(): void };

const FOCUSABLE = 'button:not(:disabled), input, select, [tabindex="0"]';

/**
 * Stands in a panel for a view whose code is loaded when it is first shown. It owns the view from then on. A failure
 * to load is told in the view's place, and the next showing tries again.
 */
export class LazyView implements WorkbenchView {
  readonly el = element('div', { class: 'lazy-view', tabindex: -1 });
  readonly #load: () => Promise<View>;
  #view: View | undefined;
  #isLoading = false;
  #isDisposed = false;

  constructor(load: () => Promise<View>) {
    this.#load = load;
  }

  /** Takes the view in at once, for an owner that built it for another reason than its showing. */
  adopt(view: View): void {
    if (this.#view) return;
    if (this.#isDisposed) return view.dispose();
    this.#view = view;
    this.el.replaceChildren(view.el);
  }

  refresh(): void {
    if (this.#view) this.#view.refresh();
    else void this.#fetch();
  }

  onShow(): void {
    if (this.#view?.onShow) this.#view.onShow();
    else this.refresh();
  }

  refreshLabels(): void {
    this.#view?.refreshLabels();
  }

  focus(): void {
    if (this.#view?.focus) this.#view.focus();
    else (this.el.querySelector<HTMLElement>(FOCUSABLE) ?? this.el).focus();
  }

  dispose(): void {
    this.#isDisposed = true;
    this.#view?.dispose();
    this.el.remove();
  }

  async #fetch(): Promise<void> {
    if (this.#isLoading) return;
    this.#isLoading = true;
    try {
      this.adopt(await this.#load());
      if (this.#isDisposed) return;
      this.onShow();
      if (document.activeElement === this.el) this.focus();
    } catch (error) {
      console.error('[panels] a view could not be shown:', error);
      const reason = failureText(error);
      if (!this.#view) this.el.replaceChildren(element('div', { class: 'panel-empty', role: 'alert' }, reason));
    } finally {
      this.#isLoading = false;
    }
  }
}
