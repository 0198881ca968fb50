/** Slow enough to stay calm, and the pace that people know from other programs. */
const HALF_BLINK_MS = 530;

/** Ten seconds after the last key the cursor stays in sight: a window at rest draws nothing. */
const CHANGES_AT_REST = 20;

/**
 * Lets a text cursor blink by two changes a second. The animations of the editor and of the terminal would have the
 * browser draw the window sixty times a second for as long as it is open.
 */
export class CursorBlink {
  readonly #show: (isShown: boolean) => void;
  readonly #rested: () => void;
  #timer = 0;
  #changes = 0;

  /** `rested` is told when nothing happened for so long that the cursor stopped blinking by itself. */
  constructor(show: (isShown: boolean) => void, rested = (): void => {}) {
    this.#show = show;
    this.#rested = rested;
  }

  /** Begins anew with a cursor in sight, as after each key. */
  restart(): void {
    this.stop();
    this.#timer = window.setInterval(() => this.#change(), HALF_BLINK_MS);
  }

  /** The cursor stays in sight. */
  stop(): void {
    window.clearInterval(this.#timer);
    if (this.#changes % 2 === 1) this.#show(true);
    this.#changes = 0;
  }

  #change(): void {
    this.#changes += 1;
    this.#show(this.#changes % 2 === 0);
    if (this.#changes < CHANGES_AT_REST) return;
    this.stop();
    this.#rested();
  }
}
