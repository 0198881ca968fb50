import { CooperativePreparation } from '../../../model/symbols/cooperative-preparation.ts';
import type { FlatDocumentSymbol } from '../../../model/symbols/contract.ts';
import { flattenDocumentSymbolSteps } from '../../../model/symbols/document-symbols.ts';
import type { CodeContext, LanguageRequester } from '../code/contract.ts';

export interface DocumentSymbolPorts extends Pick<LanguageRequester, 'documentContext' | 'request'> {
  readonly resolve: CodeContext['resolve'];
  readonly disposed: () => boolean;
}

interface FlatListJob {
  work?: CooperativePreparation<FlatDocumentSymbol[]>;
}

/** Asks a tab's server for its symbols. Views read the cache of `CodeWorkbenchSymbols` instead. */
export class LanguageDocumentSymbols {
  readonly #ports: DocumentSymbolPorts;
  readonly #jobs = new Map<string, FlatListJob>();
  #isClosed = false;

  constructor(ports: DocumentSymbolPorts) {
    this.#ports = ports;
  }

  /** The server's answer as it came; null without one, and when the tab's text has changed since. */
  answer(tabId: string, quiet = false): Promise<unknown> {
    return this.#ask(tabId, quiet, this.#whileUnchanged(tabId));
  }

  /** Empty when there is no answer, when the tab has changed since, and when a later call took its place. */
  async flattened(tabId: string): Promise<readonly FlatDocumentSymbol[]> {
    const isUnchanged = this.#whileUnchanged(tabId);
    if (!isUnchanged()) return [];
    this.#jobs.get(tabId)?.work?.cancel();
    const job: FlatListJob = {};
    this.#jobs.set(tabId, job);
    const isCurrent = (): boolean => this.#jobs.get(tabId) === job && isUnchanged();
    try {
      const answer = await this.#ask(tabId, false, isCurrent);
      job.work = new CooperativePreparation(flattenDocumentSymbolSteps(answer), isCurrent, MessageChannel);
      return (await job.work.done)?.value ?? [];
    } finally {
      if (this.#jobs.get(tabId) === job) this.#jobs.delete(tabId);
    }
  }

  dispose(): void {
    this.#isClosed = true;
    for (const { work } of this.#jobs.values()) work?.cancel();
    this.#jobs.clear();
  }

  async #ask(tabId: string, quiet: boolean, isCurrent: () => boolean): Promise<unknown> {
    const document = isCurrent() && this.#ports.documentContext(tabId);
    if (!document) return null;
    const answer = await this.#ports.request(document, { method: 'textDocument/documentSymbol' }, { quiet, isCurrent });
    return isCurrent() ? answer : null;
  }

  /** Holds as long as the tab shows the same text of the same file in the same editor. */
  #whileUnchanged(tabId: string): () => boolean {
    const { resolve, disposed } = this.#ports;
    const target = resolve(tabId);
    const doc = target?.handle.view.state.doc;
    return () => {
      const present = resolve(tabId);
      if (this.#isClosed || disposed() || !target || present?.filePath !== target.filePath) return false;
      return present.handle.view === target.handle.view && present.handle.view.state.doc === doc;
    };
  }
}
