/*
 * Lets a plugin render whole documents and fenced blocks for the Markdown previews. A registration
 * is checked against the manifest, entered in the preview registries and tied to the host's
 * lifetime. When a preview then asks for a rendering, a request with a fresh id is posted to the
 * plugin and waits in a request table until the matching result message settles it or its time
 * runs out. Documents and fences have separate tables because they fail differently: a document
 * falls back to null, a fence raises an error.
 */
import { isPluginOpaqueRef } from '#contracts/plugin-api/contracts/refs.ts';
import { pluginMarkdownFences } from '#contracts/plugin-api/packages/contributions/markdown.ts';
import type { PluginMessage } from '#contracts/plugin-api/workers/messages/table.ts';
import type { FenceImage } from '../../../workbench/editor/preview/contract.ts';
import { registerMarkdownDocument, registerMarkdownFence } from '../../../workbench/editor/preview/registries.ts';
import type { ViewHost } from '../host/contract.ts';
import type { ViewRequestTable } from '../host/request-table.ts';
import type { ViewMarkdownPorts } from './contract.ts';

/** For a fence and for a whole document: a large diagram takes seconds. */
export const FENCE_TIMEOUT_MS = 15_000;

type Ports = Pick<ViewMarkdownPorts, 'rerenderPreviews' | 'projectFenceSvg'>;

/** One plugin as the renderer of whole documents and of fences. It sees other people's text, so only as declared. */
export class PluginMarkdownRenderers {
  readonly #host: ViewHost;
  readonly #ports: Ports;
  readonly #documentRequests: ViewRequestTable<string>;
  readonly #fenceRequests: ViewRequestTable<unknown>;
  /**
   * Languages already claimed, in lower case. They are subtracted from later registrations, so a
   * repeated name is not registered twice.
   */
  readonly #languages = new Set<string>();
  #rendersDocuments = false;
  #documentSequence = 0;
  #fenceSequence = 0;

  constructor(host: ViewHost, ports: Ports) {
    this.#host = host;
    this.#ports = ports;
    this.#documentRequests = host.requestTable({ atDisposal: 'deadline' });
    this.#fenceRequests = host.requestTable({
      atDisposal: 'deadline',
      // A fence that gets no answer in time rejects with this error. The document table is given
      // no such option.
      timedOut: () => new Error('the plugin did not answer in time'),
    });
  }

  registerDocuments(): void {
    const host = this.#host;
    // A repeated registration is ignored silently, whereas an undeclared one is reported as a
    // violation.
    if (this.#rendersDocuments) return;
    if (host.ports.manifest.contributes?.markdown?.documents !== true) {
      return host.ports.onViolation('a document renderer is not declared in contributes.markdown.documents');
    }
    this.#rendersDocuments = true;
    const release = registerMarkdownDocument(
      host.ports.pluginId,
      (path, source) => this.renderDocument(path, source),
      (action, data) => {
        if (!host.disposed) host.postGesture({ type: 'document-action', action, data });
      },
    );
    this.#keep(release);
  }

  registerFences(languages: readonly string[]): void {
    const { ports } = this.#host;
    const declared = pluginMarkdownFences(ports.manifest);
    // Names are lowered, deduplicated and stripped of earlier claims before the manifest check.
    // With "mermaid" already claimed, ["Dot", "dot", "mermaid"] leaves just "dot". Undeclared
    // names are reported one by one and dropped, while the declared ones in the same call still
    // register.
    const claimed = [...new Set(languages.map((name) => name.toLowerCase())).difference(this.#languages)].filter(
      (language) => {
        if (declared.includes(language)) return true;
        ports.onViolation(`fence language "${language}" is not declared in contributes.markdown.fences`);
        return false;
      },
    );
    if (claimed.length === 0) return;
    for (const language of claimed) this.#languages.add(language);
    this.#keep(
      registerMarkdownFence(ports.pluginId, claimed, (language, source) => this.renderFence(language, source)),
    );
  }

  /** Null leaves the document to the next renderer. */
  async renderDocument(path: string, source: string): Promise<string | null> {
    if (this.#host.disposed) return null;
    // The counter is raised before use, so the first id is "document:1". The plugin must send the
    // id back for its result to find the waiting request.
    const requestId = `document:${++this.#documentSequence}`;
    return this.#documentRequests.ask(requestId, FENCE_TIMEOUT_MS, () =>
      this.#host.ports.post({ type: 'document-render', requestId, path, source }),
    );
  }

  async renderFence(language: string, source: string): Promise<string | FenceImage> {
    // This throws where a document would answer null, since a fence's result type has no value for
    // "not mine".
    if (this.#host.disposed) throw new Error('the plugin is gone');
    const requestId = `fence:${++this.#fenceSequence}`;
    const drawing = await this.#fenceRequests.ask(requestId, FENCE_TIMEOUT_MS, () =>
      this.#host.ports.post({ type: 'fence-render', requestId, language, source }),
    );
    if (typeof drawing === 'string') return drawing;
    // Never an address of the plugin's own: the window would load it.
    if (!isPluginOpaqueRef(drawing)) throw new Error('the plugin answered no drawing');
    return this.#ports.projectFenceSvg(drawing);
  }

  documentResult(result: PluginMessage<'document-result'>): void {
    // A result without markup settles as null, the same answer a disposed host gives.
    this.#documentRequests.settle(result.requestId, 'markup' in result ? result.markup : null);
  }

  fenceResult(result: PluginMessage<'fence-result'>): void {
    if ('drawing' in result) this.#fenceRequests.settle(result.requestId, result.drawing);
    else this.#fenceRequests.fail(result.requestId, new Error(result.error));
  }

  /**
   * Previews are redrawn now, to pick up the new renderer, and again after the release, to drop
   * what it drew. The release has to come first there, or the redraw would still find the renderer
   * registered.
   */
  #keep(release: () => void): void {
    this.#host.register(() => {
      release();
      this.#ports.rerenderPreviews();
    });
    this.#ports.rerenderPreviews();
  }
}
