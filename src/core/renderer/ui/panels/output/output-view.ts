/*
 * Draws one channel of the store as a long list of which a small part is mounted: the content
 * element gets the height of all kept lines, and each row is placed in it by its number. Store
 * changes, scrolling and resizing all lead to one scheduled frame, which reads the scroll position
 * first and then draws. The reading place is held as a line number, not in pixels, so it survives
 * the dropping of older lines. Nothing is scheduled while the view is hidden, so whoever shows it
 * again must call `refresh`.
 */
import { t } from '#contracts/shared/i18n/translation.ts';
import { element } from '../../kit/element.ts';
import { kitButton, setKitButtonContent } from '../../kit/kit-button.ts';
import { reconcileChildren } from '../../kit/reconcile-children.ts';
import type { WorkbenchView } from '../contract.ts';
import { isOnScreen } from '../on-screen.ts';
import { FOLLOW_DISTANCE_PX, LINE_HEIGHT_PX, OVERSCAN_LINES } from './limits.ts';
import { selectedLines, selectedText } from './line-selection.ts';
import type { OutputLines } from './output-lines.ts';
import type { OutputListener, OutputStore } from './output-store.ts';

/** The output of one channel at a time. Only the lines near the visible area are in the page. */
export class OutputView implements WorkbenchView {
  readonly el: HTMLElement;
  readonly #store: OutputStore;
  readonly #select: HTMLSelectElement;
  readonly #clear: HTMLButtonElement;
  readonly #notice = element('span', { class: 'output-backlog-notice hidden', role: 'status' });
  readonly #empty = element('div', { class: 'output-empty' });
  readonly #content = element('div', { class: 'output-content' });
  readonly #body: HTMLElement;
  readonly #unsubscribe: () => void;
  readonly #observer: ResizeObserver;
  /**
   * Rows by line number, reused from one drawing to the next. The numbers hold for one
   * `OutputLines` object, so another object empties the map.
   */
  readonly #mounted = new Map<number, HTMLElement>();
  #channel = '';
  /** The lines that were drawn last, and the oldest of them at that time. */
  #lines: OutputLines | undefined;
  #drawnFirst = 0;
  #frame: number | undefined;
  #hasScrolled = false;
  #isFollowing = true;
  /** The line at the top edge, by number and with a fraction for the part above the edge. */
  #top = 0;
  /** Known here, since asking the page for them after a change makes it compute its layout at once. */
  #scrollTop = 0;
  #height = 0;
  #areChannelsStale = true;

