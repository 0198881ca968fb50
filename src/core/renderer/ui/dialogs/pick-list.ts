/*
 * Shows the options of a picker as a column of buttons, with an optional filter field above it.
 * The rows are derived anew from the options, the filter text and the open group on each refresh,
 * and the active index points into those rows. Keys, clicks and typing change that state and then
 * refresh or move the active row; choosing an option goes out through the ports. The owner mounts
 * the list once, and calls refresh when marks or the language change.
 */
import { t } from '#contracts/shared/i18n/translation.ts';
import { element } from '../kit/element.ts';
import { icon } from '../kit/icon.ts';
import { label, type DialogText } from './dialog-text.ts';

export interface PickOption {
  readonly value: string;
  readonly label: DialogText;
  readonly hint?: DialogText | undefined;
  readonly group?: DialogText | undefined;
}

export interface PickListPorts {
  /** Whether an option carries the mark at its right end. */
  isMarked(option: PickOption): boolean;
  /**
   * Called for a click or Enter on an option; the list itself neither closes nor changes its
   * marks, so the owner must do that.
   */
  activate(option: PickOption): void;
}

/** With more options than this a list can be filtered. */
const FILTER_THRESHOLD = 10;

/**
 * One line of the column: an option, a group to open, or the way back out of a group.
 */
interface PickRow {
  readonly label: string;
  readonly hint?: string;
  readonly mark?: 'check' | 'chevron-right';
  readonly count?: number;
  readonly isBack?: boolean;
  readonly act: () => void;
}

/**
 * The options of a picker as a column. Groups open one at a time; typing into the filter searches all of them. The
 * arrow keys go round, Enter takes the active row.
 */
export class PickList {
  readonly #options: readonly PickOption[];
  readonly #ports: PickListPorts;
  readonly #filter: HTMLInputElement | undefined;
  /**
   * Row ids are built from this id, and the filter's ARIA attributes refer to them, so two such
   * lists must not be in the document together.
   */
  readonly #list = element('div', { id: 'app-modal-list', class: 'app-modal-list', role: 'listbox' });
  readonly #empty = element('p', { class: 'app-modal-empty' });
  #rows: readonly PickRow[] = [];
  /**
   * Index into the rows shown now, not into the options: in an open group row 0 is the way back.
   */
  #active = 0;
  /**
   * The group's name as shown, which is also its key in the map of groups; undefined while none is
   * open.
   */
  #openGroup: string | undefined;

