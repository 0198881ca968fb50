import {
  LSP_NEEDS_DOCUMENT,
  type LspAnswer,
  type LspDocument,
  type LspFailure,
  type LspRequestParams,
} from '#contracts/shared/lsp/records.ts';

export function failureFromError(error: unknown): LspFailure {
  const { code } = (error ?? {}) as { readonly code?: unknown };
  const hasCode = typeof code === 'string' || typeof code === 'number';
  return { ok: false, error: error instanceof Error ? error.message : String(error), ...(hasCode && { code }) };
}

export function errorFromFailure({ error, code }: LspFailure): Error {
  return Object.assign(new Error(error), code !== undefined && { code });
}

/** The text that the host is believed to hold of each file. Whoever sends a text notes it here, before the answer. */
export class SyncedDocuments {
  readonly #comparable: (path: string) => string;
  readonly #texts = new Map<string, string>();

  constructor(comparablePath: (path: string) => string) {
    this.#comparable = comparablePath;
  }

  syncedDocumentText(filePath: string): string | undefined {
    return this.#texts.get(this.#comparable(filePath));
  }

  rememberSyncedDocument({ filePath, text }: Pick<LspDocument, 'filePath' | 'text'>): void {
    this.#texts.set(this.#comparable(filePath), text);
  }

  forgetSyncedDocument(filePath: string): void {
    this.#texts.delete(this.#comparable(filePath));
  }

  forgetSyncedDocuments(): void {
    this.#texts.clear();
  }

  /** The request without its text, if the host holds that. Python refactorings work on the request's own text. */
  withoutRedundantText(params: LspRequestParams): LspRequestParams {
    const { document, route } = params;
    if (document.languageId === 'python' && route === 'refactor') return params;
    if (this.syncedDocumentText(document.filePath) !== document.text) return params;
    return { ...params, document: { ...document, text: '' }, documentUnchanged: true };
  }
}

export function needsDocument(answer: LspAnswer): boolean {
  return !answer.ok && answer.code === LSP_NEEDS_DOCUMENT;
}
