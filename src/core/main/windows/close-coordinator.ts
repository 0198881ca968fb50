import { CLOSE_ANSWER_TIMEOUT_MS } from './limits.ts';

/** What closing one window needs of the host. */
export interface WindowClosePorts {
  /** Sends the page the close request. */
  readonly askPage: () => void;
  /** Releases the window's terminals and services; failures are reported by the release itself. */
  readonly releaseResources: () => void;
  readonly quitApplication: () => void;
  readonly closeWindow: () => void;
  readonly hideWindow: () => void;
  readonly showWindow: () => void;
  /**
   * Asks the person whether to go on waiting for a page that does not react: true waits, false closes
   * without the page's answer, whose unsaved text since its last session save is then lost.
   */
  readonly askWhetherToWait: () => Promise<boolean>;
}

/**
 * Decides every close attempt of one window. The first is held back and the page asked; the window
 * closes once the page confirmed, its process is gone, or the person gave up waiting for it.
 */
export class WindowCloseCoordinator {
  readonly #ports: WindowClosePorts;
  readonly #answerTimeout: number;
  #allowed = false;
  #quitting = false;
  #pending = false;
  #handling = false;
  #deferred = false;
  #answerTimer: NodeJS.Timeout | undefined;

  constructor(ports: WindowClosePorts, answerTimeout = CLOSE_ANSWER_TIMEOUT_MS) {
    this.#ports = ports;
    this.#answerTimeout = answerTimeout;
  }

  reset(): void {
    this.#stopTimer();
    this.#allowed = this.#quitting = this.#pending = this.#handling = this.#deferred = false;
  }

  /** Answers whether the window may close now. */
  onCloseAttempt(): boolean {
    if (this.#allowed) {
      this.#stopTimer();
      return true;
    }
    if (this.#pending) return false;
    this.#pending = true;
    this.#startTimer();
    this.#ports.askPage();
    return false;
  }

  /** The page acknowledged the request and may now ask the person, for as long as that takes. */
  onHandling(): void {
    if (!this.#pending) return;
    this.#handling = true;
    this.#stopTimer();
  }

  /** The page has no more questions and tears down unseen. */
  onDeferred(): void {
    if (!this.#pending || this.#deferred) return;
    this.#handling = true;
    this.#deferred = true;
    this.#stopTimer();
    this.#ports.hideWindow();
  }

  onAnswered(): void {
    if (this.#pending) this.#finish();
  }

  /** Answers whether a pending close was cancelled. */
  onCancelled(): boolean {
    if (!this.#pending) return false;
    const hidden = this.#deferred;
    this.reset();
    if (hidden) this.#ports.showWindow();
    return true;
  }

  onRendererGone(): void {
    if (this.#pending) {
      this.#finish();
      return;
    }
    this.#stopTimer();
    this.#allowed = true;
  }

  /** A lost page was loaded anew: its close is asked again. */
  onRendererRestored(): void {
    if (!this.#pending) this.#allowed = false;
  }

  onQuitRequested(): void {
    this.#quitting = true;
  }

  onQuitAborted(): void {
    this.#quitting = false;
  }

  #finish(): void {
    this.#stopTimer();
    this.#allowed = true;
    this.#pending = this.#handling = this.#deferred = false;
    this.#ports.releaseResources();
    if (this.#quitting) this.#ports.quitApplication();
    else this.#ports.closeWindow();
  }

  #startTimer(): void {
    this.#answerTimer = setTimeout(() => void this.#onSilence(), this.#answerTimeout);
  }

  async #onSilence(): Promise<void> {
    this.#answerTimer = undefined;
    const wait = await this.#ports.askWhetherToWait().catch(() => true);
    if (!this.#pending || this.#handling) return;
    if (wait) this.#startTimer();
    else this.#finish();
  }

  #stopTimer(): void {
    clearTimeout(this.#answerTimer);
    this.#answerTimer = undefined;
  }
}
