/*
 * Turns the visible nodes of a tree into row elements and finds the node again for an element that
 * was clicked. Each node remembers its element together with a summary of its look, and the
 * element is reused as long as the summary is the same. The cursor is drawn separately after the
 * rows, so moving it makes no row anew.
 */
import { t } from '#contracts/shared/i18n/translation.ts';
import { element, setAttribute } from '../../../../ui/kit/element.ts';
import { arrangeChildren } from '../drawings.ts';
import { TREE_DRAWING_BUDGET_ROWS } from '../limits.ts';
import { isBranchLike, type TreeNode } from './tree-nodes.ts';
import { liveLabel } from '../../../../ui/kit/live-label.ts';

const INDENT_PX = 14;

interface DrawnRow {
  readonly element: HTMLElement;
  readonly look: string;
}

/** The elements of one tree. A row is made anew only when it looks different. */
export class TreeRows {
  readonly #tree: HTMLElement;
  readonly #idPrefix: string;
  /**
   * Weak in both directions, so nodes that the tree drops can be collected with their elements.
   */
  readonly #drawn = new WeakMap<TreeNode, DrawnRow>();
  readonly #nodes = new WeakMap<Element, TreeNode>();
  #cursorRow: HTMLElement | undefined;
  /**
   * Only ever grows, so an id is not given out twice within the tree.
   */
  #count = 0;

  constructor(tree: HTMLElement, idPrefix: string) {
    this.#tree = tree;
    this.#idPrefix = idPrefix;
  }

  draw(visible: readonly TreeNode[]): void {
    arrangeChildren(
      this.#tree,
      visible.map((node) => this.#rowOf(node)),
    );
    // Marks the tree as busy while it has more rows than the drawing budget.
    setAttribute(this.#tree, 'aria-busy', visible.length > TREE_DRAWING_BUDGET_ROWS || undefined);
  }

  drawNotice(notice: 'treeUnavailable' | 'treeLoading' | 'treeEmpty'): void {
    const attributes = { class: 'plugin-tree-notice', role: 'treeitem', 'aria-disabled': true };
    const line = element('div', attributes);
    // The notice takes the place of all rows. Their elements stay known to their nodes and can
    // return with the next draw.
    this.#tree.replaceChildren(liveLabel(line, () => (line.textContent = t(`plugins.${notice}`))));
    this.#tree.removeAttribute('aria-busy');
  }

  /** Touches the row that had the cursor and the one that gets it. */
  drawCursor(node: TreeNode | undefined): HTMLElement | undefined {
    const row = node && this.#drawn.get(node)?.element;
    // When the row was made anew, the two are different elements of one node. When nothing
    // changed, both are the same row and it simply keeps its mark.
    for (const each of [this.#cursorRow, row]) {
      each?.classList.toggle('plugin-tree-row-focused', each === row);
      each?.setAttribute('aria-selected', String(each === row));
    }
    setAttribute(this.#tree, 'aria-activedescendant', row?.id);
    return (this.#cursorRow = row);
  }

  nodeAt(target: EventTarget | null): TreeNode | undefined {
    // A click mostly lands on a span inside the row, so the search goes upwards. A notice has no
    // such attribute and gives undefined.
    const row = target instanceof Element ? target.closest('[data-tree-node]') : null;
    return row ? this.#nodes.get(row) : undefined;
  }

  #rowOf(node: TreeNode): HTMLElement {
    const { row, depth, expanded, loading } = node;
    const isBranch = isBranchLike(node);
    const arrow = expanded ? '▾' : '▸';
    const mark = isBranch && (loading ? '…' : arrow);
    // Whatever can change in a row's drawing must be part of this, or the old element stays. Depth
    // is left out because it is fixed for a node.
    const look = JSON.stringify([mark, expanded, row.label, row.detail]);
    const known = this.#drawn.get(node);
    if (known?.look === look) return known.element;
    // A remade row keeps its former id, so references by id stay valid. The indent starts at depth
    // 1 with 0px; depth 3 gives 28px.
    const made = element(
      'div',
      {
        id: known?.element.id ?? `${this.#idPrefix}:${++this.#count}`,
        class: 'plugin-tree-row',
        role: 'treeitem',
        'aria-level': depth,
        'aria-selected': false,
        'aria-expanded': isBranch ? expanded : undefined,
        'data-tree-node': row.id,
        '--indent': `${(depth - 1) * INDENT_PX}px`,
      },
      element('span', { class: 'plugin-tree-toggle', 'aria-hidden': true }, mark),
      element('span', { class: 'plugin-tree-label', title: row.label }, row.label),
      row.detail && element('span', { class: 'plugin-tree-detail' }, row.detail),
    );
    this.#drawn.set(node, { element: made, look });
    this.#nodes.set(made, node);
    return made;
  }
}
