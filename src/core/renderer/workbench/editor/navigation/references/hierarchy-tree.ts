/*
 * Shows a hierarchy session as a tree with a button for each direction, and loads a level when its
 * row is opened. Sessions come and go through #replace, and #render draws the direction that the
 * session names. #rows leads from a row's element to its node and loading state. The elements of a
 * drawn direction are kept, so switching back restores open rows, selection and scroll position. A
 * generation number, raised by #replace, lets answers for an earlier tree be dropped.
 */
import { t } from '#contracts/shared/i18n/translation.ts';
import { element, setAttribute } from '../../../../ui/kit/element.ts';
import { EmptyState } from '../../../../ui/views/empty-state.ts';
import type { ReferencePanePorts } from '../contract.ts';
import { reportNavigationFailure } from '../failures.ts';
import {
  HIERARCHY_DIRECTIONS,
  nodeKey,
  type HierarchyDirection,
  type HierarchyKind,
  type HierarchyNode,
  type HierarchySession,
} from './hierarchy-session.ts';
import { isExpandable, isExpanded, setExpanded, treeMessage, treeNode } from './tree-rows.ts';
import { TreeSelection } from './tree-selection.ts';

interface RenderedRow {
  readonly node: HierarchyNode;
  /**
   * The element that takes the rows of the level below.
   */
  readonly children: HTMLElement;
  /** The keys of the nodes above it. */
  readonly ancestors: readonly string[];
  /**
   * Goes from unloaded to loading to loaded, and back to unloaded after a failure, so that opening
   * the row again repeats the request.
   */
  state: 'unloaded' | 'loading' | 'loaded';
}

/** The tree of one direction, as a person left it. */
interface Rendering {
  /**
   * The elements themselves, not a copy. A level that arrives while they are off screen still
   * fills them.
   */
  readonly nodes: readonly HTMLElement[];
  selected: HTMLElement | null;
  scrollTop: number;
}

/** The pane of a call or a type hierarchy. A level is asked for when its node is opened. */
export class HierarchyTree {
  readonly el: HTMLElement;
  readonly #kind: HierarchyKind;
  readonly #ports: ReferencePanePorts;
  readonly #toggle = element('div', { class: 'v-segments', role: 'group' });
  readonly #toolbar = element('div', { class: 'reference-controls' }, this.#toggle);
  readonly #buttons = new Map<HierarchyDirection, HTMLButtonElement>();
  readonly #tree = element('div', { class: 'reference-tree', role: 'tree', tabindex: 0 });
  readonly #selection: TreeSelection;
  readonly #empty: EmptyState;
  /**
   * Weak, so that the entries of a replaced tree go with its elements and need no clearing.
   */
  readonly #rows = new WeakMap<HTMLElement, RenderedRow>();
  /**
   * Belongs to the present session. #replace has to clear it, or the next session would show the
   * rows of the last one.
   */
  readonly #savedDirections = new Map<HierarchyDirection, Rendering>();
  #session: HierarchySession | null = null;
  #refreshing: Promise<void> | null = null;
  /** Rises with every new tree. */
  #generation = 0;
  #isDisposed = false;

