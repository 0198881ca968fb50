import { hasFloatingSurface } from './floating-surfaces.ts';

const stages = new WeakMap<HTMLElement, ViewInitialPresentation>();

/** The stage of a view's root, while its first drawing is not shown yet. */
export function viewStageOf(root: HTMLElement): ViewInitialPresentation | undefined {
  return stages.get(root);
}

/** Keeps a view out of sight until its first drawing is whole. */
export class ViewInitialPresentation {
  readonly #root: HTMLElement;
  readonly #busy: string | null;
  readonly #holds = new Set<PromiseWithResolvers<void>>();
  #focus: (() => void) | undefined;
  #pending = true;

  constructor(root: HTMLElement) {
    const earlier = stages.get(root);
    this.#root = root;
    this.#busy = earlier ? earlier.#busy : root.ariaBusy;
    root.dataset['viewStaging'] = 'true';
    root.ariaBusy = 'true';
    stages.set(root, this);
  }

  get pending(): boolean {
    return this.#pending;
  }

  deferFocus(focus: () => void): void {
    this.#focus = focus;
  }

  /** The view stays out of sight until what this answers is called. */
  hold(): () => void {
    const hold = Promise.withResolvers<void>();
    if (this.#pending) this.#holds.add(hold);
    return () => {
      this.#holds.delete(hold);
      hold.resolve();
    };
  }

  async ready(): Promise<void> {
    while (this.#holds.size > 0) await Promise.all([...this.#holds].map(({ promise }) => promise));
  }

  publish(): void {
    const focus = this.#end();
    const root = this.#root;
    if (focus && root.isConnected && !hasFloatingSurface(root.ownerDocument, root)) focus();
  }

  dispose(): void {
    this.#end();
  }

  #end(): (() => void) | undefined {
    const root = this.#root;
    const focus = this.#focus;
    this.#pending = false;
    this.#focus = undefined;
    for (const { resolve } of this.#holds) resolve();
    this.#holds.clear();
    if (stages.get(root) !== this) return undefined;
    stages.delete(root);
    delete root.dataset['viewStaging'];
    root.ariaBusy = this.#busy;
    return focus;
  }
}
