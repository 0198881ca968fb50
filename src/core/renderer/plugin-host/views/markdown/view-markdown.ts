/*
 * Brings together a plugin's Markdown rules, its renderers and the drawings in its views as one
 * facet of the host. Worker messages about documents and fences go to the renderers, and a mounted
 * surface gets its own drawings widget.
 */
import type { ViewHost, ViewHostFacet } from '../host/contract.ts';
import type { ViewSurface } from '../surface/contract.ts';
import type { ViewMarkdownPorts } from './contract.ts';
import { ViewMarkdownDrawings } from './owner-view.ts';
import { PluginMarkdownRenderers } from './renderers.ts';
import { PluginMarkdownRules } from './rules.ts';

/** Everything by which one running plugin takes part in Markdown. */
export class ViewMarkdown implements ViewHostFacet {
  readonly rules: PluginMarkdownRules;
  readonly renderers: PluginMarkdownRenderers;
  readonly #host: ViewHost;
  readonly #ports: ViewMarkdownPorts;
  /**
   * Keyed weakly, so an entry does not keep a surface alive after its view is gone.
   */
  readonly #drawings = new WeakMap<ViewSurface, ViewMarkdownDrawings>();

  /**
   * The handlers look up the renderers when a message arrives, so this field may be initialised
   * before the constructor assigns them.
   */
  readonly messages: NonNullable<ViewHostFacet['messages']> = {
    'document-register': () => this.renderers.registerDocuments(),
    'document-result': (result) => this.renderers.documentResult(result),
    'fence-register': ({ languages }) => this.renderers.registerFences(languages),
    'fence-result': (result) => this.renderers.fenceResult(result),
  };

  constructor(host: ViewHost, ports: ViewMarkdownPorts) {
    this.#host = host;
    this.#ports = ports;
    this.rules = new PluginMarkdownRules(host, ports);
    this.renderers = new PluginMarkdownRenderers(host, ports);
  }

  mounted(surface: ViewSurface): void {
    this.#drawings.set(surface, surface.join(new ViewMarkdownDrawings(surface, this.#host.ports, this.#ports)));
  }

  /** Draws for another widget of the view, and answers what releases the drawing. */
  drawInto(surface: ViewSurface, parent: HTMLElement, text: string): () => void {
    // Relies on mounted having run for this surface: otherwise the lookup gives undefined and the
    // call throws.
    return this.#drawings.get(surface)!.drawInto(parent, text);
  }

  dispose(): void {
    // Cancels pending expiry timers along with dropping the images.
    this.rules.markdownStages.clear();
  }
}
