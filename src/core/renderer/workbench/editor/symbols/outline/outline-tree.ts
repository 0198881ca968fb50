/*
 * Draws a prepared outline as a virtual tree and turns keys and clicks into selection changes and
 * port calls. `show` brings in the rows together with a memory object that stays shared with the
 * caller, and `#select` writes the chosen key into that object. Painting then compares each drawn
 * row's key with the stored one, so selection is not kept on the rows themselves. Expanding,
 * opening and typing leave through the ports, and the result comes back as another `show`.
 */
import { t } from '#contracts/shared/i18n/translation.ts';
import { TreeVirtual } from '../../../../ui/explorer/tree/virtual.ts';
import { element, setAttribute } from '../../../../ui/kit/element.ts';
import { icon } from '../../../../ui/kit/icon.ts';
import { symbolKindIcon } from '../symbol-icon.ts';
import { EMPTY_OUTLINE, type PreparedOutline } from './outline-preparation.ts';
import type { OutlineRow } from './outline-rows.ts';

export interface OutlineTreePorts {
  /** Without `expand` the row's state is turned over. */
  toggleRow(row: OutlineRow, expand?: boolean): void;
  open(row: OutlineRow, focus: boolean): void;
  /** A character was typed on the rows. */
  typed(character: string): void;
}

/** What is kept of a document while others are shown. */
export interface OutlineMemory {
  readonly collapsed: Set<string>;
  /**
   * A key rather than an index, so that the selection can be found again when the rows change
   * place.
   */
  selectedKey?: string | undefined;
}

/**
 * One id is enough because one row is selected at a time; `aria-activedescendant` on the tree
 * points to it while the keyboard focus stays on the tree.
 */
const SELECTED_ID = 'outline-selected-row';

/** The outline's rows: those in sight are drawn, one is selected, and keys and clicks act on it. */
export class OutlineTree {
  readonly element = element('div', {
    class: 'outline-tree',
    role: 'tree',
    tabindex: 0,
    onscroll: () => this.#viewport.renderVirtualWindow(),
    onkeydown: (event) => this.onTreeKey(event),
    onclick: (event) => this.#onClick(event),
  });
  readonly #ports: OutlineTreePorts;
  readonly #viewport: TreeVirtual<OutlineRow>;
  /**
   * Leads from a drawn element back to its row, for clicks and for telling whether a repaint has
   * new content. Weak keys let elements that are no longer drawn be collected.
   */
  readonly #drawnRows = new WeakMap<Element, OutlineRow>();
  readonly #resizes = new ResizeObserver(() => this.#viewport.renderVirtualWindow());
  #prepared = EMPTY_OUTLINE;
  #memory: OutlineMemory = { collapsed: new Set() };

