/*
 * Keeps a plugin's trees on screen, loading the children of a row when it is first opened. An
 * operation names the tree and the rows to open; answers, invalidations, clicks and keys then
 * change the nodes, and a redraw works out the visible rows from them. The cursor and the open
 * state live here, while the plugin hears of expansions and selections through events. Answers
 * arrive late, so each is checked against the tree's life before it is stored.
 */
import { PLUGIN_TREE_LIMITS } from '#contracts/plugin-api/views/operations/limits.ts';
import type { PluginTreeRow, PluginViewTree } from '#contracts/plugin-api/views/operations/widget-properties.ts';
import type { Steps } from '#core/shared/lifecycle/steps.ts';
import type { TreeInvalidator } from '../../providers/tree-sources.ts';
import type { SurfaceWidget, ViewSurface } from '../../surface/contract.ts';
import { clamp, markWidget, NodeDrawings } from '../drawings.ts';
import { createTreeRoot, descendants, findNodes, isBranchLike, storeChildren, type TreeNode } from './tree-nodes.ts';
import { TreeRows } from './tree-rows.ts';

export interface TreeHostPorts {
  hasSource(treeId: string): boolean;
  /** The row id of the top level is null. It never fails. */
  children(treeId: string, rowId: string | null): Promise<readonly PluginTreeRow[] | null>;
  /**
   * The listener gets the ids of the rows to read again, or null for the whole tree.
   */
  watchInvalidate(treeId: string, listener: TreeInvalidator): { dispose(): void };
}

/** The lazy trees of one view. What is open is the window's to know; the plugin is only told. */
export class PluginViewTreeHost extends NodeDrawings<Tree> {
  readonly ops: NonNullable<SurfaceWidget['ops']> = { tree: ({ id, props }) => this.apply(id, props) };
  readonly #ports: TreeHostPorts;

  constructor(surface: ViewSurface, ports: TreeHostPorts) {
    super(surface);
    this.#ports = ports;
  }

