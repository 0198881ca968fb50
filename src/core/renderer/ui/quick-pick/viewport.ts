/*
 * Keeps a long list cheap by mounting only a window of its rows, each placed by its own `top`
 * inside a content element as tall as the whole list. `update` flattens items and group captions
 * into one array of rows with estimated heights, `reindex` sums these into offsets, and `render`
 * mounts and unmounts rows by the scroll offset. A measured height that differs from the stored
 * one leads to `schedule`, whose frame runs `reindex` and `render` again. Two numberings are in
 * use: item indexes for the ports and `highlight`, row positions for heights, offsets and mounted
 * rows; `#itemRows` leads from the first to the second.
 */
import { element } from '../kit/element.ts';
import type { QuickPickItem, ScoredRow } from './contract.ts';
import { ESTIMATED_HEIGHT, OVERSCAN_ROWS } from './limits.ts';

export interface QuickPickViewportPorts<Item extends QuickPickItem> {
  /** Makes the element of an item's row. */
  create(row: ScoredRow<Item>): HTMLElement;
  /** The pointer moved over an item, or clicked it. */
  highlight(index: number): void;
  accept(index: number): void;
  readonly selectedClass?: string;
  readonly emptyClass?: string;
}

interface ItemRow<Item extends QuickPickItem> {
  readonly scored: ScoredRow<Item>;
  /**
   * Counts items only, without captions, so it differs from the row's position as soon as a
   * caption stands above it.
   */
  readonly index: number;
}

type Row<Item extends QuickPickItem> = { readonly group: string } | ItemRow<Item>;

/**
 * A list of items under the captions of their groups, of which only the rows near the visible area are in the page.
 * Heights are estimates until a row has been measured.
 */
export class QuickPickViewport<Item extends QuickPickItem> {
  readonly #list: HTMLElement;
  readonly #ports: QuickPickViewportPorts<Item>;
  readonly #content = element('div', { class: 'quick-pick-virtual-content', role: 'presentation' });
  readonly #listeners = new AbortController();
  readonly #observer: ResizeObserver;
  readonly #mounted = new Map<number, HTMLElement>();
  /**
   * Leads the resize observer from an element back to its row. The list is observed as well but
   * has no entry here, so its own resizing measures nothing and only schedules a frame.
   */
  readonly #positions = new WeakMap<Element, number>();
  #rows: readonly Row<Item>[] = [];
  /** The row of each item. */
  #itemRows: readonly number[] = [];
  #heights: number[] = [];
  /** Where each row begins, and at last where the list ends. */
  #offsets: readonly number[] = [0];
  #selected = -1;
  #frame: number | undefined;