  constructor(ports: OutlineTreePorts) {
    this.#ports = ports;
    this.#viewport = new TreeVirtual<OutlineRow>(this.element, {
      canReuse: false,
      create: (row) => {
        const made = outlineRowElement(row);
        this.#drawnRows.set(made, row);
        return made;
      },
      update: (drawn, row) => this.#paint(drawn, row),
      drawn: () => {
        // The selected row may be scrolled out of the drawn window, and the tree must not refer to
        // an id that no element carries.
        const isDrawn = this.#viewport.elementOf(this.#memory.selectedKey ?? '') !== undefined;
        setAttribute(this.element, 'aria-activedescendant', isDrawn ? SELECTED_ID : undefined);
      },
    });
    this.#resizes.observe(this.element);
  }

  show(prepared: PreparedOutline, memory: OutlineMemory, revealSelection: boolean): void {
    // Another memory object means another document, which starts at the top; the same object keeps
    // the scroll position. The comparison has to come before `#memory` is replaced.
    if (memory !== this.#memory) this.element.scrollTop = 0;
    this.#prepared = prepared;
    this.#memory = memory;
    this.element.hidden = prepared.rows.length === 0;
    this.#viewport.show(prepared.rows);
    const index = prepared.indexes.get(memory.selectedKey ?? '');
    if (revealSelection && index !== undefined) this.#viewport.scrollTo(index);
  }

  clear(): void {
    // A fresh memory keeps the last document's collapsed keys and selection intact for its return.
    this.show(EMPTY_OUTLINE, { collapsed: new Set() }, false);
  }

  /** Without a selection, the first row is selected. */
  moveSelection(delta: number): void {
    const index = this.#prepared.indexes.get(this.#memory.selectedKey ?? '');
    // The sum may leave the list, as `#select` limits it: from index 4 of five rows, a delta of 1
    // asks for 5 and stays at 4.
    this.#select(index === undefined ? 0 : index + delta);
  }

  onTreeKey(event: KeyboardEvent): void {
    // Shift is let through, since it takes part in typing capitals.
    if (event.ctrlKey || event.metaKey || event.altKey) return;
    const { key } = event;
    const row = this.#prepared.byKey.get(this.#memory.selectedKey ?? '');
    switch (key) {
      case 'Home':
      case 'End':
        // `Infinity` is cut down to the last index by `#select`.
        this.#select(key === 'Home' ? 0 : Infinity);
        break;
      case 'ArrowDown':
      case 'ArrowUp':
        this.moveSelection(key === 'ArrowDown' ? 1 : -1);
        break;
      case 'ArrowRight':
        // A closed parent opens and keeps the selection; an open one, or a leaf, passes the
        // selection to the next row.
        if (row?.hasChildren && !row.expanded) this.#ports.toggleRow(row, true);
        else this.moveSelection(1);
        break;
      case 'ArrowLeft':
        if (row?.expanded) this.#ports.toggleRow(row, false);
        break;
      case 'Enter':
      case ' ':
        // Enter also moves the focus to the opened place, while the space bar leaves it on the
        // tree. Being handled here, a space never reaches `typed`.
        if (row) this.#ports.open(row, key === 'Enter');
        break;
      default:
        // With the `u` flag a character outside the basic plane still counts as one. Longer names
        // such as `Tab` or `Escape` return before `preventDefault`, so they keep their usual
        // effect.
        if (!/^.$/u.test(key)) return;
        this.#ports.typed(key);
    }
    event.preventDefault();
  }

  dispose(): void {
    this.#resizes.disconnect();
    this.clear();
  }

  #select(wanted: number): void {
    const { rows } = this.#prepared;
    // With no rows the upper limit is -1, which is raised to 0, and the check below then finds no
    // row and leaves the memory alone.
    const index = Math.max(0, Math.min(wanted, rows.length - 1));
    if (!rows[index]) return;
    this.#memory.selectedKey = rows[index].key;
    this.#viewport.scrollTo(index);
    // Scrolling may have nothing to do when the row is already in sight, but the selection marks
    // must still move from the old row to the new one.
    this.#viewport.repaint();
  }

  /** One click shows the symbol, and a second one goes there. */
  #onClick({ target, detail }: MouseEvent): void {
    if (!(target instanceof Element)) return;
    const row = this.#drawnRows.get(target.closest('.outline-row') ?? target);
    if (!row) return;
    // The key is stored before a port is called, so a `show` that the port sets off with the same
    // memory already finds the new selection.
    this.#select(this.#prepared.indexes.get(row.key) ?? 0);
    if (row.hasChildren && target.closest('.outline-twistie')) this.#ports.toggleRow(row);
    else this.#ports.open(row, detail > 1);
  }

  #paint(drawn: HTMLElement, row: OutlineRow): void {
    // A drawn element that now stands for another row object is refilled in place, so the element
    // itself survives. `aria-expanded` is removed first because copying attributes can add or
    // replace but not take away, and a row without children has none.
    if (this.#drawnRows.get(drawn) !== row) {
      const fresh = outlineRowElement(row);
      drawn.removeAttribute('aria-expanded');
      for (const { name, value } of fresh.attributes) if (name !== 'style') drawn.setAttribute(name, value);
      drawn.replaceChildren(...fresh.children);
      this.#drawnRows.set(drawn, row);
    }
    const isSelected = row.key === this.#memory.selectedKey;
    setAttribute(drawn, 'aria-selected', isSelected);
    setAttribute(drawn, 'id', isSelected ? SELECTED_ID : undefined);
  }
}

/**
 * Builds each row as unselected; `#paint` adds the selection and the id. Depth counts from zero
 * but `aria-level` from one, so a top row of depth 0 gets level 1.
 */
export function outlineRowElement(row: OutlineRow): HTMLElement {
  const { node, hasChildren, errors, warnings } = row;
  return element(
    'div',
    {
      class: 'outline-row',
      role: 'treeitem',
      title: node.detail ? `${node.name} ${node.detail}` : node.name,
      'data-key': row.key,
      'aria-level': row.depth + 1,
      'aria-posinset': row.position,
      'aria-setsize': row.siblings,
      'aria-expanded': hasChildren ? row.expanded : undefined,
      'aria-selected': false,
      '--depth': row.depth,
    },
    element('span', { class: `outline-twistie${hasChildren ? '' : ' leaf'}` }, hasChildren && icon('chevron-right')),
    symbolKindIcon(node.kind),
    element('span', { class: 'outline-name' }, node.name),
    node.detail && element('span', { class: 'outline-detail' }, node.detail),
    errors > 0 &&
      element('span', { class: 'outline-badge error', title: t('outline.errors', { count: errors }) }, errors),
    warnings > 0 &&
      element('span', { class: 'outline-badge warning', title: t('outline.warnings', { count: warnings }) }, warnings),
  );
}
