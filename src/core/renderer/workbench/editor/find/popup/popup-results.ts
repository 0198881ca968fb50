/*
 * Renders search hits as a listbox grouped by file and tracks which one is chosen. A call to show
 * empties the list, then builds a block for each file and a button for each hit, adding the
 * buttons to one flat array in the order shown. That array is what select, selectedIndex and
 * selectedHit work on, so a position counts hits across files and skips the file headers. Choosing
 * a row reports it through the ports, and a double click asks the ports to open the hit. Nothing
 * is chosen after show until select is called.
 */
import type { SearchHit } from '#contracts/shared/channels/search.ts';
import { baseName } from '#core/shared/files/base-name.ts';
import { element } from '../../../../ui/kit/element.ts';
import { workspaceEntryIcon } from '../../../../ui/kit/file-icon.ts';
import { renderHitText } from '../hit-text.ts';
import { POPUP_LEADING_UNITS } from '../limits.ts';
import type { FindResultGroup } from '../result-model.ts';

export interface PopupResultsPorts {
  displayPath(path: string): string;
  selected(hit: SearchHit, row: HTMLElement): void;
  open(hit: SearchHit): void;
}

/** The hits by file, one of them chosen. Every row is there; the styles keep those out of view from being laid out. */
export class PopupResults {
  readonly el = element('div', { id: 'find-popup-results', class: 'find-popup-results' });
  readonly #ports: PopupResultsPorts;
  /** In the order shown. */
  #rows: Array<{ readonly hit: SearchHit; readonly row: HTMLElement }> = [];
  /**
   * Position in the flat array of rows, or -1 while nothing is chosen.
   */
  #selected = -1;

  constructor(ports: PopupResultsPorts) {
    this.#ports = ports;
    // The keys stay with the query.
    this.el.addEventListener('mousedown', (event) => {
      // Cancelling the press stops the browser from moving focus to the button, while click and
      // double click still fire. Presses outside a file's block keep their default.
      if (event.target instanceof Element && event.target.closest('.find-popup-file')) event.preventDefault();
    });
  }

  get selectedIndex(): number {
    return this.#selected;
  }

  get selectedHit(): SearchHit | undefined {
    return this.#rows[this.#selected]?.hit;
  }

  show(groups: readonly FindResultGroup[], label: string): void {
    // Must run before the rows are built: they take their numbers from the array that this
    // empties.
    this.showNote();
    this.el.setAttribute('role', 'listbox');
    this.el.setAttribute('aria-label', label);
    for (const group of groups) this.el.append(this.#group(group));
  }

  /** Shows a sentence, or nothing, in the place of hits. */
  showNote(...note: HTMLElement[]): void {
    this.#rows = [];
    this.#selected = -1;
    this.el.removeAttribute('role');
    this.el.removeAttribute('aria-label');
    this.el.replaceChildren(...note);
  }

  /** Chooses a row; beyond either end, the row at that end. */
  select(wanted: number): void {
    // With three rows, 5 becomes 2 and -4 becomes 0. With no rows the result is 0, which finds no
    // row, so the call ends below.
    const index = Math.max(0, Math.min(wanted, this.#rows.length - 1));
    const chosen = this.#rows[index];
    if (!chosen || index === this.#selected) return;
    mark(this.#rows[this.#selected]?.row, false);
    mark(chosen.row, true);
    // Stored before the port is told, so that a listener reading selectedHit gets the new row.
    this.#selected = index;
    chosen.row.scrollIntoView({ block: 'nearest' });
    this.#ports.selected(chosen.hit, chosen.row);
  }

  #group({ path, hits }: FindResultGroup): HTMLElement {
    const name = this.#ports.displayPath(path);
    const icon = workspaceEntryIcon(baseName(path), false);
    icon.classList.add('find-popup-file-icon');
    const group = element(
      'div',
      { class: 'find-popup-file', role: 'group', 'aria-label': name, '--hits': hits.length },
      element(
        'div',
        { class: 'find-popup-file-header', 'aria-hidden': true },
        icon,
        element('span', { class: 'find-popup-file-name', title: path }, name),
      ),
    );
    for (const hit of hits) group.append(this.#row(hit));
    return group;
  }

  #row(hit: SearchHit): HTMLElement {
    // The count of rows so far is this row's place in the whole list: after a file with two hits,
    // the next file's first hit gets 2. The id and the click handler rely on it, so the row must
    // be added to the array in this same call.
    const index = this.#rows.length;
    const text = element('span', { class: 'find-popup-text' });
    renderHitText(text, hit, POPUP_LEADING_UNITS);
    const row = element(
      'button',
      {
        id: `find-popup-hit-${index}`,
        type: 'button',
        class: 'find-popup-hit',
        role: 'option',
        'aria-selected': false,
        tabindex: -1,
        onclick: () => this.select(index),
        ondblclick: () => this.#ports.open(hit),
      },
      element('span', { class: 'find-popup-line' }, hit.line + 1),
      text,
    );
    this.#rows.push({ hit, row });
    return row;
  }
}

function mark(row: HTMLElement | undefined, selected: boolean): void {
  row?.classList.toggle('selected', selected);
  row?.setAttribute('aria-selected', String(selected));
}
