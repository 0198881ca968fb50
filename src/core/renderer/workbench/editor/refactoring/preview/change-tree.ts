/*
 * Draws the files and changes of a review as a virtual tree and turns clicks and keys into calls
 * on that review. Checks and the selection belong to the review; the tree itself keeps the last
 * view it was given and which files are open. Data comes in through `update`, which builds new
 * rows for another list of files and otherwise repaints, or redraws if the refusals are others.
 * Input goes the other way, to the review's `setChecked` and `select`, while opening and closing a
 * file is settled here.
 */
import { element } from '../../../../ui/kit/element.ts';
import { TreeVirtual } from '../../../../ui/explorer/tree/virtual.ts';
import type { PlannedFile } from '../contract.ts';
import { EXPAND_ALL_LIMIT } from '../limits.ts';
import type { ReviewView } from '../pending-review.ts';
import type { WorkspaceEditReview } from '../workspace-edit-review.ts';
import { createRow, updateRow, type ReviewRow, type RowState } from './change-row.ts';

/** The files of a review with their changes, each with a box to keep it or leave it out. */
export class ChangeTree {
  readonly el = element('div', {
    class: 'review-tree',
    role: 'tree',
    tabindex: 0,
    onscroll: () => this.#rows.renderVirtualWindow(),
    onkeydown: (event) => this.onKey(event),
  });
  readonly #review: WorkspaceEditReview;
  readonly #rows: TreeVirtual<ReviewRow>;
  /**
   * A panel that grows or shrinks shows another number of rows without any scroll event, so
   * changes of size are watched too.
   */
  readonly #resizes = new ResizeObserver(() => this.#rows.renderVirtualWindow());
  #files: readonly PlannedFile[] = [];
  /**
   * Holds positions in `#files`, not paths. They mean nothing for another list, which is why
   * `update` replaces the set together with the files.
   */
  #expanded = new Set<number>();
  #view: ReviewView | null = null;