  constructor(store: OutputStore) {
    this.#store = store;
    this.#select = element('select', {
      class: 'v-select v-auto output-select',
      onchange: () => this.#showChannel(this.#select.value),
    });
    this.#clear = kitButton({
      label: t('output.clear'),
      icon: 'clear',
      className: 'output-clear',
      onClick: () => store.clear(this.#channel),
    });
    this.#body = element(
      'div',
      {
        class: 'output-body',
        tabindex: 0,
        role: 'log',
        'aria-live': 'off',
        // Just a mark: the position is read once in the frame, however many scroll events come
        // before it.
        onscroll: () => {
          this.#hasScrolled = true;
          this.#schedule();
        },
        onkeydown: (event) => this.#onKey(event),
        oncopy: (event) => this.#copy(event),
      },
      this.#content,
    );
    const toolbar = element('div', { class: 'output-toolbar' }, this.#select, this.#clear, this.#notice);
    this.el = element('div', { class: 'output-view' }, toolbar, this.#body, this.#empty);
    // The constructor draws with height 0; the first report after the element is laid out brings
    // the real height and another drawing.
    this.#observer = new ResizeObserver(([report]) => {
      this.#height = report?.contentRect.height ?? 0;
      this.#schedule();
    });
    this.#observer.observe(this.#body);
    this.#unsubscribe = store.onChange((change) => this.#onStoreChange(change));
    this.refreshLabels();
    this.refresh();
  }

  refresh(): void {
    if (this.#areChannelsStale) this.#drawChannels();
    this.#draw();
  }

  refreshLabels(): void {
    setKitButtonContent(this.#clear, { label: t('output.clear'), icon: 'clear' });
    this.#select.setAttribute('aria-label', t('output.channel'));
    this.#notice.textContent = t('output.backlogTrimmed');
    this.#empty.textContent = t('output.empty');
  }

  focus(): void {
    this.#body.focus();
  }

  dispose(): void {
    this.#unsubscribe();
    this.#observer.disconnect();
    if (this.#frame !== undefined) cancelAnimationFrame(this.#frame);
    this.el.remove();
  }

  /**
   * A changed list is just marked, so many openings before a frame rebuild the options once, and
   * the mark outlasts the time the view is hidden.
   */
  #onStoreChange(change: Parameters<OutputListener>[0]): void {
    if (change === 'channels') this.#areChannelsStale = true;
    else if (change.linesOf !== this.#channel) return;
    this.#schedule();
  }

  #drawChannels(): void {
    this.#areChannelsStale = false;
    const channels = this.#store.list();
    this.#select.replaceChildren(...channels.map(({ id, label }) => element('option', { value: id }, label)));
    const isListed = channels.some(({ id }) => id === this.#channel);
    // A channel that was closed while shown gives way to the first one listed.
    if (!isListed) this.#channel = channels[0]?.id ?? '';
    // Must follow the new options: a select takes a value when one of its options has it.
    this.#select.value = this.#channel;
    for (const el of [this.#select, this.#clear]) el.classList.toggle('hidden', channels.length === 0);
    this.#empty.classList.toggle('hidden', channels.length > 0);
  }

  #showChannel(id: string): void {
    this.#channel = id;
    this.#draw();
  }

  /** One drawing a frame, however many lines come, and none while the view is put away. */
  #schedule(): void {
    if (this.#frame !== undefined || !isOnScreen(this.el)) return;
    this.#frame = requestAnimationFrame(() => {
      this.#frame = undefined;
      // Before the drawing, because the position counts from `#drawnFirst`, which `#draw` moves on
      // when lines were dropped.
      if (this.#hasScrolled) this.#readScroll();
      this.refresh();
    });
  }

  /** Where the person scrolled to, in the lines as they were drawn. */
  #readScroll(): void {
    const { scrollTop, scrollHeight } = this.#body;
    this.#hasScrolled = false;
    this.#scrollTop = scrollTop;
    this.#top = this.#drawnFirst + scrollTop / LINE_HEIGHT_PX;
    this.#isFollowing = scrollTop + this.#height >= scrollHeight - FOLLOW_DISTANCE_PX;
  }

  #draw(): void {
    const lines = this.#store.buffer(this.#channel);
    // Clearing a channel and choosing another both give a different object, whose numbers start at
    // 0 again: old rows would show wrong text under the same numbers.
    if (lines !== this.#lines) {
      this.#lines = lines;
      this.#isFollowing = true;
      this.#mounted.clear();
    }
    const { first, end } = lines;
    const visible = this.#height / LINE_HEIGHT_PX;
    this.#drawnFirst = first;
    this.#top = Math.max(first, this.#isFollowing ? end - visible : Math.min(this.#top, end - visible));
    this.#notice.classList.toggle('hidden', !this.#store.historyCut(this.#channel));
    // Set before scrolling, since the browser limits scrollTop to the height that the content has
    // by then.
    this.#content.style.height = `${lines.length * LINE_HEIGHT_PX}px`;
    this.#content.style.width = `${lines.longest}ch`;
    this.#scrollTo((this.#top - first) * LINE_HEIGHT_PX);

    // Rows that hold an end of the selection stay mounted however far away, or the selection would
    // lose its place. Numbers already dropped are left out.
    const wanted = new Set(selectedLines(this.#body).filter((number) => number >= first && number < end));
    // A top of 3000.28 with room for 10 mounts 2980 up to, but not including, 3031.
    const from = Math.max(first, Math.floor(this.#top) - OVERSCAN_LINES);
    const to = Math.min(end, Math.ceil(this.#top + visible) + OVERSCAN_LINES);
    for (let number = from; number < to; number += 1) wanted.add(number);
    for (const number of this.#mounted.keys()) if (!wanted.has(number)) this.#mounted.delete(number);
    // Selected lines entered the set first; the page needs the rows in line order, as a selection
    // runs in document order.
    const rows = [...wanted]
      .toSorted((one, other) => one - other)
      .map((number) => {
        const row = this.#mounted.get(number) ?? outputLineElement(number, lines);
        row.style.top = `${(number - first) * LINE_HEIGHT_PX}px`;
        this.#mounted.set(number, row);
        return row;
      });
    reconcileChildren(this.#content, rows);
  }

  /** A person's own scrolling goes on undisturbed while nothing moved. */
  #scrollTo(scrollTop: number): void {
    if (Math.abs(scrollTop - this.#scrollTop) < 1) return;
    this.#scrollTop = scrollTop;
    this.#body.scrollTop = scrollTop;
  }

  #copy(event: ClipboardEvent): void {
    const text = selectedText(this.#body, this.#store.buffer(this.#channel));
    if (text === undefined) return;
    // The browser takes the data set here when its own copying is cancelled; without a selection
    // in the view that copying goes on.
    event.preventDefault();
    event.clipboardData?.setData('text/plain', text);
  }

  /**
   * Selects the whole channel though few rows are mounted: the first and last line are enough, as
   * `selectedText` takes those between from the store.
   */
  #onKey(event: KeyboardEvent): void {
    const isSelectAll = event.code === 'KeyA' && (event.ctrlKey || event.metaKey) && !event.shiftKey && !event.altKey;
    if (!isSelectAll) return;
    event.preventDefault();
    const { first, end } = this.#store.buffer(this.#channel);
    if (end === first) return;
    // With a single line both ends are one row: the second lookup finds what the first mounted.
    const ends = [first, end - 1].map((number) => this.#mounted.get(number) ?? this.#mountApart(number));
    const [start, last] = ends as [HTMLElement, HTMLElement];
    // This end offset counts child nodes, not characters; `placeOf` reads one above 0 in an
    // element as the end of the line.
    document.getSelection()?.setBaseAndExtent(start, 0, last, last.childNodes.length);
  }

  /** Puts a line out of sight into the page, where the selection then keeps it. */
  #mountApart(number: number): HTMLElement {
    const lines = this.#store.buffer(this.#channel);
    const row = outputLineElement(number, lines);
    row.style.top = `${(number - lines.first) * LINE_HEIGHT_PX}px`;
    this.#mounted.set(number, row);
    // The caller asks for the first or the last line, so one end of the content is the right place
    // for either.
    if (number === lines.first) this.#content.prepend(row);
    else this.#content.append(row);
    return row;
  }
}

/**
 * `data-line` leads a selection back to its line. Rows can be reused unchanged, because a line
 * keeps its text and error mark once pushed.
 */
function outputLineElement(number: number, lines: OutputLines): HTMLElement {
  const classes = lines.isError(number) ? 'output-line output-error' : 'output-line';
  return element('div', { class: classes, 'data-line': number }, lines.textAt(number));
}
