/** Lets a preview and its source scroll together: the one that a person moves leads. */
export class ScrollLink {
  isOn: boolean;

  readonly #scroller: HTMLElement;
  readonly #scrollSource: (ratio: number) => void;
  /** The person's last gesture was made in the preview. */
  #leads = false;
  #ratio = 0;

  constructor(scroller: HTMLElement, isOn: boolean, scrollSource: (ratio: number) => void, signal: AbortSignal) {
    this.#scroller = scroller;
    this.isOn = isOn;
    this.#scrollSource = scrollSource;
    scroller.addEventListener('scroll', () => this.#lead(), { passive: true, signal });
    for (const gesture of ['wheel', 'pointerdown', 'keydown'] as const) {
      document.addEventListener(gesture, (event) => this.#note(event), { capture: true, passive: true, signal });
    }
  }

  /** Goes where the source stands, from 0 to 1. */
  follow(ratio = this.#ratio): void {
    this.#ratio = ratio;
    if (this.isOn && !this.#leads) this.#scroller.scrollTop = ratio * this.#range;
  }

  get #range(): number {
    return this.#scroller.scrollHeight - this.#scroller.clientHeight;
  }

  /** The browser also scrolls by itself when something above the view changes its height. */
  #lead(): void {
    if (this.isOn && this.#leads && this.#range > 0)
      this.#scrollSource(Math.min(1, this.#scroller.scrollTop / this.#range));
  }

  /** A scrollbar's thumb lies above the preview, not in it: the pointer's place tells. */
  #note(event: Event): void {
    if (event instanceof MouseEvent) {
      const { left, right, top, bottom } = this.#scroller.getBoundingClientRect();
      this.#leads = event.clientX >= left && event.clientX < right && event.clientY >= top && event.clientY < bottom;
    } else this.#leads = event.target instanceof Node && this.#scroller.contains(event.target);
  }
}
