/*
 * Draws one page of a long list between two spacers that stand for the rows outside it, so the
 * scrollbar shows the full length. Scrolling, resizing and cursor moves lead to `ensureRange`,
 * which emits a numbered `list-range` request when the page lacks a row in sight. The plugin's
 * answer arrives through `apply` and `update`, and replaces the page only if it bears the latest
 * number. Enter, space and clicks end in `#choose`, which emits `list-select`. Indexes count from
 * the start of the whole list, so `page.first` is subtracted to reach a row.
 */
import type { PluginViewVirtualList } from '#contracts/plugin-api/views/operations/widget-properties.ts';
import type { Steps } from '#core/shared/lifecycle/steps.ts';
import { element } from '../../../../ui/kit/element.ts';
import { PressGuard } from '../../../../ui/kit/press-guard.ts';
import type { SurfaceWidget, ViewSurface } from '../../surface/contract.ts';
import { clamp, markWidget, NodeDrawings } from '../drawings.ts';
import { liesInside, neededRange, viewportRange, type RowRange } from './ranges.ts';

type Page = NonNullable<PluginViewVirtualList['page']>;
type Row = Page['rows'][number];

const NAVIGATION_KEYS = new Set(['ArrowUp', 'ArrowDown', 'PageUp', 'PageDown', 'Home', 'End', 'Enter', ' ']);

/** The virtual lists of one view. The window scrolls, moves the cursor and selects; the plugin has the rows. */
export class PluginViewVirtualListHost extends NodeDrawings<VirtualList> {
  readonly components: NonNullable<SurfaceWidget['components']> = {
    'virtual-list': (nodeId, _element, spec) => this.apply(nodeId, spec),
  };

  *apply(nodeId: number, spec: PluginViewVirtualList): Steps {
    // `update` runs on a new list too; the constructor itself draws nothing.
    (yield* this.take(nodeId, () => new VirtualList(this.surface, nodeId, spec))).update(spec);
  }

  listenerAdded(nodeId: number, type: string): void {
    // A request that `emit` turned down left no trace in the list, so it can be made again now.
    if (type === 'list-range') this.drawings.get(nodeId)?.ensureRange();
  }
}

class VirtualList {
  readonly #surface: ViewSurface;
  readonly #nodeId: number;
  readonly #element: HTMLElement;
  readonly #life = new AbortController();
  readonly #observer = new ResizeObserver(() => this.ensureRange());
  #spec: PluginViewVirtualList;
  /** How many requests went. Only a page that answers the last one is drawn. */
  #revision = 0;
  /**
   * The range of the last request that was sent, kept so that scrolling within it does not ask
   * twice.
   */
  #requested: RowRange | undefined;
  #page: Page | undefined;
  #selectedId: string | undefined;
  readonly #press: PressGuard;
  #focusedIndex = 0;

