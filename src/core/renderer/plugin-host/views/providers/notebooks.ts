/*
 * Carries notebook conversions to a plugin and back as pairs of messages. A caller's promise waits
 * in the request table under a fresh id until the matching result message settles or fails it.
 * Only formats that were declared in the manifest and then registered are served, and a disposed
 * host serves none.
 */
import type { ViewHost } from '../host/contract.ts';
import type { ViewRequestTable } from '../host/request-table.ts';
import { NOTEBOOK_CONVERT_TIMEOUT_MS, PLUGIN_NOTEBOOK_SOURCE_LIMIT } from './limits.ts';

/** Converts between a notebook's stored text and the plugin's model. A conversion fails only when the plugin says why. */
export class PluginNotebookSerializers {
  /** By view: the notebooks as they are shown. Each goes with its view. */
  readonly notebookModels = new Map<string, unknown>();
  readonly #host: ViewHost;
  readonly #notebookSerializers = new Set<string>();
  readonly #notebookRequests: ViewRequestTable<unknown>;
  #notebookDeserializeSequence = 0;
  #notebookSerializeSequence = 0;

  constructor(host: ViewHost) {
    this.#host = host;
    this.#notebookRequests = host.requestTable({ atDisposal: 'null' });
  }

  register(format: string): void {
    const { ports, facets } = this.#host;
    const declared = ports.manifest.contributes?.notebooks?.find(({ type }) => type === format);
    if (!declared) return ports.onViolation(`${ports.pluginId} registered an undeclared notebook format: ${format}`);
    // A format reaches the notebooks facet once, however often the plugin registers it.
    if (this.#notebookSerializers.has(format)) return;
    this.#notebookSerializers.add(format);
    facets.notebooks?.register(this, declared);
  }

  /** On null the file is opened as text. */
  async deserializeNotebook(format: string, path: string, source: string): Promise<unknown> {
    // The limit is inclusive: a source of exactly 4 * 1024 * 1024 units is still sent.
    if (!this.#serves(format) || source.length > PLUGIN_NOTEBOOK_SOURCE_LIMIT) return null;
    // Both directions share one table, so the prefixes keep "nbdes:1" and "nbser:1" apart although
    // each has its own count.
    const requestId = `nbdes:${++this.#notebookDeserializeSequence}`;
    const model = await this.#ask({ type: 'notebook-deserialize', requestId, format, path, source });
    // A model may have any shape but a bare string, which counts as no model.
    return typeof model === 'string' ? null : model;
  }

  async serializeNotebook(format: string, path: string, model: unknown): Promise<string | null> {
    if (!this.#serves(format)) return null;
    const requestId = `nbser:${++this.#notebookSerializeSequence}`;
    const text = await this.#ask({ type: 'notebook-serialize', requestId, format, path, model });
    // The plugin's text is held to the same limit as a source, so a longer one is answered with
    // null.
    return typeof text === 'string' && text.length <= PLUGIN_NOTEBOOK_SOURCE_LIMIT ? text : null;
  }

  notebookDeserializeResult(requestId: string, model: unknown, error?: string): void {
    // An undefined model becomes null, since `#settle` looks at the error only when the value is
    // null.
    this.#settle(requestId, model ?? null, error);
  }

  notebookSerializeResult(requestId: string, text: string | null, error?: string): void {
    this.#settle(requestId, text, error);
  }

  dispose(): void {
    this.#notebookSerializers.clear();
    this.notebookModels.clear();
  }

  #serves(format: string): boolean {
    return !this.#host.disposed && this.#notebookSerializers.has(format);
  }

  #ask<Message extends { type: string; requestId: string }>(message: Message): Promise<unknown> {
    return this.#notebookRequests.ask(message.requestId, NOTEBOOK_CONVERT_TIMEOUT_MS, () =>
      this.#host.ports.post(message),
    );
  }

  #settle(requestId: string, value: unknown, error: string | undefined): void {
    // An error that comes beside a value is ignored, and null without an error text settles as a
    // plain null.
    if (value === null && error) this.#notebookRequests.fail(requestId, new Error(error));
    else this.#notebookRequests.settle(requestId, value);
  }
}
