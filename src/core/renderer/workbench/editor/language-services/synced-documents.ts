import { Text } from '@codemirror/state';
import type { LspMethod } from '#contracts/shared/lsp/methods.ts';
import {
  LSP_NEEDS_DOCUMENT,
  type LspAnswer,
  type LspDocument,
  type LspFailure,
  type LspRequestParams,
} from '#contracts/shared/lsp/records.ts';
import { failureText } from '#core/shared/text/failure-text.ts';
import { fileTextOf, noOddBreaks } from '../base/text/line-breaks.ts';
import { markText, type TextMark } from '../base/text/text-marks.ts';
import type { EditorHandle } from '../contract.ts';
import { MAX_SENT_TEXTS } from './limits.ts';

export function failureFromError(error: unknown): LspFailure {
  const { code } = (error ?? {}) as { readonly code?: unknown };
  const hasCode = typeof code === 'string' || typeof code === 'number';
  return { ok: false, error: failureText(error), ...(hasCode && { code }) };
}

/** People read what the server said, not the request's name that host and server put before it, nor its call stack. */
export function serverReason(method: LspMethod, error: string): string {
  const said = error.replace(`${method}: `, '').replace(`Request ${method} failed with message: `, '');
  return said.replace(/\n\s+at [^]*/, '');
}

export function errorFromFailure({ error, code }: LspFailure): Error {
  return Object.assign(new Error(error), code !== undefined && { code });
}

/** The editors' own form of the texts below. */
const revisions = new WeakMap<LspDocument, Text>();
const marks = new WeakMap<LspDocument, TextMark>();

/**
 * An editor's document of this moment, or of an earlier one. Its text is made by whoever first reads it, and copying the
 * record does: a long one would hold the page at every pause in typing.
 */
export function editorDocument(
  editor: Pick<EditorHandle, 'view' | 'getDoc'>,
  facts: Omit<LspDocument, 'text'>,
  revision = editor.view.state.doc,
): LspDocument {
  let text: string | undefined;
  const document = {
    ...facts,
    get text() {
      return (text ??= editor.view.state.doc === revision ? editor.getDoc() : fileTextOf(revision, noOddBreaks, 'lf'));
    },
  };
  revisions.set(document, revision);
  if (editor.view.state.doc === revision) marks.set(document, markText(editor.view));
  return document;
}

/** To compare texts, or to find what was typed between two, without reading them whole. */
export function revisionOf(document: LspDocument): Text {
  const revision = revisions.get(document) ?? Text.of(document.text.split('\n'));
  revisions.set(document, revision);
  return revision;
}

/** The text that the host is believed to hold of each file. Whoever sends a text notes it here, before the answer. */
export class SyncedDocuments {
  readonly #comparable: (path: string) => string;
  readonly #texts = new Map<string, Text>();
  /** All that were sent of late, for the edits that a server makes for one of them. */
  readonly #sent = new Map<string, TextMark[]>();

  constructor(comparablePath: (path: string) => string) {
    this.#comparable = comparablePath;
  }

  syncedDocumentText(filePath: string): Text | undefined {
    return this.#texts.get(this.#comparable(filePath));
  }

  isSynced(document: LspDocument): boolean {
    return this.syncedDocumentText(document.filePath)?.eq(revisionOf(document)) === true;
  }

  rememberSyncedDocument(document: LspDocument): void {
    const key = this.#comparable(document.filePath);
    this.#texts.set(key, revisionOf(document));
    const mark = marks.get(document);
    if (!mark) return;
    const sent = this.#sent.get(key) ?? [];
    this.#sent.set(key, sent);
    if (sent.push(mark) > MAX_SENT_TEXTS) sent.shift();
  }

  /** Where in an editor's history the host had this text of a file; null when that is not known. */
  sentText(filePath: string, text: string): TextMark | null {
    const sent = this.#sent.get(this.#comparable(filePath)) ?? [];
    const doc = Text.of(text.split('\n'));
    return sent.findLast((mark) => mark.doc.eq(doc)) ?? null;
  }

  forgetSyncedDocument(filePath: string): void {
    this.#texts.delete(this.#comparable(filePath));
    this.#sent.delete(this.#comparable(filePath));
  }

  forgetSyncedDocuments(): void {
    this.#texts.clear();
    this.#sent.clear();
  }

  /** The request without its text, if the host holds that. Python refactorings work on the request's own text. */
  withoutRedundantText(params: LspRequestParams): LspRequestParams {
    const { document, route } = params;
    const { filePath, languageId, workspaceFolders } = document;
    if (languageId === 'python' && route === 'refactor') return params;
    if (!this.isSynced(document)) return params;
    return { ...params, document: { filePath, languageId, text: '', workspaceFolders }, documentUnchanged: true };
  }
}

export function needsDocument(answer: LspAnswer): boolean {
  return !answer.ok && answer.code === LSP_NEEDS_DOCUMENT;
}
