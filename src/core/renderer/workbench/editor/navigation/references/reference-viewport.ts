/*
 * Draws a long list of rows as absolutely placed nodes, of which only a part is in the page. A
 * projection comes in through adopt, and render then works out from the scroll position which
 * records are wanted, removes the other nodes and mounts or moves the wanted ones. Scrolling,
 * resizing and a change of the selected key lead to render as well. All positions are an index
 * times TREE_ROW_HEIGHT_PX, so every row must have exactly that height. The selection works
 * through logical, which counts all rows of the projection, mounted or not.
 */
import { TREE_ROW_HEIGHT_PX } from '../../../../ui/explorer/limits.ts';
import { element } from '../../../../ui/kit/element.ts';
import type { GraphRecord, ReferenceProjection } from './reference-graph.ts';
import { setExpanded, type TreeRowParts } from './tree-rows.ts';
import type { LogicalRows } from './tree-selection.ts';

/** For a tree that is not on screen. */
const ASSUMED_HEIGHT_PX = 16 * TREE_ROW_HEIGHT_PX;
/**
 * Extra rows above and below the view, so that a short scroll meets rows that are there already.
 */
const OVERSCAN_ROWS = 5;

interface Mounted extends TreeRowParts {
  /** All that the row shows. */
  readonly look: string;
}

/**
 * A key can stay while its content changes, such as the count of a file after a rerun. Comparing
 * this text tells whether the row has to be built again.
 */
function lookOf({ label, detail, path, count, preview }: GraphRecord): string {
  return JSON.stringify([label, detail, path, count, preview]);
}

/** Keeps in the page only the rows around what is in view, the selected one, and those above them in the tree. */
export class ReferenceViewport {
  readonly logical: LogicalRows;
  readonly #tree: HTMLElement;
  readonly #create: (record: GraphRecord) => TreeRowParts;
  readonly #content = element('div', { class: 'reference-content', role: 'none' });
  /**
   * By record key. A row is mounted only together with its parents.
   */
  readonly #mounted = new Map<string, Mounted>();
  readonly #lifetime = new AbortController();
  readonly #resizes = new ResizeObserver(() => this.#schedule());
  #projection: ReferenceProjection | null = null;
  #selected: string | null = null;
  #frame: number | undefined;

