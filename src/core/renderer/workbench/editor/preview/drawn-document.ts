import { CooperativeTask, runSteps } from '#core/shared/lifecycle/cooperative-task.ts';
import { BackgroundChannel } from './background-channel.ts';
import { PartHolder } from './block-holders.ts';
import { DrawnBlocks } from './drawn-blocks.ts';
import { DRAWN_MARKUP_BYTES } from './limits.ts';
import { blocksOf, type RenderedDocument } from './rendered-document.ts';

/** A document's markup in the page: cleaned and laid in step by step, so that a large one never holds the page. */
export class DrawnDocument {
  readonly #root: HTMLElement;
  readonly #hydrate: (blocks: DocumentFragment) => void;
  #blocks: DrawnBlocks | undefined;

  constructor(root: HTMLElement, hydrate: (blocks: DocumentFragment) => void) {
    this.#root = root;
    this.#hydrate = hydrate;
  }

  get isEmpty(): boolean {
    return this.#blocks?.isEmpty ?? true;
  }

  /** Settles when all is drawn, or when the document is no longer wanted; what was drawn until then stays. */
  async show(document: RenderedDocument, isCurrent: () => boolean): Promise<void> {
    if (!this.#blocks) {
      this.#root.replaceChildren();
      this.#blocks = new DrawnBlocks(new PartHolder(this.#root));
    }
    const steps = blocksOf(document, DRAWN_MARKUP_BYTES);
    const blocks = await runSteps(steps, new CooperativeTask(1, BackgroundChannel), isCurrent);
    if (!blocks || !this.#blocks) return;
    const task = new CooperativeTask(1, BackgroundChannel);
    try {
      await this.#blocks.replace(blocks, { task, isCurrent, hydrate: this.#hydrate });
    } finally {
      task.close();
    }
  }

  /** Something else is drawn in its place. */
  forget(): void {
    this.#blocks = undefined;
  }

  clear(): void {
    this.forget();
    this.#root.replaceChildren();
  }
}
