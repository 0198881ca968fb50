import type { MessageKey } from '#contracts/shared/i18n/catalogue.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { element } from '../kit/element.ts';
import './views.css';

export interface EmptyStateOptions {
  readonly messageKey: MessageKey;
  readonly detailKey?: MessageKey | undefined;
  /** The one thing a person can do about it. */
  readonly action?: EmptyStateAction | undefined;
}

export interface EmptyStateAction {
  readonly labelKey: MessageKey;
  run(): void;
  /** Always, if absent. Asked anew with `refresh` and at the click. */
  enabled?(): boolean;
}

/** What a view shows when it has nothing to show. */
export class EmptyState {
  readonly el: HTMLElement;
  /** For a view that was opened from the keyboard to focus. */
  readonly actionButton: HTMLButtonElement | undefined;
  readonly #options: EmptyStateOptions;
  readonly #message = element('p', { class: 'workbench-empty-message' });
  readonly #detail = element('p', { class: 'workbench-empty-detail' });
  #isDisposed = false;

  constructor(options: EmptyStateOptions) {
    const { action, detailKey } = options;
    this.#options = options;
    this.actionButton = action
      ? element('button', {
          type: 'button',
          class: 'v-btn v-primary workbench-empty-action',
          onclick: () => this.#run(action),
        })
      : undefined;
    const detail = detailKey ? this.#detail : undefined;
    this.el = element('div', { class: 'workbench-empty' }, this.#message, this.actionButton, detail);
    this.refreshLabels();
    this.refresh();
  }

  refresh(): void {
    if (this.actionButton) this.actionButton.disabled = this.#options.action?.enabled?.() === false;
  }

  refreshLabels(): void {
    const { messageKey, detailKey, action } = this.#options;
    this.#message.textContent = t(messageKey);
    if (detailKey) this.#detail.textContent = t(detailKey);
    if (action && this.actionButton) this.actionButton.textContent = t(action.labelKey);
  }

  dispose(): void {
    this.#isDisposed = true;
    this.el.remove();
  }

  #run(action: EmptyStateAction): void {
    if (!this.#isDisposed && action.enabled?.() !== false) action.run();
  }
}