  constructor(tree: HTMLElement, create: (record: GraphRecord) => TreeRowParts) {
    this.#tree = tree;
    this.#create = create;
    tree.append(this.#content);
    tree.addEventListener('scroll', () => this.render(), { passive: true, signal: this.#lifetime.signal });
    this.#resizes.observe(tree);
    this.logical = {
      count: () => this.#projection?.rows.length ?? 0,
      index: (row) => this.#indexOf(row.dataset['key']),
      at: (index) => this.at(index),
      parent: (row) => this.#mounted.get(this.record(row)?.parent?.key ?? '')?.row ?? null,
      nextNavigable: (index, direction) => {
        const navigable = this.#projection?.navigable ?? [];
        const place = navigable.indexOf(index);
        // With navigable 2, 3, 6, going forward from 6 wraps to 2, and going back from 2 gives
        // place -1, which at reads as the last, 6. From a row that is no line, forward starts at
        // the first line and back at the last. An empty list gives undefined.
        return navigable.at(place < 0 ? Math.min(direction, 0) : (place + direction) % navigable.length);
      },
    };
  }

  /** Rows that look as before stay in the page. */
  adopt(projection: ReferenceProjection | null): void {
    this.#projection = projection;
    for (const [key, { look }] of this.#mounted) {
      const record = projection?.graph.byKey.get(key);
      // Rows mounted below a removed one stay in the map; #ensure moves them over once their
      // parent has a new node.
      if (!record || lookOf(record) !== look) this.#unmount(key);
    }
    this.render();
  }

  record(row: HTMLElement): GraphRecord | undefined {
    return this.#projection?.graph.byKey.get(row.dataset['key'] ?? '');
  }

  /** Keeps a record's row in the page wherever the tree is scrolled, and answers it; null for one that is not shown. */
  restore(key: string | null): HTMLElement | null {
    this.#selected = key;
    this.render();
    return this.#mounted.get(key ?? '')?.row ?? null;
  }

  restoreScroll(top: number): void {
    const { clientHeight } = this.#tree;
    const highest = Math.max(0, this.logical.count() * TREE_ROW_HEIGHT_PX - clientHeight);
    // On screen the position is held within the rows there are. Off screen the height is 0 and no
    // limit can be worked out, so top is set as it is.
    this.#tree.scrollTop = clientHeight > 0 ? Math.min(top, highest) : top;
    this.render();
  }

  /**
   * Scrolls no further than needed to bring the row into view and answers it. In a view of 10 rows
   * at the top, index 12 scrolls by 3 rows and becomes the last one; an index above the view
   * becomes the first.
   */
  at(index: number): HTMLElement | null {
    const record = this.#projection?.rows[index];
    if (!record) return null;
    const tree = this.#tree;
    const top = index * TREE_ROW_HEIGHT_PX;
    tree.scrollTop = Math.min(
      top,
      Math.max(tree.scrollTop, top + TREE_ROW_HEIGHT_PX - (tree.clientHeight || ASSUMED_HEIGHT_PX)),
    );
    // The scroll event comes later, so the row has to be mounted now to be returned.
    this.render();
    return this.#mounted.get(record.key)?.row ?? null;
  }

  render(): void {
    const projection = this.#projection;
    const rows = projection?.rows ?? [];
    // The full height of all rows, so the scrollbar fits the whole list.
    this.#content.style.height = `${rows.length * TREE_ROW_HEIGHT_PX}px`;
    if (!projection) return;
    const { scrollTop, clientHeight } = this.#tree;
    // Scrolled down by 100 rows in a view of 10, first is 95 and end is 115, so the rows 95 to 114
    // are wanted.
    const first = Math.max(0, Math.floor(scrollTop / TREE_ROW_HEIGHT_PX) - OVERSCAN_ROWS);
    const end = Math.ceil((scrollTop + (clientHeight || ASSUMED_HEIGHT_PX)) / TREE_ROW_HEIGHT_PX) + OVERSCAN_ROWS;
    const wanted = new Map<string, GraphRecord>();
    const want = (record: GraphRecord | undefined): void => {
      if (!record || wanted.has(record.key)) return;
      // Parents enter the map before their children. #ensure relies on that order, since it looks
      // up the parent's mounted node.
      want(record.parent);
      wanted.set(record.key, record);
    };
    // A selected key that is not shown has the index -1, which reads undefined and is passed over
    // by want.
    for (const record of [...rows.slice(first, end), rows[this.#indexOf(this.#selected)]]) want(record);
    for (const key of this.#mounted.keys()) if (!wanted.has(key)) this.#unmount(key);
    for (const record of wanted.values()) this.#ensure(record, projection);
  }

  dispose(): void {
    this.#lifetime.abort();
    this.#resizes.disconnect();
    if (this.#frame !== undefined) cancelAnimationFrame(this.#frame);
    // After the listeners and the waiting frame are gone, this takes out the remaining rows.
    this.adopt(null);
  }

  #schedule(): void {
    // Many resizes before the next frame lead to one render. The field is cleared first in the
    // callback so that a later resize can ask again.
    this.#frame ??= requestAnimationFrame(() => {
      this.#frame = undefined;
      this.render();
    });
  }

  #indexOf(key: string | null | undefined): number {
    return this.#projection?.positions.get(key ?? '') ?? -1;
  }

  #unmount(key: string): void {
    this.#mounted.get(key)?.node.remove();
    this.#mounted.delete(key);
  }

  /** Its parent is in the page already. Siblings stand in the order of their rows. */
  #ensure(record: GraphRecord, { expanded }: ReferenceProjection): void {
    const { key, parent } = record;
    const parts = this.#mounted.get(key) ?? { ...this.#create(record), look: lookOf(record) };
    const { node, row } = parts;
    const index = this.#indexOf(key);
    // The parent was ensured earlier in the same pass, so the lookup can't fail.
    const host = parent ? this.#mounted.get(parent.key)!.children : this.#content;
    this.#mounted.set(key, parts);
    node.dataset['key'] = row.dataset['key'] = key;
    if (node.parentElement !== host) {
      // With siblings at 2 and 9, a row with index 5 goes before 9; with none later it goes last.
      // This keeps the order in the page that of the rows, whatever the direction of scrolling.
      const later = [...host.children].find((sibling) => this.#indexOf(sibling.getAttribute('data-key')) > index);
      host.insertBefore(node, later ?? null);
    }
    // Measured from the parent's row, because the node lies inside the parent's children: index 7
    // under a parent at 4 stands 3 rows down.
    node.style.top = `${(index - (parent ? this.#indexOf(parent.key) : 0)) * TREE_ROW_HEIGHT_PX}px`;
    setExpanded(row, expanded.get(key) ?? false);
  }
}
