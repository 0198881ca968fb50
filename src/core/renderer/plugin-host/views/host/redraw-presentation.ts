/*
 * Saves the root's scroll offsets before a redraw empties it and puts them back when the latest
 * joined publication has settled. `prepare` must see the operations before they are applied, and
 * `join` then ties the restore to their completion.
 */
import type { PluginViewOp } from '#contracts/plugin-api/views/operations/operations.ts';

interface SavedScroll {
  readonly root: HTMLElement;
  readonly top: number;
  readonly left: number;
  /** The plugin places that axis itself. */
  topRequested: boolean;
  leftRequested: boolean;
}

/** Keeps a view's scroll position while the plugin empties the view and draws it again. */
export class ViewRedrawPresentation {
  readonly #changed: (viewId: string) => void;
  readonly #scrolls = new Map<string, SavedScroll>();
  readonly #joins = new Map<string, Promise<void>>();

  constructor(changed: (viewId: string) => void) {
    this.#changed = changed;
  }

  pending(viewId: string): boolean {
    return this.#joins.has(viewId);
  }

  /** Call it right before the operations are applied. */
  prepare(viewId: string, root: HTMLElement, ops: readonly PluginViewOp[]): void {
    for (const op of ops) {
      // Node 0 is the view's root, the only element whose scrolling is kept.
      if (op.id !== 0) continue;
      const saved = this.#scrolls.get(viewId);
      // Only the first emptying saves: a second one in the same redraw would measure a root that
      // has already lost its content.
      if (op.op === 'set-text' && !saved && root.hasChildNodes()) {
        const { scrollTop: top, scrollLeft: left } = root;
        this.#scrolls.set(viewId, { root, top, left, topRequested: false, leftRequested: false });
      } else if (op.op === 'prop' && saved) {
        saved.topRequested ||= op.name === 'scrollTop';
        saved.leftRequested ||= op.name === 'scrollLeft';
      }
    }
  }

  /** The position comes back when the latest of these has settled. */
  join(viewId: string, applied: Promise<void>): Promise<void> {
    if (this.#joins.get(viewId) === applied) return applied;
    this.#joins.set(viewId, applied);
    const settle = (then: () => void) => (): void => {
      // If A is joined and then B, A's settling does nothing here and B's restores. After
      // `forget`, a late settling finds no entry either.
      if (this.#joins.get(viewId) !== applied) return;
      this.#joins.delete(viewId);
      then();
      this.#changed(viewId);
    };
    applied.then(
      settle(() => this.#restore(viewId)),
      settle(() => this.#scrolls.delete(viewId)),
    );
    return applied;
  }

  forget(viewId: string): void {
    this.#joins.delete(viewId);
    this.#scrolls.delete(viewId);
  }

  dispose(): void {
    this.#joins.clear();
    this.#scrolls.clear();
  }

  #restore(viewId: string): void {
    const saved = this.#scrolls.get(viewId);
    // A root that is still empty cannot scroll, so the saved position waits for a later
    // publication.
    if (!saved?.root.hasChildNodes()) return;
    this.#scrolls.delete(viewId);
    if (!saved.topRequested) saved.root.scrollTop = saved.top;
    if (!saved.leftRequested) saved.root.scrollLeft = saved.left;
  }
}
