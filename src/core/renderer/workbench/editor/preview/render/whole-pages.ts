/*
 * Draws a document through the rules module and puts the finished page in place of a pane's
 * content. `show` first decides whether such a drawing is needed, then loads the code, draws, and
 * asks once more whether the result is wanted before it touches the content. Each drawing gets its
 * own resource generation, which the instance keeps until the next drawing or a call of `release`
 * ends it.
 */
import { markdownWorkspacePort } from '../registries.ts';
import type { MarkdownSource } from './render-request.ts';
import { MARKDOWN_STRUCTURE_SOURCE_LIMIT } from '../rules/limits.ts';
import { transforms } from '../rules/registry.ts';
import { MarkdownResourceGeneration } from '../rules/resource-generation.ts';

/** A pane's drawings with plugins' rules or embedded documents. Without either, none of their code is loaded. */
export class WholePages {
  readonly #content: HTMLElement;
  readonly #noticesPlace: HTMLElement;
  readonly #path: string;
  #shown: MarkdownResourceGeneration | undefined;

  constructor(content: HTMLElement, noticesPlace: HTMLElement, path: string) {
    this.#content = content;
    this.#noticesPlace = noticesPlace;
    this.#path = path;
  }

  get isShown(): boolean {
    return this.#shown !== undefined;
  }

  /** Answers whether the content is such a drawing of this source now. `replacing` runs just before. */
  async show(
    source: MarkdownSource,
    signal: AbortSignal,
    isWanted: () => boolean,
    replacing: () => void,
  ): Promise<boolean> {
    const text = source.length <= MARKDOWN_STRUCTURE_SOURCE_LIMIT ? String(source) : '';
    const port = markdownWorkspacePort();
    const rules = transforms.size + (port ? port.bindings().length + port.pregrants().length : 0);
    if (text === '' || (rules === 0 && !text.includes('![['))) {
      this.#noticesPlace.replaceChildren();
      return false;
    }
    const resources = new MarkdownResourceGeneration();
    // An abort frees the resources even while the drawing is still awaited. The listener comes off
    // in `finally`, so that a later abort can't take them from a page that is shown.
    const abandon = (): void => resources.release();
    signal.addEventListener('abort', abandon);
    try {
      const { drawWholePage } = await import('../rules/whole-page.ts');
      const options = {
        resources,
        current: isWanted,
        visible: this.#content.isConnected,
        noticesPlace: this.#noticesPlace,
      };
      const page = await drawWholePage(this.#path, text, options);
      if (!page || !isWanted()) return false;
      replacing();
      this.#content.replaceChildren(page);
      // Ends the former drawing's resources once its nodes are out of the page. The new ones are
      // stored after this, as `release` empties `#shown`.
      this.release();
      this.#shown = resources;
      return true;
    } finally {
      signal.removeEventListener('abort', abandon);
      // Holds after an early return and after a throw alike: resources that did not become the
      // shown ones are freed here.
      if (this.#shown !== resources) abandon();
    }
  }

  /** Something else is drawn in its place. */
  release(): void {
    this.#shown?.release();
    this.#shown = undefined;
  }
}
