/*
 * Shows the answer of a text search as a flat list of rows, in the element that otherwise holds
 * the tree. The hits are grouped by file into rows and handed to a virtual view, which calls back
 * to create and update the elements it draws. Clicks, keys and drawing share the index of the
 * active row: choosing sets it, scrolls there and repaints, and opening reads it. The owner has to
 * pass on clicks, keys and redraws, since nothing here listens for events itself.
 */
import type { SearchAnswer, SearchHit } from '#contracts/shared/channels/search.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { relativeWithin } from '#core/shared/files/path-relation.ts';
import { element, setAttribute } from '../kit/element.ts';
import { workspaceEntryIcon } from '../kit/file-icon.ts';
import { TREE_ROW_HEIGHT_PX } from './limits.ts';
import { baseName } from '#core/shared/files/base-name.ts';
import { visibleText } from '#core/shared/text/visible-text.ts';
import { ACTIVE_ROW_ID } from './tree/render.ts';
import { TreeVirtual } from './tree/virtual.ts';

type ResultRow = { readonly key: string } & (
  | { readonly kind: 'file'; readonly path: string; readonly hits: readonly SearchHit[] }
  | { readonly kind: 'hit'; readonly hit: SearchHit }
  | { readonly kind: 'note'; readonly hits: number }
);

export interface SearchResultPorts {
  readonly tree: HTMLElement;
  /** Fills an element with the line of a hit, the match marked. */
  renderHitText(target: HTMLElement, hit: SearchHit): void;
  open(hit: SearchHit): void;
}

/** What a search found, in the place of the tree: each file with its lines below it. */
export class SearchResults {
  readonly #ports: SearchResultPorts;
  readonly #view: TreeVirtual<ResultRow>;
  #scope = '';
  /**
   * An index into the view's rows, or -1 while nothing is chosen, so that the first ArrowDown
   * lands on row 0.
   */
  #active = -1;

  constructor(ports: SearchResultPorts) {
    this.#ports = ports;
    this.#view = new TreeVirtual<ResultRow>(ports.tree, {
      canReuse: false,
      create: (row) => this.#create(row),
      update: (drawn, row) => {
        // Rows are compared as objects. The id has to leave a row that is no longer active, as it
        // may stand on one element at a time.
        const isActive = this.#view.rows[this.#active] === row;
        drawn.classList.toggle('selected', isActive);
        drawn.classList.toggle('active', isActive);
        setAttribute(drawn, 'id', isActive ? ACTIVE_ROW_ID : undefined);
      },
    });
  }

  get isVisible(): boolean {
    return this.#view.isVisible;
  }

  show(scope: string, { hits, truncated }: SearchAnswer): void {
    this.#scope = scope;
    this.#active = -1;
    // Files keep the order in which they first appear in the answer, and the hits of one file come
    // together even if the answer scatters them.
    const files = Map.groupBy(hits, ({ path }) => path);
    // The note of a truncated answer is a row like the others: keys can reach it, but it has no
    // hit to open.
    const rows: ResultRow[] = truncated ? [{ key: 'note', kind: 'note', hits: hits.length }] : [];
    for (const [path, found] of files) {
      rows.push({ key: path, kind: 'file', path, hits: found });
      // The line break keeps a hit's key apart from the file's own, which is the bare path. The
      // number is the hit's place within its file, from 0.
      for (const [at, hit] of found.entries()) rows.push({ key: `${path}\n${at}`, kind: 'hit', hit });
    }
    this.#view.show(rows);
  }

  hide(): void {
    this.#view.resetVirtualTree();
  }

  draw(): void {
    this.#view.renderVirtualWindow();
  }

  onClick(target: Element): void {
    const key = target.closest<HTMLElement>('[data-result-key]')?.dataset['resultKey'];
    this.#choose(this.#view.rows.findIndex((row) => row.key === key));
    this.#open();
  }

  onKey(event: KeyboardEvent): void {
    if (event.target !== this.#ports.tree || event.ctrlKey || event.metaKey || event.altKey) return;
    // One row less than fits, so that a row stays in sight as a bearing: 240 px hold 10 rows and
    // make a page of 9.
    const page = Math.max(1, Math.floor(this.#ports.tree.clientHeight / TREE_ROW_HEIGHT_PX) - 1);
    const target = {
      ArrowDown: this.#active + 1,
      ArrowUp: this.#active - 1,
      PageDown: this.#active + page,
      PageUp: this.#active - page,
      Home: 0,
      End: this.#view.rows.length - 1,
    }[event.key];
    // Stops at either end: among 12 rows, a page of 9 from row 5 gives 14 and lands on row 11.
    if (target !== undefined) this.#choose(Math.max(0, Math.min(target, this.#view.rows.length - 1)));
    else if (event.key === 'Enter') this.#open();
    else return;
    event.preventDefault();
    event.stopPropagation();
  }

  #choose(index: number): void {
    if (index < 0) return;
    this.#active = index;
    this.#view.scrollTo(index);
    this.#view.repaint();
  }

  #open(): void {
    const row = this.#view.rows[this.#active];
    // A file row opens at its first hit.
    const hit = row?.kind === 'hit' ? row.hit : row?.kind === 'file' ? row.hits[0] : undefined;
    if (hit) this.#ports.open(hit);
  }

  #create(row: ResultRow): HTMLElement {
    const attributes = { role: 'treeitem', 'data-result-key': row.key };
    switch (row.kind) {
      case 'note':
        return element(
          'div',
          { ...attributes, class: 'tree-row tree-search-note' },
          t('findInFiles.truncated', { hits: row.hits }),
        );
      case 'file': {
        const { hits, path } = row;
        const name = baseName(path);
        // Cuts off the name and the separator before it: src/a.ts leaves src, and a.ts right in
        // the scope leaves an empty text.
        const folder = (relativeWithin(this.#scope, path) ?? path).slice(0, -name.length - 1);
        return element(
          'div',
          { ...attributes, class: 'tree-row search-file', title: path, 'aria-level': 1 },
          workspaceEntryIcon(name, false),
          element('span', { class: 'tree-name' }, visibleText(name)),
          element('span', { class: 'tree-search-folder' }, folder),
          element('span', { class: 'v-count tree-search-count' }, hits.length),
        );
      }
      case 'hit': {
        const text = element('span', { class: 'tree-search-text' });
        this.#ports.renderHitText(text, row.hit);
        // A hit counts its lines from 0, the person from 1.
        return element(
          'div',
          { ...attributes, class: 'tree-row tree-search-hit', title: row.hit.text.trim(), 'aria-level': 2 },
          element('span', { class: 'tree-search-line' }, row.hit.line + 1),
          text,
        );
      }
    }
  }
}
