import { element } from '../../kit/element.ts';
import { reconcileChildren } from '../../kit/reconcile-children.ts';
import { TREE_OVERSCAN_ROWS, TREE_ROW_HEIGHT_PX } from '../limits.ts';
import { calculateTreeViewport } from './viewport.ts';

interface VirtualRow {
  readonly key: string;
}

export interface VirtualRowPainter<Row> {
  create(row: Row): HTMLElement;
  /** Called for a row that comes into reach, and for all in reach when anything but the scroll position changed. */
  update(element: HTMLElement, row: Row): void;
  /** Called when the rows in reach are in the page. */
  drawn?(): void;
  /** Whether `update` can turn the element of any row into that of another: that is cheaper than a new one. */
  readonly canReuse: boolean;
}

/** A list of rows of one height, of which only those near the visible area are in the page. */
export class TreeVirtual<Row extends VirtualRow> {
  readonly #container: HTMLElement;
  readonly #painter: VirtualRowPainter<Row>;
  readonly #topSpacer = makeVirtualSpacer('top');
  readonly #bottomSpacer = makeVirtualSpacer('bottom');
  #rows: readonly Row[] = [];
  #rendered = new Map<string, HTMLElement>();
  #start = -1;
  #end = -1;
  #isVisible = false;
  #tailPadding = 0;

  constructor(container: HTMLElement, painter: VirtualRowPainter<Row>) {
    this.#container = container;
    this.#painter = painter;
  }

  /** False while the container shows something else. */
  get isVisible(): boolean {
    return this.#isVisible;
  }

  get rows(): readonly Row[] {
    return this.#rows;
  }

  /** Shows these rows, in place of whatever the container shows. */
  show(rows: readonly Row[]): void {
    this.#rows = rows;
    this.#isVisible = true;
    this.renderVirtualWindow(true);
  }

  /** Draws the rows in reach; without `force` only when others came into reach. */
  renderVirtualWindow(force = false): void {
    if (!this.#isVisible) return;
    if (force) this.#tailPadding = Number.parseFloat(getComputedStyle(this.#container).paddingBottom);
    const { scrollTop, clientHeight } = this.#container;
    const viewport = calculateTreeViewport(
      this.#rows.length,
      scrollTop,
      clientHeight,
      TREE_ROW_HEIGHT_PX,
      TREE_OVERSCAN_ROWS,
      this.#tailPadding,
    );
    const { start, end } = viewport;
    if (!force && start === this.#start && end === this.#end) return;
    const rendered = this.#draw(this.#rows.slice(start, end), force);
    this.#topSpacer.style.height = `${viewport.topSpacerPx}px`;
    this.#bottomSpacer.style.height = `${viewport.bottomSpacerPx}px`;
    reconcileChildren(this.#container, [this.#topSpacer, ...rendered.values(), this.#bottomSpacer]);
    this.#rendered = rendered;
    this.#start = start;
    this.#end = end;
    this.#painter.drawn?.();
    if (scrollTop !== viewport.scrollTop) this.#container.scrollTop = viewport.scrollTop;
  }

  /** The elements of these rows: those that show them already, then those of rows that left. */
  #draw(rows: readonly Row[], force: boolean): Map<string, HTMLElement> {
    const spare = new Map(this.#painter.canReuse ? this.#rendered : []);
    for (const { key } of rows) spare.delete(key);
    const free = spare.values();
    const rendered = new Map<string, HTMLElement>();
    for (const row of rows) {
      const known = this.#rendered.get(row.key);
      const drawn = known ?? free.next().value ?? this.#painter.create(row);
      if (force || !known) this.#painter.update(drawn, row);
      rendered.set(row.key, drawn);
    }
    return rendered;
  }

  /** Brings a row into the visible area, no farther than it must. */
  scrollTo(index: number): void {
    const top = index * TREE_ROW_HEIGHT_PX;
    const { scrollTop, clientHeight } = this.#container;
    const lowest = top + TREE_ROW_HEIGHT_PX - clientHeight;
    if (clientHeight === 0 || (top >= scrollTop && scrollTop >= lowest)) return;
    // A row from farther away comes into the middle, where its surroundings show.
    const isNear = top > scrollTop - clientHeight && lowest < scrollTop + clientHeight;
    this.#container.scrollTop = isNear ? Math.min(top, Math.max(lowest, scrollTop)) : top - clientHeight / 2;
    this.renderVirtualWindow();
  }

  elementOf(key: string): HTMLElement | undefined {
    return this.#rendered.get(key);
  }

  /** Paints the rows in the page again without looking at the others. */
  repaint(): void {
    for (const row of this.#rows.slice(Math.max(0, this.#start), Math.max(0, this.#end))) {
      const drawn = this.#rendered.get(row.key);
      if (drawn) this.#painter.update(drawn, row);
    }
    this.#painter.drawn?.();
  }

  /** Empties the container for something else. */
  resetVirtualTree(): void {
    this.#isVisible = false;
    this.#rows = [];
    this.#rendered = new Map();
    this.#start = -1;
    this.#end = -1;
    this.#topSpacer.style.height = '0px';
    this.#bottomSpacer.style.height = '0px';
    this.#container.replaceChildren();
  }
}

function makeVirtualSpacer(position: 'top' | 'bottom'): HTMLElement {
  return element('div', {
    class: `tree-virtual-spacer tree-virtual-spacer-${position}`,
    'data-tree-spacer': position,
    'aria-hidden': true,
  });
}
