/*
 * Joins the tree sources, notebook serializers and editor completions of one plugin into a single
 * facet. Messages that register a tree or a format go to the part that keeps it, while a
 * completion travels as an ask here and is settled by its result message. When a view is unmounted
 * its watches and notebook model are dropped, but the plugin's registrations last until disposal.
 */
import type { ViewHost, ViewHostFacet } from '../host/contract.ts';
import type { ViewRequestTable } from '../host/request-table.ts';
import type { EditorCompletions, PluginViewSurfacePorts } from '../surface/contract.ts';
import { COMPLETION_TIMEOUT_MS } from './limits.ts';
import { PluginNotebookSerializers } from './notebooks.ts';
import { PluginTreeSources } from './tree-sources.ts';

/** What the views of one running plugin fetch from it on demand. */
export class ViewProviders implements ViewHostFacet {
  readonly trees: PluginTreeSources;
  readonly notebooks: PluginNotebookSerializers;
  readonly #host: ViewHost;
  readonly #completions: ViewRequestTable<EditorCompletions>;
  #completionSequence = 0;

  /**
   * These handlers read the fields only when a message arrives, so they can be set up before the
   * constructor has filled `trees`, `notebooks` and `#completions`.
   */
  readonly messages: NonNullable<ViewHostFacet['messages']> = {
    'tree-register': ({ treeId }) => this.trees.treeSources.add(treeId),
    'notebook-register': ({ format }) => this.notebooks.register(format),
    'editor-complete-result': ({ requestId, from, options }) => this.#completions.settle(requestId, { from, options }),
  };

  constructor(host: ViewHost) {
    this.#host = host;
    this.trees = new PluginTreeSources(host);
    this.notebooks = new PluginNotebookSerializers(host);
    this.#completions = host.requestTable({ atDisposal: 'null' });
  }

  surfacePorts(viewId: string): Partial<PluginViewSurfacePorts> {
    // Binds the view's id, so a surface asks with only the node and the text.
    return { completeEditor: (...question) => this.completeEditor(viewId, ...question) };
  }

  async completeEditor(viewId: string, nodeId: number, text: string, pos: number, explicit: boolean) {
    const host = this.#host;
    if (host.disposed) return null;
    const requestId = `complete:${++this.#completionSequence}`;
    const answer = await this.#completions.ask(requestId, COMPLETION_TIMEOUT_MS, () =>
      host.ports.post({ type: 'editor-complete', requestId, viewId, nodeId, text, pos, explicit }),
    );
    // An ask that ended without an answer is retired by its id, where the host has that port.
    // After disposal nothing more is sent.
    if (!answer && !host.disposed) host.ports.retire?.('editor-complete', requestId);
    return answer;
  }

  unmounted(viewId: string): void {
    this.trees.forgetView(viewId);
    this.notebooks.notebookModels.delete(viewId);
  }

  dispose(): void {
    this.trees.dispose();
    this.notebooks.dispose();
  }
}
