/*
 * Builds a table that keeps one page of rows in the document at a time, and a pager to go with it.
 * Every change of page goes through `show`, which records the page in the caller's `place`, draws
 * its rows and sets the state of both buttons; the buttons call it with the neighbouring page. It
 * runs once before the elements are returned, so the caller receives a filled table.
 */
import { t } from '#contracts/shared/i18n/translation.ts';
import { element } from '../../ui/kit/element.ts';
import { kitButton } from '../../ui/kit/kit-button.ts';
import { PROFILE_PAGE_ROWS } from './limits.ts';

export interface ProfileColumn {
  readonly label: string;
  readonly kind?: 'number' | 'source';
}

export interface ProfileTable<Row> {
  readonly columns: readonly ProfileColumn[];
  readonly rows: readonly Row[];
  /** Asked only for the rows that are shown. */
  cells(row: Row): readonly string[];
  /**
   * Without it, Enter and a double click on a row lead nowhere.
   */
  activate?(row: Row): void;
}

const CLASSES = { number: 'v-num', source: 'profile-source' };

/** A table and its pager. `place.page` follows the paging, so that the table can be drawn again where it was. */
export function pagedTable<Row>(table: ProfileTable<Row>, place: { page: number }): HTMLElement[] {
  const { columns, rows } = table;
  const classes = columns.map(({ kind }) => kind && CLASSES[kind]);
  // 401 rows make 3 pages. No rows still make one, so the indicator reads "1 / 1" and both buttons
  // are disabled.
  const pages = Math.max(1, Math.ceil(rows.length / PROFILE_PAGE_ROWS));
  const head = element('tr', {}, ...columns.map(({ label }, index) => element('th', { class: classes[index] }, label)));
  const body = element('tbody');
  const scroller = element(
    'div',
    { class: 'profile-table' },
    element('table', { class: 'v-table' }, element('thead', {}, head), body),
  );
  const turner = (key: 'previous' | 'next', step: number): HTMLButtonElement =>
    kitButton({ label: t(`profiles.${key}`), variant: 'ghost', onClick: () => show(place.page + step) });
  const [previous, next] = [turner('previous', -1), turner('next', 1)];
  const indicator = element('span', { class: 'v-page-info' });

  function drawRow(row: Row): HTMLElement {
    const cells = table.cells(row).map((text, index) => element('td', { class: classes[index] }, text));
    const onkeydown = (event: KeyboardEvent): void => {
      // `drawn` is assigned below, before a key can arrive. At the page's first or last row there
      // is no neighbour, and the key keeps its usual effect.
      const neighbour = { ArrowDown: drawn.nextElementSibling, ArrowUp: drawn.previousElementSibling }[event.key];
      if (event.key === 'Enter') table.activate?.(row);
      else if (neighbour instanceof HTMLElement) neighbour.focus();
      else return;
      event.preventDefault();
    };
    const drawn = element('tr', { tabindex: 0, ondblclick: () => table.activate?.(row), onkeydown }, ...cells);
    return drawn;
  }

  function show(page: number): void {
    place.page = page;
    body.replaceChildren(...rows.slice(page * PROFILE_PAGE_ROWS, (page + 1) * PROFILE_PAGE_ROWS).map(drawRow));
    scroller.scrollTop = 0;
    indicator.textContent = `${page + 1} / ${pages}`;
    previous.disabled = page === 0;
    next.disabled = page + 1 >= pages;
  }

  // The remembered page may lie past the end once there are fewer rows: index 4 becomes 1 when two
  // pages are left.
  show(Math.min(place.page, pages - 1));
  return [scroller, element('div', { class: 'v-pager' }, previous, indicator, next)];
}