  constructor(surface: ViewSurface, nodeId: number, spec: PluginViewVirtualList) {
    const list = surface.element(nodeId);
    const { signal } = this.#life;
    this.#press = new PressGuard(list, signal);
    this.#surface = surface;
    this.#nodeId = nodeId;
    this.#element = list;
    this.#spec = spec;
    markWidget(list, 'list', signal, { role: 'listbox', tabindex: '0' });
    list.addEventListener('scroll', () => this.ensureRange(), { passive: true, signal });
    list.addEventListener('keydown', (event) => this.#onKey(event), { capture: true, signal });
    list.addEventListener('click', (event) => this.#onClick(event), { signal });
    this.#observer.observe(list);
  }

  update(spec: PluginViewVirtualList): void {
    const { total, selectedId, page } = spec;
    this.#spec = spec;
    // A spec without `selectedId` keeps the window's own selection, and one that repeats it leaves
    // the cursor where the user has moved it.
    if (selectedId !== undefined && selectedId !== this.#selectedId) {
      this.#selectedId = selectedId;
      this.#moveCursorToSelection();
    }
    // The count starts at 0, so the first spec can bring a page with revision 0 before any
    // request.
    if (page?.revision === this.#revision) {
      this.#page = page;
      if (!this.#rowAt(this.#focusedIndex)) this.#moveCursorToSelection();
    }
    const whole = { first: 0, count: total };
    // After the list has shrunk, a page may reach past its end: rows 90 to 109 do not fit a total
    // of 100. The request is forgotten with the page, so that `ensureRange` can ask again.
    if (this.#page && !liesInside(rangeOf(this.#page), whole)) this.#page = this.#requested = undefined;
    if (this.#requested && !liesInside(this.#requested, whole)) this.#requested = undefined;
    this.#press.redraw(() => this.#draw());
    this.ensureRange();
  }

  ensureRange(): void {
    const visible = viewportRange(this.#spec, this.#element.scrollTop, this.#element.clientHeight);
    // An empty list sees no rows and asks for nothing.
    if (visible.count === 0 || liesInside(visible, this.#page && rangeOf(this.#page))) return;
    // With rows of 20px, a height of 400 and a scroll position of 1000, rows 50 to 70 are visible.
    // An overscan of 10 widens that to 41 rows from row 40, provided that the window and the total
    // allow as many.
    const needed = neededRange(this.#spec, visible);
    // The second holds where more rows are seen than a page has: asking again would bring the same page.
    if (liesInside(visible, this.#requested) || liesInside(needed, this.#requested)) return;
    const request = { listRevision: this.#revision + 1, listFirst: needed.first, listCount: needed.count };
    // The number goes up only when the request was sent. Otherwise the answer to the earlier
    // request would no longer be accepted.
    if (!this.#surface.emit(this.#nodeId, 'list-range', request)) return;
    this.#revision = request.listRevision;
    this.#requested = needed;
  }

  dispose(): void {
    this.#life.abort();
    this.#observer.disconnect();
  }

  #rowAt(index: number): Row | undefined {
    // An index before or after the page gives undefined, as does having no page.
    return this.#page?.rows[index - this.#page.first];
  }

  #moveCursorToSelection(): void {
    const offset = this.#page?.rows.findIndex(({ id }) => id === this.#selectedId) ?? -1;
    // The cursor stays where it is when the page does not hold the selected row.
    if (offset >= 0) this.#focusedIndex = this.#page!.first + offset;
  }

  /** Answers the cursor's row, if the page has it. */
  #draw(): HTMLElement | undefined {
    const list = this.#element;
    const { total, rowHeightPx, classes, labels } = this.#spec;
    // Without a page the first spacer ends at the scroll position. Spacers and rows still add up
    // to the full height, so the list does not jump.
    const first = this.#page?.first ?? Math.min(Math.floor(list.scrollTop / rowHeightPx), total);
    const rows = this.#page?.rows.map((row, offset) => this.#drawRow(row, first + offset)) ?? [];
    const spacer = (count: number): HTMLElement => {
      const made = element('div', { class: classes.spacer, role: 'presentation' });
      made.style.height = `${Math.max(0, count) * rowHeightPx}px`;
      return made;
    };
    const content = total > 0 ? rows : [element('div', { class: `${classes.empty} plugin-list-empty` }, labels.empty)];
    // Has to be read before the children are replaced, since that removes a focused row.
    const hasFocus = list.contains(list.ownerDocument.activeElement);
    list.replaceChildren(spacer(first), ...content, spacer(total - first - rows.length));
    const cursorRow = rows[this.#focusedIndex - first];
    // When the cursor's row is outside the page, the list itself takes the focus, so the keys go
    // on working.
    if (hasFocus) (cursorRow ?? list).focus({ preventScroll: true });
    return cursorRow;
  }

  #drawRow({ id, label, detail }: Row, index: number): HTMLElement {
    const { classes, total, rowHeightPx } = this.#spec;
    const isSelected = id === this.#selectedId;
    // Only the cursor's row gets a `tabindex`, which is what lets `#draw` focus it.
    const isCursor = index === this.#focusedIndex;
    const row = element(
      'div',
      {
        class: [classes.row, isSelected && classes.selected, isCursor && classes.focused].filter(Boolean).join(' '),
        role: 'option',
        tabindex: isCursor && -1,
        'aria-selected': isSelected,
        'aria-posinset': index + 1,
        'aria-setsize': total,
        'data-row-id': id,
      },
      element('span', {}, label),
      detail !== undefined && element('span', {}, detail),
    );
    row.style.height = `${rowHeightPx}px`;
    return row;
  }

  #onKey(event: KeyboardEvent): void {
    if (!NAVIGATION_KEYS.has(event.key)) return;
    // The key is consumed even when the list is empty, so it never scrolls the page instead.
    event.preventDefault();
    event.stopImmediatePropagation();
    const { total, rowHeightPx } = this.#spec;
    if (total === 0) return;
    // The total may have shrunk since the cursor was set.
    const cursor = Math.min(this.#focusedIndex, total - 1);
    // A height of 400 with rows of 24px moves by 17. A list without height still moves by one.
    const step = Math.max(1, Math.ceil(this.#element.clientHeight / rowHeightPx));
    const moves: Record<string, number> = {
      ArrowUp: cursor - 1,
      ArrowDown: cursor + 1,
      PageUp: cursor - step,
      PageDown: cursor + step,
      Home: 0,
      End: total - 1,
    };
    const target = moves[event.key];
    // Enter and space have no entry in `moves`, so they choose the row at the cursor.
    if (target === undefined) this.#choose(cursor);
    else this.#reveal(clamp(target, 0, total - 1));
  }

  #reveal(index: number): void {
    this.#focusedIndex = index;
    const row = this.#draw();
    if (row) row.scrollIntoView({ block: 'nearest' });
    else this.#element.scrollTop = index * this.#spec.rowHeightPx;
    this.ensureRange();
  }

  #onClick({ target }: MouseEvent): void {
    const row = target instanceof Element ? target.closest('[role="option"]') : null;
    // Options nested deeper are not rows of this list. `aria-posinset` counts from one, hence the
    // subtraction.
    if (row?.parentNode === this.#element) this.#choose(Number(row.getAttribute('aria-posinset')) - 1);
  }

  #choose(index: number): void {
    // A row outside the page cannot be chosen, as its id is not known here.
    const row = this.#rowAt(index);
    if (!row) return;
    this.#focusedIndex = index;
    this.#selectedId = row.id;
    // Shown at once, without waiting for the plugin. A spec that then confirms the same id does
    // not move the cursor.
    this.#draw();
    this.#surface.emit(this.#nodeId, 'list-select', { rowId: row.id });
  }
}

function rangeOf({ first, rows }: Page): RowRange {
  return { first, count: rows.length };
}
