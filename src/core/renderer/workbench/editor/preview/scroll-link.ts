/** The text that a preview shows, in its editor. Its lines count from zero; a fraction is how much of one is out of view. */
export interface SourceView {
  readonly lines: number;
  readonly topLine: number;
  showLine(line: number): void;
}

/** Where headings stand in the source, and the same ones in the preview. */
export interface HeadingPlaces {
  readonly lines: ArrayLike<number>;
  readonly elements: ArrayLike<Element>;
}

/**
 * Lets a preview and its source scroll together: the one that a person moves leads. Both show the same place: headings are
 * fixed points, and the text between two of them is taken as evenly long.
 */
export class ScrollLink {
  isOn: boolean;

  readonly #scroller: HTMLElement;
  readonly #source: () => SourceView | undefined;
  readonly #headings: () => HeadingPlaces;
  /** The person's last gesture was made in the preview. */
  #leads = false;
  /** The source was scrolled to its end when it was followed last. */
  #atEnd = false;

  constructor(
    scroller: HTMLElement,
    isOn: boolean,
    source: () => SourceView | undefined,
    headings: () => HeadingPlaces,
    signal: AbortSignal,
  ) {
    this.#scroller = scroller;
    this.isOn = isOn;
    this.#source = source;
    this.#headings = headings;
    scroller.addEventListener('scroll', () => this.#lead(), { passive: true, signal });
    for (const gesture of ['wheel', 'pointerdown', 'keydown'] as const) {
      document.addEventListener(gesture, (event) => this.#note(event), { capture: true, passive: true, signal });
    }
  }

  /** Goes where the source stands; `atEnd` when that is scrolled to its end, which it is as before when absent. */
  follow(atEnd = this.#atEnd): void {
    this.#atEnd = atEnd;
    const source = this.#source();
    if (!this.isOn || this.#leads || !source) return;
    const { topLine } = source;
    const { count, lineAt, heightAt } = this.#marks(source);
    const next = firstAbove(topLine, count, lineAt);
    if (atEnd) this.#scroller.scrollTop = this.#range;
    else if (topLine <= 0) this.#scroller.scrollTop = 0;
    else
      this.#scroller.scrollTop = between(
        topLine,
        [lineAt(next - 1), lineAt(next)],
        [heightAt(next - 1), heightAt(next)],
      );
  }

  get #range(): number {
    return this.#scroller.scrollHeight - this.#scroller.clientHeight;
  }

  /** The browser also scrolls by itself when something above the view changes its height. */
  #lead(): void {
    const source = this.isOn && this.#leads && this.#range > 0 ? this.#source() : undefined;
    if (!source) return;
    const { scrollTop } = this.#scroller;
    const { count, lineAt, heightAt } = this.#marks(source);
    const next = firstAbove(scrollTop, count, heightAt);
    if (scrollTop >= this.#range - 1) source.showLine(source.lines);
    else source.showLine(between(scrollTop, [heightAt(next - 1), heightAt(next)], [lineAt(next - 1), lineAt(next)]));
  }

  /** The headings, with the beginning before and the end after them. */
  #marks(source: SourceView) {
    const { lines, elements } = this.#headings();
    const { scrollTop, scrollHeight } = this.#scroller;
    const start = this.#scroller.getBoundingClientRect().top - scrollTop;
    // Rules and embedded documents may have brought others.
    const count = elements.length > lines.length ? 0 : elements.length;
    return {
      count,
      lineAt: (index: number): number => (index < 0 ? 0 : index < count ? lines[index]! : source.lines),
      heightAt: (index: number): number =>
        index < 0 ? 0 : index < count ? elements[index]!.getBoundingClientRect().top - start : scrollHeight,
    };
  }

  /** A scrollbar's thumb lies above the preview, not in it: the pointer's place tells. */
  #note(event: Event): void {
    if (event instanceof MouseEvent) {
      const { left, right, top, bottom } = this.#scroller.getBoundingClientRect();
      this.#leads = event.clientX >= left && event.clientX < right && event.clientY >= top && event.clientY < bottom;
    } else this.#leads = event.target instanceof Node && this.#scroller.contains(event.target);
  }
}

/** The first of so many rising values that is above another. */
function firstAbove(value: number, count: number, at: (index: number) => number): number {
  let [low, high] = [0, count];
  while (low < high) {
    const middle = (low + high) >> 1;
    if (at(middle) > value) high = middle;
    else low = middle + 1;
  }
  return low;
}

/** Where a value is between two others, on another scale. */
function between(value: number, from: readonly [number, number], to: readonly [number, number]): number {
  const part = from[1] > from[0] ? (value - from[0]) / (from[1] - from[0]) : 0;
  return to[0] + Math.min(1, Math.max(0, part)) * (to[1] - to[0]);
}
