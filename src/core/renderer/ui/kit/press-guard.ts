const RELEASES = ['pointerup', 'pointercancel', 'blur'] as const;

/**
 * Puts off the redrawing of a list while a button of the mouse is down on it. Otherwise the row under the pointer would
 * be another element at the release, and the click lost.
 */
export class PressGuard {
  readonly #signal: AbortSignal;
  #isPressed = false;
  #waiting: (() => void) | undefined;

  constructor(list: HTMLElement, signal: AbortSignal) {
    this.#signal = signal;
    list.addEventListener('pointerdown', () => (this.#isPressed = true), { capture: true, signal });
    // The click follows the release at once.
    const release = (): void => {
      if (this.#isPressed) setTimeout(() => this.#release());
    };
    for (const type of RELEASES) window.addEventListener(type, release, { capture: true, signal });
  }

  get isPressed(): boolean {
    return this.#isPressed;
  }

  /** Of those that were put off, only the last takes place. */
  redraw(draw: () => void): void {
    if (this.#isPressed) this.#waiting = draw;
    else draw();
  }

  #release(): void {
    const draw = this.#waiting;
    this.#isPressed = false;
    this.#waiting = undefined;
    if (!this.#signal.aborted) draw?.();
  }
}
