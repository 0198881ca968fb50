/*
 * Shows the locations of a peek as a listbox grouped by file, and tracks which one is selected.
 * Rows appear at once with their positions, and their line texts follow when the file has been
 * read. Clicks and keys go through one selection method, which updates the row, the scroll
 * position and the owner; a double click or Enter asks the owner to open the entry. The total
 * number of rows is capped, and a note tells how many were left out.
 */
import { t } from '#contracts/shared/i18n/translation.ts';
import { baseName } from '#core/shared/files/base-name.ts';
import { element } from '../../../../ui/kit/element.ts';
import { fileIconImage } from '../../../../ui/kit/file-icon.ts';
import { MAX_LINE_TEXT, MAX_LISTED_LOCATIONS } from '../limits.ts';
import type { LocationGroup, LspLocation } from '../locations.ts';

export interface PeekEntry {
  readonly filePath: string;
  readonly location: LspLocation;
  readonly row: HTMLElement;
}

export interface PeekListPorts {
  displayPath(filePath: string): string;
  readText(filePath: string): Promise<string | null>;
  selected(entry: PeekEntry): void;
  open(entry: PeekEntry): void;
}

/** The results of a peek, file by file. */
export class PeekList {
  readonly el = element('div', {
    class: 'peek-list',
    role: 'listbox',
    tabindex: 0,
    onkeydown: (event) => this.#onListKey(event),
  });
  /**
   * Flat across all files, in display order. An entry's index here is also the number in its row's
   * id and the value that selection works with.
   */
  readonly entries: PeekEntry[] = [];
  readonly #ports: PeekListPorts;
  readonly #note = element('div', { class: 'navigation-note', 'aria-hidden': true });
  readonly #omitted: number;
  #selected = -1;

  constructor(groups: readonly LocationGroup[], ports: PeekListPorts) {
    // Must come first, since adding a file already calls the ports for its path and text.
    this.#ports = ports;
    for (const group of groups) if (this.entries.length < MAX_LISTED_LOCATIONS) this.#addFile(group);
    // Counts locations, not files: 8 locations with 5 rows made leave 3 omitted.
    this.#omitted = groups.reduce((sum, { locations }) => sum + locations.length, 0) - this.entries.length;
    if (this.#omitted > 0) this.el.append(this.#note);
  }

  get current(): PeekEntry | undefined {
    return this.entries[this.#selected];
  }

  select(index: number): void {
    const entry = this.entries[index];
    // An index out of range is ignored, and selecting the same row again does not notify the owner
    // twice.
    if (!entry || index === this.#selected) return;
    this.current?.row.setAttribute('aria-selected', 'false');
    this.#selected = index;
    entry.row.setAttribute('aria-selected', 'true');
    this.el.setAttribute('aria-activedescendant', entry.row.id);
    this.revealSelection();
    this.#ports.selected(entry);
  }

  /** Scrolls the list alone, not the editor around it. */
  revealSelection(): void {
    const row = this.current?.row.getBoundingClientRect();
    const { top, bottom } = this.el.getBoundingClientRect();
    // Leaves one row's height free above when scrolling up. With a list from 100 to 300, a 20 high
    // row at 90 gives 90 - 20 - 100, so it scrolls up by 30; a row ending at 320 scrolls down by
    // 20.
    if (row) this.el.scrollTop += Math.min(0, row.top - row.height - top) + Math.max(0, row.bottom - bottom);
  }

  /**
   * The constructor sets neither text, so this has to run once after construction as well as after
   * a change of language.
   */
  refreshLabels(): void {
    this.el.ariaLabel = t('peek.results');
    if (this.#omitted > 0) this.#note.textContent = t('navigation.more', { count: this.#omitted });
  }

  #addFile({ filePath, locations }: LocationGroup): void {
    const path = this.#ports.displayPath(filePath);
    const first = this.entries.length;
    // A file gets just the room that is left under the cap, so the last one may be listed in part,
    // while its count still shows all its locations.
    const entries = locations.slice(0, MAX_LISTED_LOCATIONS - first).map((location, at): PeekEntry => {
      const { line, character } = location.range.start;
      const index = first + at;
      const row = element(
        'div',
        {
          id: `peek-result-${index}`,
          class: 'peek-row',
          role: 'option',
          'aria-selected': false,
          onclick: () => this.select(index),
          // The entry is looked up at the time of the click, because it is not yet in the list
          // while its row is being built.
          ondblclick: () => this.#ports.open(this.entries[index]!),
        },
        element('span', { class: 'peek-position' }, `${line + 1}:${character + 1}`),
        element('span', { class: 'peek-text' }),
      );
      return { filePath, location, row };
    });
    const file = element(
      'div',
      { class: 'peek-file', title: filePath, 'aria-hidden': true, onclick: () => this.select(first) },
      fileIconImage(baseName(filePath)),
      element('span', { class: 'peek-name' }, baseName(filePath)),
      element('span', { class: 'peek-folder' }, path.slice(0, Math.max(0, path.lastIndexOf('/')))),
      element('span', { class: 'v-count' }, locations.length),
    );
    this.entries.push(...entries);
    this.el.append(element('div', { role: 'group', 'aria-label': path }, file, ...entries.map(({ row }) => row)));
    void this.#fillLineText(filePath, entries);
  }

  async #fillLineText(filePath: string, entries: readonly PeekEntry[]): Promise<void> {
    // A file that can't be read gives null and so no lines, which leaves its rows with a position
    // and an empty text. The split accepts all three line endings that LSP counts by.
    const lines = (await this.#ports.readText(filePath))?.split(/\r\n|\r|\n/) ?? [];
    for (const { row, location } of entries) {
      row.lastElementChild!.textContent = lines[location.range.start.line]?.trim().slice(0, MAX_LINE_TEXT) ?? '';
    }
  }

  #onListKey(event: KeyboardEvent): void {
    const [at, { length }] = [this.#selected, this.entries];
    // F4 goes round while the arrows stop at the ends. Adding the length keeps Shift+F4 from going
    // negative: from 0 of 3 it gives (0 + 3 - 1) % 3, which is 2.
    const next = {
      F4: (at + length + (event.shiftKey ? -1 : 1)) % length,
      ArrowDown: Math.min(at + 1, length - 1),
      ArrowUp: Math.max(at - 1, 0),
      Home: 0,
      End: length - 1,
    }[event.key];
    // Shift is missing from this check because Shift+F4 goes backwards. Other keys pass on
    // untouched, whereas handled ones are stopped, so that nothing around the list acts on them
    // too.
    if (event.altKey || event.ctrlKey || event.metaKey || (next === undefined && event.key !== 'Enter')) return;
    event.preventDefault();
    event.stopPropagation();
    if (next !== undefined) this.select(next);
    else if (this.current) this.#ports.open(this.current);
  }
}