  constructor(options: readonly PickOption[], ports: PickListPorts, canFilter = options.length > FILTER_THRESHOLD) {
    this.#options = options;
    this.#ports = ports;
    if (!canFilter) return;
    this.#filter = element('input', {
      type: 'text',
      class: 'v-input app-modal-filter',
      role: 'combobox',
      'aria-expanded': true,
      'aria-controls': this.#list.id,
      spellcheck: false,
      autocomplete: 'off',
      oninput: () => this.refresh(),
    });
  }

  /** Puts the list into a dialog's box, whose keys it then answers. */
  mount(box: HTMLElement): void {
    box.append(...(this.#filter ? [this.#filter] : []), this.#list, this.#empty);
    box.addEventListener('keydown', (event) => this.#onKey(event));
    const marked = this.#options.findIndex((option) => this.#ports.isMarked(option));
    // Without groups and with an empty filter, row and option indexes agree, so the marked option
    // becomes active; findIndex gives -1 for none, which becomes 0. With groups the rows are group
    // names, and the start stays at 0.
    if (!this.#groups()) this.#active = Math.max(0, marked);
    this.refresh();
    this.#filter?.focus();
  }

  /** Leaves the open group; false if none is open. */
  back(): boolean {
    // While the filter has text the answer is false, so the dialog's Escape dismisses it instead
    // of stepping back.
    if (this.#openGroup === undefined || this.#filter?.value) return false;
    // Read before the group is forgotten, so that the row of the group just left is active again.
    this.#active = [...(this.#groups()?.keys() ?? [])].indexOf(this.#openGroup);
    this.#openGroup = undefined;
    this.refresh();
    return true;
  }

  /** Writes all texts anew. */
  refresh(): void {
    if (this.#filter) {
      this.#filter.placeholder = t('dialogs.filter');
      this.#filter.ariaLabel = t('dialogs.filter');
    }
    this.#rows = this.#currentRows();
    this.#empty.textContent = t('dialogs.filterEmpty');
    this.#empty.hidden = this.#rows.length > 0;
    this.#list.replaceChildren(...this.#rows.map((row, index) => this.#createRow(row, index)));
    // Fewer rows may be left than before: with row 7 active and 3 rows remaining, row 2 is taken.
    // With no rows this passes -1, which becomes 0.
    this.#activate(Math.min(this.#active, this.#rows.length - 1));
  }

  #currentRows(): readonly PickRow[] {
    const text = this.#filter?.value.trim().toLowerCase() ?? '';
    const groups = this.#groups();
    if (text !== '' || !groups) {
      return this.#options.filter((option) => text === '' || searchText(option).includes(text)).map(this.#rowOf);
    }
    const open = this.#openGroup === undefined ? undefined : groups.get(this.#openGroup);
    // A name that matches no group, as can happen once the language has changed, shows the list of
    // groups again.
    if (!open) {
      return [...groups].map(([name, options]): PickRow => {
        const openIt = (): void => {
          this.#openGroup = name;
          // Row 0 will be the way back, so the first option of the group is row 1.
          this.#active = 1;
          this.refresh();
        };
        return { label: name, count: options.length, mark: 'chevron-right', act: openIt };
      });
    }
    const back: PickRow = { label: this.#openGroup ?? '', isBack: true, act: () => this.back() };
    return [back, ...open.map(this.#rowOf)];
  }

  /**
   * An arrow function in a field keeps its `this` when it is handed to map.
   */
  readonly #rowOf = (option: PickOption): PickRow => ({
    label: label(option.label),
    ...(option.hint !== undefined && { hint: label(option.hint) }),
    ...(this.#ports.isMarked(option) && { mark: 'check' }),
    act: () => this.#ports.activate(option),
  });

  /** The options by the name of their group, if there is more than one group. */
  #groups(): ReadonlyMap<string, readonly PickOption[]> | undefined {
    const groups = Map.groupBy(this.#options, ({ group }) =>
      group === undefined ? t('dialogs.pickOther') : label(group),
    );
    // A single group would only add a step, so its options are then shown flat.
    return groups.size > 1 ? groups : undefined;
  }

  #createRow(row: PickRow, index: number): HTMLElement {
    return element(
      'button',
      {
        type: 'button',
        id: `${this.#list.id}-${index}`,
        class: row.isBack ? 'app-modal-option app-modal-back' : 'app-modal-option',
        role: 'option',
        tabindex: -1,
        title: row.hint,
        'aria-label': row.isBack ? `${t('dialogs.back')}: ${row.label}` : undefined,
        onmousemove: () => this.#activate(index),
        onclick: row.act,
      },
      row.isBack && icon('chevron-left'),
      element(
        'span',
        { class: 'app-modal-option-text' },
        row.label,
        row.hint !== undefined && element('small', {}, row.hint),
      ),
      row.count !== undefined && element('span', { class: 'v-count' }, row.count),
      row.mark && icon(row.mark),
    );
  }

  /**
   * Marks one row as active and clears the others. With a filter the focus stays in the field,
   * which names the row through aria-activedescendant; without one the row itself takes the focus,
   * also after a refresh has replaced the focused element.
   */
  #activate(index: number): void {
    this.#active = Math.max(0, index);
    for (const [position, row] of [...this.#list.children].entries()) {
      const isActive = position === this.#active;
      row.classList.toggle('selected', isActive);
      row.setAttribute('aria-selected', String(isActive));
      if (!isActive || !(row instanceof HTMLElement)) continue;
      row.scrollIntoView({ block: 'nearest' });
      if (this.#filter) this.#filter.setAttribute('aria-activedescendant', row.id);
      else row.focus({ preventScroll: true });
    }
  }

  #onKey(event: KeyboardEvent): void {
    // Enter on a button outside the list, such as Cancel, is left to the browser, which presses
    // that button.
    const isOnOtherButton = event.target instanceof HTMLButtonElement && !this.#list.contains(event.target);
    // While an input method is composing, Enter and the arrows belong to it.
    if (event.isComposing || this.#rows.length === 0) return;
    const step = event.key === 'ArrowDown' ? 1 : event.key === 'ArrowUp' ? -1 : 0;
    // Adding the length keeps the remainder from going negative: up from row 0 of 5 gives (0 - 1 +
    // 5) % 5 = 4.
    if (step !== 0) this.#activate((this.#active + step + this.#rows.length) % this.#rows.length);
    else if (event.key === 'Enter' && !isOnOtherButton) this.#rows[this.#active]?.act();
    else return;
    // Also keeps Enter on a focused row from clicking it a second time.
    event.preventDefault();
  }
}

/**
 * The group's name is included, so typing it finds all options of that group.
 */
function searchText(option: PickOption): string {
  return [option.label, option.hint, option.group]
    .map((text) => (text === undefined ? '' : label(text)))
    .join(' ')
    .toLowerCase();
}
