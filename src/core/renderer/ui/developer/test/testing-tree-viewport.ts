/*
 * Draws a projection of the test tree as rows of equal height inside a spacer as tall as the whole
 * list. Updates, scrolling, resizing and keys all end in `render`, which works out the wanted
 * indexes, drops the other rows, makes those that lack an element and puts them in order. Updates
 * and refreshes capture the focus before rows are replaced and restore it afterwards. Redrawing
 * respects a press that is under way, so that the pressed element isn't replaced before its click.
 */
import { element } from '../../kit/element.ts';
import { PressGuard } from '../../kit/press-guard.ts';
import { reconcileChildren } from '../../kit/reconcile-children.ts';
import { OVERSCAN, TESTING_ROW_HEIGHT, UNMEASURED_ROWS } from './limits.ts';
import {
  captureTestingTreeFocus,
  NAME_BUTTON,
  restoreTestingTreeFocus,
  ROW,
  treeKeyEffect,
} from './testing-tree-navigation.ts';
import type { TestingProjection, TestingRow } from './testing-tree-projection.ts';

/** Keeps in the page only the rows near what is visible, and the one that has the focus. */
export class TestingTreeViewport {
  readonly #tree: HTMLElement;
  readonly #createRow: (row: TestingRow) => HTMLElement;
  readonly #changed: () => void;
  readonly #spacer = element('div', { class: 'testing-virtual-content' });
  /**
   * By index in the projection's rows. Each entry remembers the row object that its element stands
   * for, so `render` notices a change by identity.
   */
  readonly #mounted = new Map<number, { readonly row: TestingRow; readonly el: HTMLElement }>();
  readonly #observer = new ResizeObserver(() => this.render());
  readonly #life = new AbortController();
  readonly #press: PressGuard;
  #projection: TestingProjection | null = null;
  /** The next update makes every row anew. */
  #isStale = false;
  /** Of the row that holds the tab stop. */
  #activeId: string | undefined;

