/*
 * Holds the nodes of a view by id and puts them into its tree, within limits on their number and
 * depth. A node has to be added before it can be inserted or serve as a parent. The root is there
 * from the start as id 0 and stays where it is. Misuse throws, and does so before the tree itself
 * is changed.
 */
import { PLUGIN_VIEW_LIMITS } from '#contracts/plugin-api/views/operations/limits.ts';

export type ViewNode = HTMLElement | Text;

/** The nodes of one view by the plugin's ids, and back. */
export class ViewNodeTable {
  readonly #nodes = new Map<number, ViewNode>();
  readonly #ids = new WeakMap<Node, number>();
  /** The most levels that were ever below an element. */
  readonly #heights = new WeakMap<Node, number>();
  readonly #root: HTMLElement;

  constructor(root: HTMLElement) {
    this.#root = root;
    this.add(0, root);
  }

  entries(): Iterable<[number, ViewNode]> {
    return this.#nodes;
  }

  get(nodeId: number): ViewNode | undefined {
    return this.#nodes.get(nodeId);
  }

  idOf(node: Node): number | undefined {
    return this.#ids.get(node);
  }

  /** The id of the node itself, or of the plugin's nearest node around it. */
  nearestId(node: Node | null): number | undefined {
    // Climbs until a known node is found. Outside the view, or inside a shadow root, the climb
    // ends without one and the answer is undefined.
    while (node && !this.#ids.has(node)) node = node.parentNode;
    return node ? this.#ids.get(node) : undefined;
  }

  node(nodeId: number): ViewNode {
    const node = this.#nodes.get(nodeId);
    if (!node) throw new Error(`node ${nodeId} does not exist`);
    return node;
  }

  element(nodeId: number): HTMLElement {
    const node = this.node(nodeId);
    if (node instanceof Text) throw new Error(`node ${nodeId} is a text, not an element`);
    return node;
  }

  add<Added extends ViewNode>(nodeId: number, node: Added): Added {
    const { nodesPerView } = PLUGIN_VIEW_LIMITS;
    if (this.#nodes.has(nodeId)) throw new Error(`node ${nodeId} exists already`);
    // The root takes an entry too, hence no "or equal": with a limit of 3, the third node is added
    // at a size of 3 and the fourth is refused at 4.
    if (this.#nodes.size > nodesPerView) throw new Error(`a view has at most ${nodesPerView} nodes`);
    this.#nodes.set(nodeId, node);
    this.#ids.set(node, nodeId);
    return node;
  }

  /**
   * Forgets the node in both directions but leaves it in the page; taking it out is up to the
   * caller.
   */
  delete(nodeId: number, node: ViewNode): void {
    this.#nodes.delete(nodeId);
    this.#ids.delete(node);
  }

  insert(nodeId: number, parentId: number, beforeId: number | undefined): void {
    const node = this.node(nodeId);
    const parent = this.element(parentId);
    const before = beforeId === undefined ? null : this.node(beforeId);
    if (nodeId === 0) throw new Error('the root cannot be moved');
    if (before && before.parentNode !== parent) throw new Error(`node ${beforeId} is no child of node ${parentId}`);
    // Starts from the levels below the moved node and adds one for each ancestor. A node with one
    // level below it gives its new parent a height of 2.
    let height = this.#heights.get(node) ?? 0;
    for (let above: Node | null = parent; above && above !== this.#root; above = above.parentNode) {
      // The climb to the root meets each ancestor, so it also finds a node that would become its
      // own.
      if (above === node) throw new Error(`node ${nodeId} cannot be moved into itself`);
      if (++height >= PLUGIN_VIEW_LIMITS.depth) throw new Error('the view is nested too deeply');
      if (height > (this.#heights.get(above) ?? 0)) this.#heights.set(above, height);
    }
    // A node placed before itself is already where it belongs.
    if (before === node) return;
    // A row that is only moved keeps its focus and its scroll position.
    if (node.isConnected && parent.isConnected) parent.moveBefore(node, before);
    else parent.insertBefore(node, before);
  }
}
