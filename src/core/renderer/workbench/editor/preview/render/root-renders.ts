import type { PluginMarkdownRequirement } from '#contracts/plugin-api/views/markdown/requirements.ts';
import { failureText } from '#core/shared/text/failure-text.ts';
import type { MarkdownBinding } from '../contract.ts';
import type { TransformContext } from '../rules/context.ts';
import { MarkdownResourceGeneration } from '../rules/resource-generation.ts';
import { sanitizeMarkup } from '../safety/sanitize-markup.ts';

/** The view of a plugin that an element belongs to. */
export interface MarkdownRootOwner {
  readonly ownerPluginId: string;
  readonly requirements: readonly PluginMarkdownRequirement[];
  /** Binds what was drawn, such as its links. */
  readonly afterDraw: (element: HTMLElement) => void;
  /** Saves a person's choice between plugins. Absent when the view can't keep one. */
  readonly choose?: ((binding: MarkdownBinding) => Promise<void>) | undefined;
}

export interface RootRenderPorts {
  /** `renderMarkdown`. */
  readonly render: (text: string, signal: AbortSignal) => Promise<string>;
  /** Whether any plugin changes drawn documents. */
  readonly hasTransforms: () => boolean;
  /** Lets them. Answers whether one did. */
  readonly transform: (
    element: HTMLElement,
    path: string,
    text: string,
    isCurrent: () => boolean,
    context: TransformContext,
  ) => Promise<boolean>;
}

/** Draws Markdown within the views of plugins. Of several drawings of an element the latest one stays. */
export class MarkdownRootRenders {
  readonly #ports: RootRenderPorts;
  readonly #generations = new WeakMap<HTMLElement, MarkdownResourceGeneration>();
  readonly #drawn = new Map<HTMLElement, { readonly text: string; readonly owner: MarkdownRootOwner }>();
  readonly #boundRequirements = new WeakMap<HTMLElement, readonly string[]>();

  constructor(ports: RootRenderPorts) {
    this.#ports = ports;
  }

  /** Starts a new drawing of an element; the one before it loses what it holds. */
  claim(root: HTMLElement): MarkdownResourceGeneration {
    this.#generations.get(root)?.release();
    const generation = new MarkdownResourceGeneration();
    this.#generations.set(root, generation);
    return generation;
  }

  bindRequirements(root: HTMLElement, ids: readonly string[]): void {
    this.#boundRequirements.set(root, ids);
  }

  /** Answers whether a plugin changed the drawing. Without `drawBase` the element holds the drawn text already. */
  async render(element: HTMLElement, text: string, owner: MarkdownRootOwner, drawBase: boolean): Promise<boolean> {
    const resources = this.claim(element);
    this.#drawn.set(element, { text, owner });
    const isCurrent = (): boolean => !resources.isReleased;
    if (drawBase && !(await this.#drawBase(element, text, owner, resources))) return false;
    if (!this.#ports.hasTransforms()) return false;
    const { ownerPluginId, requirements, afterDraw, choose } = owner;
    return this.#ports.transform(element, '', text, isCurrent, {
      origin: 'owner-view',
      sourceClass: 'inline',
      live: { document: true, root: true },
      ownerPluginId,
      requirements: requirements.filter(({ id }) => this.#boundRequirements.get(element)?.includes(id)),
      afterDraw,
      resources,
      choose:
        choose &&
        (async (binding) => {
          await choose(binding);
          if (isCurrent()) await this.render(element, text, owner, true);
        }),
    });
  }

  /** Draws anew what a plugin's rule drew, once the rule is gone. */
  redraw(pluginId: string, ruleId: string): void {
    const mark = `.md-plugin-node[data-plugin="${CSS.escape(pluginId)}"][data-rule="${CSS.escape(ruleId)}"]`;
    for (const [element, { text, owner }] of this.#drawn) {
      if (!element.isConnected || !element.querySelector(mark)) continue;
      element.textContent = text;
      this.render(element, text, owner, true).catch((error: unknown) => {
        console.error(`[markdown] a view of ${owner.ownerPluginId} could not be drawn again`, error);
      });
    }
  }

  release(element: HTMLElement): void {
    this.#generations.get(element)?.release();
    this.#generations.delete(element);
    this.#drawn.delete(element);
    this.#boundRequirements.delete(element);
  }

  async #drawBase(
    element: HTMLElement,
    text: string,
    owner: MarkdownRootOwner,
    { signal }: MarkdownResourceGeneration,
  ): Promise<boolean> {
    try {
      const markup = await this.#ports.render(text, signal);
      if (signal.aborted) return false;
      element.innerHTML = sanitizeMarkup(markup);
      owner.afterDraw(element);
      return true;
    } catch (error) {
      if (!signal.aborted) element.textContent = failureText(error);
      return false;
    }
  }
}
