import { CooperativeTask, runSteps, type TaskChannel } from '#core/shared/lifecycle/cooperative-task.ts';
import { BackgroundChannel } from './render/background-channel.ts';
import { PartHolder } from './block-holders.ts';
import { DrawnBlocks } from './drawn-blocks.ts';
import { DRAWN_MARKUP_BYTES, PROMPT_BYTES } from './limits.ts';
import { blocksOf, type RenderedBlock, type RenderedDocument } from './rendered-document.ts';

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
    const blocks = await runSteps(steps, new CooperativeTask(1, MessageChannel), isCurrent);
    if (!blocks) return;
    // A person waits for the first screens, and only for them.
    const isBegun = !this.isEmpty || (await this.#replace(beginningOf(blocks), MessageChannel, isCurrent));
    if (isBegun) await this.#replace(blocks, BackgroundChannel, isCurrent);
  }

  /** Something else is drawn in its place. */
  forget(): void {
    this.#blocks = undefined;
  }

  clear(): void {
    this.forget();
    this.#root.replaceChildren();
  }

  async #replace(
    blocks: readonly RenderedBlock[],
    Channel: new () => TaskChannel,
    isCurrent: () => boolean,
  ): Promise<boolean> {
    const task = new CooperativeTask(1, Channel);
    try {
      return (await this.#blocks?.replace(blocks, { task, isCurrent, hydrate: this.#hydrate })) ?? false;
    } finally {
      task.close();
    }
  }
}

function beginningOf(blocks: readonly RenderedBlock[]): readonly RenderedBlock[] {
  let size = 0;
  const end = blocks.findIndex((block) => (size += block.size) > PROMPT_BYTES);
  return end < 0 ? blocks : blocks.slice(0, Math.max(1, end));
}