  constructor(tree: HTMLElement, createRow: (row: TestingRow) => HTMLElement, changed: () => void) {
    const { signal } = this.#life;
    this.#tree = tree;
    this.#press = new PressGuard(tree, signal);
    this.#createRow = createRow;
    this.#changed = changed;
    tree.append(this.#spacer);
    tree.addEventListener('scroll', () => this.render(), { passive: true, signal });
    tree.addEventListener('keydown', (event) => this.navigate(event), { signal });
    this.#observer.observe(tree);
  }

  mountedRows(): TestingRow[] {
    return Array.from(this.#mounted.values(), ({ row }) => row);
  }

  /** With `force` every row is made anew, else only those whose tests have changed. */
  update(projection: TestingProjection | null, force = false): void {
    // Stays set until `#show` has run, so an unforced update that follows can't cancel a forced
    // one.
    this.#isStale ||= force;
    this.#press.redraw(() => this.#show(projection));
  }

  #show(projection: TestingProjection | null): void {
    const focus = captureTestingTreeFocus(this.#tree);
    const rows = projection?.rows ?? [];
    this.#activeId = focus.id ?? this.#activeId;
    // Has to be read before the new projection is stored, because `#indexOf` looks in the current
    // one.
    const formerIndex = this.#indexOf(this.#activeId) ?? 0;
    this.#projection = projection;
    // When the active test is gone, the row now at its old index takes over, or else the last one:
    // with old index 5 and three rows left, that is row 2.
    if (this.#indexOf(this.#activeId) === undefined) this.#activeId = (rows[formerIndex] ?? rows.at(-1))?.node.id;
    if (this.#isStale) this.#mounted.clear();
    else this.#keepRows(rows);
    this.#isStale = false;
    this.#spacer.style.height = `${rows.length * TESTING_ROW_HEIGHT}px`;
    // Stays undefined while the focus is outside the tree, so that an update doesn't name a row to
    // pull it in.
    const id = focus.id === undefined ? undefined : this.#activeId;
    this.render(id);
    // If another test takes over, its row gets the focus and not the button that had it in the old
    // row.
    const kept = id === focus.id ? focus : { id, icon: undefined, name: false };
    // Reads the scroll position again, since `render` may have corrected the captured one.
    restoreTestingTreeFocus(this.#tree, { ...kept, scrollTop: this.#tree.scrollTop });
  }

  /** Makes some rows anew and leaves the others. */
  refresh(predicate: (row: TestingRow) => boolean): void {
    // Replacing rows now could lose the click, so the work is left to the next update, which makes
    // them all anew.
    if (this.#press.isPressed) {
      this.#isStale = true;
      return;
    }
    const focus = captureTestingTreeFocus(this.#tree);
    for (const [index, { row }] of this.#mounted) if (predicate(row)) this.#mounted.delete(index);
    this.render(focus.id);
    restoreTestingTreeFocus(this.#tree, focus);
  }

  render(focusedId = captureTestingTreeFocus(this.#tree).id): void {
    // After `dispose` nothing may be mounted again.
    if (this.#life.signal.aborted) return;
    const tree = this.#tree;
    const rows = this.#projection?.rows ?? [];
    const [height, total] = [this.#height(), rows.length * TESTING_ROW_HEIGHT];
    // The list may have shrunk above the scroll position. Scrolled to row 500 with ten rows in
    // view, a list cut to 20 rows then starts at row 10.
    if (total > 0 && tree.scrollTop >= total) tree.scrollTop = Math.max(0, total - height);
    const first = Math.max(0, Math.floor(tree.scrollTop / TESTING_ROW_HEIGHT) - OVERSCAN);
    // Exclusive. With rows 100 to 109 in view, the range runs from 100 - OVERSCAN up to, but
    // without, 110 + OVERSCAN.
    const end = Math.min(rows.length, Math.ceil((tree.scrollTop + height) / TESTING_ROW_HEIGHT) + OVERSCAN);
    const wanted = new Set(Array.from({ length: end - first }, (_, offset) => first + offset));
    const [focused, active] = [this.#indexOf(focusedId), this.#indexOf(this.#activeId)];
    // Stays mounted however far it is scrolled away, since removing its element would drop the
    // focus.
    if (focused !== undefined) wanted.add(focused);
    // One row holds the tab stop: the focused one, else the active one while it is mounted, else
    // the first of the range.
    const roving = focused ?? (active !== undefined && wanted.has(active) ? active : first);
    this.#activeId = rows[roving]?.node.id;

    for (const [index, { row }] of this.#mounted)
      if (!wanted.has(index) || row !== rows[index]) this.#mounted.delete(index);
    // The focused row was added last but may belong first, so sorting keeps the page's order equal
    // to the visible one.
    const elements = [...wanted]
      .toSorted((left, right) => left - right)
      .flatMap((index) => {
        const row = rows[index];
        if (!row) return [];
        const el = this.#mounted.get(index)?.el ?? this.#mount(row, index);
        el.tabIndex = index === roving ? 0 : -1;
        return [el];
      });
    reconcileChildren(this.#spacer, elements);
    this.#changed();
  }

  navigate(event: KeyboardEvent): void {
    const target = event.target as HTMLElement;
    const row = target.closest<HTMLElement>(ROW);
    const index = this.#indexOf(row?.dataset['id']);
    // Other buttons of a row keep their own keys, so Enter on one of them doesn't activate the
    // row.
    if (!row || index === undefined || target.closest(`button:not(${NAME_BUTTON})`)) return;
    const rows = this.#projection?.rows ?? [];
    // Tests with the same title share an id, so the place of the element decides.
    const place = [...this.#mounted].find(([, { el }]) => el === row)?.[0] ?? index;
    const effect = treeKeyEffect(event.key, row, place, rows.length);
    if (effect === undefined) return;
    event.preventDefault();
    if (effect === 'activate') return row.querySelector<HTMLElement>(NAME_BUTTON)?.click();
    const top = effect * TESTING_ROW_HEIGHT;
    // Scrolls no further than needed. With ten rows in view from row 0, going to row 12 puts row 3
    // at the top, while a row above the view becomes the first one.
    this.#tree.scrollTop = Math.min(top, Math.max(this.#tree.scrollTop, top + TESTING_ROW_HEIGHT - this.#height()));
    // The target may lie far outside the view and must be mounted before it can take the focus.
    // The second rendering then moves the tab stop to it and lets go of the row left behind.
    this.render();
    this.#mounted.get(effect)?.el.focus();
    this.render();
  }

  dispose(): void {
    this.#life.abort();
    this.#observer.disconnect();
    this.#projection = null;
    this.#mounted.clear();
    this.#spacer.replaceChildren();
  }

  #mount(row: TestingRow, index: number): HTMLElement {
    const el = this.#createRow(row);
    this.#place(el, row, index);
    return el;
  }

  #place(el: HTMLElement, row: TestingRow, index: number): void {
    el.style.top = `${index * TESTING_ROW_HEIGHT}px`;
    // Only some of the siblings are in the page, so assistive technology can't count them itself.
    el.setAttribute('aria-posinset', String(row.position));
    el.setAttribute('aria-setsize', String(row.siblings));
    this.#mounted.set(index, { row, el });
  }

  /** The same tests keep their elements, wherever they stand now. */
  #keepRows(rows: readonly TestingRow[]): void {
    // Found by the node object, so a test whose node was replaced gets a new element.
    const before = new Map(Array.from(this.#mounted.values(), (mounted) => [mounted.row.node, mounted]));
    this.#mounted.clear();
    for (const [index, row] of rows.entries()) {
      const known = before.get(row.node);
      if (known?.row.level === row.level && known.row.expanded === row.expanded) this.#place(known.el, row, index);
    }
  }

  #indexOf(id: string | undefined): number | undefined {
    return id === undefined ? undefined : this.#projection?.byId.get(id);
  }

  /**
   * A tree that is hidden or not laid out yet measures 0. An assumed number of rows is drawn then
   * instead of none.
   */
  #height(): number {
    return this.#tree.clientHeight || UNMEASURED_ROWS * TESTING_ROW_HEIGHT;
  }
}
