import { element } from '../../ui/kit/element.ts';
import type { Tab } from './contract.ts';

/** What a tab shows while its content is on the way: a loading bar, or why nothing came. */
export class TabOpeningPresentation {
  #root: HTMLElement;
  readonly #bar: HTMLElement;
  #pending = true;

  constructor(root: HTMLElement, message: string) {
    this.#root = root;
    this.#bar = element(
      'div',
      { class: 'tab-opening', role: 'status' },
      element('div', { class: 'v-load-bar v-load-deferred' }, element('div')),
      element('p', { class: 'v-load-deferred' }, message),
    );
    root.prepend(this.#bar);
  }

  get isPending(): boolean {
    return this.#pending;
  }

  complete(): void {
    this.#pending = false;
    this.#bar.remove();
  }

  /** The content is drawn in another element from now on. */
  moveTo(root: HTMLElement): void {
    if (!this.#pending) return;
    this.#root = root;
    root.prepend(this.#bar);
  }

  failed(message: string): void {
    if (!this.#pending) return;
    this.#pending = false;
    const banner = element('div', { class: 'v-banner', role: 'alert' }, message);
    if (this.#bar.isConnected) this.#bar.replaceWith(banner);
    else this.#root.prepend(banner);
  }
}

/** A file tab whose content is on the way. */
export interface FileOpening {
  readonly tab: Tab;
  readonly loading: TabOpeningPresentation;
  /** A view of a plugin took the tab over; the file's text is no longer wanted. */
  adopted: boolean;
}