  constructor(kind: HierarchyKind, ports: ReferencePanePorts) {
    this.#kind = kind;
    this.#ports = ports;
    for (const direction of HIERARCHY_DIRECTIONS[kind]) {
      const onclick = (): void => this.setDirection(direction);
      this.#buttons.set(
        direction,
        element('button', { type: 'button', class: 'v-segment', 'data-direction': direction, onclick }),
      );
    }
    this.#toggle.append(...this.#buttons.values());
    this.#selection = new TreeSelection(this.#tree, {
      activate: (row) => void this.#activate(row),
      toggle: (row, isOpen) => void this.#expand(row, isOpen),
    });
    this.#empty = new EmptyState({ messageKey: `hierarchy.${kind}Empty`, detailKey: `hierarchy.${kind}EmptyDetail` });
    this.el = element('div', { class: 'reference-pane' }, this.#toolbar, this.#tree, this.#empty.el);
    this.refreshLabels();
    this.#render();
  }

  show(session: HierarchySession): void {
    // Showing the same session again leaves the tree as it is, with its open rows.
    if (!this.#isDisposed && session !== this.#session) this.#replace(session);
  }

  setDirection(direction: HierarchyDirection): void {
    const session = this.#session;
    if (!session || direction === session.direction || !this.#buttons.has(direction)) return;
    const left = this.#savedDirections.get(session.direction);
    // Has to happen before the direction changes, since the old direction is the key and the tree
    // still shows its rows. The nodes need no saving, because opening and filling rows changes
    // those very elements.
    if (left) Object.assign(left, { selected: this.#selection.current(), scrollTop: this.#tree.scrollTop });
    session.direction = direction;
    this.#render();
  }

  /** A second call meanwhile joins the first. */
  refresh(): Promise<void> {
    const session = this.#session;
    if (this.#refreshing) return this.#refreshing;
    // A session that can't be rerun is put in again. #replace empties its cache and draws from the
    // same roots, so its levels are asked for anew.
    if (!session?.rerun) return Promise.resolve(this.#replace(session));
    const generation = this.#generation;
    this.#refreshing = session.rerun().then(
      (renewed) => {
        // The direction is read when the new session arrives, so a switch made during the wait is
        // kept.
        if (generation === this.#generation) this.#replace(Object.assign(renewed, { direction: session.direction }));
      },
      (error: unknown) => {
        if (generation !== this.#generation) return;
        // On success #replace clears this field; here it has to be done by hand, or later
        // refreshes would join a finished promise. The old tree stays on screen.
        this.#refreshing = null;
        reportNavigationFailure(this.#ports.notify, error);
      },
    );
    return this.#refreshing;
  }

  clear(): void {
    this.#replace(null);
  }

  collapseAll(): void {
    // Loaded levels stay in their rows, so opening one again asks for nothing. A direction that is
    // off screen keeps its open rows.
    for (const row of this.#tree.querySelectorAll<HTMLElement>('[aria-expanded=true]')) setExpanded(row, false);
    // The selected row may now lie inside a closed one.
    this.#selection.select(null);
  }

  focus(): void {
    this.#selection.focus();
  }

  refreshLabels(): void {
    this.#toggle.ariaLabel = t('hierarchy.direction');
    for (const [direction, button] of this.#buttons) button.textContent = t(`hierarchy.${direction}`);
    this.#tree.ariaLabel = t(`hierarchy.${this.#kind}Hierarchy`);
    this.#empty.refreshLabels();
  }

  dispose(): void {
    // Set first, so that show can't bring a session back. Clearing raises the generation, which
    // silences answers on their way, and still uses the selection, so it goes before the selection
    // is disposed.
    this.#isDisposed = true;
    this.clear();
    this.#selection.dispose();
    this.#empty.dispose();
    this.el.remove();
  }

  #replace(session: HierarchySession | null): void {
    // Also takes effect when the same session is passed in again, as refresh does: its known
    // levels are forgotten.
    this.#session?.invalidate();
    this.#generation += 1;
    this.#savedDirections.clear();
    this.#refreshing = null;
    this.#session = session;
    this.#render();
  }

  #render(): void {
    const session = this.#session;
    this.#empty.el.hidden = session !== null;
    this.#toolbar.hidden = this.#tree.hidden = session === null;
    for (const [direction, button] of this.#buttons)
      setAttribute(button, 'aria-pressed', direction === session?.direction);
    // Lets go of the old row before the rows are swapped.
    this.#selection.select(null);
    if (!session) return this.#tree.replaceChildren();
    const saved = this.#savedDirections.get(session.direction);
    const rendering = saved ?? {
      nodes: this.#renderLevel(session.roots, [], t('navigation.noResults')),
      selected: null,
      scrollTop: 0,
    };
    // Stored on the first drawing too, as setDirection looks here for the record in which to save
    // the state.
    this.#savedDirections.set(session.direction, rendering);
    this.#tree.replaceChildren(...rendering.nodes);
    // Selection and scroll position come after the rows are in place, since before that there is
    // nothing to select or to scroll over.
    this.#selection.select(rendering.selected);
    this.#tree.scrollTop = rendering.scrollTop;
    const firstRoot = this.#tree.querySelector<HTMLElement>('.reference-row');
    // The first root opens by itself in a fresh tree. A restored one is left alone, because the
    // person may have closed that root.
    if (!saved && firstRoot) void this.#expand(firstRoot, true);
  }

  #renderLevel(nodes: readonly HierarchyNode[], ancestors: readonly string[], whenEmpty: string): HTMLElement[] {
    // The tree level is the number of ancestors plus one, so roots stand at level 1.
    if (nodes.length === 0) return [treeMessage(whenEmpty, ancestors.length + 1)];
    return nodes.map((node) => this.#renderNode(node, ancestors));
  }

  #renderNode(node: HierarchyNode, ancestors: readonly string[]): HTMLElement {
    const { item, filePath } = node;
    // When A calls B and B calls A, the second A finds its own key among its ancestors. It gets a
    // mark and can't be opened, which ends the endless descent.
    const isRecursive = ancestors.includes(nodeKey(node));
    const { node: outer, row, twistie, children } = treeNode(ancestors.length + 1, !isRecursive);
    const place =
      filePath === null ? item.uri : `${this.#ports.displayPath(filePath)}:${item.selectionRange.start.line + 1}`;
    row.title = filePath ?? item.uri;
    row.append(
      element('span', { class: 'reference-label' }, item.name),
      element('span', { class: 'reference-detail' }, item.detail),
      element('span', { class: 'reference-place' }, place),
    );
    if (isRecursive) {
      row.classList.add('reference-recursive');
      twistie.textContent = '↻';
      twistie.title = t('hierarchy.recursive');
    }
    // A recursive row starts as loaded, because no level will be asked for below it.
    this.#rows.set(row, { node, children, ancestors, state: isRecursive ? 'loaded' : 'unloaded' });
    return outer;
  }

  /** The level is filled also when its direction is no longer the one on screen. */
  async #expand(row: HTMLElement, isOpen: boolean): Promise<void> {
    const rendered = this.#rows.get(row);
    const session = this.#session;
    if (!rendered || !session || !isExpandable(row)) return;
    const wasOpen = isExpanded(row);
    setExpanded(row, isOpen);
    // Loads just when a closed row opens for the first time. Closing a row and opening it again
    // during the wait finds the state at loading and sends no second request.
    if (!isOpen || wasOpen || rendered.state !== 'unloaded') return;
    const { node, children } = rendered;
    const ancestors = [...rendered.ancestors, nodeKey(node)];
    // Both are taken before the wait, as the person may switch direction or get a new tree while
    // the answer is on its way.
    const [generation, { direction }] = [this.#generation, session];
    children.replaceChildren(treeMessage(t('hierarchy.loading'), ancestors.length + 1));
    rendered.state = 'loading';
    row.ariaBusy = 'true';
    try {
      const nodes = await session.expand(node, direction);
      // The row belongs to a tree that has been replaced, so the answer and, below, the error are
      // dropped without a word.
      if (generation !== this.#generation) return;
      rendered.state = 'loaded';
      children.replaceChildren(
        ...this.#renderLevel(nodes, ancestors, t(this.#kind === 'call' ? 'hierarchy.noCalls' : 'hierarchy.noTypes')),
      );
    } catch (error) {
      if (generation !== this.#generation) return;
      rendered.state = 'unloaded';
      children.replaceChildren();
      // Closed again, so that the next opening counts as a change and repeats the request.
      setExpanded(row, false);
      // A failure in a direction that is no longer on screen isn't reported, but its row is still
      // reset.
      if (session.direction === direction) reportNavigationFailure(this.#ports.notify, error);
    } finally {
      row.ariaBusy = null;
    }
  }

  async #activate(row: HTMLElement): Promise<void> {
    const node = this.#rows.get(row)?.node;
    if (!node) return;
    if (node.filePath === null) return this.#ports.notify(t('navigation.nonFileLocation'), true);
    try {
      // A caller opens at the first place where it calls. Nodes without such places, or with an
      // empty list, open at the name itself.
      await this.#ports.openLocation(node.filePath, node.locations?.[0]?.range ?? node.item.selectionRange);
    } catch (error) {
      reportNavigationFailure(this.#ports.notify, error);
    }
  }
}
