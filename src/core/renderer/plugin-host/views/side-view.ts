/*
 * Builds a titled frame that starts hidden, and lets its owner place, show, hide and resize it.
 * Its width is governed by the panel resizer, which reports a width to keep through
 * `persistWidth`. The side set by `place` decides both the frame's class and the edge from which
 * the resizer measures.
 */
import type { MessageKey } from '#contracts/shared/i18n/catalogue.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { PanelSide } from '../../ui/docks/contract.ts';
import { MIN_SIDEBAR_PX } from '../../ui/docks/limits.ts';
import { installPanelResizer, type PanelResizer } from '../../ui/docks/panel-resizer.ts';
import { element } from '../../ui/kit/element.ts';
import { kitButton, setKitButtonContent } from '../../ui/kit/kit-button.ts';

export interface SideViewOptions {
  readonly id: string;
  readonly titleKey: MessageKey;
  readonly width: number;
  readonly defaultWidth: number;
  persistWidth(px: number): void;
  /** The person pressed the close button; the view is hidden already. */
  onClose(): void;
}

/** The frame of a view that the workbench draws beside the editors: title, close button, content and a movable edge. */
export class SideView {
  readonly el: HTMLElement;
  readonly content = element('div', { class: 'side-view-content' });
  readonly #titleKey: MessageKey;
  readonly #title = element('h2', { class: 'side-view-title' });
  readonly #close: HTMLButtonElement;
  readonly #resizer: PanelResizer;
  #side: PanelSide = 'left';

  constructor(options: SideViewOptions) {
    const { id, titleKey, width, defaultWidth } = options;
    this.#titleKey = titleKey;
    this.#close = kitButton({
      label: t('sidebar.close'),
      icon: 'close',
      onClick: () => {
        // Hidden first, so that `onClose` already finds `visible` false. A call of `hide` from
        // code doesn't run `onClose`.
        this.hide();
        options.onClose();
      },
    });
    const resizer = element('div', { class: 'panel-resizer' });
    const header = element('div', { class: 'side-view-header' }, this.#title, this.#close);
    this.el = element('aside', { class: 'side-view hidden', 'data-side-view': id }, header, this.content, resizer);
    this.#resizer = installPanelResizer({
      panel: this.el,
      resizer,
      minPx: MIN_SIDEBAR_PX,
      // Asked as a function, since `place` may move the frame to the other side after the resizer
      // is installed.
      fromRight: () => this.#side === 'right',
      defaultPx: () => defaultWidth,
      persist: (px) => options.persistWidth(px),
    });
    // This goes through the resizer, so it has to come after the installation above.
    this.applyWidth(width);
    // The title is still empty here and gets its first text from this call.
    this.refreshLabels();
  }

  get side(): PanelSide {
    return this.#side;
  }

  get visible(): boolean {
    // The class on the element is the only record of visibility, so there is no second flag to
    // keep in step.
    return !this.el.classList.contains('hidden');
  }

  place(side: PanelSide, anchor: HTMLElement): void {
    this.#side = side;
    this.el.classList.toggle('on-right', side === 'right');
    // Inserting an element that is already in the page moves it, so a change of side needs no
    // removal first.
    anchor.before(this.el);
  }

  addControls(controls: HTMLElement): void {
    // Controls land in the header ahead of the title; a later call puts its controls after those
    // of an earlier one.
    this.#title.before(controls);
  }

  show(): void {
    this.el.classList.remove('hidden');
  }

  hide(): void {
    this.el.classList.add('hidden');
  }

  applyWidth(px: number): void {
    this.#resizer.apply(px);
  }

  /**
   * Reads the texts again in the current language; call it when that changes, because the labels
   * are stored as plain text.
   */
  refreshLabels(): void {
    this.#title.textContent = t(this.#titleKey);
    setKitButtonContent(this.#close, { label: t('sidebar.close'), icon: 'close' });
  }

  dispose(): void {
    this.#resizer.dispose();
    this.el.remove();
  }
}
