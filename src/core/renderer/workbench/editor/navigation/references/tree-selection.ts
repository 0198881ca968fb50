/*
 * Keeps one selected row and turns keys and clicks on the tree into selecting, activating and
 * toggling. The DOM focus stays on the tree, which names the selected row through
 * `aria-activedescendant`. Rows are found by index through `LogicalRows`, taken from the callbacks
 * or else read from the page. Opening and closing is left to the `toggle` callback; this code only
 * reads the state from the row.
 */
import { TREE_ROW_HEIGHT_PX } from '../../../../ui/explorer/limits.ts';
import { setAttribute } from '../../../../ui/kit/element.ts';
import { isExpandable, isExpanded } from './tree-rows.ts';

/** All rows that a tree shows, also those that are not in the page. */
export interface LogicalRows {
  count(): number;
  /** -1 for a row that is not shown. */
  index(row: HTMLElement): number;
  /** Brings the row into view. */
  at(index: number): HTMLElement | null;
  parent(row: HTMLElement): HTMLElement | null;
  /** The next row that leads to a place, going round at the ends. */
  nextNavigable(index: number, direction: 1 | -1): number | undefined;
}

export interface TreeSelectionCallbacks {
  activate(row: HTMLElement): void;
  toggle(row: HTMLElement, expand: boolean): void;
  /**
   * Called after the attributes have changed, and not when the same row is selected again.
   */
  selected?(row: HTMLElement | null): void;
  /** For a tree that keeps only some of its rows in the page. */
  readonly logical?: LogicalRows;
}

/** The selected row of a tree, by keyboard and pointer. The tree itself has the focus. */
export class TreeSelection {
  readonly #tree: HTMLElement;
  readonly #callbacks: TreeSelectionCallbacks;
  readonly #rows: LogicalRows;
  readonly #lifetime = new AbortController();
  #current: HTMLElement | null = null;

  constructor(tree: HTMLElement, callbacks: TreeSelectionCallbacks) {
    this.#tree = tree;
    this.#callbacks = callbacks;
    this.#rows = callbacks.logical ?? rowsInPage(tree);
    tree.addEventListener('keydown', (event) => this.#press(event), { signal: this.#lifetime.signal });
    tree.addEventListener('click', (event) => this.#click(event), { signal: this.#lifetime.signal });
  }

  current(): HTMLElement | null {
    return this.#current;
  }

  select(row: HTMLElement | null): void {
    if (row === this.#current) return;
    this.#current?.setAttribute('aria-selected', 'false');
    this.#current = row;
    row?.setAttribute('aria-selected', 'true');
    setAttribute(this.#tree, 'aria-activedescendant', row?.id);
    this.#callbacks.selected?.(row);
  }

  focus(): void {
    this.#tree.focus({ preventScroll: true });
  }

  dispose(): void {
    this.#lifetime.abort();
  }

  /**
   * A node's children stand beside its row and not inside it, so `closest` finds the row that was
   * really clicked. The arrow of a row without children activates it like the rest of the row.
   */
  #click({ target }: MouseEvent): void {
    const row = (target as Element).closest<HTMLElement>('.reference-row');
    if (!row) return;
    this.select(row);
    const isOnTwistie = (target as Element).closest('.reference-twistie') !== null;
    if (isOnTwistie && isExpandable(row)) this.#callbacks.toggle(row, !isExpanded(row));
    else this.#callbacks.activate(row);
  }

  #press(event: KeyboardEvent): void {
    // Shift is let through because it turns F4 round.
    if (event.altKey || event.ctrlKey || event.metaKey) return;
    const rows = this.#rows;
    const row = this.#current;
    // -1 without a selection, or when the selected row is no longer shown; ArrowDown then goes to
    // row 0.
    const at = row ? rows.index(row) : -1;
    // One less than the rows that fit, so one stays in sight as context: with ten fitting it moves
    // by nine. A very low tree still moves by one.
    const page = Math.max(1, Math.floor(this.#tree.clientHeight / TREE_ROW_HEIGHT_PX) - 1);
    // Clamps to the ends, which is why `End` can pass `Infinity`. In an empty tree `at` finds
    // nothing and the selection stays as it is.
    const goTo = (index: number): void => this.select(rows.at(Math.max(0, Math.min(index, rows.count() - 1))) ?? row);
    const activate = (): unknown => row && this.#callbacks.activate(row);
    const actions: Record<string, () => unknown> = {
      ArrowDown: () => goTo(at + 1),
      ArrowUp: () => goTo(at - 1),
      PageDown: () => goTo(at + page),
      PageUp: () => goTo(at - page),
      Home: () => goTo(0),
      End: () => goTo(Infinity),
      F4: () => goTo(rows.nextNavigable(at, event.shiftKey ? -1 : 1) ?? at),
      Enter: activate,
      ' ': activate,
      // Opens a closed row, and from an open one steps to the row below, its first child if it has
      // any.
      ArrowRight: () => {
        if (!row || isExpanded(row)) goTo(at + 1);
        else if (isExpandable(row)) this.#callbacks.toggle(row, true);
      },
      // Closes an open row; from any other it goes to the parent, if there is one.
      ArrowLeft: () => {
        const parent = row && rows.parent(row);
        if (row && isExpanded(row)) this.#callbacks.toggle(row, false);
        else if (parent) goTo(rows.index(parent));
      },
    };
    // Other keys, such as Tab, keep their default action.
    if (!Object.hasOwn(actions, event.key)) return;
    event.preventDefault();
    actions[event.key]!();
  }
}

function rowsInPage(tree: HTMLElement): LogicalRows {
  // Queried afresh on each call, so it follows rows that come and go. A closed parent still
  // counts, as its row is outside its hidden group.
  const shown = () => [...tree.querySelectorAll<HTMLElement>('.reference-row:not(.reference-children[hidden] *)')];
  return {
    count: () => shown().length,
    index: (row) => shown().indexOf(row),
    at(index) {
      const row = shown()[index] ?? null;
      row?.scrollIntoView({ block: 'nearest' });
      return row;
    },
    parent: (row) => (row.closest('.reference-children')?.previousElementSibling as HTMLElement | undefined) ?? null,
    nextNavigable(index, direction) {
      const { length } = shown();
      // Here every row counts as a place. With five rows and none selected, forward gives (-1 + 1
      // + 5) % 5 = 0 and backward (0 - 1 + 5) % 5 = 4.
      return length === 0 ? undefined : (Math.max(index, direction < 0 ? 0 : -1) + direction + length) % length;
    },
  };
}
