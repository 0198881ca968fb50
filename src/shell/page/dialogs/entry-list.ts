/*
 * Shows a folder's entries as a list box that keeps only the rows in sight in the document. All
 * rows have the same height, so scroll position and index follow from each other by plain
 * arithmetic. Clicks, keys and typed letters go through one selecting step, which scrolls the
 * entry into view, redraws and reports it. Scrolling, resizing and new entries redraw as well.
 */
import { File, Folder } from 'lucide-static';
import type { FolderEntry } from '../../services/dialogs/dialog-data.ts';
import { make, makeIcon } from '../elements.ts';

const ROW_HEIGHT = 24;
/** Letters typed with shorter pauses than this belong to one name. */
const TYPING_PAUSE_MS = 800;

export interface EntryListEvents {
  selected(entry: FolderEntry): void;
  /** Enter or a double click. */
  activated(entry: FolderEntry): void;
}

/** The entries of a folder, drawn only where they are in sight, since a folder may hold thousands. */
export class EntryList {
  readonly element: HTMLElement;
  readonly #events: EntryListEvents;
  readonly #emptyText: string;
  readonly #sizes = new Intl.NumberFormat(document.documentElement.lang, { maximumFractionDigits: 1 });
  readonly #times = new Intl.DateTimeFormat(document.documentElement.lang, { dateStyle: 'medium', timeStyle: 'short' });
  #entries: readonly FolderEntry[] = [];
  /**
   * An index into the entries, or -1 when nothing is selected.
   */
  #selected = -1;
  #typed = { text: '', at: 0 };

