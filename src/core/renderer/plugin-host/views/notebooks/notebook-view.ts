/*
 * Draws a notebook's cells and reports each change as the complete new list of cells. `show`
 * rebuilds everything from a model, while adding, removing and undoing a removal change `#cells`
 * and the list element in step, renumber, and report through `#edited`. The order of `#cells` has
 * to match the order on the page, because positions and numbers are taken from it. An observer
 * tells cells to show themselves as they come near the visible part.
 */
import type { PluginNotebookCell, PluginNotebookModel } from '#contracts/plugin-api/views/notebook-model.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { element } from '../../../ui/kit/element.ts';
import { liveLabel } from '../../../ui/kit/live-label.ts';
import { notebookButton, NotebookCellView } from './notebook-cell.ts';
import './notebooks.css';

export interface NotebookViewPorts {
  edited(cells: readonly PluginNotebookCell[]): void;
  showText(): void;
}

/** Shows a notebook's cells one below the other, and lets the person change, add and remove them. */
export class NotebookView {
  readonly #ports: NotebookViewPorts;
  readonly #notice = element('div', { class: 'v-banner notebook-notice', role: 'alert', hidden: true });
  readonly #addFirst = notebookButton({ icon: 'add', showLabel: true }, 'notebookAdd', () => this.#add(0));
  readonly #list = element('div', { class: 'notebook-cells', tabindex: -1 });
  /**
   * The margin adds one height of the list above and below: in a list 600 pixels high, cells up to
   * 600 pixels outside it count as near.
   */
  readonly #near = new IntersectionObserver((seen) => this.#show(seen), { root: this.#list, rootMargin: '100% 0px' });
  /**
   * A stack: `at` is the position the cell had at the moment it was removed.
   */
  readonly #removed: { readonly at: number; readonly cell: PluginNotebookCell }[] = [];
  #cells: NotebookCellView[] = [];

  constructor(pane: HTMLElement, ports: NotebookViewPorts) {
    this.#ports = ports;
    const bar = element(
      'div',
      { class: 'v-toolbar notebook-bar' },
      this.#addFirst,
      notebookButton({}, 'notebookShowText', () => ports.showText()),
    );
    this.#list.addEventListener('keydown', (event) => this.#onKey(event));
    pane.append(element('div', { class: 'notebook' }, bar, this.#notice, this.#list));
  }

  /** Null for a text that is no notebook at the moment. */
  show(model: PluginNotebookModel | null): void {
    // The remembered positions belong to the former cells and would mean nothing among the new
    // ones.
    this.#removed.length = 0;
    this.#addFirst.disabled = model === null;
    this.notify(model ? undefined : () => t('pluginTabs.notebookUnreadable'));
    for (const cell of this.#cells) this.#dispose(cell);
    this.#cells = (model?.cells ?? []).map((cell) => this.#make(cell));
    this.#list.replaceChildren(...this.#cells.map((cell) => cell.element));
    this.#number();
  }

  notify(message: (() => string) | undefined): void {
    this.#notice.hidden = message === undefined;
    liveLabel(this.#notice, (notice) => (notice.textContent = message?.() ?? ''));
  }

  dispose(): void {
    this.#near.disconnect();
    for (const cell of this.#cells) this.#dispose(cell);
  }

  #make(cell: PluginNotebookCell): NotebookCellView {
    const view: NotebookCellView = new NotebookCellView(cell, {
      edited: () => this.#edited(),
      // The position is looked up at the click, since adding and removing other cells shifts it.
      addBelow: () => this.#add(this.#cells.indexOf(view) + 1),
      remove: () => this.#remove(this.#cells.indexOf(view)),
    });
    this.#near.observe(view.element);
    return view;
  }

  /** A new cell is written in the language of its neighbour. */
  #add(at: number): void {
    // At position 0 there is no cell above, so the one below gives the language. In an empty
    // notebook neither exists, and the member is left out rather than set to undefined.
    const language = (this.#cells[at - 1] ?? this.#cells[at])?.cell.language;
    this.#insert(at, { source: '', ...(language !== undefined && { language }) });
  }

  #insert(at: number, cell: PluginNotebookCell): void {
    const view = this.#make(cell);
    // Has to come before the splice, while `at` still names the cell that will follow. Past the
    // end there is none, and null appends.
    this.#list.insertBefore(view.element, this.#cells[at]?.element ?? null);
    this.#cells.splice(at, 0, view);
    this.#number();
    this.#edited();
    view.focus();
  }

  #remove(at: number): void {
    const [view] = this.#cells.splice(at, 1);
    if (!view) return;
    this.#removed.push({ at, cell: view.cell });
    this.#dispose(view);
    this.#number();
    this.#edited();
    // The removed cell may have held the focus. With the focus on the list, the undo key still
    // reaches `#onKey`.
    this.#list.focus();
  }

  /** A cell's own undo comes first; with none left, the last removed cell comes back. */
  #onKey(event: KeyboardEvent): void {
    // `code` names the physical key, so undo also works in a layout where that key types another
    // letter.
    const isUndo = (event.ctrlKey || event.metaKey) && !event.shiftKey && event.code === 'KeyZ';
    // A prevented event means that a cell has already used the key for its own undo.
    if (!isUndo || event.defaultPrevented) return;
    const last = this.#removed.pop();
    if (!last) return;
    event.preventDefault();
    // Removals are undone last first, so the positions fit again: of a, b, c, remove c at 2 and
    // then a at 0, and a returns at 0 before c at 2. Going through `#insert` also reports the cell
    // as an edit.
    this.#insert(Math.min(last.at, this.#cells.length), last.cell);
  }

  #edited(): void {
    this.#ports.edited(this.#cells.map(({ cell }) => cell));
  }

  #number(): void {
    for (const [index, cell] of this.#cells.entries()) cell.number(index + 1);
  }

  /**
   * The observer passes only the cells whose state changed. Those that moved away are filtered out
   * and nothing is undone for them.
   */
  #show(seen: readonly IntersectionObserverEntry[]): void {
    const near = new Set(seen.filter(({ isIntersecting }) => isIntersecting).map(({ target }) => target));
    for (const cell of this.#cells) if (near.has(cell.element)) cell.show();
  }

  #dispose(cell: NotebookCellView): void {
    this.#near.unobserve(cell.element);
    cell.dispose();
  }
}
