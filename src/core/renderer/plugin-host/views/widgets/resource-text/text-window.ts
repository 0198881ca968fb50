/*
 * Keeps just the lines near the scroll position in the document, inside an empty extent that gives
 * the scrollbar its length. Each scroll first moves the drawn block, then reads in a loop until
 * the rows in sight lie inside it. Browsers limit an element's height, so the extent is capped,
 * and for longer texts the scroll position is scaled to a position in the text. All places are
 * computed from one fixed row height.
 */
import { element as createElement } from '../../../../ui/kit/element.ts';
import type { PluginResourceTextReader } from '../../../workers/runtime/resource-text.ts';
import { arrangeChildren, clamp } from '../drawings.ts';
import { MAX_SCROLL_HEIGHT_PX, RESOURCE_TEXT_OVERSCAN_ROWS as OVERSCAN } from '../limits.ts';
import { liesInside, type RowRange } from '../list/ranges.ts';

const ROW_HEIGHT = 20;

/** The lines of a long text that are in sight, read as the person scrolls. One read runs at a time. */
export class ResourceTextWindow {
  readonly #scroller: HTMLElement;
  readonly #reader: PluginResourceTextReader;
  readonly #kind: string;
  readonly #signal: AbortSignal;
  readonly #element = createElement('div');
  /** By line, from 0. A resource never changes, so neither does a row. */
  #rows = new Map<number, HTMLElement>();
  #drawn: RowRange | undefined;
  #isReading = false;

  constructor(scroller: HTMLElement, reader: PluginResourceTextReader, kind: string, signal: AbortSignal) {
    const extent = createElement('div', { class: 'plugin-resource-extent' }, this.#element);
    extent.style.height = `${Math.min(reader.lines * ROW_HEIGHT, MAX_SCROLL_HEIGHT_PX)}px`;
    // The number of digits in the highest line number, for the style sheet: 1200 lines give 4.
    extent.style.setProperty('--digits', String(String(reader.lines).length));
    scroller.replaceChildren(extent);
    this.#scroller = scroller;
    this.#reader = reader;
    this.#kind = kind;
    this.#signal = signal;
  }

  /** Reads until what is in sight is drawn. */
  async follow(): Promise<void> {
    this.#place();
    // The running loop looks at the scroll position again after its read, so this call can leave
    // the new place to it.
    if (this.#isReading) return;
    this.#isReading = true;
    try {
      let asked: number | undefined;
      for (let seen = this.#inSight(); seen.count > 0 && !liesInside(seen, this.#drawn); seen = this.#inSight()) {
        // The same first line twice means the last read started there and still didn't cover the
        // sight. Reading it again would loop for ever.
        const first = Math.max(0, seen.first - OVERSCAN);
        // More is in sight than one read brings.
        if (first === asked) return;
        asked = first;
        const lines = await this.#reader.read(first, seen.count + 2 * OVERSCAN);
        if (this.#signal.aborted) return;
        this.draw(first, lines);
      }
    } finally {
      this.#isReading = false;
    }
  }

  draw(first: number, lines: readonly string[]): void {
    // Rows that overlap with the last read keep their elements; those outside the new lines fall
    // out of the map and so out of the document.
    const rowOf = (text: string, index: number): HTMLElement =>
      this.#rows.get(index) ??
      createElement('div', { 'data-line': index + 1, class: rowClass(this.#kind, text) }, text);
    this.#rows = new Map(lines.map((text, offset) => [first + offset, rowOf(text, first + offset)]));
    this.#drawn = { first, count: lines.length };
    arrangeChildren(this.#element, [...this.#rows.values()]);
    this.#place();
  }

  /** Where the scroller would stand if an element could be as high as the text. */
  #textTop(): number {
    const { scrollTop, clientHeight } = this.#scroller;
    const height = this.#reader.lines * ROW_HEIGHT;
    if (height <= MAX_SCROLL_HEIGHT_PX) return scrollTop;
    // Maps the whole way of the scrollbar onto the whole way of the text. At the top both are 0;
    // at the lowest scrollTop, the capped height less clientHeight, the result is the full height
    // less clientHeight, so the last line can be reached.
    return Math.round((scrollTop * (height - clientHeight)) / (MAX_SCROLL_HEIGHT_PX - clientHeight));
  }

  #inSight(): RowRange {
    const { lines } = this.#reader;
    const first = clamp(Math.floor(this.#textTop() / ROW_HEIGHT), 0, lines - 1);
    // One row more than fits, because the top row may be cut: a height of 200 shows parts of up to
    // 11 rows. Near the end the count stops at the last line.
    return { first, count: Math.min(Math.ceil(this.#scroller.clientHeight / ROW_HEIGHT) + 1, lines - first) };
  }

  #place(): void {
    const top = (this.#drawn?.first ?? 0) * ROW_HEIGHT - this.#textTop() + this.#scroller.scrollTop;
    this.#element.style.transform = `translateY(${top}px)`;
  }
}

function rowClass(kind: string, text: string): string | undefined {
  // File headers are sorted out first, since they begin with the same signs as added and removed
  // lines.
  if (kind !== 'diff' || /^(?:\+\+\+|---) /.test(text)) return undefined;
  if (text.startsWith('@@')) return 'plugin-diff-hunk';
  if (text.startsWith('+')) return 'plugin-diff-added';
  return text.startsWith('-') ? 'plugin-diff-removed' : undefined;
}