  constructor(label: string, emptyText: string, events: EntryListEvents) {
    this.#events = events;
    this.#emptyText = emptyText;
    this.element = make('div', { className: 'dialog-scroller', role: 'listbox', tabIndex: 0, ariaLabel: label });
    this.element.addEventListener('scroll', () => this.#draw());
    this.element.addEventListener('keydown', (event) => this.#press(event));
    // A taller element has room for more rows, and resizing alone need not cause a scroll event.
    new ResizeObserver(() => this.#draw()).observe(this.element);
  }

  get selected(): FolderEntry | null {
    return this.#entries[this.#selected] ?? null;
  }

  /**
   * Starts afresh, because the old index and typed letters belong to the former entries. The lost
   * selection is not reported.
   */
  show(entries: readonly FolderEntry[]): void {
    this.#entries = entries;
    this.#selected = -1;
    this.#typed = { text: '', at: 0 };
    this.element.scrollTop = 0;
    this.#draw();
  }

  #select(index: number): void {
    const entry = this.#entries[index];
    if (!entry) return;
    this.#selected = index;
    // Scrolls just far enough. With a height of 240 and no scrolling, entry 10 spans 240 to 264,
    // so scrollTop becomes 24; an entry already in full view moves nothing.
    const top = index * ROW_HEIGHT;
    const { scrollTop, clientHeight } = this.element;
    if (top < scrollTop) this.element.scrollTop = top;
    else if (top + ROW_HEIGHT > scrollTop + clientHeight) this.element.scrollTop = top + ROW_HEIGHT - clientHeight;
    // Needed even when nothing scrolled, since the mark of the selected row is set while drawing.
    this.#draw();
    this.#events.selected(entry);
  }

  #press(event: KeyboardEvent): void {
    // Combinations are left to the page's own shortcuts. Shift is let through for capital letters.
    if (event.ctrlKey || event.metaKey || event.altKey) return;
    // One row less than fits, so that a row of the old view stays in sight: a height of 240 holds
    // 10 rows and moves by 9.
    const page = Math.max(1, Math.floor(this.element.clientHeight / ROW_HEIGHT) - 1);
    const last = this.#entries.length - 1;
    const target: Record<string, number> = {
      ArrowUp: this.#selected - 1,
      ArrowDown: this.#selected + 1,
      PageUp: this.#selected - page,
      PageDown: this.#selected + page,
      Home: 0,
      End: last,
    };
    const next = target[event.key];
    // Clamping makes the first ArrowUp or ArrowDown go to entry 0 when nothing is selected. In an
    // empty list the result is -1, which selects nothing.
    if (next !== undefined) this.#select(Math.min(Math.max(next, 0), last));
    else if (event.key === 'Enter' && this.selected) this.#events.activated(this.selected);
    else if (event.key.length === 1 && event.key !== ' ') this.#type(event);
    else return;
    // Otherwise the browser would also scroll the list for arrows and page keys.
    event.preventDefault();
  }

  /** Goes to the next entry whose name begins with the letters typed. */
  #type({ key, timeStamp }: KeyboardEvent): void {
    const goesOn = timeStamp - this.#typed.at < TYPING_PAUSE_MS;
    this.#typed = { text: (goesOn ? this.#typed.text : '') + key.toLocaleLowerCase(), at: timeStamp };
    // A new name starts after the selected entry, so the same letter pressed slowly walks through
    // all its matches. A continued one starts at the selected entry, so 'r' and then 'e' can stay
    // on 'readme'.
    const start = goesOn ? Math.max(this.#selected, 0) : this.#selected + 1;
    // Wraps around the end: with 5 entries and a start of 3, the order is 3, 4, 0, 1, 2.
    const order = [...this.#entries.keys()].map((index) => (index + start) % this.#entries.length);
    const found = order.find((index) => this.#entries[index]?.name.toLocaleLowerCase().startsWith(this.#typed.text));
    if (found !== undefined) this.#select(found);
  }

  #draw(): void {
    if (this.#entries.length === 0) {
      this.element.replaceChildren(
        make('p', { className: 'dialog-empty', role: 'option', ariaDisabled: 'true' }, this.#emptyText),
      );
      return;
    }
    // The extra row covers the case where the first and last rows are both cut. At scrollTop 60
    // and height 240, rows 2 to 12 are drawn, which reach from 48 to 312.
    const first = Math.floor(this.element.scrollTop / ROW_HEIGHT);
    const count = Math.ceil(this.element.clientHeight / ROW_HEIGHT) + 1;
    // An empty box as high as all the rows together gives the scroll bar its true range: 100
    // entries make 2400 pixels.
    const space = make('div', {});
    space.style.height = `${this.#entries.length * ROW_HEIGHT}px`;
    const rows = this.#entries.slice(first, first + count).map((entry, offset) => this.#row(entry, first + offset));
    this.element.replaceChildren(space, ...rows);
    // The focus stays on the list itself, so the selected row is made known by its id.
    this.element.setAttribute('aria-activedescendant', this.#selected >= 0 ? `entry-${this.#selected}` : '');
  }

  /**
   * The index is the place in the whole list, not among the drawn rows. Set size and position are
   * spelled out because the document holds only some of the rows.
   */
  #row(entry: FolderEntry, index: number): HTMLElement {
    const row = make(
      'div',
      {
        id: `entry-${index}`,
        className: 'dialog-row',
        role: 'option',
        ariaSelected: String(index === this.#selected),
        ariaSetSize: String(this.#entries.length),
        ariaPosInSet: String(index + 1),
        title: entry.name,
        onclick: () => this.#select(index),
        ondblclick: () => this.#events.activated(entry),
      },
      makeIcon(entry.isFolder ? Folder : File),
      make('span', { className: 'dialog-name' }, entry.name),
      make('span', { className: 'dialog-size' }, entry.isFolder ? '' : this.#sizeText(entry.size)),
      make('span', {}, entry.modified > 0 ? this.#times.format(entry.modified) : ''),
    );
    row.style.top = `${index * ROW_HEIGHT}px`;
    return row;
  }

  #sizeText(size: number): string {
    const units =
      document.documentElement.lang === 'ru' ? ['Б', 'КБ', 'МБ', 'ГБ', 'ТБ'] : ['B', 'KB', 'MB', 'GB', 'TB'];
    // Each unit is 2^10 of the one before: 1536 has a logarithm of about 10.6, so step 1 and 1.5
    // KB. The inner maximum keeps size 0 from a logarithm of minus infinity, and the outer minimum
    // stops at the largest unit.
    const step = Math.min(units.length - 1, Math.floor(Math.log2(Math.max(size, 1)) / 10));
    return `${this.#sizes.format(size / 2 ** (step * 10))} ${units[step]}`;
  }
}
