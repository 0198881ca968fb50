import { WebglAddon } from '@xterm/addon-webgl';
import type { Terminal } from '@xterm/xterm';
import { type TerminalWebglPool, windowPool } from './webgl-pool.ts';

export type GraphicsAddon = Pick<WebglAddon, 'activate' | 'dispose' | 'onContextLoss'>;

/**
 * How one terminal is drawn: by the graphics card while it is in sight and there is a context for it, otherwise by plain
 * elements. What is drawn never depends on it.
 */
export class TerminalRenderer {
  readonly #term: Pick<Terminal, 'element' | 'loadAddon'>;
  readonly #pool: TerminalWebglPool;
  readonly #createAddon: () => GraphicsAddon;
  #attached: { readonly addon: GraphicsAddon; readonly lossSubscription: { dispose(): void } } | undefined;
  #disposed = false;

  constructor(
    term: Pick<Terminal, 'element' | 'loadAddon'>,
    pool: TerminalWebglPool = windowPool,
    createAddon: () => GraphicsAddon = () => new WebglAddon(),
  ) {
    this.#term = term;
    this.#pool = pool;
    this.#createAddon = createAddon;
  }

  get accelerated(): boolean {
    return this.#attached !== undefined;
  }

  get hasElement(): boolean {
    return this.#term.element !== undefined;
  }

  /** The terminal came into sight. */
  acquire(): void {
    if (!this.#disposed) this.#pool.show(this);
  }

  /** The terminal is in the page now. */
  ready(): void {
    this.#pool.ready(this);
  }

  /** The terminal is out of sight. */
  release(): void {
    this.#pool.hide(this);
  }

  dispose(): void {
    if (this.#disposed) return;
    this.#disposed = true;
    this.#pool.forget(this);
  }

  /** For the pool. Answers whether the terminal took a context that it still holds. */
  attachContext(): boolean {
    if (this.#disposed || this.#attached || !this.hasElement) return false;
    const addon = this.#createAddon();
    const attached = { addon, lossSubscription: addon.onContextLoss(() => this.#pool.contextLost(this, addon)) };
    this.#attached = attached;
    try {
      this.#term.loadAddon(addon);
    } catch (error) {
      if (this.owns(addon)) this.detachContext();
      throw error;
    }
    return this.#attached === attached;
  }

  /** For the pool. */
  detachContext(): void {
    const attached = this.#attached;
    this.#attached = undefined;
    attached?.lossSubscription.dispose();
    attached?.addon.dispose();
  }

  /** For the pool: whether this is the present add-on, and not one that was replaced. */
  owns(addon: object): boolean {
    return this.#attached?.addon === addon;
  }
}