  constructor(review: WorkspaceEditReview, displayPath: (path: string) => string) {
    this.#review = review;
    const actions = {
      select: (row: ReviewRow) => this.#select(row),
      toggle: (row: ReviewRow) => this.#setExpanded(row, !this.#expanded.has(row.file)),
      check: (row: ReviewRow, isChecked: boolean) =>
        review.setChecked({ file: row.file, change: row.change?.id }, isChecked),
    };
    this.#rows = new TreeVirtual<ReviewRow>(this.el, {
      canReuse: false,
      create(row) {
        // The excerpt is taken when a row is created, not when it is updated. Texts that were read
        // again therefore show up only after the rows are reset. File headers and resource changes
        // have no excerpt.
        const excerpt = row.change && !row.change.resource ? review.excerpt(row.file, row.change) : null;
        return createRow(row, rowId(row), displayPath, excerpt, actions);
      },
      update: (drawn, row) => updateRow(drawn, row, this.#stateOf(row)),
    });
    this.#resizes.observe(this.el);
  }

  /** Shows a review as it is now. Another edit starts with its files open as far as that helps. */
  update(view: ReviewView, changes: number): void {
    const before = this.#view;
    this.#view = view;
    // The list is compared by identity: the same array means the same edit, so the open files and
    // the scroll position stay as the person left them.
    if (view.files === this.#files) {
      // Other refusals come with texts that were read anew.
      if (before?.refusals === view.refusals) this.#rows.repaint();
      else this.redraw();
    } else {
      this.#files = view.files;
      // The keys are file positions: three files with few changes give 0, 1 and 2, all open. Above
      // the limit only file 0 opens, so the number of rows stays near the number of files.
      const open = changes <= EXPAND_ALL_LIMIT ? view.files.keys() : [0];
      this.#expanded = new Set(open);
      this.el.scrollTop = 0;
      this.#rows.resetVirtualTree();
      this.#showRows();
    }
    this.#markActive();
  }

  /** Draws everything anew: in another language, or from texts that were read again. */
  redraw(): void {
    this.#rows.resetVirtualTree();
    this.#showRows();
  }

  clear(): void {
    this.#files = [];
    this.#view = null;
    this.#rows.resetVirtualTree();
  }

  dispose(): void {
    this.#resizes.disconnect();
    this.clear();
  }

  /** Moves between the rows, and checks them. Every key that it takes is marked as handled. */
  onKey(event: KeyboardEvent): void {
    if (event.ctrlKey || event.metaKey || event.altKey) return;
    const { rows } = this.#rows;
    const index = this.#selectedIndex();
    const row = rows[index];
    // One page is the rows that fit, less one that stays in sight: a height of 600 with rows of 24
    // gives 25 - 1 = 24. With no row drawn the divisor is 1, and the step is at least 1.
    const page = Math.max(
      1,
      Math.floor(this.el.clientHeight / (this.el.querySelector('.review-row')?.clientHeight || 1)) - 1,
    );
    const steps: Readonly<Record<string, number>> = {
      ArrowDown: index + 1,
      ArrowUp: index - 1,
      PageDown: index + page,
      PageUp: index - page,
      Home: 0,
      End: rows.length - 1,
    };
    // Without a selected row `index` is -1, so ArrowDown goes to row 0, and ArrowUp gives -2,
    // which is raised to 0. In an empty tree the result is -1, for which `#go` does nothing.
    const next = steps[event.key];
    if (next !== undefined) this.#go(Math.min(Math.max(next, 0), rows.length - 1));
    else if (!row) return;
    else if (event.key === 'ArrowRight') this.#setExpanded(row, true);
    else if (event.key === 'ArrowLeft') {
      // On a change the key goes up to the header of its file; pressed again there, it closes the
      // file.
      if (row.change) this.#go(rows.findIndex(({ file }) => file === row.file));
      else this.#setExpanded(row, false);
    } else if (event.key === ' ') {
      // A file that is only partly checked counts as not checked, so the first press checks all of
      // it and the next one leaves it out.
      this.#review.setChecked({ file: row.file, change: row.change?.id }, this.#stateOf(row).check !== 'checked');
    } else return;
    event.preventDefault();
  }

  /**
   * Flattens the files into one list, a header followed by its changes if the file is open. Change
   * keys hold the change id without the file, so ids must differ across the whole edit.
   */
  #showRows(): void {
    const rows = this.#files.flatMap((planned, file): ReviewRow[] => {
      const row = { file, planned, isFolder: this.#view?.folders.has(file) ?? false };
      const header = { ...row, key: `file-${file}`, change: null };
      if (!this.#expanded.has(file)) return [header];
      return [header, ...planned.changes.map((change) => ({ ...row, key: `change-${change.id}`, change }))];
    });
    this.#rows.show(rows);
  }

  #stateOf(row: ReviewRow): RowState {
    // Without a view the rows count as busy, which disables them.
    const { selection, busy = true, refusals } = this.#view ?? {};
    const isChecked = row.change && this.#review.isChecked(row.change);
    return {
      check: row.change ? (isChecked ? 'checked' : 'unchecked') : this.#review.checkStateOf(row.file),
      isSelected: selection?.file === row.file && selection.change === (row.change?.id ?? null),
      isExpanded: this.#expanded.has(row.file),
      isDisabled: busy || this.#view?.idePlan !== undefined,
      refusal: refusals?.[row.file] ?? null,
    };
  }

  #select({ file, change }: ReviewRow): void {
    this.#review.select({ file, change: change?.id ?? null });
  }

  #setExpanded(row: ReviewRow, isExpanded: boolean): void {
    if (isExpanded) this.#expanded.add(row.file);
    else this.#expanded.delete(row.file);
    // Closing a file takes its change rows away. If it was closed from one of them, the selection
    // moves to the header, which stays.
    if (!isExpanded && row.change) this.#select({ ...row, change: null });
    this.#showRows();
    this.#markActive();
  }

  #selectedIndex(): number {
    return this.#rows.rows.findIndex((row) => this.#stateOf(row).isSelected);
  }

  /**
   * The focus stays on the tree element, and this attribute tells assistive technology which row
   * is active. It must run after `#showRows`, because it looks the selection up among the current
   * rows.
   */
  #markActive(): void {
    const row = this.#rows.rows[this.#selectedIndex()];
    if (row) this.el.setAttribute('aria-activedescendant', rowId(row));
    else this.el.removeAttribute('aria-activedescendant');
  }

  #go(index: number): void {
    const row = this.#rows.rows[index];
    if (!row) return;
    this.#rows.scrollTo(index);
    this.#select(row);
  }
}

function rowId({ key }: ReviewRow): string {
  return `review-${key}`;
}
