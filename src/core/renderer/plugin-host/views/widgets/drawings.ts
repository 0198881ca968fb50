/** What the widgets that fill a node have in common. */
import type { Steps } from '#core/shared/lifecycle/steps.ts';
import { PluginViewCleanup } from '../cleanup.ts';
import type { SurfaceWidget, ViewSurface } from '../surface/contract.ts';

/** The drawings of one kind of widget in a view, by node. */
export abstract class NodeDrawings<Drawing extends { dispose(): void }> implements SurfaceWidget {
  protected readonly surface: ViewSurface;
  protected readonly drawings = new Map<number, Drawing>();
  protected readonly cleanupFailure: string = 'plugin_view_widget_dispose_failed';

  constructor(surface: ViewSurface) {
    this.surface = surface;
  }

  release(nodeId: number): void {
    const drawing = this.drawings.get(nodeId);
    this.drawings.delete(nodeId);
    drawing?.dispose();
  }

  dispose(): void {
    const cleanup = new PluginViewCleanup();
    for (const nodeId of this.drawings.keys()) cleanup.attempt(() => this.release(nodeId));
    cleanup.finish(this.cleanupFailure);
  }

  /** Takes the node's content, and answers the drawing that it has or gets now. */
  protected *take(nodeId: number, create: () => Drawing): Steps<Drawing> {
    yield* this.surface.claim(nodeId, this);
    // The plugin may have put nodes of its own there since.
    yield* this.retireStrays(nodeId);
    const drawing = this.drawings.get(nodeId) ?? create();
    this.drawings.set(nodeId, drawing);
    return drawing;
  }

  protected *retireStrays(nodeId: number): Steps {
    const { surface } = this;
    const children = [...surface.element(nodeId).childNodes];
    for (const stray of children.filter((child) => surface.idOf(child) !== undefined)) {
      yield* surface.retire(stray, true);
      stray.remove();
    }
  }
}

/**
 * Gives a plugin's element the default look of a widget, and attributes, until the signal ends. The look hangs on a
 * data attribute, since the element's classes are the plugin's to replace.
 */
export function markWidget(
  element: HTMLElement,
  kind: string,
  signal: AbortSignal,
  attributes: Readonly<Record<string, string>> = {},
): void {
  const all = Object.entries({ ...attributes, 'data-view-widget': kind });
  for (const [name, value] of all) element.setAttribute(name, value);
  signal.addEventListener('abort', () => all.forEach(([name]) => element.removeAttribute(name)));
}

/** Makes these the children. Those that are in their place already are not touched. */
export function arrangeChildren(parent: HTMLElement, children: readonly Node[]): void {
  const wanted = new Set(children);
  for (const child of Array.from(parent.childNodes)) if (!wanted.has(child)) child.remove();
  let next = parent.firstChild;
  for (const child of children) {
    if (child === next) next = next.nextSibling;
    else parent.insertBefore(child, next);
  }
}

export function clamp(value: number, least: number, most: number): number {
  return Math.max(least, Math.min(value, most));
}