  constructor(list: HTMLElement, ports: QuickPickViewportPorts<Item>) {
    this.#list = list;
    this.#ports = ports;
    list.replaceChildren(this.#content);
    list.addEventListener('scroll', () => this.render(), { passive: true, signal: this.#listeners.signal });
    this.#observer = new ResizeObserver((entries) => {
      for (const { target } of entries) {
        const position = this.#positions.get(target);
        if (position !== undefined) this.#measure(position);
      }
      // Moving rows here would change the sizes that are being reported.
      this.schedule();
    });
    this.#observer.observe(list);
  }

  /** Shows other rows, from the top; the text if there are none. */
  update(scoredRows: readonly ScoredRow<Item>[], emptyText: string): void {
    if (this.#listeners.signal.aborted) return;
    // Has to come before the rows are replaced: the keys of `#mounted` are positions in the old
    // array, and `render` would take them for rows that are already in the page.
    this.#unmountAll();
    const { rows, itemRows } = withGroups(scoredRows);
    this.#rows = rows;
    this.#itemRows = itemRows;
    this.#heights = rows.map(estimatedHeight);
    this.#selected = -1;
    this.#list.scrollTop = 0;
    this.reindex();
    const { emptyClass = 'quick-pick-empty' } = this.#ports;
    this.#content.replaceChildren(
      ...(rows.length === 0
        ? [element('div', { class: emptyClass, role: 'option', 'aria-disabled': true }, emptyText)]
        : []),
    );
    // Returns at once when there are no rows, so the text for the empty list stays.
    this.render();
  }

  /** Marks an item and brings it into sight; -1 marks none. */
  highlight(index: number): void {
    // Stored before scrolling and rendering, because `#wantedRows` adds the selected row and
    // `#createItem` marks it while making it. The loop at the end is for rows that were mounted
    // before.
    this.#selected = index;
    const position = this.#itemRows[index];
    if (position !== undefined) this.#scrollTo(position);
    this.render();
    for (const [mounted, row] of this.#mounted) this.#markSelected(row, mounted);
  }

  /** The element of an item while it is in the page. */
  elementOf(index: number): HTMLElement | undefined {
    return this.#mounted.get(this.#itemRows[index] ?? -1);
  }

  render(): void {
    if (this.#listeners.signal.aborted || this.#rows.length === 0) return;
    const wanted = this.#wantedRows();
    for (const [position, row] of this.#mounted) if (!wanted.has(position)) this.#unmount(position, row);
    let mountedAny = false;
    for (const position of wanted) {
      if (this.#mounted.has(position)) continue;
      this.#mount(position);
      mountedAny = true;
    }
    // Rows that stay were measured when they were mounted, and the observer reports their later
    // changes.
    if (!mountedAny) return;
    // Heights are read after all rows are in, so that the layout is not computed anew for each of
    // them.
    const changed = [...this.#mounted.keys()].filter((position) => this.#measure(position));
    if (changed.length > 0) this.schedule();
  }

  /** Computes where every row begins, and moves those in the page. */
  reindex(): void {
    let end = 0;
    // Heights of 24, 40 and 40 give the offsets 0, 24, 64 and 104: one entry more than there are
    // rows, so that `#offsets[position + 1]` is also the end of the last row.
    this.#offsets = [0, ...this.#heights.map((height) => (end += height))];
    this.#content.style.height = this.#rows.length === 0 ? '' : `${end}px`;
    for (const [position, row] of this.#mounted) row.style.top = `${this.#offsets[position]}px`;
  }

  /** The row that stands at an offset of the content. */
  indexAt(offset: number): number {
    // Binary search for the first row that ends beyond the offset. With the offsets 0, 24, 64 and
    // 104, an offset of 24 finds row 1, since row 0 ends exactly there. An offset past the end
    // finds the last row, and an empty list answers 0.
    let first = 0;
    let last = this.#rows.length - 1;
    while (first < last) {
      const middle = (first + last) >> 1;
      if ((this.#offsets[middle + 1] ?? 0) > offset) last = middle;
      else first = middle + 1;
    }
    return first;
  }

  schedule(): void {
    if (this.#listeners.signal.aborted) return;
    // However many calls come before the frame, it is requested once. The field is cleared first
    // inside it, so that `render` can ask for a further frame when newly mounted rows differ from
    // their estimates.
    this.#frame ??= requestAnimationFrame(() => {
      this.#frame = undefined;
      this.reindex();
      this.render();
    });
  }

  dispose(): void {
    // The aborted signal is also the mark of disposal that `update`, `render` and `schedule`
    // check, so late calls do nothing.
    this.#listeners.abort();
    if (this.#frame !== undefined) cancelAnimationFrame(this.#frame);
    this.#observer.disconnect();
    this.#mounted.clear();
    this.#rows = [];
    this.#content.remove();
  }

  #wantedRows(): ReadonlySet<number> {
    // A list without a height yet is taken to have the estimated one, so that rows are mounted all
    // the same.
    const height = this.#list.clientHeight || ESTIMATED_HEIGHT.list;
    const top = Math.max(0, this.#list.scrollTop - this.#content.offsetTop);
    const first = Math.max(0, this.indexAt(top) - OVERSCAN_ROWS);
    const last = Math.min(this.#rows.length - 1, this.indexAt(top + height) + OVERSCAN_ROWS);
    const wanted = new Set<number>();
    for (let position = first; position <= last; position += 1) wanted.add(position);
    const selected = this.#itemRows[this.#selected];
    // The selected row stays mounted however far it is scrolled away, so `elementOf` still finds
    // it.
    if (selected !== undefined) wanted.add(selected);
    return wanted;
  }

  #mount(position: number): void {
    const row = this.#rows[position];
    if (!row) return;
    const mounted =
      'group' in row
        ? element('div', { class: 'quick-pick-group', role: 'presentation' }, row.group)
        : this.#createItem(row, position);
    mounted.classList.add('quick-pick-virtual-row');
    mounted.style.top = `${this.#offsets[position]}px`;
    this.#mounted.set(position, mounted);
    this.#positions.set(mounted, position);
    // Rows are appended in the order of mounting, which after scrolling up is not that of their
    // positions; only `top` puts them in place.
    this.#content.append(mounted);
    this.#observer.observe(mounted);
  }

  #createItem({ scored, index }: ItemRow<Item>, position: number): HTMLElement {
    const made = this.#ports.create(scored);
    made.id = `${this.#list.id}-${index}`;
    made.setAttribute('role', 'option');
    // The captured index stays right for the life of the element, because `update` unmounts all
    // rows before items get other indexes.
    made.addEventListener('mousemove', () => this.#ports.highlight(index));
    made.addEventListener('click', () => this.#ports.accept(index));
    this.#markSelected(made, position);
    return made;
  }

  #markSelected(row: HTMLElement, position: number): void {
    if (row.getAttribute('role') !== 'option') return;
    // Without a selection the left side is undefined, which equals no position, so every item is
    // unmarked.
    const isSelected = this.#itemRows[this.#selected] === position;
    row.classList.toggle(this.#ports.selectedClass ?? 'selected', isSelected);
    row.setAttribute('aria-selected', String(isSelected));
  }

  #scrollTo(position: number): void {
    // The space above the content is also kept free below it. With an inset of 4 and a list 200
    // high, a row from 300 to 340 gives a bottom of 348 and scrolls to 148; the row then ends at
    // 344 - 148 = 196, 4 short of the edge.
    const inset = this.#content.offsetTop;
    const top = this.#offsets[position] ?? 0;
    const bottom = (this.#offsets[position + 1] ?? top) + 2 * inset;
    const height = this.#list.clientHeight;
    if (top < this.#list.scrollTop) this.#list.scrollTop = top;
    else if (bottom > this.#list.scrollTop + height) this.#list.scrollTop = bottom - height;
  }

  #measure(position: number): boolean {
    const height = this.#mounted.get(position)?.offsetHeight ?? 0;
    // A height of 0 means that the row is not mounted or not laid out, as in a hidden list; the
    // last known height is kept then.
    if (height === 0 || height === this.#heights[position]) return false;
    this.#heights[position] = height;
    return true;
  }

  #unmount(position: number, row: HTMLElement): void {
    this.#observer.unobserve(row);
    this.#mounted.delete(position);
    row.remove();
  }

  #unmountAll(): void {
    for (const [position, row] of this.#mounted) this.#unmount(position, row);
  }
}

/** Puts the caption of a group before the first of its items in a row. */
function withGroups<Item extends QuickPickItem>(scoredRows: readonly ScoredRow<Item>[]) {
  const rows: Row<Item>[] = [];
  const itemRows: number[] = [];
  let lastGroup: string | undefined;
  for (const [index, scored] of scoredRows.entries()) {
    const { group } = scored.item;
    // A caption is added where the group changes, not once per group: items of A, A, B, A give the
    // rows A, item, item, B, item, A, item, and `itemRows` is 1, 2, 4, 6.
    if (group !== undefined && group !== lastGroup) {
      rows.push({ group });
      lastGroup = group;
    }
    itemRows.push(rows.length);
    rows.push({ scored, index });
  }
  return { rows, itemRows };
}

function estimatedHeight(row: Row<QuickPickItem>): number {
  if ('group' in row) return ESTIMATED_HEIGHT.group;
  return row.scored.item.detail ? ESTIMATED_HEIGHT.itemWithDetail : ESTIMATED_HEIGHT.item;
}
