import type { FormatApplicability, FormatFailureCode } from '#contracts/shared/developer/quality.ts';
import { type EditorChange, withLineFeeds } from '../text-edit-changes.ts';
import { normalizeEdits } from './normalize-edits.ts';

export interface FormatSnapshot {
  readonly documentId: string;
  readonly revision: number;
  readonly text: string;
}

export interface FormatFailure {
  readonly code: FormatFailureCode;
  readonly reason: string;
  /** The file that is at fault, where that is not the document. */
  readonly file?: string | undefined;
}

export type FormatResult =
  | { readonly kind: 'none' }
  | { readonly kind: 'text'; readonly text: string }
  | { readonly kind: 'edits'; readonly edits: readonly unknown[] }
  | ({ readonly kind: 'failure' } & FormatFailure);

export type FormatProvider = (snapshot: FormatSnapshot) => Promise<FormatResult>;

export type FormatOutcome =
  | { readonly ok: true; readonly changes: readonly EditorChange[] }
  | ({ readonly ok: false } & FormatFailure);

export const STALE: FormatFailure = { code: 'format_document_stale', reason: 'cancelled' };

/** The project's own choice first. Prettier without a configuration is for what no server formats. */
export function selectFormatOwner(applicability: FormatApplicability, hasServer: boolean): 'prettier' | 'lsp' | 'none' {
  if (applicability === 'applicable') return 'prettier';
  if (hasServer) return 'lsp';
  return applicability === 'fallback' ? 'prettier' : 'none';
}

/** Turns a provider's answer into checked changes of the snapshot. Only a document's newest run gets any. */
export class DocumentFormattingWorkflow {
  readonly #newest = new Map<string, number>();

  async run(snapshot: FormatSnapshot, format: FormatProvider): Promise<FormatOutcome> {
    const { documentId, revision, text } = snapshot;
    this.#newest.set(documentId, revision);
    const result = await format(snapshot).catch((): FormatResult => ({
      kind: 'failure',
      code: 'format_provider_unavailable',
      reason: 'provider-failed',
    }));
    if (this.#newest.get(documentId) !== revision) return { ok: false, ...STALE };
    this.#newest.delete(documentId);
    if (result.kind === 'failure') return { ok: false, ...result };
    if (result.kind === 'none') return { ok: true, changes: [] };
    if (result.kind === 'text')
      return { ok: true, changes: [{ from: 0, to: text.length, insert: withLineFeeds(result.text) }] };
    const edits = normalizeEdits(result.edits, text);
    return edits.ok ? edits : { ...edits, code: 'format_edits_invalid' };
  }

  /** The document's run in flight, or without one named every run, ends as stale. */
  invalidate(documentId?: string): void {
    if (documentId === undefined) this.#newest.clear();
    else this.#newest.delete(documentId);
  }
}