  *apply(nodeId: number, { treeId, expanded = [] }: PluginViewTree): Steps {
    // Another tree on the same node starts afresh: nodes, cursor and subscription of the former
    // one go.
    if (this.drawings.get(nodeId)?.treeId !== treeId) this.release(nodeId);
    (yield* this.take(nodeId, () => new Tree(this.surface, nodeId, treeId, this.#ports))).update(expanded);
  }
}

class Tree {
  readonly treeId: string;
  readonly #surface: ViewSurface;
  readonly #nodeId: number;
  readonly #element: HTMLElement;
  readonly #ports: TreeHostPorts;
  readonly #life = new AbortController();
  readonly #subscription: { dispose(): void };
  readonly #root = createTreeRoot();
  readonly #rows: TreeRows;
  /**
   * The rows in drawn order, which the arrow keys walk through.
   */
  #visible: readonly TreeNode[] = [];
  /**
   * After a draw this is one of the visible rows or undefined.
   */
  #cursor: TreeNode | undefined;
  /** The rows that the plugin wants open. */
  #expanded: readonly string[] = [];

  constructor(surface: ViewSurface, nodeId: number, treeId: string, ports: TreeHostPorts) {
    const tree = surface.element(nodeId);
    const { signal } = this.#life;
    this.treeId = treeId;
    this.#surface = surface;
    this.#nodeId = nodeId;
    this.#element = tree;
    this.#ports = ports;
    this.#rows = new TreeRows(tree, `${surface.scope}:${nodeId}`);
    this.#subscription = ports.watchInvalidate(treeId, (rowIds) => this.#invalidate(rowIds));
    markWidget(tree, 'tree', signal, { role: 'tree', tabindex: '0' });
    tree.addEventListener('keydown', (event) => this.#onKey(event), { signal });
    tree.addEventListener('click', (event) => this.#onClick(event), { signal });
  }

  update(expanded: readonly string[]): void {
    this.#expanded = expanded;
    this.#element.classList.add('plugin-tree');
    // Without a source nothing is fetched, and the draw below shows the notice for an unavailable
    // tree.
    if (this.#ports.hasSource(this.treeId)) this.#open(this.#root);
    this.#restore();
    this.#draw();
  }

  dispose(): void {
    this.#life.abort();
    this.#subscription.dispose();
    this.#element.classList.remove('plugin-tree');
    for (const name of ['aria-activedescendant', 'aria-busy']) this.#element.removeAttribute(name);
  }

  /**
   * Finds loaded nodes only, so an id deeper down has no effect until its row has been loaded and
   * this runs again. It opens rows but closes none that the list leaves out.
   */
  #restore(): void {
    for (const node of findNodes(this.#root, this.#expanded.slice(0, PLUGIN_TREE_LIMITS.expandedIds))) {
      if (isBranchLike(node)) this.#open(node);
    }
  }

  #open(node: TreeNode): void {
    node.expanded = true;
    // Undefined children mean that no answer has come yet. A leaf starts with an empty list and is
    // not asked for.
    if (!node.children) void this.#fetchChildren(node);
  }

  #invalidate(rowIds: readonly string[] | null): void {
    const root = this.#root;
    // Both ways reach loaded nodes only, and of these just the open ones are read again. Their old
    // children stay on screen until the answer.
    const named = rowIds
      ? findNodes(root, rowIds.slice(0, PLUGIN_TREE_LIMITS.invalidateNodes))
      : [root, ...descendants(root)];
    for (const node of named) if (node.expanded) void this.#fetchChildren(node);
    // The fetches above set `loading` before their first wait, so this draw already shows the
    // marks.
    this.#draw();
  }

  /** The caller draws the loading mark. */
  async #fetchChildren(node: TreeNode): Promise<void> {
    // One request per node at a time; a second wish during the wait is dropped.
    if (node.loading) return;
    node.loading = true;
    const isRoot = node === this.#root;
    const rows = await this.#ports.children(this.treeId, isRoot ? null : node.row.id);
    // The tree may have been disposed during the wait; a late answer must not draw into the
    // element.
    if (this.#life.signal.aborted) return;
    // Has to be worked out before `storeChildren`, which sets the children. Only the first rows of
    // the root reopen what the plugin wanted, so later reads do not undo what the person closed.
    const isFirstAnswer = isRoot && !node.children;
    node.loading = false;
    storeChildren(node, rows);
    if (isFirstAnswer) this.#restore();
    this.#draw();
  }

  #draw(): void {
    const root = this.#root;
    const hasSource = this.#ports.hasSource(this.treeId);
    this.#visible = hasSource ? [...descendants(root, true)] : [];
    // A row that vanished or lies under a closed one cannot hold the cursor.
    if (this.#cursor && !this.#visible.includes(this.#cursor)) this.#cursor = undefined;
    if (this.#visible.length > 0) this.#rows.draw(this.#visible);
    else if (!hasSource) this.#rows.drawNotice('treeUnavailable');
    else this.#rows.drawNotice(root.loading || !root.children ? 'treeLoading' : 'treeEmpty');
    // Comes after the rows, because a row that was made anew has lost its cursor mark.
    this.#rows.drawCursor(this.#cursor);
  }

  #moveCursor(node: TreeNode | undefined): void {
    this.#cursor = node;
    this.#rows.drawCursor(node)?.scrollIntoView({ block: 'nearest' });
  }

  /**
   * A branch toggles in either case; `activates` matters for a leaf only, which is selected by a
   * key or a double click.
   */
  #toggleOrSelect(node: TreeNode, activates: boolean): void {
    const data = { treeId: this.treeId, treeRow: node.row.id };
    if (isBranchLike(node)) {
      const expanded = !node.expanded;
      node.expanded = expanded;
      this.#surface.emit(this.#nodeId, 'tree-expand', { ...data, expanded });
      if (expanded) this.#open(node);
      this.#draw();
    } else if (activates) {
      this.#surface.emit(this.#nodeId, 'tree-select', data);
    }
  }

  #onClick({ target, detail }: MouseEvent): void {
    const node = this.#rows.nodeAt(target);
    if (!node) return;
    this.#moveCursor(node);
    // `detail` is the click count, so the first click on a leaf only moves the cursor.
    this.#toggleOrSelect(node, detail >= 2);
  }

  #onKey(event: KeyboardEvent): void {
    const visible = this.#visible;
    const node = this.#cursor ?? visible[0];
    if (!node) return;
    // The clamp stops at both ends: in five rows, a step down from index 4 gives 5 and is held at
    // 4. It also turns the infinite steps of Home and End into the first and last row.
    const step = (by: number): void =>
      this.#moveCursor(visible[clamp(visible.indexOf(node) + by, 0, visible.length - 1)]);
    const toggle = (): void => {
      this.#moveCursor(node);
      this.#toggleOrSelect(node, true);
    };
    // ArrowRight opens a closed branch, and on an open one moves to the next visible row, its
    // first child. ArrowLeft closes an open row or goes to the parent. At depth 1 the parent is
    // the undrawn root, so the cursor stays.
    const actions: Record<string, () => void> = {
      ArrowDown: () => step(1),
      ArrowUp: () => step(-1),
      Home: () => step(-Infinity),
      End: () => step(Infinity),
      ArrowRight: () => (isBranchLike(node) && !node.expanded ? toggle() : step(node.children?.length ? 1 : 0)),
      ArrowLeft: () => (node.expanded ? toggle() : this.#moveCursor(node.depth > 1 ? node.parent : node)),
      Enter: toggle,
      ' ': toggle,
    };
    const act = actions[event.key];
    if (!act) return;
    // Only for keys with an action, which would otherwise also scroll the page; others keep their
    // default.
    event.preventDefault();
    act();
  }
}
