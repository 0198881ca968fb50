import { element } from '../../../ui/kit/element.ts';

/** View height of a pane that is not laid out yet. */
const HIDDEN_VIEW_HEIGHT = 400;
/** 20 px lines at 13 px type, as in the editor. */
const LINE_HEIGHT = 20 / 13;

/** A scrolled list of rows of one height, of which only those in view stand in the document. */
export class RowWindow {
  readonly scroller: HTMLElement;

  readonly #renderRow: (index: number) => HTMLElement;
  readonly #overscan: number;
  readonly #container = element('div', { class: 'diff-rows' });
  readonly #spacer = element('div', { class: 'diff-spacer' }, this.#container);
  readonly #rendered = new Map<number, HTMLElement>();
  #count = 0;
  #rowHeight: number;
  #from = -1;
  #to = -1;
  /** The rows that the person went to. */
  #current = { from: 0, to: 0 };
  /** How far the longest text seen so far reaches beyond its column. */
  #overflow = 0;

  constructor(renderRow: (index: number) => HTMLElement, overscan: number, fontFamily: string, fontSize: number) {
    this.#renderRow = renderRow;
    this.#overscan = overscan;
    this.#rowHeight = rowHeightFor(fontSize);
    this.scroller = element('div', { class: 'diff-scroller', tabindex: 0 }, this.#spacer);
    this.scroller.addEventListener('scroll', () => this.render(), { passive: true });
    this.#setFont(fontFamily, fontSize);
  }

  /** Starts over with another list; the scroll position stays where it can. */
  reset(count: number): void {
    // Asked after the list changed, the browser would lay it out once more for the answer.
    const { scrollTop, clientHeight } = this.scroller;
    this.#count = count;
    this.#current = { from: 0, to: 0 };
    this.#overflow = 0;
    this.#spacer.style.width = '100%';
    this.#spacer.style.height = `${count * this.#rowHeight}px`;
    this.#forget();
    const furthest = Math.max(0, count * this.#rowHeight - clientHeight);
    this.#draw({ scrollTop: Math.min(scrollTop, furthest), scrollLeft: 0, clientHeight });
  }

  render(): void {
    this.#draw(this.scroller);
  }

  #draw({ scrollTop, scrollLeft, clientHeight }: Pick<HTMLElement, 'scrollTop' | 'scrollLeft' | 'clientHeight'>): void {
    this.#place('--diff-scroll-left', `${scrollLeft}px`);
    const bottom = scrollTop + (clientHeight || HIDDEN_VIEW_HEIGHT);
    const from = Math.max(0, Math.floor(scrollTop / this.#rowHeight) - this.#overscan);
    const to = Math.min(this.#count, Math.ceil(bottom / this.#rowHeight) + this.#overscan);
    if (from === this.#from && to === this.#to) return;
    this.#from = from;
    this.#to = to;
    this.#container.style.transform = `translateY(${from * this.#rowHeight}px)`;
    for (const [index, row] of this.#rendered) {
      if (index >= from && index < to) continue;
      row.remove();
      this.#rendered.delete(index);
    }
    for (let index = from; index < to; index++) {
      const row = this.#rendered.get(index) ?? this.#newRow(index);
      const place = this.#container.children[index - from] ?? null;
      if (place !== row) this.#container.insertBefore(row, place);
    }
    this.#widen(scrollLeft);
  }

  /** Scrolls to some rows, the first at a third of the view's height, and marks them as the current ones. */
  reveal(from: number, to: number): void {
    const third = (this.scroller.clientHeight || HIDDEN_VIEW_HEIGHT) / 3;
    this.scroller.scrollTop = Math.max(0, from * this.#rowHeight - third);
    this.#current = { from, to };
    this.render();
    for (const [index, row] of this.#rendered) row.classList.toggle('current', this.#isCurrent(index));
  }

  isBelowSight(index: number): boolean {
    const { scrollTop, clientHeight } = this.scroller;
    return (index + 1) * this.#rowHeight > scrollTop + clientHeight;
  }

  /** Changes the type and keeps the first visible row in its place. */
  applyFont(fontFamily: string, fontSize: number): void {
    const firstRow = this.scroller.scrollTop / this.#rowHeight;
    const before = this.#rowHeight;
    this.#rowHeight = rowHeightFor(fontSize);
    this.#setFont(fontFamily, fontSize);
    if (this.#rowHeight === before) return;
    this.#spacer.style.height = `${this.#count * this.#rowHeight}px`;
    this.scroller.scrollTop = firstRow * this.#rowHeight;
    this.#from = -1;
    this.render();
  }

  dispose(): void {
    this.#count = 0;
    this.#forget();
  }

  #newRow(index: number): HTMLElement {
    const row = this.#renderRow(index);
    row.classList.toggle('current', this.#isCurrent(index));
    this.#rendered.set(index, row);
    return row;
  }

  #isCurrent(index: number): boolean {
    return index >= this.#current.from && index < this.#current.to;
  }

  /** Columns keep their place while their texts move sideways, as far as the longest one needs. */
  #widen(scrollLeft: number): void {
    const before = this.#overflow;
    for (const text of this.#container.querySelectorAll('.diff-text')) {
      const beyond = text.scrollWidth - text.clientWidth;
      if (beyond > 0) this.#overflow = Math.max(this.#overflow, beyond + scrollLeft);
    }
    if (this.#overflow !== before) this.#spacer.style.width = `calc(100% + ${this.#overflow}px)`;
  }

  /** Even the same value would have the styles of all rows computed anew. */
  #place(property: string, value: string): void {
    const { style } = this.#container;
    if (style.getPropertyValue(property) !== value) style.setProperty(property, value);
  }

  #setFont(fontFamily: string, fontSize: number): void {
    this.#container.style.fontFamily = fontFamily;
    this.#container.style.fontSize = `${fontSize}px`;
    this.#container.style.setProperty('--diff-row-height', `${this.#rowHeight}px`);
  }

  #forget(): void {
    this.#from = -1;
    this.#to = -1;
    this.#rendered.clear();
    this.#container.replaceChildren();
  }
}

function rowHeightFor(fontSize: number): number {
  return Math.round(fontSize * LINE_HEIGHT);
}
