import { t } from '#contracts/shared/i18n/translation.ts';
import type { CancelTimer, Clock } from '#core/shared/lifecycle/clock.ts';
import { element } from '../kit/element.ts';
import { MAX_PENDING_ERRORS, READING_TIMES } from './limits.ts';

/** Something that can be done about what a notice tells. */
export interface NoticeAction {
  readonly label: string;
  run(): void;
}

interface Notice {
  readonly text: string;
  readonly isError: boolean;
  readonly action: NoticeAction | undefined;
  /** Of an error that was put aside. */
  takeBack?: () => void;
}

export interface NoticePorts {
  readonly clock: Clock;
  /** How long a notice that reports no error stays, in milliseconds. */
  duration(): number;
  /** Keeps an error that was on screen long enough to be read. Answers how to take it back. */
  putAside(text: string): () => void;
}

/**
 * Short messages in the status bar. An ordinary one goes away by itself or with the next. An error stays until the person
 * dismisses it, whoever told it takes it back, or the person has worked beside it for a while; it is put aside then. One
 * that offers to do something waits for an answer.
 */
export class StatusNotices {
  readonly #slot: HTMLElement;
  readonly #ports: NoticePorts;
  #errors: readonly Notice[] = [];
  #passing: Notice | undefined;
  #cancelTimer: CancelTimer | undefined;
  readonly #readings = new Map<Notice, CancelTimer>();

  constructor(slot: HTMLElement, ports: NoticePorts) {
    this.#slot = slot;
    this.#ports = ports;
    slot.setAttribute('aria-live', 'polite');
  }

  /** Answers how to take the message back, once it no longer holds. */
  notify(text: string, isError = false, action?: NoticeAction): () => void {
    this.#endPassing();
    const notice: Notice = { text, isError, action };
    if (isError) {
      this.#errors = [...this.#errors.filter((error) => error.text !== text), notice].slice(-MAX_PENDING_ERRORS);
      if (!action) this.#waitUntilRead(notice);
    } else {
      this.#passing = notice;
      this.#cancelTimer = this.#ports.clock.after(this.#ports.duration(), () => {
        this.#endPassing();
        this.#draw();
      });
    }
    this.#draw();
    return () => this.#withdraw(notice);
  }

  dispose(): void {
    for (const cancel of this.#readings.values()) cancel();
    this.#endPassing();
    this.#slot.replaceChildren();
  }

  #endPassing(): void {
    this.#cancelTimer?.();
    this.#cancelTimer = undefined;
    this.#passing = undefined;
  }

  #draw(): void {
    const notice = this.#passing ?? this.#errors.at(-1);
    this.#slot.replaceChildren(...(notice ? [this.#noticeButton(notice), ...this.#actionButton(notice)] : []));
  }

  /** Nobody reads in a window that is not in use. */
  #waitUntilRead(notice: Notice): void {
    const read = (): void => {
      this.#readings.delete(notice);
      if (!this.#errors.includes(notice)) return;
      if (!document.hasFocus()) return this.#waitUntilRead(notice);
      notice.takeBack = this.#ports.putAside(notice.text);
      this.#dismiss(notice);
    };
    this.#readings.set(notice, this.#ports.clock.after(READING_TIMES * this.#ports.duration(), read));
  }

  #withdraw(notice: Notice): void {
    notice.takeBack?.();
    if (notice === this.#passing || this.#errors.includes(notice)) this.#dismiss(notice);
  }

  #dismiss(notice: Notice): void {
    if (notice.isError) this.#errors = this.#errors.filter((error) => error !== notice);
    else this.#endPassing();
    this.#draw();
  }

  #actionButton(notice: Notice): readonly HTMLButtonElement[] {
    const { action } = notice;
    if (!action) return [];
    const run = (): void => {
      this.#dismiss(notice);
      action.run();
    };
    return [element('button', { type: 'button', class: 'status-item', onclick: run }, action.label)];
  }

  #noticeButton(notice: Notice): HTMLButtonElement {
    const { text, isError } = notice;
    const others = isError ? this.#errors.length - 1 : 0;
    return element(
      'button',
      {
        type: 'button',
        class: isError ? 'status-item status-notice status-error' : 'status-item status-notice',
        title: `${text}\n${t('statusbar.dismiss')}`,
        onclick: () => this.#dismiss(notice),
      },
      isError && element('span', { class: 'problems-severity-error', 'aria-hidden': true }, '●'),
      element('span', { class: 'status-notice-text' }, text),
      others > 0 && element('span', { class: 'v-count' }, `+${others}`),
    );
  }
}
