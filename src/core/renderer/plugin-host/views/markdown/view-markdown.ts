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
    surface.join(new ViewMarkdownDrawings(surface, this.#host.ports, this.#ports));
  }

  dispose(): void {
    this.rules.markdownStages.clear();
  }
}
