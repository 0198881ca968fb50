type Listener = (isActive: boolean) => void;

/**
 * Tells every terminal of the window whether a screen reader is active. The system is asked once for all of them, and
 * again whenever the window gets the keyboard: a reader is switched on elsewhere.
 */
export class ScreenReaderPresence {
  readonly #ask: () => Promise<boolean>;
  readonly #listeners = new Set<Listener>();
  readonly #look = (): void => void this.#publish();
  readonly #onChange: ((listener: Listener) => () => void) | undefined;
  #stopFollowing: (() => void) | undefined;
  #isActive = false;

  constructor(ask: () => Promise<boolean>, onChange?: (listener: Listener) => () => void) {
    this.#onChange = onChange;
    this.#ask = ask;
  }

  /** Tells the present state at once. Answers the end of it. */
  observe(listener: Listener): () => void {
    if (this.#listeners.size === 0) {
      window.addEventListener('focus', this.#look);
      this.#stopFollowing = this.#onChange?.((isActive) => this.#take(isActive));
      this.#look();
    }
    this.#listeners.add(listener);
    listener(this.#isActive);
    return () => {
      this.#listeners.delete(listener);
      if (this.#listeners.size > 0) return;
      window.removeEventListener('focus', this.#look);
      this.#stopFollowing?.();
    };
  }

  async #publish(): Promise<void> {
    this.#take(await this.#ask().catch(() => this.#isActive));
  }

  #take(isActive: boolean): void {
    if (isActive === this.#isActive) return;
    this.#isActive = isActive;
    for (const listener of this.#listeners) listener(isActive);
  }
}
